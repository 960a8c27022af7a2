/** By member, the last day that client reports have covered: the next report begins after it. */
export const horizonsAfter = (
  members: readonly { user_id: string; covered_through: string | null }[],
): Record<string, string> =>
  Object.fromEntries(
    members.flatMap(({ user_id, covered_through: day }) => (day === null ? [] : [[user_id, day]])),
  );
