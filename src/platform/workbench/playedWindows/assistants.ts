import {
  ax,
  axButton,
  axText,
  BANNER,
  type Element,
  messagesOf,
  OTHER_PLACES,
  type PlayedApp,
  uia,
  uiaButton,
  uiaText,
  type View,
  YOU,
} from './elements.ts';

/** An answer opens with how long it took. */
const THOUGHT = 'Thought for 13s';

function turnsOf(view: View, headingOf: (sender: string) => string) {
  return messagesOf(view).map(({ sender, body }, index, all) => {
    const isReply = sender !== YOU;
    return {
      heading: isReply ? headingOf(sender) : 'You said:',
      isReply,
      article: `Message ${index + 1} of ${all.length}`,
      texts: isReply ? [THOUGHT, body] : [body],
    };
  });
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
        ...turnsOf(view, () => 'Claude responded:').map(({ heading, article, texts }) => {
          const opening = `${heading} ${texts.at(-1)}`;
          return ax(
            'Group',
            { desc: article },
            ax('Heading', { title: opening }, axText(opening)),
            ...texts.map(axText),
            ax('Toolbar', { desc: 'Message actions' }, axText('just now')),
          );
        }),
        ax('TextArea', { value: view.draft }, axText(view.draft)),
      ),
    ),
  ],
  win: (view) => [
    uia('Group', { n: 'Sidebar' }, ...OTHER_PLACES.map((n) => uiaButton(n))),
    uia(
      'Group',
      { n: 'Primary pane' },
      uiaButton(view.conversation ? `${view.conversation}, rename chat` : 'New chat'),
      uiaText(BANNER),
      uia(
        'Group',
        { n: 'Chat messages' },
        ...turnsOf(view, () => 'Claude responded:').map(({ heading, article, texts }) =>
          uia(
            'Group',
            { r: 'article', n: article },
            uia('Text', { r: 'heading', n: heading }),
            ...texts.map(uiaText),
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
      axButton(view.conversation),
      ax('PopUpButton', { desc: 'Chat actions' }),
      ax('Button', { desc: 'Share' }),
    ),
    ...turnsOf(view, (sender) => `${sender} said:`).map(({ heading, texts }) =>
      ax('Group', {}, ax('Heading', { title: heading }, axText(heading)), ...texts.map(axText)),
    ),
    ax('TextArea', { value: view.draft }, axText(view.draft)),
  ],
  win: (view) => [
    ...['Hide sidebar', view.conversation, 'Chat actions', 'Share'].map((n) => uiaButton(n)),
    uiaText(BANNER),
    uia(
      'Group',
      {},
      ...turnsOf(view, (sender) => `${sender} said:`).flatMap(({ heading, isReply, texts }): Element[] => [
        uia('Text', { r: 'heading', n: heading }),
        ...texts.map(uiaText),
        uiaButton(isReply ? 'Read aloud' : 'Edit message'),
      ]),
    ),
    uia('Edit', { n: 'Ask anything' }, uiaText(view.draft)),
  ],
};
