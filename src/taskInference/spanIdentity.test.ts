import { expect, it } from 'vitest';
import { loggableUrl } from './loggableUrl.ts';
import {
  boundSurfaceOf,
  fileToken,
  isCodingHostApp,
  isContentlessCodingSpan,
  isLlmChatApp,
  nativeSurfaceIdentity,
} from './spanIdentity.ts';
import {
  appTitleFloor,
  carriesArtifactEvidence,
  hasExtractedAppText,
  isBareAppIdentity,
  isPlaceSurface,
  type SurfaceSpan,
} from './surfaceEvidence.ts';

it.each([
  [{ app: 'Slack', title: '(3) #general - Slack' }, 'app:Slack#convo:#general - Slack'],
  [{ app: 'Slack', title: 'Slack' }, 'app:Slack#convo:Slack'],
  [{ app: 'Messages', title: null }, 'app:Messages'],
  [{ app: 'Code', title: 'x', agentSessionKey: '/log/1.jsonl' }, 'app:Code#agent:/log/1.jsonl'],
  [{ app: 'Code', title: '● README.md - project' }, 'app:Code#file:README.md - project'],
  [{ app: 'Terminal', title: '⠋ Claude Code' }, 'app:Terminal#file:Claude Code'],
  [{ app: 'Terminal', title: '✳ · Claude Code' }, 'app:Terminal#file:Claude Code'],
  [{ app: 'Code', title: 'code' }, 'app:Code'],
  [{ app: 'Claude', title: 'x', convoTitle: 'Trip planning' }, 'app:Claude#convo:Trip planning'],
  [{ app: 'Claude', title: 'x', convoTitle: 'claude' }, 'app:Claude'],
  [{ app: 'Mail', title: 'Offer.docx' }, 'app:Mail'],
])('identifies %j as %s', (surface, identity) => {
  expect(nativeSurfaceIdentity(surface, 'darwin')).toBe(identity);
});

it('knows its kinds of applications by their whole name, and titles by their text', () => {
  expect([isLlmChatApp('ChatGPT'), isLlmChatApp('ChatGPT Atlas')]).toEqual([true, false]);
  expect(['darwin', 'win32'].map((platform) => isCodingHostApp('Antigravity', platform))).toEqual([
    false,
    true,
  ]);
  expect(isCodingHostApp('constructor', 'darwin')).toBe(false);
  expect([fileToken(null), fileToken('● (3) notes')]).toEqual(['', '(3) notes']);
});

const native = (app: string, title: string, more: SurfaceSpan = {}): SurfaceSpan => ({
  app,
  surface_type: 'app',
  surface_identity: nativeSurfaceIdentity({ app, title }, 'darwin'),
  surface_title: title,
  surface_text: appTitleFloor(app, title),
  ...more,
});
const page: SurfaceSpan = {
  app: 'Arc',
  surface_type: 'web',
  surface_identity: 'https://x.org/#a',
  surface_text: 'x',
};

it.each<[string, SurfaceSpan | null, string]>([
  ['a conversation known by its title', native('Messages', 'Weekly sync'), 'evidence'],
  ['a file known by its title', native('Code', 'a.ts'), 'evidence contentless'],
  ['a readable application', native('Slack', 'Anna'), 'evidence place'],
  ['a bare application', native('Xcode', ''), 'bare'],
  [
    'an application with text',
    native('ChatGPT', 'n', { surface_text: 'Plan' }),
    'extracted evidence bare place',
  ],
  ['an editor with text', native('Code', 'a.ts', { surface_text: 'Plan' }), 'extracted evidence'],
  ['an agent session', native('Code', 'a.ts', { agent_session_key: 'k' }), ''],
  ['a session in a readable application', native('Claude', 'a', { agent_session_key: 'k' }), 'bare'],
  ['a page', page, 'extracted evidence'],
  ['no span', null, ''],
])('tells what %s holds', (_case, span, expected) => {
  const held = {
    extracted: hasExtractedAppText(span),
    evidence: carriesArtifactEvidence(span),
    bare: isBareAppIdentity(span),
    place: isPlaceSurface(span),
    contentless: isContentlessCodingSpan(span, 'darwin'),
  };
  expect(
    Object.entries(held)
      .filter(([, holds]) => holds)
      .map(([name]) => name)
      .join(' '),
  ).toBe(expected);
  expect(isPlaceSurface(span, () => false)).toBe(false);
});

it('remembers work in a terminal whatever the size of its window', () => {
  const sizes = ['80×24', '120×40'].map((size) => native('Terminal', `acme — -zsh — ${size}`));
  expect(sizes.map((span) => boundSurfaceOf({ ...span, span_id: '1' }))).toEqual(
    Array(2).fill('app:Terminal#file:acme — -zsh'),
  );
});

it.each([
  { app: 'Outlook', title: 'Inbox - ben@example.com - Outlook', isRemembered: false },
  { app: 'Outlook', title: 'RE: Offer - Message (HTML)', isRemembered: true },
  { app: 'WinSCP', title: 'shop - ada@web1 - WinSCP', isRemembered: true },
])('remembers the task of $title: $isRemembered', ({ app, title, isRemembered }) => {
  const [first, second] = ['1', '2'].map((span_id) => boundSurfaceOf({ ...native(app, title), span_id }));
  expect(first === second).toBe(isRemembered);
});

it('logs an address without what is secret in it', () => {
  const address = `https://ada:pw@example.com/in/${'0a'.repeat(16)}?token=t&page=2#access_token=x`;
  expect(loggableUrl(address)).toBe('https://example.com/in/‹redacted›');
  expect(loggableUrl(undefined)).toBeUndefined();
});
