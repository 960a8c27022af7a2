import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createTools } from '../tools/createTools.ts';
import type { Tool, ToolArguments } from '../tools/toolReply.ts';
import { NOW, writeHistory } from './history.ts';

/** An empty history, and the tools over it. A reply that is an error begins with "! ". */
export function aHistory(mode?: 'team') {
  const history = writeHistory(mkdtempSync(join(tmpdir(), 'mcp-')));
  const { close, ...tools } = createTools({ userDataDir: history.userDataDir, mode, now: () => NOW });
  onTestFinished(() => {
    close();
    history.close();
    rmSync(history.userDataDir, { recursive: true });
  });
  async function ask(tool: string, args?: ToolArguments): Promise<string> {
    const { text, isError } = await (tools as Record<string, Tool>)[tool](args);
    return isError ? `! ${text}` : text;
  }
  return { ...history, ask };
}
