import type { TicketSource } from '@workmosaic/shared';
import type { ApiReader, SourceAdapter, ToolCaller } from './adapter.ts';
import { attio } from './attio.ts';
import { github } from './github.ts';
import { jira } from './jira.ts';
import { linear } from './linear.ts';

type Adapter = SourceAdapter<ToolCaller | ApiReader>;

/** By source id. Each is handed the client that its `auth.mode` asks for. */
export const ADAPTERS: Readonly<Record<string, Adapter>> = Object.freeze({
  jira,
  linear,
  github,
  attio,
} satisfies Record<TicketSource, Adapter>);
