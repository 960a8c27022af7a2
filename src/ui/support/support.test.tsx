import { act, fireEvent, render, screen } from '@testing-library/react';
import { describe, expect, it, vi } from 'vitest';
import { TooltipArea } from '../kit/index.ts';
import { OPEN_SETTINGS_EVENT } from '../navigation/index.ts';
import { drawInApp, pass, withStandIn } from '../testing/testPage.tsx';
import { SUPPORT_TIMEOUT_MS } from './askSupport.ts';
import { SupportAssistant, WhatsNewModal } from './index.ts';
import { renderInlineMarkdown, renderReleaseInline } from './inlineMarkdown.tsx';
import { parseReleaseNotes } from './parseReleaseNotes.ts';

const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));

describe('the chat', () => {
  const replying =
    (body: object, status = 200) =>
    async () => ({ status, json: async () => body });

  async function openChat(reply: () => Promise<unknown>, answers = {}) {
    const standIn = withStandIn({ 'backend:getUrl': 'https://backend.example', ...answers });
    const fetch = vi.fn((_url: string, _init: RequestInit) => reply());
    vi.stubGlobal('fetch', fetch);
    const onNavigate = vi.fn();
    await drawInApp(<SupportAssistant onNavigate={onNavigate} />);
    await press('Open the assistant');
    await screen.findByText('Ask me anything about Workmosaic!');
    vi.useFakeTimers();
    return { ...standIn, fetch, onNavigate };
  }
  async function ask(question: string) {
    fireEvent.change(screen.getByLabelText('Question'), { target: { value: question } });
    fireEvent.keyDown(screen.getByLabelText('Question'), { key: 'Enter' });
    await pass(0);
  }

  it('sends the nine messages before a question, and forgets them with the account', async () => {
    const { fetch, push } = await openChat(replying({ message: 'Yes' }));
    for (const question of ['1', '2', '3', '4', '5', ' ', ' 6 ']) await ask(question);
    const [url, { headers, body }] = fetch.mock.lastCall!;
    const { message, conversationHistory } = JSON.parse(body as string);
    expect([url, headers]).toMatchObject([
      'https://backend.example/functions/v1/chat-support',
      { Authorization: 'Bearer sample' },
    ]);
    expect([message, conversationHistory.length, conversationHistory[1]]).toEqual([
      '6',
      9,
      { role: 'user', content: '2' },
    ]);
    await push('auth:stateChange', null);
    expect(screen.queryByText('Yes')).toBeNull();
  });

  it.each([
    ['Please sign in to use the assistant.', replying({}), { 'auth:getSession': null }],
    ["Sorry, I couldn't process that.", replying({ message: { text: 7 } }), {}],
    ["Sorry, I couldn't process that.", replying({ code: 401, message: 'Invalid JWT' }, 401), {}],
    ["Sorry, I couldn't process that.", replying({ code: 'WORKER_LIMIT', message: 'Check logs' }, 546), {}],
    ['You have asked enough for today.', replying({ message: 'You have asked enough for today.' }, 429), {}],
    ["Sorry, I couldn't connect. Please try again.", () => Promise.reject(new Error('offline')), {}],
    ["Sorry, I couldn't connect. Please try again.", () => new Promise(() => undefined), {}],
  ])('says "%s" and can be asked again', async (text, reply, answers) => {
    await openChat(reply, answers);
    await ask('Hello');
    await pass(SUPPORT_TIMEOUT_MS);
    screen.getByText(text);
    expect(screen.getByLabelText<HTMLTextAreaElement>('Question').disabled).toBe(false);
  });

  it('leads only to places that exist', async () => {
    const places = [
      { path: '/admin' },
      { path: '/blocks', tab: 'statistics' },
      { path: 'settings', tab: 'developer' },
    ];
    const { onNavigate } = await openChat(() => replying({ message: 'There', navigate: places.shift() })());
    const opened = vi.fn();
    addEventListener(OPEN_SETTINGS_EVENT, opened, { once: true });
    for (const question of ['1', '2', '3']) await ask(question);
    expect(screen.getAllByText(/^Go to/)).toHaveLength(2);
    await press('Go to Blocks > statistics');
    await press('Open the assistant');
    await press('Go to Settings > developer');
    expect(onNavigate.mock.calls).toEqual([['/blocks', { tab: 'statistics' }]]);
    expect(opened.mock.calls[0][0].detail).toEqual({ tab: undefined });
  });
});

it.each([
  [renderInlineMarkdown, '**a `b`** *c* `d`', '<strong>a `b`</strong> <em>c</em> <code>d</code>'],
  [renderInlineMarkdown, '2 ** 8\nand *b\nc* [d](e)', '2 ** 8\nand *b\nc* [d](e)'],
  [renderInlineMarkdown, '**<img src=x>**', '<strong>&lt;img src=x&gt;</strong>'],
  [renderReleaseInline, '**a*b** *c* <i>', '**a*b** *c* &lt;i&gt;'],
  [renderReleaseInline, '**a** `b` [c](https://d)', '<strong>a</strong> <code>b</code> <button>c</button>'],
])('draws spans as text and never as markup: %#', (draw, text, html) => {
  const { container } = render(<p>{draw(text)}</p>);
  expect(container.firstElementChild!.innerHTML.replace(/ (class|type)="[^"]*"/g, '')).toBe(html);
});

it('reads release notes, without their section on getting the update', () => {
  const notes =
    'Lead\r\ngoes on\r\n\r\n##### five\n-dash\n- one\n* two\n## Next\nText\n###  getting the UPDATE\n### More';
  expect(parseReleaseNotes(notes)).toEqual([
    { kind: 'paragraph', text: 'Lead goes on' },
    { kind: 'paragraph', text: '##### five -dash' },
    { kind: 'list', items: ['one', 'two'] },
    { kind: 'heading', text: 'Next' },
    { kind: 'paragraph', text: 'Text' },
  ]);
});

it('shows the notes under the version that it is given, until Escape', async () => {
  withStandIn();
  const onClose = vi.fn();
  render(
    <TooltipArea>
      <WhatsNewModal version="9.8.7" onClose={onClose} />
    </TooltipArea>,
  );
  await screen.findByText('Workmosaic 9.8.7');
  await press('All release notes');
  expect(onClose).not.toHaveBeenCalled();
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(onClose).toHaveBeenCalledOnce();
});
