import {
  ax,
  axButton,
  axHeard,
  axText,
  BANNER,
  type Element,
  type Message,
  messagesOf,
  OTHER_PLACES,
  type PlayedApp,
  uia,
  uiaButton,
  uiaHeard,
  uiaText,
  type View,
} from './elements.ts';

const DRAFTED = 'Message the others';
const plural = (count: number, thing: string) => `${count} ${thing}${count === 1 ? '' : 's'}`;

/** Each row shows when it was sent; only the first of a run shows by whom. */
interface SlackRow extends Message {
  isFirst: boolean;
  isNew: boolean;
  time: string;
}

function slackRows(messages: readonly Message[]): SlackRow[] {
  return messages.map((message, i) => ({
    ...message,
    isFirst: message.sender !== messages[i - 1]?.sender,
    isNew: i > 0 && i === messages.length - 1,
    time: `14:${String(i % 60).padStart(2, '0')}`,
  }));
}

function slackListOnMac(name: string, messages: readonly Message[]): Element {
  const row = ({ sender, body, isFirst, isNew, time }: SlackRow) => [
    ...(isNew ? [ax('Group', {}, ax('Splitter'), ax('Group', {}, axText('New')))] : []),
    ax(
      'Group',
      {},
      ax(
        'Group',
        {},
        ...(isFirst ? [axButton(sender), axText(' ')] : []),
        ax('Link', { desc: `Today at ${time}:38` }, axText(time)),
        ax('Group', {}, axText(body), axText(' (edited) ')),
        ax('Group', { desc: 'Message actions' }, axButton('Add reaction')),
      ),
    ),
  ];
  return ax('List', { desc: name }, ...slackRows(messages).flatMap(row));
}

function slackListOnWindows(name: string, messages: readonly Message[]): Element {
  const row = ({ sender, body, isFirst, isNew, time }: SlackRow) => [
    ...(isNew ? [uia('ListItem', {}, uia('Separator'), uiaText('New'))] : []),
    uia(
      'ListItem',
      {},
      uia(
        'Document',
        { c: 'c-message_kit__background c-message_kit__message' },
        ...(isFirst ? [uiaButton(sender, 'c-link--button c-message__sender_button')] : []),
        uia('Hyperlink', { n: `Today at ${time}:38`, c: 'c-link c-timestamp' }, uiaText(time)),
        uia('Group', { c: 'p-rich_text_section' }, uiaText(body), uiaText(' (edited) ')),
      ),
    ),
  ];
  return uia('List', { n: name }, ...slackRows(messages).flatMap(row));
}

export const slack: PlayedApp = {
  titleOf: (conversation, unread) =>
    unread > 0
      ? `! ${conversation} (Channel) - Quillmere - ${plural(unread, 'new item')} - Slack`
      : `${conversation} (Channel) - Quillmere - Slack`,
  mac: (view) => [
    ax('PopUpButton', { desc: `User: ${view.account}` }),
    ax(
      'Outline',
      { desc: 'Channels and direct messages' },
      ...OTHER_PLACES.map((title) => ax('Row', { title }, axText(title))),
    ),
    slackListOnMac(`${view.conversation} (channel)`, messagesOf(view, view.account)),
    ax('Group', { desc: 'composer' }, ax('TextArea', { desc: DRAFTED }, axText(view.draft))),
    ...threadOf(view, slackListOnMac),
  ],
  win: (view) => [
    uiaButton(`User: ${view.account}`),
    uia(
      'Tree',
      { n: 'Channels and direct messages' },
      ...OTHER_PLACES.map((n) => uia('TreeItem', { n }, uiaText(n))),
    ),
    uia(
      'Group',
      { c: 'p-message_pane' },
      uiaText(BANNER),
      slackListOnWindows(`${view.conversation} (channel)`, messagesOf(view, view.account)),
      uia('Edit', { n: DRAFTED }, uiaText(view.draft)),
    ),
    ...threadOf(view, slackListOnWindows),
  ],
};

/** The pane beside the conversation. */
function threadOf({ conversation, thread, account }: View, list: typeof slackListOnMac): Element[] {
  if (thread.length === 0) return [];
  return [list(`Thread in ${conversation} (channel)`, messagesOf({ lines: thread }, account))];
}

/** Screen readers hear a message as one label, with whatever is shown beside the name. */
function discordMessages(view: View) {
  const EDITED_AT = 'Monday, March 9, 2026 at 14:03';
  return messagesOf(view, view.account).map(({ sender, body }) => ({
    label: `${sender} Role icon, Site crew , ${body} ${EDITED_AT} , Today at 14:02`,
    body,
    editedAt: EDITED_AT,
  }));
}

export const discord: PlayedApp = {
  titleOf: (conversation, unread) =>
    `${unread > 0 ? `(${unread}) ` : ''}#${conversation} | Quillmere - Discord`,
  mac: (view) => [
    ax('List', { desc: 'Channels' }, ...OTHER_PLACES.map(axText)),
    ax(
      'Group',
      { desc: 'User status and settings' },
      ax('Button', { desc: 'Manage profile and status' }),
      axText(view.account),
    ),
    ax(
      'List',
      { desc: `Messages in ${view.conversation}` },
      ...discordMessages(view).map(({ label, body, editedAt }) =>
        ax('Group', { title: label }, axText(body), axHeard(editedAt, '(edited)')),
      ),
    ),
    ax('TextArea', { desc: DRAFTED }, axText(view.draft)),
  ],
  win: (view) => [
    uia('List', { n: 'Channels' }, ...OTHER_PLACES.map(uiaText)),
    uia(
      'Group',
      { n: 'User status and settings' },
      uiaButton('Manage profile and status'),
      uiaText(view.account),
    ),
    uia(
      'List',
      { n: `Messages in ${view.conversation}` },
      uiaText(BANNER),
      ...discordMessages(view).map(({ label, body, editedAt }) =>
        uia('Group', { r: 'article', n: label }, uiaText(body), uiaHeard(editedAt, '(edited)')),
      ),
    ),
    uia('Edit', { n: DRAFTED }, uiaText(view.draft)),
  ],
};

/** The add-on finds the conversation's name, and keeps to its pane. No real window has been seen. */
export const whatsApp: PlayedApp = {
  titleOf: (_, unread) => (unread > 0 ? `(${unread}) WhatsApp` : 'WhatsApp'),
  win: (view) => [
    uiaText(view.conversation),
    uiaText(BANNER),
    ...view.lines.flatMap((line) => [line, 'Edited', '14:02'].map(uiaText)),
    uia('Edit', { n: DRAFTED }, uiaText(view.draft)),
  ],
};
