/** The cards that the owner's and the manager's panels have in common. */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { TeamMember } from '../../bridge/channels/teams.ts';
import { desktopApi } from '../desktopApi.ts';
import { Button, Card, Code, Row, RowCard, TextArea } from '../kit/index.ts';
import { useAutosave } from '../settings/index.ts';
import { AvatarStack, captureTeamsAction, TEAM_CONTEXT_MAX_CHARS, TEAM_SECTION_IDS } from '../teams/index.ts';

const HEADER_AVATARS = 4;

export function CardHeading({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex items-center justify-between px-4 py-2.5">
      <h3 className="font-medium">{title}</h3>
      <span className="tabular text-12 text-soft">{children}</span>
    </div>
  );
}

interface TeamHeaderCardProps {
  name: string;
  mark: ReactNode;
  subtitle: ReactNode;
  people: readonly TeamMember[];
  children: ReactNode;
}

export function TeamHeaderCard({ name, mark, subtitle, people, children }: TeamHeaderCardProps) {
  const avatars = people.map((person) => ({
    id: person.user_id,
    name: person.display_name,
    src: person.avatar_url,
  }));
  return (
    <Card id={TEAM_SECTION_IDS.header} className="flex items-center gap-3 max-lg:flex-wrap">
      {mark}
      <div className="min-w-0 flex-1 max-lg:basis-1/2">
        <h3 title={name} className="truncate font-semibold text-15">
          {name}
        </h3>
        <p className="text-12 text-soft [overflow-wrap:anywhere]">{subtitle}</p>
      </div>
      <AvatarStack people={avatars} limit={HEADER_AVATARS} />
      <div className="ml-1 flex flex-col gap-2 empty:hidden">{children}</div>
    </Card>
  );
}

interface TeamContextProps {
  teamId: string;
  context: string | null;
  onSaved: () => unknown;
}

/** What is typed stays while the teams are read again. Before that, the field follows what another computer writes. */
export function TeamContextCard({ teamId, context, onSaved }: TeamContextProps) {
  const [typed, setTyped] = useState<string>();
  const save = async (text: string) => {
    // What another computer wrote is stored already.
    if (typed === undefined) return { success: true };
    const answer = await desktopApi()?.teams.setContext(teamId, text);
    captureTeamsAction('context_saved', answer?.success === true);
    return answer;
  };
  const text = typed ?? context ?? '';
  const status = useAutosave(text, true, save, onSaved);
  return (
    <div id={TEAM_SECTION_IDS.context}>
      <RowCard>
        <Row
          label="Team context"
          description="A few lines about your company and clients, so everyone's work is named in your terms. The whole team can see this."
        >
          <TextArea
            label="Team context"
            hideLabel
            rows={3}
            maxLength={TEAM_CONTEXT_MAX_CHARS}
            placeholder="We are a bookkeeping firm. Clients: Northwind (uses Xero), Harbor Dental (uses QuickBooks)."
            value={text}
            error={status === 'error' ? "Couldn't save. Keep a copy of your text." : null}
            onChange={(event) => setTyped(event.target.value)}
            className="mb-1"
          />
        </Row>
      </RowCard>
    </div>
  );
}

export function Disclosure(props: { label: string; isOpen: boolean; onToggle: () => void }) {
  return (
    <Button
      look="quiet"
      size="small"
      aria-expanded={props.isOpen}
      icon={props.isOpen ? <ChevronDown /> : <ChevronRight />}
      className="-ml-2 self-start"
      onClick={props.onToggle}
    >
      {props.label}
    </Button>
  );
}

export function TeamAdvancedSection({
  fingerprint,
  children,
}: {
  fingerprint?: string | null;
  children: ReactNode;
}) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="flex flex-col gap-2">
      <Disclosure label="Advanced" isOpen={isOpen} onToggle={() => setOpen(!isOpen)} />
      {isOpen && (
        <RowCard>
          {fingerprint && <Row label="Team key" control={<Code>{fingerprint}</Code>} />}
          {children}
        </RowCard>
      )}
    </div>
  );
}
