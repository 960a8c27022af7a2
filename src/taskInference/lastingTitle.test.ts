import { expect, it } from 'vitest';
import { isSameTitle, lastingTitle } from './lastingTitle.ts';

/** Titles of one window that shows the same thing; the last is of another thing. */
const WINDOWS: readonly (readonly string[])[] = [
  // Mail
  ['Offer - Message (HTML)', 'Offer - Message (HTML)  (Not Responding)', 'Lease - Message (HTML)'],
  [
    'Posteingang - Ada - Outlook',
    'Posteingang - Ada - Outlook (Keine Rückmeldung)',
    'Kalender - Ada - Outlook',
  ],
  ['1 Erinnerung(en)', '3 Erinnerung(en)', 'Erinnerung an Ada'],
  ['Inbox – 1,204 messages', 'Inbox – 1,206 messages, 3 unread', 'Acme – 12 messages'],
  ['Posteingang – 2.732 E-Mails', 'Posteingang (3 ungelesen)', 'Acme – 12 E-Mails'],
  ['Entrada – 1204 mensajes', 'Entrada – 15 mensajes', 'Acme – 15 mensajes'],
  ['受信トレイ（13） - Ada', '受信トレイ - Ada', '送信済み - Ada'],
  // Chats
  ['(3) Chat | Ben | Teams', 'Chat | Ben | Teams', '3 unread - Chat | Ben | Teams', 'Chat | Mara | Teams'],
  [
    '(12) ● design - Acme - Slack',
    'design - Acme - Slack',
    '(3) design - Acme - Slack',
    'sales - Acme - Slack',
  ],
  ['general - Acme - 2 neue Elemente - Slack', '! general - Acme - Slack', 'sales - Acme - Slack'],
  ['general - Acme - 新しいアイテム 3 件 - Slack', '* general - Acme - Slack', 'sales - Acme - Slack'],
  ['Acme | 20+ non lus | Chat', 'Acme | Chat', 'Beta | Chat'],
  ['Ben – (3)', 'Ben – (3440)', 'Ben', 'Mara – (3)'],
  ['Element [3] | Ben', 'Element * | Ben', '(•) Element | Ben', 'Element | Ben', 'Element | Mara'],
  ['Offer - Message (HTML)  (Read-Only)', 'Offer - Message (HTML)', 'Lease - Message (HTML)'],
  // Folders, machines and files
  [
    'Plans and 1 more tab - Files',
    'Plans and 12 more tabs - Files',
    'Plans - Files',
    'Offers and 2 more tabs - Files',
  ],
  ['Piani e altre 2 schede - Esplora file', 'Piani - Esplora file', 'Offerte - Esplora file'],
  ['acme — -zsh — 80×24', 'acme — -zsh — 120×40', 'beta — -zsh — 80×24'],
  ['Web [Running] - VM', 'Web [wird ausgeführt] - VM : 1', 'Mail [Running] - VM'],
  ['web1 - PuTTY (inactive)', 'web1 - PuTTY', 'web2 - PuTTY'],
  ['Shop - [Invoice (Saving...)]', 'Shop - [Invoice]', 'Shop - [Order]'],
  ['Shop.sql - DB1 (ada (52))', 'Shop.sql - DB1 (ada (57))', 'Staff.sql - DB1 (ada (52))'],
  ['Plan — Edited', '● Plan', 'Plan*', 'Costs — Edited'],
  ['Lease – Seite 3 von 20', 'Lease – Seite 4 von 20', 'Offer – Seite 4 von 20'],
  // Progress and time
  ['12% 0:07 Extracting Acme.zip', '82% 1:10 Extracting Acme.zip', '12% Extracting Beta.zip'],
  ['%12 tamamlandı', '%82 tamamlandı', 'Kopyala'],
  ['24:59 - Focus', '03:12 - Focus', '04:59 - Break'],
  ['Download - 3.2 MB of 10 MB', 'Download - 4.1 MB of 10 MB', 'Upload - 1 MB of 10 MB'],
  // What names something
  ...[
    ['2025', '2026'],
    ['4711', '4712'],
    ['4711 Acme', '4712 Acme'],
    ['Books [Acme Ltd] - Sales', 'Books [Beta Ltd] - Sales'],
    ['会計 - 1001 北風 - 売上', '会計 - 1002 南風 - 売上'],
    ['Books - 10001 Acme Ltd - Sales', 'Books - 10002 Acme Ltd - Sales'],
    ['Invoice 13 - Ada', 'Invoice 14 - Ada'],
    ['Order - 1001 · Acme', 'Order - 1003 · Acme'],
    ['Printer [4711] - Mail', 'Printer [4712] - Mail'],
    ['[Acme] Offer', '[Beta] Offer'],
    ['General (Acme) | Teams', 'General (Beta) | Teams'],
    ['Acme (47/26) - Files', 'Acme (48/26) - Files'],
    ['Costs (2025) - Mail', 'Costs (2026) - Mail'],
    ['3 questions - Mail', '2 offers - Mail'],
    ['01 offers', '02 offers'],
    ['10.0.0.5 - Remote', '10.0.0.6 - Remote'],
    ['Flats - 12 rue Pasteur - Rent', 'Flats - 14 rue Pasteur - Rent'],
    ['Acme (N:) - Files', 'Acme (O:) - Files'],
  ],
];

it.each(WINDOWS.map((titles) => [titles.slice(0, -1), titles.at(-1)!] as const))(
  'takes %j for one thing, and "%s" for another',
  (same, other) => {
    expect(new Set(same.map(lastingTitle)).size).toBe(1);
    expect(isSameTitle(same[0], other)).toBe(false);
  },
);

it.each([
  ...['#general - Slack', 'Ada  | plans – Signal', 'Trip: 2 + 3 (old)', 'Call at 10:30 with Ben'],
  ...['SELECT * FROM orders', ''],
])('leaves "%s" as it is, by which people have bindings', (title) => {
  expect(lastingTitle(title)).toBe(title);
});

it('takes what is no title for an empty one', () => {
  expect([null, 3, ' (3) '].map(lastingTitle)).toEqual(['', '', '(3)']);
});
