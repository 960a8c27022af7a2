import { pluralize } from '@workmosaic/shared';
import { ChevronRight, UserRoundPlus } from 'lucide-react';
import { memo } from 'react';
import type { TeamsState } from '../../bridge/channels/teams.ts';
import { Button, Card, cx } from '../kit/index.ts';
import { formatMinutesHM, timeAgo } from '../time/index.ts';
import {
  AI_PROVIDER_LABELS,
  type AiKeyTestResult,
  aiKeyErrorMessage,
  aiKeyTestFailures,
} from './messages.ts';
import { initialsOf, type MemberPresence, nameHue } from './people.ts';

const toneLooks: Partial<Record<string, string>> = { green: 'bg-good', amber: 'bg-warn' };

/** How somebody stands, beside words that say it. */
export function StatusDot({ tone }: { tone: MemberPresence['tone'] | (string & {}) }) {
  return (
    <span
      aria-hidden
      className={cx('inline-block size-[7px] shrink-0 rounded-full', toneLooks[tone] ?? 'bg-faint/50')}
    />
  );
}

export function InviteMembersButton({ onClick }: { onClick: () => void }) {
  return (
    <Button look="primary" icon={<UserRoundPlus />} onClick={onClick}>
      Invite members
    </Button>
  );
}

/** The models that a team's AI key can't use, and why. */
export function AiKeyTestResults({ results }: { results: readonly AiKeyTestResult[] }) {
  const failures = aiKeyTestFailures(results);
  if (failures.length === 0) return null;
  return (
    <ul className="text-12 text-bad">
      {failures.map((failure) => (
        <li key={failure}>{failure}</li>
      ))}
    </ul>
  );
}

type OwnedTeam = NonNullable<TeamsState['owned']>[number];

/** Whose account pays for the AI of the owner's teams. */
export function TeamAiKeyCard({ owned: { ai } }: { owned: OwnedTeam; onRefresh: () => void }) {
  const provider = AI_PROVIDER_LABELS.get('openai');
  return (
    <Card>
      {!ai && "AI runs on Workmosaic's account"}
      {ai?.failing && (
        <span className="text-bad">
          Your {provider} key is failing: {aiKeyErrorMessage(ai.last_error_code)} Requests run on Workmosaic's
          account until it works.
        </span>
      )}
      {ai &&
        !ai.failing &&
        `AI runs on your ${provider} key ending in ${ai.key_hint} · worked ${timeAgo(ai.last_ok_at)}`}
    </Card>
  );
}

/** The AI key serves every team of its owner, so it stands once, under the list of teams. */
export function OwnedTeamCards({ state, onRefresh }: { state: TeamsState; onRefresh: () => void }) {
  const first = state.owned?.at(0);
  return first ? <TeamAiKeyCard owned={first} onRefresh={onRefresh} /> : null;
}

interface TeamMemberRowProps {
  member: { memberUserId: string; name: string; avatarUrl?: string | null; former?: boolean };
  status?: { warn: boolean; label: string };
  title?: string;
  stats?: { minutes: number; tasks: number };
  /** The member's data reaches into the shown days. */
  covered: boolean;
  onOpen: (memberUserId: string) => void;
}

function Avatar({ member }: Pick<TeamMemberRowProps, 'member'>) {
  if (member.avatarUrl) {
    return <img src={member.avatarUrl} alt="" referrerPolicy="no-referrer" className="size-8 rounded-full" />;
  }
  const background = member.former ? undefined : `hsl(${nameHue(member.memberUserId)} 48% 44%)`;
  return (
    <span
      aria-hidden
      style={{ background }}
      className={cx(
        'grid size-8 shrink-0 place-items-center rounded-full font-semibold text-11',
        member.former ? 'bg-hover text-soft' : 'text-[#fff]',
      )}
    >
      {initialsOf(member.name)}
    </span>
  );
}

/** A person of the team with their time; drawn again only when something about them changes. */
export const TeamMemberRow = memo(function TeamMemberRow(props: TeamMemberRowProps) {
  const { member, status, stats } = props;
  const figures = stats
    ? `${formatMinutesHM(stats.minutes)} · ${pluralize(stats.tasks, 'task')}`
    : props.covered
      ? 'no shared activity'
      : 'nothing ingested yet';
  return (
    <button
      type="button"
      title={props.title}
      onClick={() => props.onOpen(member.memberUserId)}
      className="flex min-h-12 w-full items-center gap-3 rounded-control px-2 py-1.5 text-left hover:bg-hover"
    >
      <Avatar member={member} />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-1.5">
          <span className="truncate font-medium">{member.name}</span>
          {member.former && <span className="text-12 text-faint">former</span>}
          {status?.warn && <StatusDot tone="amber" />}
        </span>
        <span className={cx('block truncate text-12', status?.warn ? 'text-warn' : 'text-soft')}>
          {status?.label}
        </span>
      </span>
      <span className="tabular shrink-0 text-soft">{figures}</span>
      <ChevronRight aria-hidden className="size-4 text-faint" />
    </button>
  );
});
