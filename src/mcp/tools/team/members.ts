import { dayKeyInZone, markdownText, orElse, parseJson, pluralize } from '@workmosaic/shared';
import { stripInvisible } from '../../../stats/index.ts';
import type { SqliteDatabase } from '../../../storage/index.ts';
import { memberState, type StoredDays } from '../../../teams/index.ts';
import { fmtAgo, paragraphs } from '../format.ts';
import { type Moment, selectRows, selectValues } from '../sources.ts';
import { refusal } from '../toolReply.ts';

interface RosterRow {
  member_user_id: string;
  display_name: string | null;
  joined_at: string | null;
  last_staged_at: string | null;
  setup?: string | null;
}

/** The people of one team's store: those on its roster, and former ones whose blocks are still there. */
export class Members {
  readonly roster: RosterRow[];
  /** By member id, the newest day with blocks. Members without blocks are missing. */
  readonly blocksThrough: Map<string, string>;
  readonly #days: StoredDays;
  readonly #names = new Map<string, string>();

  constructor(db: SqliteDatabase, days: StoredDays) {
    this.#days = days;
    this.blocksThrough = days.newest();
    this.roster = orElse(() => selectRows(db, 'SELECT * FROM team_roster ORDER BY joined_at'), []);
  }

  rosterRowOf(id: string): RosterRow | undefined {
    return this.roster.find((row) => row.member_user_id === id);
  }

  nameFor(id: string): string {
    const name =
      this.#names.get(id) ??
      (stripInvisible(this.rosterRowOf(id)?.display_name ?? this.#newestName(id)) || id);
    this.#names.set(id, name);
    return name;
  }

  /**
   * Finds a member's id by the id itself, else by a name on the roster, else by a name in a former member's blocks. Where
   * nobody has the very name, whole words that a name begins with will do: "Grace" for "Grace Hopper".
   */
  resolveMember(argument: unknown): string {
    const wanted = String(argument ?? '').trim();
    if (wanted === '')
      throw refusal('member is required: a display name or member_user_id (see list_members).');
    if (this.rosterRowOf(wanted) || this.blocksThrough.has(wanted)) return wanted;
    const groups: [id: string, name: unknown][][] = [
      this.roster.map((row) => [row.member_user_id, row.display_name]),
      [...this.blocksThrough.keys()].map((id) => [id, this.#newestName(id)]),
    ];
    const named = groups.map((people) => people.map(([id, name]) => ({ id, name: stripInvisible(name) })));
    const wantedWords = `${wanted.toLowerCase()} `;
    const matches =
      [(name: string) => `${name} ` === wantedWords, (name: string) => name.startsWith(wantedWords)]
        .flatMap((isMeant) => named.map((people) => people.filter(({ name }) => isMeant(name.toLowerCase()))))
        .find((people) => people.length > 0) ?? [];
    if (matches.length === 1) return matches[0].id;
    if (matches.length === 0)
      throw refusal(`No member matches "${wanted}". Use list_members to see names and ids.`);
    const candidates = matches.map(({ id, name }) => `${name} (${id})`).join(', ');
    throw refusal(`Multiple members match "${wanted}": ${candidates}. Pass the member_user_id instead.`);
  }

  #newestName(id: string): string | undefined {
    const local_date = this.blocksThrough.get(id);
    return local_date && this.#days.read({ member_user_id: id, local_date })[0]?.member_name;
  }
}

const rosterName = (row: RosterRow) => markdownText(stripInvisible(row.display_name)) || row.member_user_id;

function dayOf(instant: string | null, tz: string): string | null {
  const ms = Date.parse(instant ?? '');
  return Number.isNaN(ms) ? null : dayKeyInZone(ms, tz);
}

export function memberLines(db: SqliteDatabase, members: Members, moment: Moment): string {
  const invited = orElse(() => selectValues(db, 'SELECT email FROM team_invites ORDER BY invited_at'), []);
  const former = [...members.blocksThrough.keys()]
    .filter((id) => !members.rosterRowOf(id))
    .map((id) => members.nameFor(id));
  const lines = members.roster.map((row) =>
    memberLine(row, members.blocksThrough.get(row.member_user_id), moment),
  );
  return paragraphs(
    lines.length > 0 ? lines : 'No current members are mirrored yet.',
    invited.length > 0 && `Invited, not yet signed in: ${markdownText(invited.join(', '))}.`,
    former.length > 0 &&
      `Data is also present from ${pluralize(former.length, 'former member')}: ${markdownText(former.join(', '))}.`,
  );
}

function memberLine(row: RosterRow, newestDay: string | undefined, { nowMs, tz }: Moment): string {
  const { online, last_alive_at, issues } = memberState(parseJson(row.setup), row.last_staged_at, nowMs);
  const away = last_alive_at
    ? `app offline (last seen ${fmtAgo(last_alive_at, nowMs)})`
    : 'app never checked in';
  const facts = [
    `joined ${dayOf(row.joined_at, tz) ?? 'unknown'}`,
    online ? 'app online' : away,
    row.last_staged_at ? `last push ${fmtAgo(row.last_staged_at, nowMs)}` : 'never pushed',
    newestDay ? `blocks through ${newestDay}` : 'no data yet',
    issues.map(({ label }) => label).join('; '),
  ];
  return `- ${rosterName(row)} - ${facts.filter(Boolean).join(', ')} (id ${row.member_user_id})`;
}

/**
 * Names the members whose data doesn't reach the last day that was asked for. Pushes and blocks are told apart: the
 * push of a day without work brings no blocks.
 */
export function freshnessLine(members: Members, toDate: string, { today, tz }: Moment): string {
  const due = toDate < today ? toDate : today;
  const behind = members.roster.flatMap((row) => {
    const pushDay = dayOf(row.last_staged_at, tz);
    if (!pushDay) return `${rosterName(row)} has never pushed`;
    const blockDay = members.blocksThrough.get(row.member_user_id);
    const lags = [
      pushDay < due && `last pushed ${pushDay}`,
      blockDay ? blockDay < due && `has blocks through ${blockDay}` : 'has no ingested blocks',
    ].filter(Boolean);
    return lags.length > 0 ? `${rosterName(row)} ${lags.join(' and ')}` : [];
  });
  return behind.length > 0 ? `Freshness: ${behind.join('; ')}.` : '';
}
