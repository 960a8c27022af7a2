import { z } from 'zod';
import type { Backend } from '../../backend.ts';
import { refuse, type TeamTables } from './tables.ts';

const MODEL = 'openai/task-naming';
/** There is no provider to ask here: a key is good when it has the form of one. */
const KEY_RE = /^sk-\S{17,509}$/;

const Request = z.discriminatedUnion('action', [
  z.object({ action: z.literal('save'), api_key: z.string() }),
  z.object({ action: z.enum(['test', 'clear']) }),
]);

/** An owner's own key for the AI provider. This backend calls no model, so it keeps the key's last characters only. */
export function aiKeyEndpoint({ edgeFunction }: Backend, { run, nowIso, ownsAny }: TeamTables): void {
  const results = (ok: boolean) => [{ model: MODEL, ok, code: ok ? null : 'key_rejected' }];

  edgeFunction('team-ai-key', Request, (caller, request) => {
    if (!ownsAny(caller)) refuse('not_team_owner');
    switch (request.action) {
      case 'save': {
        const key = request.api_key.trim();
        const saved = KEY_RE.test(key);
        if (saved)
          run('INSERT OR REPLACE INTO team_ai_keys VALUES (?, ?, ?)', caller.id, key.slice(-4), nowIso());
        return { saved, results: results(saved) };
      }
      case 'test': {
        const tested = run('UPDATE team_ai_keys SET last_ok_at = ? WHERE owner_id = ?', nowIso(), caller.id);
        return tested > 0 ? { results: results(true) } : refuse('no_key');
      }
      case 'clear':
        run('DELETE FROM team_ai_keys WHERE owner_id = ?', caller.id);
        return {};
    }
  });
}
