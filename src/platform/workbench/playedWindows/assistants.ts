import {
  ax,
  axText,
  BANNER,
  messagesOf,
  OTHER_PLACES,
  type PlayedApp,
  uia,
  uiaText,
  type View,
  YOU,
} from './elements.ts';

function turnsOf(view: View, assistantHeading: string) {
  return messagesOf(view).map(({ sender, body }, index, all) => ({
    heading: sender === YOU ? 'You said:' : assistantHeading,
    isReply: sender !== YOU,
    article: `Message ${index + 1} of ${all.length}`,
    body,
  }));
}

export const claude: PlayedApp = {
  titleOf: () => 'Claude',
  assistant: 'Claude',
  mac: (view) => [
    ax(
      'WebArea',
      { title: view.conversation ? `${view.conversation} - Claude` : 'Claude' },
      ax('Group', { desc: 'Sidebar' }, ...OTHER_PLACES.map(axText)),
      ax(
        'Group',
        { desc: 'Chat messages' },
        ...turnsOf(view, 'Claude responded:').map(({ heading, article, body }) =>
          ax(
            'Group',
            { desc: article },
            ax('Heading', { title: `${heading} ${body}` }, axText(`${heading} ${body}`)),
            axText(body),
            ax('Toolbar', { desc: 'Message actions' }, axText('just now')),
          ),
        ),
        ax('TextArea', { value: view.draft }, axText(view.draft)),
      ),
    ),
  ],
  win: (view) => [
    uia('Group', { n: 'Sidebar' }, ...OTHER_PLACES.map((n) => uia('Button', { n }))),
    uia(
      'Group',
      { n: 'Primary pane' },
      uia('Button', { n: view.conversation ? `${view.conversation}, rename chat` : 'New chat' }),
      uiaText(BANNER),
      uia(
        'Group',
        { n: 'Chat messages' },
        ...turnsOf(view, 'Claude responded:').map(({ heading, article, body }) =>
          uia(
            'Group',
            { r: 'article', n: article },
            uia('Text', { r: 'heading', n: heading }),
            uiaText(body),
          ),
        ),
      ),
      uia('Edit', { n: 'Write your prompt' }, uiaText(view.draft)),
    ),
  ],
};

export const chatGpt: PlayedApp = {
  titleOf: () => 'ChatGPT',
  assistant: 'ChatGPT',
  mac: (view) => [
    ax('Group', { desc: 'Sidebar' }, ...OTHER_PLACES.map(axText)),
    ax(
      'Group',
      {},
      ax('Button', { title: view.conversation }),
      ax('PopUpButton', { desc: 'Chat actions' }),
      ax('Button', { desc: 'Share' }),
    ),
    ...turnsOf(view, 'ChatGPT said:').flatMap(({ heading, body }) => [
      ax('Heading', { title: heading }, axText(heading)),
      axText(body),
    ]),
    ax('TextArea', { value: view.draft }, axText(view.draft)),
  ],
  win: (view) => [
    ...['Hide sidebar', view.conversation, 'Chat actions', 'Share'].map((n) => uia('Button', { n })),
    uiaText(BANNER),
    uia(
      'Group',
      {},
      ...turnsOf(view, 'ChatGPT said:').flatMap(({ heading, isReply, body }) => [
        uia('Text', { r: 'heading', n: heading }),
        uiaText(body),
        uia('Button', { n: isReply ? 'Read aloud' : 'Edit message' }),
      ]),
    ),
    uia('Edit', { n: 'Ask anything' }, uiaText(view.draft)),
  ],
};
