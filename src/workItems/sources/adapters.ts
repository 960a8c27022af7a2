import type { ApiReader, SourceAdapter, ToolCaller } from './adapter.ts';
import { attio } from './attio.ts';
import { github } from './github.ts';
import { jira } from './jira.ts';
import { linear } from './linear.ts';

/** By source id. Each is handed the client that its `auth.mode` asks for. */
export const ADAPTERS: Readonly<Record<string, SourceAdapter<ToolCaller | ApiReader>>> = Object.freeze({
  jira,
  linear,
  github,
  attio,
});
