import { createInterface } from 'node:readline';
import { parseArgs } from 'node:util';
import { ScriptedExtension, type Visit } from '../src/localServer/testing/scriptedExtension.ts';

/** Plays the browser extension against the running program: `npm run extension -- --browser Firefox`. */
const HELP = `Type an address and a title to open a page; the visit is reported when you open the next one.
  https://docs.example.com/plan Quarterly plan
  leave                        end the visit
  block https://news.example   report a blocked page
  unblock                      spend one of the day's unblocks
  quit`;

const { values } = parseArgs({
  options: { browser: { type: 'string', default: 'Google Chrome' }, port: { type: 'string' } },
});

const extension = await ScriptedExtension.connect({
  browser: values.browser,
  ports: values.port ? [Number(values.port)] : undefined,
}).catch((error: Error) => {
  console.error(`${error.message}. Start the program first.`);
  process.exit(1);
});
console.log(`Connected as the extension of ${extension.resolvedBrowser}.\n${HELP}`);

let page: Omit<Visit, 'endMs'> | null = null;

async function leavePage(): Promise<void> {
  if (!page) return;
  const endMs = Date.now();
  await extension.visit({ ...page, endMs });
  console.log(`Reported ${Math.round((endMs - page.startMs) / 1000)} s on ${page.url}`);
  page = null;
}

extension.onMessage(({ event, payload }) => {
  if (event === 'settings:fullState')
    console.log('Settings changed:', JSON.stringify(payload.data).slice(0, 200));
  if (event === 'auth:sessionPush') console.log(payload.session ? 'Signed in.' : 'Signed out.');
  if (event === 'window:claimFocus') void extension.claimWindow(payload.claimId);
});
extension.onDisconnect(() => {
  console.log('The program has ended.');
  process.exit(0);
});

for await (const line of createInterface({ input: process.stdin })) {
  const [word, ...rest] = line.trim().split(/\s+/);
  if (word === 'quit') break;
  if (word === 'block' && URL.canParse(rest[0])) await extension.block(rest[0]);
  else if (word === 'unblock') await extension.spendUnblock();
  else if (word === 'leave') await leavePage();
  else if (URL.canParse(word)) {
    await leavePage();
    page = { url: word, title: rest.join(' '), startMs: Date.now() };
  } else if (word) console.log(HELP);
}
await leavePage();
await extension.disconnect();
