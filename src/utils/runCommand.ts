import { spawn } from 'node:child_process';

export const DEFAULT_TIMEOUT_MS = 15_000;

export interface CommandOptions {
  timeoutMs?: number;
}

/** Runs a tool of the operating system, without a shell between, and gives its standard output. */
export function executeCommand(
  command: string,
  args: readonly string[] = [],
  options: CommandOptions = {},
): Promise<string> {
  return run('Command', command, args, options);
}

/** Runs a tool that ends another process. */
export async function killProcess(
  command: string,
  args: readonly string[] = [],
  options: CommandOptions = {},
): Promise<void> {
  await run('Kill command', command, args, options);
}

function run(
  label: string,
  command: string,
  args: readonly string[],
  { timeoutMs = DEFAULT_TIMEOUT_MS }: CommandOptions,
): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, [...args], { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
    let output = '';
    let errors = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      errors += text;
    });
    const timer = setTimeout(() => {
      child.kill();
      reject(new Error(`${label} timed out after ${timeoutMs}ms: ${command}`));
    }, timeoutMs);
    timer.unref();
    // A program that is missing or blocked reports here, after the start; unheard it would end this process.
    child.on('error', (error) => {
      clearTimeout(timer);
      reject(error);
    });
    // "close" and not "exit": output may still arrive after the exit.
    child.on('close', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve(output);
      else reject(new Error(`${label} failed with code ${code}: ${errors}`));
    });
  });
}
