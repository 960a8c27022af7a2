import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { ReadBuffer, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import {
  CallToolRequestSchema,
  ErrorCode,
  ListToolsRequestSchema,
  McpError,
} from '@modelcontextprotocol/sdk/types.js';
import { messageOf } from '@workmosaic/shared';
import type { McpTarget } from '../../bridge/channels/mcp.ts';
import type { Tool, ToolArguments, ToolReply } from '../tools/toolReply.ts';
import { INSTRUCTIONS, TOOL_DESCRIPTIONS } from './toolDescriptions.ts';

const SERVER_VERSION = '1.0.0';

/** What a tool throws becomes the text of a failed call, so that the model gets to read it. */
export function callTool(tool: Tool, args?: ToolArguments): Promise<ToolReply> {
  return tool(args).catch((error) => ({ text: messageOf(error), isError: true }));
}

/** Left out without a word, a misspelt day would give an answer about another one. */
function unknownArgument(mode: McpTarget, name: string, args: ToolArguments = {}): ToolReply | undefined {
  const { inputSchema } = TOOL_DESCRIPTIONS[mode].find((tool) => tool.name === name)!;
  const known = Object.keys(inputSchema.properties ?? {});
  const unknown = Object.keys(args).find((each) => !known.includes(each));
  if (unknown === undefined) return undefined;
  return { text: `${name} has no argument "${unknown}". It takes: ${known.join(', ')}.`, isError: true };
}

/** One client's MCP session. The tools check their own arguments, and word their refusals for a model. */
export function openSession(
  mode: McpTarget,
  tools: Readonly<Record<string, Tool>>,
  write: (text: string) => void,
) {
  const server = new Server(
    { name: mode === 'team' ? 'workmosaic-team' : 'workmosaic', version: SERVER_VERSION },
    { capabilities: { tools: {} }, instructions: INSTRUCTIONS[mode] },
  );
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: TOOL_DESCRIPTIONS[mode] }));
  server.setRequestHandler(CallToolRequestSchema, async ({ params: { name, arguments: args } }) => {
    if (!Object.hasOwn(tools, name)) throw new McpError(ErrorCode.InvalidParams, `Unknown tool: ${name}`);
    const unknown = unknownArgument(mode, name, args);
    const { text, isError } = unknown ?? (await callTool(tools[name], args));
    return { content: [{ type: 'text', text }], ...(isError && { isError }) };
  });

  const transport: Transport = {
    start: async () => undefined,
    send: async (message) => write(serializeMessage(message)),
    close: async () => transport.onclose?.(),
  };
  void server.connect(transport);
  const buffer = new ReadBuffer();

  return {
    /** Takes the client's bytes, cut anywhere. Throws when a single line grows too long to be kept. */
    receive(bytes: Uint8Array): void {
      buffer.append(Buffer.from(bytes));
      for (;;) {
        try {
          const message = buffer.readMessage();
          if (message === null) return;
          transport.onmessage?.(message);
        } catch {
          // A line that is no message has no id that could be answered. The next line may be a message again.
        }
      }
    },
    close: () => void server.close(),
  };
}
