import { Check, Copy } from 'lucide-react';
import { Button, Dialog, useCopied } from '../kit/index.ts';
import { captureConnectClick, type McpTarget } from './mcpConfig.ts';

const COPIED_MS = 2000;

interface McpSnippetModalProps {
  snippet: string;
  target?: McpTarget;
  onClose: () => void;
}

/** The configuration for AI clients that the program can't set up by itself. */
export function McpSnippetModal({ snippet, target = 'personal', onClose }: McpSnippetModalProps) {
  const { copied, copy } = useCopied(COPIED_MS);
  const copySnippet = () =>
    copy(snippet).then(
      () => captureConnectClick('other_config_copy', target),
      (error) => console.error('[McpSnippetModal] Failed to copy:', error),
    );
  return (
    <Dialog
      open
      onClose={onClose}
      title="Connect another AI app"
      description="Add this to your AI app's MCP config file, then restart the app. Works with Cursor, Windsurf, VS Code, and other MCP apps."
      footer={
        <Button look="primary" onClick={onClose}>
          Done
        </Button>
      }
    >
      <div className="rounded-card border border-line bg-ground">
        <div className="flex items-center justify-between border-line border-b py-1 pr-1 pl-3">
          <span className="font-medium text-12 text-soft">MCP config</span>
          <Button look="quiet" size="small" icon={copied ? <Check /> : <Copy />} onClick={copySnippet}>
            {copied ? 'Copied' : 'Copy'}
          </Button>
        </div>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to reach what scrolls */}
        <pre tabIndex={0} className="selectable overflow-x-auto p-3 font-mono text-12">
          {snippet}
        </pre>
      </div>
      <p className="mt-3 text-12 text-soft">
        Not sure where that file is? Paste the config to your AI and ask it to set up the server.
      </p>
    </Dialog>
  );
}
