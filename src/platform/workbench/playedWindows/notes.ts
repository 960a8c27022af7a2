import { ax, axText, OTHER_PLACES, type PlayedApp, uia, uiaButton, uiaText } from './elements.ts';

export const obsidian: PlayedApp = {
  titleOf: (note) => `${note} - Quillmere - Obsidian v1.8.4`,
  isNote: true,
  mac: ({ conversation, lines }) => [
    ax('Group', { desc: 'Files' }, ...OTHER_PLACES.map(axText)),
    ax('TextArea', { value: conversation }),
    ax('TextArea', { value: lines.join('\n') }, ...lines.map(axText)),
  ],
  win: ({ lines }) => [
    uia('Group', { c: 'nav-files-container' }, ...OTHER_PLACES.map(uiaText)),
    uia('Group', { c: 'status-bar' }, uiaText(`${lines.join(' ').match(/\S+/g)?.length ?? 0} words`)),
    uia(
      'Group',
      { c: 'workspace-leaf mod-active' },
      uia('Edit', { c: 'cm-content' }, ...lines.map((line) => uia('Group', { c: 'cm-line' }, uiaText(line)))),
    ),
  ],
};

const BLOCK = 'Start typing to edit text';

/** On a page that can be edited, headings have no title, only a text. */
export const notion: PlayedApp = {
  titleOf: (page) => page,
  isNote: true,
  mac: ({ title, lines }) => [
    ax(
      'WebArea',
      { title },
      ax('Group', { desc: 'Sidebar' }, ...OTHER_PLACES.map(axText)),
      ax('Heading', { value: title }, axText(title)),
      ...lines.map((value) => ax('TextArea', { desc: BLOCK, value }, axText(value))),
    ),
  ],
  win: ({ title, lines }) => [
    uia('Group', { n: 'Sidebar' }, ...OTHER_PLACES.map(uiaText)),
    uia('Text', { r: 'heading' }, uiaText(title)),
    ...lines.map((line) => uia('Edit', { n: BLOCK }, uiaText(line))),
  ],
};

/** The new Outlook, with a mail open and an answer begun. No real window has been seen. */
export const outlook: PlayedApp = {
  titleOf: (_, unread) => `${unread > 0 ? `(${unread}) ` : ''}Mail - Ada Lind - Outlook`,
  isNote: true,
  win: ({ conversation, lines, draft }) => [
    ...['New mail', 'Reply all'].map((n) => uiaButton(n)),
    uiaText(conversation),
    ...lines.map(uiaText),
    uia('Edit', { n: 'Message body' }, uiaText(draft)),
  ],
};
