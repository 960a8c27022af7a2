import { type ReactNode, useState } from 'react';
import { toast } from 'sonner';
import { desktopApi } from '../desktopApi.ts';
import { Button, type ButtonProps, Menu, type MenuEntry } from '../kit/index.ts';
import { CLAUDE_CONNECTED_MESSAGE } from '../product/index.ts';
import { McpSnippetModal } from './McpSnippetModal.tsx';
import { captureConnectClick, type McpTarget, mcpConfigSnippet } from './mcpConfig.ts';

const DESKTOP_LABELS = {
  yes: 'Claude Desktop: connected',
  stale: 'Reconnect Claude Desktop',
  no: 'Connect Claude Desktop',
};

const ENTRY_NAMES: Record<McpTarget, string> = { personal: 'workmosaic', team: 'workmosaic-team' };

const optionsOf = (target: McpTarget) => (target === 'team' ? { target } : undefined);
const logFailure = (error: unknown) => void console.error('[ConnectAiMenu]', error);

/**
 * Whether Claude Desktop is installed and knows the endpoint. Only its configuration file tells, which may have
 * changed since, so it is read whenever the menu opens.
 */
function useDesktopClient(target: McpTarget) {
  const [client, setClient] = useState<{ installed: boolean; status?: keyof typeof DESKTOP_LABELS }>({
    installed: false,
  });
  const refresh = async () => {
    const answer = await desktopApi()?.mcp.getStatus().catch(logFailure);
    if (!answer?.success) return setClient(({ installed }) => ({ installed }));
    const status = target === 'team' ? answer.team : answer.connected;
    setClient({ installed: answer.claudeDesktopInstalled, status });
  };
  return { ...client, refresh };
}

export async function connectDesktopClient(target: McpTarget): Promise<void> {
  const answer = await desktopApi()?.mcp.connectClaudeDesktop(optionsOf(target)).catch(logFailure);
  captureConnectClick('claude_desktop', target, answer?.success === true);
  if (answer?.success) toast.success(CLAUDE_CONNECTED_MESSAGE);
  else if (answer?.error === 'config_unreadable') {
    toast.error('Your Claude Desktop config file has invalid JSON. Fix it and try again.');
  } else toast.error('Could not update the Claude Desktop config.');
}

async function copyCommand(target: McpTarget): Promise<void> {
  const info = await desktopApi()?.mcp.getConnectInfo(optionsOf(target));
  if (!info?.success || !info.oneLiner) return;
  await navigator.clipboard.writeText(info.oneLiner);
  captureConnectClick('claude_code_copy', target);
  toast.success('Claude Code command copied.');
}

export async function readSnippet(target: McpTarget): Promise<string | undefined> {
  const info = await desktopApi()?.mcp.getConnectInfo(optionsOf(target));
  if (!info?.success || !info.command) return undefined;
  captureConnectClick('other_config_opened', target);
  return mcpConfigSnippet(ENTRY_NAMES[target], info);
}

interface ConnectAiMenuProps extends Pick<ButtonProps, 'look' | 'size' | 'icon' | 'className'> {
  target?: McpTarget;
  children: ReactNode;
}

/** The three ways to let an AI client on this computer read the person's history, or a team's. */
export function ConnectAiMenu({ target = 'personal', ...button }: ConnectAiMenuProps) {
  const client = useDesktopClient(target);
  const [snippet, setSnippet] = useState<string>();
  const desktopEntry: MenuEntry = {
    label: DESKTOP_LABELS[client.status ?? 'no'],
    disabled: client.status === 'yes',
    onSelect: () => connectDesktopClient(target).then(client.refresh),
  };
  const entries: MenuEntry[] = [
    ...(client.installed ? [desktopEntry] : []),
    { label: 'Copy Claude Code command', onSelect: () => copyCommand(target).catch(logFailure) },
    { label: 'Set up another app', onSelect: () => readSnippet(target).then(setSnippet, logFailure) },
  ];
  return (
    <>
      <Menu trigger={<Button {...button} />} entries={entries} onOpen={client.refresh} />
      {snippet && <McpSnippetModal snippet={snippet} target={target} onClose={() => setSnippet(undefined)} />}
    </>
  );
}
