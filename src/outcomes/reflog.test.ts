import { expect, it } from 'vitest';
import { createsCommit, parseReflogLine } from './reflog.ts';
import { parseRemoteUrl } from './remoteUrl.ts';

const [A, B] = ['a'.repeat(40), 'b'.repeat(40)];
const line = (message: string, seconds = 1, name = 'Ada L') =>
  `${A} ${B} ${name} <ada@example.com> ${seconds} +0100\t${message}`;

it('reads a line without a name and with tabs, and skips what is no line of a reflog', () => {
  const others = [line('x').toUpperCase(), `${'a'.repeat(24)}${line('x')}`, line('x', 1e17), 'torn'];
  expect([line('commit: a\tb', 7, ''), ...others].map(parseReflogLine)).toEqual([
    { old: A, next: B, actor: '', email: 'ada@example.com', ts: 7000, msg: 'commit: a\tb' },
    ...others.map(() => null),
  ]);
});

it.each([
  ['commit (initial): First', true],
  ['commit (amend): First', true],
  ['cherry-pick: First', true],
  ['revert: Revert "First"', true],
  ['am: First', true],
  ['pull --rebase (pick): First', true],
  ['rebase (continue): First', true],
  ['rebase -i (edit): First', true],
  ["pull git@host:o/r: Merge made by the 'ort' strategy.", true],
  ['pull: Fast-forward', false],
  ['checkout: moving from main to commit', false],
  ['reset: moving to HEAD~1', false],
  ['rebase (finish): returning to refs/heads/main', false],
  ['amend: x', false],
])('"%s" makes a commit: %s', (message, makes) => {
  expect(createsCommit(message)).toBe(makes);
});

it.each([
  ['git@github.com:acme/web.git\n', 'github|acme|web'],
  ['HTTPS://ada:secret@www.GitHub.com:8443/acme/web.git/', 'github|acme|web'],
  ['ssh://git@ssh.github.com:443/acme/web', 'github|acme|web'],
  ['git@github.com-work:acme/web.git', 'github|acme|web'],
  ['ssh://git@altssh.gitlab.com:443/group/sub/web.git', 'gitlab|group/sub|web'],
  ['git@work.bitbucket.org:acme/web.git', 'bitbucket|acme|web'],
  ['git@mygithub.com:acme/web.git', 'mygithub.com|acme|web'],
  ['git@ssh.dev.azure.com:v3/acme/Web%20Shop/billing', 'dev.azure.com|acme/Web%20Shop|billing'],
  ['acme@vs-ssh.visualstudio.com:v3/acme/Shop/billing', 'dev.azure.com|acme/Shop|billing'],
  ['https://ada@dev.azure.com/acme/Shop/_git/billing', 'dev.azure.com|acme/Shop|billing'],
  ['https://acme.visualstudio.com/DefaultCollection/Shop/_git/billing', 'dev.azure.com|acme/Shop|billing'],
  ['https://acme.visualstudio.com/_git/billing', 'dev.azure.com|acme|billing'],
  ['ssh://acme@vs-ssh.visualstudio.com:22/Shop/_ssh/billing', 'vs-ssh.visualstudio.com:22|Shop/_ssh|billing'],
  ['https://gist.github.com/ada/0a1b2c.git', 'gist.github.com|ada|0a1b2c'],
  ['https://git.acme.dev/group/sub/web.git', 'git.acme.dev|group/sub|web'],
  ['https://git.acme.dev:8443/team/web.git/', 'git.acme.dev:8443|team|web'],
  ['file:///srv/git/web.git', 'file|local|web'],
  ['file://localhost/srv/git/web', 'file|local|web'],
  ['C:/git/web', 'file|local|web'],
  ['constructor:acme/web', 'constructor|acme|web'],
  ['https::https://ada:secret@host/acme/web', 'host|acme|web'],
  ['https://host/acme/web.git?private_token=secret', 'host|acme|web'],
  ['host:git/c#/web.git?private_token=secret', 'host|git/c#|web'],
  ['https://host/@acme/web', 'host|@acme|web'],
  ['https://ada:12/secret@host/acme/web', null],
  ['https:/ada:secret@host/acme/web', null],
  ['https://github.com/web', null],
  ['/srv/git/web.git', null],
  ['https://ada:secret@[::1]:3000/acme/web.git', null],
  ['https://ada:secret@host:/acme/web.git', null],
  ['https://ada:sec@ret@host/acme/web.git', null],
  ['ada:secret@host:acme/web.git', null],
])('the remote %j is %s', (url, expected) => {
  const remote = parseRemoteUrl(url);
  expect(remote && `${remote.provider}|${remote.owner}|${remote.repo}`).toBe(expected);
});
