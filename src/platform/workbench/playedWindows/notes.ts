import { ax, axText, OTHER_PLACES, type PlayedApp, uia, uiaText } from './elements.ts';

export const obsidian: PlayedApp = {
  titleOf: (note) => `${note} - Quillmere - Obsidian v1.8.4`,
  isNote: true,
  mac: ({ conversation, lines }) => [
    ax('Group', { desc: 'Files' }, ...OTHER_PLACES.map(axText)),
    ax('TextArea', { value: conversation }),
    ax('TextArea', { value: lines.join('\n') }, ...lines.map(axText)),
  ],
  win: ({ lines }) => [
    uia('Group', { c: 'status-bar' }, uiaText(`${lines.join(' ').match(/\S+/g)?.length ?? 0} words`)),
    uia(
      'Group',
      { c: 'workspace-leaf mod-active' },
      uia('Edit', { c: 'cm-content' }, ...lines.map((line) => uia('Group', { c: 'cm-line' }, uiaText(line)))),
    ),
  ],
};

export const notion: PlayedApp = {
  titleOf: (page) => page,
  isNote: true,
  mac: ({ title, lines }) => [
    ax(
      'WebArea',
      { title },
      ax('Group', { desc: 'Sidebar' }, ...OTHER_PLACES.map(axText)),
      ax('Heading', { title }, axText(title)),
      ...lines.map((value) => ax('TextArea', { value }, axText(value))),
    ),
  ],
};
