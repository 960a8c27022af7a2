export interface ToolReply {
  /** A Markdown document, or a message of one line. */
  text: string;
  /** Only for a refused argument or a failed statement; having no data is no error. */
  isError?: true;
}

export type ToolArguments = Readonly<Record<string, unknown>>;
export type Tool = (args?: ToolArguments) => Promise<ToolReply>;

/** Ends a call early, with a reply that says why. */
export class EarlyReply extends Error {
  readonly reply: ToolReply;

  constructor(reply: ToolReply) {
    super(reply.text);
    this.reply = reply;
  }
}

export const refusal = (text: string) => new EarlyReply({ text, isError: true });

export function asTool(answer: (args: ToolArguments) => string): Tool {
  return async (args) => {
    try {
      return { text: answer(args ?? {}) };
    } catch (error) {
      if (error instanceof EarlyReply) return error.reply;
      throw error;
    }
  };
}

/** Adds `close` as a member that isn't listed, so that listing a tool set yields only its tools. */
export function withClose<Tools extends object>(tools: Tools, close: () => void) {
  return Object.defineProperty(tools, 'close', { value: close }) as Tools & { close(): void };
}

export const isPresent = (value: unknown) => value !== undefined && value !== null;
