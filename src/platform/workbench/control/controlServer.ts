import { randomBytes, timingSafeEqual } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { messageOf } from '@workmosaic/shared';
import { replaceFileSync } from '../../../utils/atomicFile.ts';
import type { Desk } from '../desk.ts';
import { drawIcon } from '../drawnIcon.ts';
import { sendDocument, serveFile } from '../pageServer.ts';
import type { AgentPrompt } from '../playedAgents.ts';
import type { PlayedPush } from '../playedRepositories.ts';
import { openConversation, receiveLine, typeLine } from '../playedWindows/playedApps.ts';
import type { ScriptedDesktop } from '../scriptedDesktop.ts';
import type { PageInput, WorkbenchWindow } from '../window.ts';
import { type ControlAction, type ControlState, toTrayEntries, type Usage } from './controlState.ts';

export interface ControlNeeds {
  desktop: ScriptedDesktop;
  desk: Desk;
  headless: boolean;
  windows: readonly WorkbenchWindow[];
  /** The built control page. */
  folder: string;
  /** In the address, so that no other page or person on this machine can play the desktop. */
  key: string;
  browserCpuSeconds(): Promise<number>;
  /** As a click on the program's icon does. */
  openProgram(): void;
  openAddress(url: string): void;
  promptAgent(prompt: AgentPrompt): void;
  commitAndPush(push: PlayedPush): void;
}

/** Where the control page is found again after a restart. */
export interface ControlPlace {
  port: number;
  key: string;
  /** Where the program awaits browser extensions, once it does. */
  extensionPort?: number;
}

const ICON_PX = 40;
const FRAME_BOUNDARY = 'frame';
const FRAME_START = `--${FRAME_BOUNDARY}\r\nContent-Type: image/jpeg\r\n\r\n`;
const inputMethods: readonly string[] = ['dispatchMouseEvent', 'dispatchKeyEvent', 'insertText'];
/** Waits until an element with the attribute `elementtiming` is drawn, and tells when the first one was. */
const NOTED_PAINT = `new Promise((painted) => {
  new PerformanceObserver((list) => {
    painted(performance.timeOrigin + Math.min(...list.getEntries().map(({ startTime }) => startTime)));
  }).observe({ type: 'element', buffered: true });
})`;
const PLACE_FILE = 'control-page.json';

export function readControlPlace(dataFolder: string): ControlPlace {
  try {
    const place = JSON.parse(readFileSync(join(dataFolder, PLACE_FILE), 'utf8'));
    if (Number.isInteger(place.port) && /^[\w-]{16,}$/.test(place.key)) return place;
  } catch {
    // The first start, or a file that is no use any more.
  }
  return { port: 0, key: randomBytes(12).toString('base64url') };
}

export const controlAddress = (port: number, key: string) => `http://127.0.0.1:${port}/${key}/`;

export function writeControlPlace(dataFolder: string, place: ControlPlace): void {
  replaceFileSync(join(dataFolder, PLACE_FILE), JSON.stringify(place));
}

