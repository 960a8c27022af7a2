import { expect, it, vi } from 'vitest';
import type { SystemTools } from '../../platform/platform.ts';
import { isWslPath, WslTranscripts } from './wslTranscripts.ts';

const FOUND = '/home/dev\n.claude/projects/p/s.jsonl\n.codex/sessions/r.jsonl\nother/x.jsonl\n';
const PATH = String.raw`\\wsl$\Übuntu\home\dev\.claude\projects\p\s.jsonl`;

const LXSS = 'HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Lxss';

function wslOn(platform: string, listEncoding: BufferEncoding = 'utf16le', distribution = '{2b6a}') {
  const run = vi.fn<SystemTools['run']>(async (program, [option, distro], { encoding } = {}) => {
    if (program === 'reg.exe')
      return { code: 0, timedOut: false, stdout: `\r\n${LXSS}\\${distribution}\r\n`, stderr: '' };
    const bytes =
      option === '--list' ? Buffer.from('\uFEFFBroken\r\nÜbuntu\r\n', listEncoding) : Buffer.from(FOUND);
    return {
      code: distro === 'Broken' ? 1 : 0,
      timedOut: false,
      stdout: bytes.toString(encoding),
      stderr: '',
    };
  });
  return { run, wsl: new WslTranscripts(platform, { run }) };
}

it.each(['utf16le', 'utf8'] as const)(
  'lists the transcripts of distributions that are named in %s',
  async (encoding) => {
    const { wsl } = wslOn('win32', encoding);
    await wsl.refresh(0);
    expect(wsl.files('claude-code', 0)).toEqual([PATH]);
    expect(wsl.files('codex', 0)).toHaveLength(1);
    expect([PATH, String.raw`\\WSL.localhost\a`, String.raw`C:\wsl$\a`].map(isWslPath)).toEqual([
      true,
      true,
      false,
    ]);
  },
);

it('lists at most every 15 seconds, and trusts a listing for 30', async () => {
  const { wsl, run } = wslOn('win32');
  await Promise.all([wsl.refresh(0), wsl.refresh(20_000)]);
  await wsl.refresh(5000);
  expect(run).toHaveBeenCalledTimes(4);
  expect([wsl.has(PATH, 30_000), wsl.has(PATH, 31_000)]).toEqual([true, false]);
});

it('leaves WSL alone where no distribution is installed, and looks for one now and then', async () => {
  const { wsl, run } = wslOn('win32', 'utf8', '');
  for (let now = 0; now <= 600_000; now += 30_000) await wsl.refresh(now);
  expect(run.mock.calls.map(([program]) => program)).toEqual(['reg.exe', 'reg.exe']);
});

it('starts nothing on a Mac', async () => {
  const { wsl, run } = wslOn('darwin');
  await wsl.refresh(0);
  expect(run).not.toHaveBeenCalled();
});
