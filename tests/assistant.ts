import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { onTestFinished } from 'vitest';
import type { McpConnectInfo } from '../src/bridge/channels/mcp.ts';

/** An AI client that starts the bridge by the entry that the program shows. A refusal's text begins with "!". */
export async function aClient({ command, args }: McpConnectInfo) {
  const client = new Client({ name: 'test', version: '1' });
  onTestFinished(() => client.close());
  await client.connect(new StdioClientTransport({ command, args, env: { PATH: '' } }));
  async function call(name: string, args = {}): Promise<string> {
    const { content, isError } = await client.callTool({ name, arguments: args });
    return `${isError ? '! ' : ''}${(content as { text: string }[])[0].text}`;
  }
  return { client, call };
}
