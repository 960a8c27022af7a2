import { ENDED_BY_ITSELF, listenPath, relayToEndpoint } from '../mcp/index.ts';

/** The entry of the program that AI clients start. */
const [endpoint, ...others] = process.argv.slice(2);
if (endpoint && others.length === 0) {
  relayToEndpoint(listenPath(endpoint, process.platform), process.stdin, process.stdout);
  if (process.platform === 'win32') process.exitCode = ENDED_BY_ITSELF;
} else {
  console.error('Usage: workmosaic-mcp ENDPOINT. The settings of Workmosaic show the whole command.');
  process.exitCode = ENDED_BY_ITSELF;
}
