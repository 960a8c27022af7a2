import { serveBundle } from '../mcp/index.ts';
import type { ParentPort } from '../platform/platform.ts';

/** The entry of the MCP host's utility processes. */
serveBundle((process as unknown as { parentPort: ParentPort }).parentPort, process.argv);
