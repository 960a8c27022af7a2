import { expect, it } from 'vitest';
import { createRealTools } from '../platform/realTools.ts';
import { executeCommand, killProcess } from './runCommand.ts';

const tools = createRealTools(process.env);
const node = (script: string) => [tools, process.execPath, ['-e', script]] as const;

it('gives the whole output, also characters cut by a chunk', async () => {
  const script = `const b = Buffer.from('ä'); process.stdout.write(b.subarray(0, 1));
    setTimeout(() => process.stdout.write(b.subarray(1)), 20)`;
  expect(await executeCommand(...node(script))).toBe('ä');
});

it('says why a tool failed', async () => {
  await expect(executeCommand(...node('console.error("no such user"); process.exit(1)'))).rejects.toThrow(
    'Command failed with code 1: no such user\n',
  );
  await expect(executeCommand(tools, 'no-such-tool-anywhere')).rejects.toThrow('ENOENT');
});

it('leaves a tool that never ends', async () => {
  await expect(killProcess(...node('setInterval(() => {}, 1000)'), { timeoutMs: 100 })).rejects.toThrow(
    `Kill command timed out after 100ms: ${process.execPath}`,
  );
});

it('is held up by no tool that ignores the ordinary signal to end', () => {
  const script = `process.on('SIGTERM', () => {}); setTimeout(() => {}, 60_000); console.log('started')`;
  const [{ runSync }, program, args] = node(script);
  expect(runSync(program, args, { maxBytes: 1 }).code).toBeNull();
}, 30_000);
