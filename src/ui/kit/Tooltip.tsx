import { Tooltip as Primitive } from 'radix-ui';
import { type FocusEvent, type ReactNode, useEffect } from 'react';

let isMovingByKey = false;

/** Notes while a key is down that moves the focus. */
function watchKeys(): () => void {
  const onKeyDown = ({ key }: KeyboardEvent) => {
    isMovingByKey = key === 'Tab' || key.startsWith('Arrow');
  };
  const stop = () => {
    isMovingByKey = false;
  };
  window.addEventListener('keydown', onKeyDown, true);
  window.addEventListener('keyup', stop, true);
  window.addEventListener('blur', stop);
  return () => {
    window.removeEventListener('keydown', onKeyDown, true);
    window.removeEventListener('keyup', stop, true);
    window.removeEventListener('blur', stop);
  };
}

/** A focus that comes back, to this window or from a dialog, asks for no explanation. */
const stayClosed = (event: FocusEvent) => isMovingByKey || event.preventDefault();

/** Once around all pages, so that the next tooltip of a row shows without a wait. */
export function TooltipArea({ children }: { children: ReactNode }) {
  useEffect(watchKeys, []);
  return (
    <Primitive.Provider delayDuration={500} skipDelayDuration={200}>
      {children}
    </Primitive.Provider>
  );
}

export function Tooltip({ text, children }: { text: ReactNode; children: ReactNode }) {
  return (
    <Primitive.Root>
      <Primitive.Trigger asChild onFocus={stayClosed}>
        {children}
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          sideOffset={6}
          collisionPadding={8}
          className="z-50 max-w-72 animate-appear rounded-control border border-line bg-float px-2 py-1 text-12 text-text shadow-float"
        >
          {text}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
