import { ax, axText, BANNER, messagesOf, OTHER_PLACES, type PlayedApp, uia, uiaText } from './elements.ts';

const TIME = '9:41 AM';

export const slack: PlayedApp = {
  titleOf: (conversation) => `${conversation} (Channel) - Quillmere - Slack`,
  mac: (view) => [
    ax('PopUpButton', { desc: `User: ${view.account}` }),
    ax('Outline', { desc: 'Channels and direct messages' }, ...OTHER_PLACES.map(axText)),
    ax(
      'List',
      { desc: `${view.conversation} (channel)` },
      ...messagesOf(view, view.account).map(({ sender, body }) =>
        ax(
          'Group',
          {},
          ax('Button', { title: sender }),
          ax('Link', { desc: `Today at ${TIME}` }, axText(TIME)),
          axText(body),
          ax('Group', { desc: 'Message actions' }, ax('Button', { title: 'Add reaction' })),
        ),
      ),
    ),
    ax('Group', { desc: 'composer' }, ax('TextArea', { value: view.draft }, axText(view.draft))),
  ],
  win: (view) => [
    uia('Button', { n: `User: ${view.account}` }),
    uia('Tree', {}, ...OTHER_PLACES.map((n) => uia('TreeItem', { n }))),
    uia(
      'Group',
      { c: 'p-message_pane' },
      uiaText(BANNER),
      ...messagesOf(view, view.account).map(({ sender, body }) =>
        uia(
          'Document',
          { c: 'c-message_kit__background' },
          uia('Button', { n: sender, c: 'c-message__sender_button' }),
          uia('Hyperlink', { n: TIME }),
          uia('Group', { c: 'p-rich_text_section' }, uiaText(body)),
        ),
      ),
      uia('Edit', { n: 'Message' }, uiaText(view.draft)),
    ),
  ],
};

export const discord: PlayedApp = {
  titleOf: (conversation) => `#${conversation} | Quillmere - Discord`,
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
      ...messagesOf(view, view.account).map(({ sender, body }) =>
        ax('Group', { title: `${sender} , ${body} , ${TIME}` }, axText(body)),
      ),
    ),
    ax('TextArea', { value: view.draft }),
  ],
  win: (view) => [
    uia(
      'Group',
      { n: 'User status and settings' },
      uia('Button', { n: 'Manage profile and status' }),
      uiaText(view.account),
    ),
    uia(
      'List',
      { n: `Messages in ${view.conversation}` },
      uiaText(BANNER),
      ...messagesOf(view, view.account).map(({ sender, body }) =>
        uia('Group', { r: 'article', n: `${sender} , ${body} , ${TIME}` }, uiaText(body)),
      ),
    ),
    uia('Edit', { n: 'Message' }, uiaText(view.draft)),
  ],
};

/** Read as flat text only; the add-on finds the conversation's name. */
export const whatsApp: PlayedApp = { titleOf: () => 'WhatsApp' };
