/** One thing that the support assistant can explain. */
export interface HelpTopic {
  /** The beginnings of words that point to it. A hyphen joins words that do so only together. */
  cues: string;
  answer: string;
  navigate?: { path: string; tab?: string };
}

const settings = (tab: string) => ({ path: 'settings', tab });
const blocks = (tab: string) => ({ path: '/blocks', tab });

/** Of two topics that fit a question equally well, the earlier is taken: the narrow ones come first. */
export const HELP_TOPICS: readonly HelpTopic[] = [
  {
    cues: 'schedul weekend weekday evening',
    answer:
      'Open **Blocks**, then **Block Settings**. Turn the schedule on and choose its days and hours. Outside them nothing is blocked, and your time is still tracked.',
    navigate: blocks('settings'),
  },
  {
    cues: 'lockdown strict friendly phrase',
    answer:
      '**Friendly** sends a notification, **Strict** covers the distraction, and **Lockdown** also makes you type a phrase before you weaken anything. Choose in **Block Settings**.',
    navigate: blocks('settings'),
  },
  {
    cues: 'allow unblock whitelist mistake',
    answer:
      'Add the app or site under **Blocks > Allowed**, and it is left alone. To pass just once, use the buttons of the blocker; each use costs one of the day’s unblocks.',
    navigate: blocks('allowed'),
  },
  {
    cues: 'streak statistic stats',
    answer:
      'Your streak counts the days on which you kept within your unblocks. **Statistics** shows it beside a calendar of what was blocked.',
    navigate: blocks('statistics'),
  },
  {
    cues: 'exclud exclusion hide ignore',
    answer:
      'Under **Settings > System** you decide what Workmosaic may read, and which sites and apps are *excluded*: no time is recorded for those, and they never appear on your timeline.',
    navigate: settings('system'),
  },
  {
    cues: 'delet eras',
    answer:
      'A recorded task can be renamed, not deleted; it lies on this computer. What you *exclude* under **Settings > System** is no longer recorded. To have your account deleted, press **Bug Report** and choose the topic **Account question**.',
    navigate: settings('system'),
  },
  {
    cues: 'screen screenshot snapshot video record camera',
    answer:
      'Workmosaic never records video. **Include window snapshots** under **Settings > System** is off until you turn it on. Then it takes a snapshot of the front window every few minutes at most, reads the text on it and discards the image.',
    navigate: settings('system'),
  },
  {
    cues: 'read message chat conversation note typ keystroke keyboard keylog',
    answer:
      'Chats and notes are read only while **Include app content** or **Include window snapshots** is on under **Settings > System**; both are off at first. On web pages, the browser extension reads parts of the page and of what you write there. All of it helps to name your tasks. What you *exclude* is not read at all.',
    navigate: settings('system'),
  },
  {
    cues: 'data stor cloud server upload leav collect send sent shar privat privacy secur encrypt sell secret',
    answer:
      'Your history stays **on this computer**. To name your tasks, Workmosaic sends its servers the apps, window titles and parts of the web pages that you use, and what is switched on under **Settings > System**. The daily email and a team that you join get your tasks too. The privacy policy is under **Settings > Account**.',
    navigate: settings('system'),
  },
  {
    cues: 'pause stop resume',
    answer:
      'Press **Pause** at the top of the window, or choose **Pause tracking** from the tray icon. Tracking resumes by itself when the time is up.',
    navigate: { path: '/' },
  },
  {
    cues: 'extension browser chrome safari firefox edge brave',
    answer:
      'Websites are tracked and blocked through the browser extension. **Settings > Extensions** shows where it is connected, and installs it where it is missing.',
    navigate: settings('extensions'),
  },
  {
    cues: 'jira linear github attio ticket integrat',
    answer:
      'Connect Jira, Linear, GitHub or Attio under **Settings > Integrations**, and your tasks are linked to the tickets assigned to you. Nothing is written to them.',
    navigate: settings('integrations'),
  },
  {
    cues: 'claude mcp cursor chatgpt',
    answer:
      'Use **Connect your AI** under **Settings > System**. Your AI app can then answer questions about your time, read from this computer.',
    navigate: settings('system'),
  },
  {
    cues: 'permission accessib notif empty missing nothing',
    answer:
      'Your first task can take up to an hour to appear. If none does, look at **Settings > System**: on macOS, tracking needs the **Accessibility** permission. Notifications are switched there too.',
    navigate: settings('system'),
  },
  {
    cues: 'email mail recap daily',
    answer:
      'The daily recap arrives each morning with what you got done the day before. Choose its hour, or turn it off, under **Settings > Personalization**.',
    navigate: settings('personalization'),
  },
  {
    cues: 'theme dark light appearance meme',
    answer: 'The theme and the style of the blocker are under **Settings > Personalization**.',
    navigate: settings('personalization'),
  },
  {
    cues: 'label name renam wrong context profile',
    answer:
      'Open a task on the timeline to rename it. For better names from the start, write a few lines of **work context** under **Settings > Personalization**.',
    navigate: settings('personalization'),
  },
  {
    cues: 'team invit colleague manager client member report creat join leav',
    answer: 'Create a team, answer an invitation or leave a team under **Settings > Team**.',
    navigate: settings('team'),
  },
  {
    cues: 'devic sync laptop computers',
    answer:
      'Your settings follow your account to every computer on which you sign in. The history stays on the computer that recorded it.',
  },
  {
    cues: 'account sign login logout onboarding',
    answer: 'Sign in or out, or go through the first steps again, under **Settings > Account**.',
    navigate: settings('account'),
  },
  {
    cues: 'quit exit version',
    answer:
      '**Settings > General** shows the version and quits Workmosaic completely. Quitting resets your streak.',
    navigate: settings('general'),
  },
  {
    cues: 'bug crash broken feedback report problem',
    answer: 'Press **Bug Report** at the bottom of the sidebar and tell us what happened.',
  },
  {
    cues: 'block distract social youtube reddit twitter instagram',
    answer:
      'Under **Blocks > Blocked** you can block whole sites and apps, or describe content in your own words, like *celebrity gossip*, to block it on any website.',
    navigate: blocks('blocked'),
  },
  {
    cues: 'copy export markdown timesheet',
    answer:
      'The copy button at the top of the **Timeline** copies a day as Markdown, and in the **Tasks** view what got done in a week.',
    navigate: { path: '/calendar' },
  },
  {
    cues: 'start begin timer manual',
    answer:
      'There is nothing to start. Workmosaic notices which app or page is in front while you work, and names your tasks on the **Timeline**.',
    navigate: { path: '/calendar' },
  },
  {
    cues: 'timeline calendar yesterday week hours history done task',
    answer:
      'The **Timeline** shows your days and weeks, and its **Tasks** view what got done. Press a block to see what it was made of.',
    navigate: { path: '/calendar' },
  },
  {
    cues: 'see can-see who-can-see boss employer manager colleague coworker team others spy',
    answer:
      'Other people see nothing until you join a team. From that day on, its owner and managers get your tasks, and whether tracking is on. **See what they see** under **Settings > Team** shows you each day as they get it.',
    navigate: settings('team'),
  },
];
