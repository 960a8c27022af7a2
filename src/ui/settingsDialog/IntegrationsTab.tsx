import type { Workspace } from '../../bridge/channels/workItems.ts';
import { Button, FailedRead, Note, Panel, Placeholder, Row, RowCard, TextButton } from '../kit/index.ts';
import { openPage } from '../openPage.ts';
import { CODE_HOST_TOKEN_PAGE_URL } from '../product/index.ts';
import { INTEGRATIONS, type ListedSource } from '../settings/index.ts';
import {
  githubInstallNotice,
  notUpdatedSince,
  type TicketSources,
  useTicketSources,
} from './useTicketSources.ts';

function SiteChoice(props: {
  sites: readonly Workspace[];
  disabled: boolean;
  onChoose: (id: string) => void;
}) {
  return (
    <div className="ml-11 divide-y divide-line rounded-card border border-line bg-ground">
      <Row
        label="Which site?"
        description="Your account can reach more than one. Pick the one your tickets live on."
      />
      {props.sites.map(({ id, name, url }) => (
        <Row
          key={id}
          label={name}
          description={url}
          control={
            <Button
              aria-label={`Use this site: ${name}`}
              disabled={props.disabled}
              onClick={() => props.onChoose(id)}
            >
              Use this site
            </Button>
          }
        />
      ))}
    </div>
  );
}

function SourceRow({ source, sources }: { source: ListedSource; sources: TicketSources }) {
  const { state, siteChoice, connect, disconnect } = sources;
  const { id, name } = source;
  const known = typeof state === 'string' ? undefined : state;
  const connection = known?.connections.find((candidate) => candidate.source === id);
  const isConnected = connection !== undefined && !connection.needs_reconnect;
  const isBusy = sources.busySource === id;
  const since = isBusy ? undefined : notUpdatedSince(connection);
  const notice = isBusy ? undefined : githubInstallNotice(connection);
  const installUrl = notice?.offersInstall && known?.installUrls?.[id];
  const sites = siteChoice?.source === id ? siteChoice.sites : [];
  const verb = connection ? 'Reconnect' : 'Connect';

  const button = isConnected ? (
    <Button look="danger" aria-label={`Disconnect ${name}`} busy={isBusy} onClick={() => disconnect(id)}>
      Disconnect
    </Button>
  ) : (
    <Button aria-label={isBusy ? undefined : `${verb} ${name}`} busy={isBusy} onClick={() => connect(id)}>
      {isBusy ? 'Waiting for your browser…' : verb}
    </Button>
  );
  return (
    <Row
      icon={<img src={source.icon} alt="" draggable={false} className="size-8 shrink-0" />}
      label={name}
      description={
        <div className="flex flex-col gap-1">
          {since && <p className="text-warn">Tickets not updated since {since}.</p>}
          {connection?.needs_reconnect && !isBusy && (
            <p className="text-warn">{name} asks you to sign in again.</p>
          )}
          <p>{source.description}</p>
          {isBusy && !isConnected && source.waiting && <p className="text-text">{source.waiting}</p>}
          {notice && <p className="text-warn">{notice.text}</p>}
          {id === 'github' && isConnected && !isBusy && sources.tokenReplaced && (
            <p className="text-text">
              Connected. You can delete the GitHub token you created earlier.{' '}
              <TextButton onClick={() => openPage(CODE_HOST_TOKEN_PAGE_URL)}>
                GitHub token settings
              </TextButton>
            </p>
          )}
        </div>
      }
      control={
        <>
          {installUrl && <Button onClick={() => openPage(installUrl)}>Install on GitHub</Button>}
          {state === 'loading' ? <Placeholder className="h-8 w-20" /> : button}
        </>
      }
    >
      {sites.length > 0 && (
        <SiteChoice sites={sites} disabled={isBusy} onChoose={(site) => connect(id, site)} />
      )}
    </Row>
  );
}

export function IntegrationsTab() {
  const sources = useTicketSources();
  return (
    <Panel title="Integrations" description="Connect the tools where your work is tracked.">
      <RowCard>
        {INTEGRATIONS.map((source) => (
          <SourceRow key={source.id} source={source} sources={sources} />
        ))}
      </RowCard>
      {sources.state === 'failed' && <FailedRead onRetry={sources.refresh} />}
      {sources.error && <Note tone="bad">{sources.error}</Note>}
    </Panel>
  );
}
