import { pluralize } from '@workmosaic/shared';
import { ChevronRight } from 'lucide-react';
import { memo, useState } from 'react';
import { Button, cx, TextField } from '../kit/index.ts';
import {
  MEMBER_PAGE_SIZE,
  MEMBER_SEARCH_THRESHOLD,
  RoleChip,
  StatusDot,
  TeamAvatar,
} from '../teams/index.ts';
import { formatMinutesHM } from '../time/index.ts';
import type { MemberStatus, RosterMember } from './roster.ts';
import { SectionCard } from './SectionCard.tsx';

export interface MemberLine {
  member: RosterMember;
  status: MemberStatus;
  title?: string;
  stats?: { minutes: number; tasks: number };
  /** The member's data reaches into the shown days. */
  covered: boolean;
}

interface OpenProps {
  onOpen: (memberUserId: string) => void;
}

export function MembersCard({
  lines,
  lastOpenedId,
  onOpen,
}: OpenProps & { lines: readonly MemberLine[]; lastOpenedId?: string }) {
  const [filter, setFilter] = useState('');
  const [pages, setPages] = useState(1);
  const [focusedId, setFocusedId] = useState(lastOpenedId);
  const wanted = filter.trim();
  const matching = lines.filter(({ member }) => member.name.toLowerCase().includes(wanted.toLowerCase()));
  const shown = matching.slice(0, pages * MEMBER_PAGE_SIZE);
  const more = Math.min(MEMBER_PAGE_SIZE, matching.length - shown.length);
  const search = (lines.length > MEMBER_SEARCH_THRESHOLD || filter !== '') && (
    <TextField
      label="Find a member"
      hideLabel
      placeholder="Find a member"
      value={filter}
      onChange={(event) => {
        setFilter(event.target.value);
        setPages(1);
        setFocusedId(undefined);
      }}
      className="h-8!"
    />
  );
  return (
    <SectionCard title="Members" action={search}>
      <div className="p-2">
        {shown.map((line) => {
          const id = line.member.memberUserId;
          return <TeamMemberRow key={id} {...line} takesFocus={id === focusedId} onOpen={onOpen} />;
        })}
        {matching.length === 0 && <p className="p-2 text-soft">No member matches "{wanted}".</p>}
        {more > 0 && (
          <Button look="quiet" className="mt-1 w-full" onClick={() => setPages(pages + 1)}>
            Show {more} more
          </Button>
        )}
      </div>
    </SectionCard>
  );
}

/** A person of the team with their time; drawn again only when something about them changes. */
const TeamMemberRow = memo(function TeamMemberRow(props: MemberLine & OpenProps & { takesFocus: boolean }) {
  const { member, status, stats } = props;
  return (
    <button
      type="button"
      title={props.title}
      // biome-ignore lint/a11y/noAutofocus: the focus comes back from this member's week
      autoFocus={props.takesFocus}
      onClick={() => props.onOpen(member.memberUserId)}
      className="flex min-h-12 w-full items-center gap-3 rounded-control px-2 py-1.5 text-left [contain-intrinsic-size:auto_36px] [content-visibility:auto] hover:bg-hover"
    >
      <TeamAvatar id={member.former ? null : member.memberUserId} name={member.name} src={member.avatarUrl} />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span className="truncate font-medium">{member.name}</span>
          {member.former && <RoleChip>former</RoleChip>}
          {status.warn && <StatusDot tone="amber" />}
        </span>
        <span className={cx('block truncate text-12', status.warn ? 'text-warn' : 'text-soft')}>
          {status.label}
        </span>
      </span>
      {stats ? (
        <span className="tabular flex shrink-0 text-right">
          {formatMinutesHM(stats.minutes)}{' '}
          <span className="w-22 text-soft">{pluralize(stats.tasks, 'task')}</span>
        </span>
      ) : (
        <span className="shrink-0 text-soft">
          {props.covered ? 'no shared activity' : 'nothing ingested yet'}
        </span>
      )}
      <ChevronRight aria-hidden className="size-4 shrink-0 text-faint" />
    </button>
  );
});
