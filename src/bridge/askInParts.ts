import type { TeamRange } from './channels/teams.ts';
import type { Call } from './channels.ts';

type AskRange = Call<'teams:getTeamRange'>;

/** Gives the whole range, yet asks for it part by part: to send it at once would hold up the background process. */
export function askInParts(ask: AskRange): AskRange {
  return async (days) => {
    const parts: TeamRange['blocks'][] = [];
    let answer = await ask({ ...days, from: null });
    while (answer?.success && answer.next) {
      parts.push(answer.blocks);
      answer = await ask({ ...days, from: answer.next });
    }
    return answer?.success ? { ...answer, blocks: [...parts, answer.blocks].flat() } : answer;
  };
}
