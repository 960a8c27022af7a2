import { RELEASES_PAGE_URL } from '../product/index.ts';

/** The notes of the release that `patchNotesVersion` in package.json names. Each device shows them once. */
export const RELEASE_NOTES =
  `Workmosaic 0.1.0 turns your working day into a timeline of named tasks, and tells you what got done.

### What got done each day
- Once a day is over, **Work done** lists what you finished and what moved forward, with the places where it happened.
- Copy a day, or the tasks of a week, from the **Timeline** as Markdown: for a report or for your AI.

### Better task labels
- Tasks are named from the apps and sites you use. In **Settings > System** you choose what else may help: coding assistant history, app content and the code you shipped.
- A few lines of **work context** put the names in your terms. Workmosaic also suggests projects and people it has noticed, and keeps only those you confirm.
- Connect Jira, Linear, GitHub or Attio to link your time to your tickets. Nothing is written to them.

### The daily email
- A recap of the day before arrives each morning. Choose the hour, or turn it off, in **Settings > Personalization**.

### Teams and client reports
- Share your days with your team. They are encrypted on your computer for the team's owner and managers.
- Owners and managers can set up recurring reports for clients.

### Focus and privacy
- Block sites, apps or kinds of content during the hours you choose.
- Pause tracking at any time, or exclude sites and apps for good.
- Ask your AI about your time: **Connect your AI** serves your history from this computer.

### Getting the update
Workmosaic updates itself. On macOS it needs the Accessibility permission. See [all releases](${RELEASES_PAGE_URL}).
`.replaceAll('\n', '\r\n');
