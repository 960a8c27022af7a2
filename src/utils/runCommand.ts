import type { SystemTools, ToolOptions, ToolResult } from '../platform/platform.ts';

export const DEFAULT_TIMEOUT_MS = 15_000;

/** Runs a tool of the operating system, without a shell between, and gives its standard output. */
export async function executeCommand(
  tools: Pick<SystemTools, 'run'>,
  command: string,
  args: readonly string[] = [],
  options: ToolOptions = {},
): Promise<string> {
  const limited = { timeoutMs: DEFAULT_TIMEOUT_MS, ...options };
  return outputOf(await tools.run(command, args, limited), 'Command', command, limited);
}

/**
 * Runs a script in Windows' own PowerShell. Started from a newer PowerShell, this program inherits a list of modules
 * that the system's can't load, and checks a signature with none.
 */
export function runPowershell(tools: Pick<SystemTools, 'run'>, script: string, options: ToolOptions = {}) {
  const env = { ...options.env, PSModulePath: undefined };
  const args = ['-NoProfile', '-NonInteractive', '-Command', script];
  return executeCommand(tools, 'powershell', args, { ...options, env });
}

/** Holds the process up until the tool has ended. */
export function executeCommandSync(
  tools: Pick<SystemTools, 'runSync'>,
  command: string,
  args: readonly string[],
  options: ToolOptions & { timeoutMs: number },
): string {
  return outputOf(tools.runSync(command, args, options), 'Command', command, options);
}

/** Runs a tool that ends another process. */
export async function killProcess(
  tools: Pick<SystemTools, 'run'>,
  command: string,
  args: readonly string[] = [],
  options: ToolOptions = {},
): Promise<void> {
  const limited = { timeoutMs: DEFAULT_TIMEOUT_MS, ...options };
  outputOf(await tools.run(command, args, limited), 'Kill command', command, limited);
}

function outputOf(result: ToolResult, label: string, command: string, { timeoutMs }: ToolOptions): string {
  if (result.timedOut) throw new Error(`${label} timed out after ${timeoutMs}ms: ${command}`);
  if (result.code !== 0) throw new Error(`${label} failed with code ${result.code}: ${result.stderr}`);
  return result.stdout;
}
