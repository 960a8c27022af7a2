import { type KeyboardEvent, type MouseEvent, useRef, useState, type WheelEvent } from 'react';
import { Button, Segments } from '../../../../ui/kit/index.ts';
import type { PageInput } from '../../window.ts';
import type { ShownWindow } from '../controlState.ts';
import { Section } from './Section.tsx';
import { act } from './useControl.ts';

/** The program's windows on a computer without a display: seen and used through this page. */
export function LiveWindows({ windows }: { windows: ShownWindow[] }) {
  const [chosen, choose] = useState<number | null>(null);
  const seen = windows.filter(({ state }) => state === 'shown');
  const window = seen.find(({ id }) => id === chosen) ?? seen.at(-1);
  const wayOut = useRef<HTMLButtonElement>(null);
  return (
    <Section
      title="Its windows"
      note={`This computer has no display; click and type here. ${LEAVING_KEY} leaves the window.`}
    >
      {seen.length > 1 && window && (
        <Segments
          label="Window"
          value={String(window.id)}
          options={seen.map(({ id, title }) => ({ value: String(id), label: title }))}
          onChange={(id) => choose(Number(id))}
        />
      )}
      {window ? (
        <>
          <LiveWindow key={window.id} window={window} onLeave={() => wayOut.current?.focus()} />
          <div>
            <Button ref={wayOut} onClick={() => act({ do: 'closeWindow', id: window.id })}>
              Close this window
            </Button>
          </div>
        </>
      ) : (
        <div className="flex flex-col items-start gap-3">
          <p className="text-soft">No window is open. Workmosaic goes on in the background.</p>
          <Button onClick={() => act({ do: 'openProgram' })}>Open Workmosaic</Button>
        </div>
      )}
    </Section>
  );
}

/** All other keys go to the window, Tab and Escape among them. */
const LEAVING_KEY = 'F6';
const buttons = ['left', 'middle', 'right'];

interface LiveWindowProps {
  window: ShownWindow;
  onLeave: () => void;
}

function LiveWindow({ window: { id, title, size }, onLeave }: LiveWindowProps) {
  const picture = useRef<HTMLImageElement>(null);
  const send = (method: PageInput['method'], params: PageInput['params']) =>
    act({ do: 'input', id, input: { method, params } });

  const mouse = (type: string, event: MouseEvent, more: object = {}) => {
    const place = picture.current!.getBoundingClientRect();
    send('dispatchMouseEvent', {
      type,
      x: ((event.clientX - place.left) / place.width) * size.width,
      y: ((event.clientY - place.top) / place.height) * size.height,
      modifiers: modifiersOf(event),
      ...more,
    });
  };
  const press = (type: string) => (event: MouseEvent) => {
    picture.current!.parentElement!.focus({ preventScroll: true });
    event.preventDefault();
    mouse(type, event, { button: buttons[event.button] ?? 'none', clickCount: Math.max(1, event.detail) });
  };
  const key = (type: string) => (event: KeyboardEvent) => {
    // The clipboard is this page's, which hands its text over when it is pasted.
    if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'v') return;
    event.preventDefault();
    const { key: name, code, keyCode } = event;
    if (name === LEAVING_KEY) return type === 'keyDown' ? onLeave() : undefined;
    const text = name === 'Enter' ? '\r' : name.length === 1 && !event.ctrlKey && !event.metaKey ? name : '';
    send('dispatchKeyEvent', {
      type,
      key: name,
      code,
      windowsVirtualKeyCode: keyCode,
      modifiers: modifiersOf(event),
      ...(type === 'keyDown' && text && { text }),
    });
  };

  return (
    <div
      role="application"
      aria-label={title}
      aria-keyshortcuts={LEAVING_KEY}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: keys go on to the window
      tabIndex={0}
      onMouseDown={press('mousePressed')}
      onMouseUp={press('mouseReleased')}
      onMouseMove={(event) => mouse('mouseMoved', event, { buttons: event.buttons })}
      onWheel={(event: WheelEvent) =>
        mouse('mouseWheel', event, { deltaX: event.deltaX, deltaY: event.deltaY })
      }
      onContextMenu={(event) => event.preventDefault()}
      onKeyDown={key('keyDown')}
      onKeyUp={key('keyUp')}
      onPaste={(event) => send('insertText', { text: event.clipboardData.getData('text') })}
      className="overflow-hidden rounded-control border border-line"
    >
      <img
        ref={picture}
        src={`window-${id}`}
        alt=""
        draggable={false}
        className="block w-full"
        style={{ aspectRatio: `${size.width} / ${size.height}` }}
      />
    </div>
  );
}

function modifiersOf(event: {
  altKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
}): number {
  return (
    Number(event.altKey) + 2 * Number(event.ctrlKey) + 4 * Number(event.metaKey) + 8 * Number(event.shiftKey)
  );
}
