/** Answers the token to try again with when the backend refused one, or null when there is none. */
export type TokenRenewal = (refused: string) => Promise<string | null>;

/** Sends a request, and a second time when its token was refused and another one is to be had. */
export async function sendWithToken<Answer extends { status: number }>(
  token: string,
  send: (token: string) => Promise<Answer>,
  renew?: TokenRenewal | null,
): Promise<Answer> {
  const answer = await send(token);
  const renewed = answer.status === 401 ? await renew?.(token) : null;
  return renewed ? send(renewed) : answer;
}