/** Shows everything around the program to the control page, and does what the person there does. */
export function createControlServer(needs: ControlNeeds) {
  const { desktop, desk, windows, folder } = needs;
  const watchers = new Set<ServerResponse>();
  // As the pages' own document, it stays the same while this process runs.
  const document = readFileSync(join(folder, 'index.html'), 'utf8');

  const windowOf = (id: number) => windows.find((window) => window.id === id);

  const readState = (): ControlState => ({
    os: desktop.os,
    headless: needs.headless,
    applications: [...desktop.applications.values()],
    front: desktop.front?.name ?? null,
    atKeyboard: desktop.atKeyboard,
    locked: desktop.locked,
    asleep: desktop.asleep,
    online: desktop.online,
    timeZone: desktop.timeZone,
    granted: desktop.granted,
    tray: { toolTip: desk.trayToolTip, items: toTrayEntries(desk.trayMenu) },
    notices: desk.notices.map(({ id, title, body, atMs, open }) => ({ id, title, body, atMs, open })),
    questions: desk.questions.map(({ answer: _, ...question }) => question),
    outside: desk.outside,
    windows: windows.map((window) => ({
      id: window.id,
      role: window.role,
      title: window.options.title,
      state: !window.isVisible() ? 'hidden' : window.isMinimized() ? 'minimized' : 'shown',
      paintedAtMs: window.paintedAtMs,
      size: window.contentSize(),
    })),
  });

  async function readUsage(): Promise<Usage> {
    const { user, system } = process.cpuUsage();
    return {
      cpuSec: (user + system) / 1e6,
      browserCpuSec: await needs.browserCpuSeconds(),
      memoryBytes: process.memoryUsage.rss(),
    };
  }

  let isShowing = false;
  const showChange = () => {
    if (isShowing || watchers.size === 0) return;
    isShowing = true;
    setImmediate(() => {
      isShowing = false;
      const event = `data: ${JSON.stringify(readState())}\n\n`;
      for (const watcher of watchers) watcher.write(event);
    });
  };
  desktop.on('changed', showChange);
  desk.onChange(showChange);

  const actions: { [A in ControlAction as A['do']]: (action: A) => void } = {
    front: ({ application }) => desktop.bringToFront(application),
    change: ({ application }) => void desktop.place(application),
    quit: ({ name }) => desktop.quit(name),
    type: () => desktop.setAtKeyboard(true),
    open: ({ conversation }) => openConversation(desktop, conversation),
    write: ({ line }) => typeLine(desktop, line),
    receive: ({ line }) => receiveLine(desktop, line),
    prompt: ({ prompt }) => needs.promptAgent(prompt),
    push: ({ push }) => needs.commitAndPush(push),
    leave: ({ forSec }) => desktop.setAtKeyboard(false, { forSec }),
    lock: ({ on }) => desktop.setLocked(on),
    sleep: ({ on }) => desktop.setAsleep(on),
    network: ({ on }) => desktop.setOnline(on),
    timeZone: ({ zone }) => desktop.setTimeZone(zone),
    grant: ({ permission, on }) => desktop.grant(permission, on),
    tray: ({ path }) => desk.clickTray(path),
    notice: ({ id }) => desk.clickNotice(id),
    answer: ({ id, button, path }) =>
      desk.questions.find((question) => question.id === id)?.answer(button, path),
    openProgram: needs.openProgram,
    openAddress: ({ url }) => needs.openAddress(url),
    closeWindow: ({ id }) => windowOf(id)?.close(),
    input({ id, input }) {
      const window = windowOf(id);
      if (!window || !inputMethods.includes(input.method)) return;
      if (needs.headless && !['mouseMoved', 'mouseWheel'].includes(String(input.params.type))) window.focus();
      const params = inPagePixels(input.params, window.getZoomFactor());
      window.command(`Input.${input.method}`, params).catch(() => undefined);
    },
    shutDown: () => desktop.shutDown(),
  };
  function act(action: ControlAction): void {
    // Without a display, whoever does something outside the program's windows has left them.
    if (needs.headless && action.do !== 'input') for (const window of windows) window.loseFocusTo(null);
    (actions[action.do] as (action: ControlAction) => void)(action);
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, key = '', ...rest] = new URL(request.url ?? '/', 'http://localhost').pathname.split('/');
    const path = rest.join('/');
    if (!isSame(key, needs.key)) return void response.writeHead(404).end();
    if (request.method === 'POST' && path === 'do') {
      act(JSON.parse(await readBody(request)) as ControlAction);
      return void response.writeHead(204).end();
    }
    if (path === 'state') {
      response.writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' });
      response.write(`data: ${JSON.stringify(readState())}\n\n`);
      watchers.add(response);
      response.on('close', () => watchers.delete(response));
      return;
    }
    if (path === 'usage') {
      response.setHeader('Content-Type', 'application/json').end(JSON.stringify(await readUsage()));
      return;
    }
    const iconOf = /^icon\/(.+)/.exec(path)?.[1];
    if (iconOf) {
      response.setHeader('Content-Type', 'image/png').setHeader('Cache-Control', 'max-age=86400');
      response.end(drawIcon(decodeURIComponent(iconOf), ICON_PX));
      return;
    }
    const headed = /^window-(\d+)\/heading$/.exec(path)?.[1];
    if (headed) {
      const heading = await windowOf(Number(headed))?.evaluate(`document.querySelector('h1')?.innerText`);
      return void response.end(String(heading ?? ''));
    }
    const noted = /^window-(\d+)\/noted-paint$/.exec(path)?.[1];
    if (noted) return void response.end(String(await windowOf(Number(noted))?.evaluate(NOTED_PAINT)));
    const watched = /^window-(\d+)$/.exec(path)?.[1];
    if (watched) {
      const window = windowOf(Number(watched));
      if (!window) return void response.writeHead(404).end();
      response.writeHead(200, { 'Content-Type': `multipart/x-mixed-replace; boundary=${FRAME_BOUNDARY}` });
      response.write(FRAME_START);
      response.on(
        'close',
        window.watch((frame) => writeFrame(response, frame)),
      );
      return;
    }
    if (path === '') sendDocument(response, document);
    else serveFile(folder, path, response);
  }

  return {
    showChange,
    answer(request: IncomingMessage, response: ServerResponse): void {
      answer(request, response).catch((error: unknown) => {
        const message = messageOf(error);
        if (!response.headersSent) response.writeHead(400, { 'Content-Type': 'text/plain' });
        response.end(message);
      });
    },
  };
}

/** The person points into the window; a zoomed page has other pixels. */
function inPagePixels(params: PageInput['params'], zoom: number): PageInput['params'] {
  const { x, y } = params as { x?: number; y?: number };
  return x === undefined || y === undefined ? params : { ...params, x: x / zoom, y: y / zoom };
}

/** A picture that replaces the one before: browsers show such an answer as a film. */
function writeFrame(response: ServerResponse, frame: Uint8Array): void {
  // A viewer on a slow line misses pictures; the newest ones never queue up here.
  if (response.writableNeedDrain) return;
  response.write(frame);
  // Browsers show a picture once the next one has begun.
  response.write(`\r\n${FRAME_START}`);
}

function isSame(given: string, wanted: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(wanted)];
  return a.length === b.length && timingSafeEqual(a, b);
}

async function readBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks).toString('utf8');
}
