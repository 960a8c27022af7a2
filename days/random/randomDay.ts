import { once } from 'node:events';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { recordOf, textOf } from '@workmosaic/shared';
import type { EndpointModule } from '../../backend/backend.ts';
import { startDayBackend } from '../player/backend.ts';
import type { ShownBlock } from '../player/calendarBlocks.ts';
import { beginMoment, readMoment } from '../player/moment.ts';
import type { PlayedProcess } from '../player/playedProcess.ts';
import { accountsIn, type StoredRecord, storedRecords } from '../player/strayMarks.ts';
import { readTimeline, type TimelineEntry } from '../player/timeline.ts';
import { PLACES } from './places.ts';
import { ACCOUNTS, type Plan } from './plan.ts';
import type { RandomLifeMessage, RandomLifeOptions } from './randomLife.ts';
import type { Rename } from './renames.ts';
import { CALL, type Move } from './script.ts';

export interface SentRequest {
  atMs: number;
  path: string;
  /** The mail address of whoever was signed in. */
  sender: string | null;
  body: string;
}

/** What a random day left. */
export interface Outcome {
  timeline: TimelineEntry[];
  requests: SentRequest[];
  /** What is stored for each account. */
  records: StoredRecord[];
  renames: Rename[];
  /** The calendar's blocks, by mail address. */
  shown: Record<string, ShownBlock[]>;
  /** What went wrong on the way. */
  problems: string[];
}

export interface PlayOptions {
  program: PlayedProcess;
  plan: Plan;
  moves: Move[];
  /** The program stays on all day, whatever the moves say. */
  staysOn?: boolean;
}

export async function playRandomDay({
  program,
  plan,
  moves,
  staysOn = false,
}: PlayOptions): Promise<Outcome> {
  const folder = mkdtempSync(join(tmpdir(), 'random-'));
  const [user, moment, reported] = ['user', 'moment', 'reported'].map((name) => join(folder, name));
  beginMoment(moment, plan.startMs);
  beginMoment(reported, 0);
  mkdirSync(user);
  const requests: SentRequest[] = [];
  const problems: string[] = [];
  const renames: Rename[] = [];
  const shown: Outcome['shown'] = {};
  const day = {
    platform: plan.platform,
    timezone: plan.timezone,
    start: plan.startMs,
    settings: { read_app_text_content: true },
    // A call's description also tells what was looked at meanwhile.
    labels: [{ topic: CALL.app, task: CALL.task }, ...PLACES].map(({ topic, task }) => ({
      match: topic,
      label: task,
    })),
    model: plan.seed,
    colleagues: {},
    events: [],
  };
  const before = [watchRequests(requests, () => readMoment(moment))];
  const backend = await startDayBackend(day, folder, () => readMoment(moment), { before });
  const settled = new Map<string, string>();
  const take = (message: RandomLifeMessage) => {
    if ('problem' in message) return void problems.push(message.problem);
    if ('shown' in message) return void Object.assign(shown, { [message.account]: message.shown });
    if ('forTeam' in message) {
      const { forTeam: body, account: sender } = message;
      return void requests.push({ atMs: readMoment(moment), path: 'to a team', sender, body });
    }
    if ('renamed' in message) return void renames.push(message.renamed);
    for (const [id, row] of settled) {
      if (message.isRenamed || message.settled[id] === row) continue;
      problems.push(`a settled row changed: ${row} to ${message.settled[id]}`);
      settled.delete(id);
    }
    for (const [id, row] of Object.entries(message.settled)) settled.set(id, row);
  };
  try {
    for (const [first, move] of moves.entries()) {
      if (!('starts' in move) || (staysOn && first > 0)) continue;
      const options: RandomLifeOptions = {
        day,
        endMs: plan.endMs,
        moves,
        first,
        folder: user,
        home: join(folder, 'home'),
        moment,
        reported,
        backend: { url: backend.url, anonKey: backend.anonKey },
        accounts: [...ACCOUNTS],
        staysOn,
      };
      const life = program.start(options);
      life.on('message', take);
      const [code, signal] = await once(life, 'close');
      if (code !== 0 && signal !== 'SIGKILL') problems.push(`the program ended with ${signal ?? code}`);
      if (problems.length > 0) break;
    }
    const people = accountsIn(folder);
    const emailOf = (account: string) => people.find(({ id }) => id === account)?.email ?? account;
    return {
      timeline: readTimeline(user).map((entry) => ({ ...entry, account: emailOf(entry.account) })),
      requests: requests.map(({ sender, ...rest }) => ({ ...rest, sender: sender && emailOf(sender) })),
      records: storedRecords(folder),
      renames,
      shown,
      problems,
    };
  } finally {
    await backend.stop();
    await rm(folder, { recursive: true, force: true });
  }
}

function watchRequests(requests: SentRequest[], now: () => number): EndpointModule {
  return ({ http }) => {
    http.use(({ path, body, headers }, _response, next) => {
      const { user_id, bundle_gz_b64 } = recordOf(body);
      const sender = senderOf(headers.authorization) ?? (textOf(user_id) || null);
      // A bug report tells by itself whose it is, and is packed.
      const packed = bundle_gz_b64 ? gunzipSync(Buffer.from(`${bundle_gz_b64}`, 'base64')).toString() : '';
      requests.push({ atMs: now(), path, sender, body: packed || (JSON.stringify(body) ?? '') });
      next();
    });
  };
}

/** Also where the token has expired: the backend refuses it, but the request has left the computer. */
function senderOf(authorization = ''): string | null {
  const claims = authorization.split('.')[1];
  return claims ? (JSON.parse(Buffer.from(claims, 'base64url').toString()).email ?? null) : null;
}
