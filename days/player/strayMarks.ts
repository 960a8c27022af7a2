/** Looks for one person's mark in what is sent and kept under the other. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { EndpointModule } from '../../backend/backend.ts';
import { filesBelow } from './filesBelow.ts';
import { BACKEND_FILE, select } from './keptFacts.ts';
import { LEFT_BEHIND, strayMark } from './marks.ts';

/** The columns and fields that tell whose a record is. */
const OWNER_FIELDS = ['user_id', 'scope_user_id', 'member_user_id', 'recipient'];

export function watchRequests(problems: string[]): EndpointModule {
  return ({ http, callerOf }) => {
    http.use((request, _response, next) => {
      try {
        // An owner's report tells of the team's members.
        const body = request.path.endsWith('-report') ? '' : (JSON.stringify(request.body) ?? '');
        const stray = strayMark(callerOf(request).email, body);
        if (stray) problems.push(`sent to ${request.path} ${stray}`);
      } catch {
        // A request that no signed-in person makes.
      }
      next();
    });
  };
}

/** A row or line that the program or the backend keeps. */
export interface StoredRecord {
  place: string;
  /** The mail address of whose it is; null where it doesn't tell. */
  owner: string | null;
  record: Record<string, unknown>;
}

export const accountsIn = (folder: string) =>
  select<{ id: string; email: string }>(join(folder, BACKEND_FILE), 'SELECT * FROM auth_users');

export function storedRecords(folder: string): StoredRecord[] {
  const people = accountsIn(folder);
  return filesBelow(folder)
    .filter((file) => /^(user|backend)\/.*\.(sqlite|jsonl?)$/.test(file))
    .flatMap((file) =>
      recordsIn(join(folder, file)).map(({ place, record }) => {
        const owners = OWNER_FIELDS.map((field) => record[field]);
        const owner = people.find(
          ({ id, email }) => file.includes(id) || owners.includes(id) || owners.includes(email),
        );
        return { place: `${file} ${place}`, owner: owner?.email ?? null, record };
      }),
    );
}

/** Goes through all that the program and the backend keep. */
export function marksInFiles(folder: string): string[] {
  return storedRecords(folder).flatMap(({ place, owner, record }) => {
    const text = JSON.stringify(record);
    const stray = owner && strayMark(owner, text);
    const isTyped = record.kind === 'delta' && `${record.text}`.includes(LEFT_BEHIND);
    if (isTyped) return `taken as just written: ${text}`;
    return stray ? `stored in ${place} ${stray}` : [];
  });
}

function recordsIn(path: string): { place: string; record: Record<string, unknown> }[] {
  if (path.endsWith('.sqlite')) {
    return select<{ name: string }>(path, "SELECT name FROM sqlite_schema WHERE type = 'table'").flatMap(
      ({ name }) => select(path, `SELECT * FROM "${name}"`).map((record) => ({ place: name, record })),
    );
  }
  const content = readFileSync(path, 'utf8');
  const texts = path.endsWith('.jsonl') ? content.split('\n').filter(Boolean) : [content];
  return texts.map((text, index) => ({ place: `line ${index + 1}`, record: JSON.parse(text) }));
}
