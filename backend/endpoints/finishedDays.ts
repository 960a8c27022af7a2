import { z } from 'zod';
import { type Backend, Refusal } from '../backend.ts';
import { doneEntriesOf } from '../finishedDays/doneEntries.ts';
import { ProfileRequest, suggestProfile } from '../finishedDays/profileOps.ts';
import { EditRequest, groupStretches } from '../finishedDays/stretchGroups.ts';
import type { ModelWording } from '../modelWording.ts';

/** What got done, a day's groups and the profile, by plain rules in place of a model. Nothing of it is kept. */
export function finishedDaysEndpoints({ edgeFunction }: Backend, wording?: ModelWording): void {
  edgeFunction('done-pass', z.object({ input: z.string() }), (_caller, { input }) => {
    const entries = doneEntriesOf(input);
    if (!entries) throw new Refusal(422, 'The input tells of nothing that was done');
    return { entries: wording?.entries(entries) ?? entries, model: 'local-rules', prompt_version: '1' };
  });
  edgeFunction('edit-day', EditRequest, (_caller, request) => ({ groups: groupStretches(request) }));
  edgeFunction('suggest-profile', ProfileRequest, (_caller, request) => suggestProfile(request));
}
