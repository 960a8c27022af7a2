import { SquareCheck } from 'lucide-react';
import type { ReactNode } from 'react';
import { BROWSER_ICONS } from '../browsers/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Button, cx, Dialog } from '../kit/index.ts';
import { LOGO_URL } from '../product/index.ts';

const drawing = 'overflow-hidden rounded-card border border-line bg-ground text-12';

function Step(props: { number: number; title: string; text: ReactNode; children: ReactNode }) {
  return (
    <li className="flex gap-3">
      <span
        aria-hidden
        className="grid size-6 shrink-0 place-items-center rounded-full bg-hover font-semibold text-12"
      >
        {props.number}
      </span>
      <div className="min-w-0 flex-1">
        <h3 className="font-medium leading-6">{props.title}</h3>
        <p className="mb-2 text-soft [&_b]:font-medium [&_b]:text-text">{props.text}</p>
        {props.children}
      </div>
    </li>
  );
}

function SafariMenu() {
  const item = 'flex justify-between rounded-[4px] px-2 py-0.5';
  return (
    <div aria-hidden className={drawing}>
      <div className="flex gap-4 border-line border-b px-3 py-1 text-soft">
        <span className="font-semibold text-text">Safari</span>
        {['File', 'Edit', 'View', 'History'].map((name) => (
          <span key={name}>{name}</span>
        ))}
      </div>
      <div className="m-1 w-56 rounded-control border border-line bg-card p-1">
        <p className={item}>About Safari</p>
        <p className={item}>Safari Extensions...</p>
        <p className={cx(item, 'bg-accent-fill font-medium text-on-accent')}>
          Settings... <span>⌘,</span>
        </p>
        <p className={item}>Privacy Report...</p>
        <hr className="mx-2 my-1 border-line" />
        <p className={cx(item, 'text-faint')}>Settings for This Website...</p>
        <p className={cx(item, 'text-faint')}>Connection Security Details...</p>
      </div>
    </div>
  );
}

function ExtensionsPane() {
  const tick = <SquareCheck className="size-3.5 shrink-0 text-accent" />;
  return (
    <div aria-hidden className={cx(drawing, 'flex')}>
      <div className="border-line border-r p-2">
        <p className="flex items-center gap-1.5 rounded-control bg-hover py-1.5 pr-4 pl-2 font-medium">
          {tick} <img src={LOGO_URL} alt="" className="size-4" /> Workmosaic
        </p>
      </div>
      <div className="flex flex-col gap-2 p-3">
        <div className="flex items-center gap-2">
          <img src={LOGO_URL} alt="" className="size-7" />
          <p>
            <span className="block font-semibold">Workmosaic</span>
            <span className="text-soft">1.0.0 from Workmosaic</span>
          </p>
        </div>
        <p className="text-soft">Shares your web activity with Workmosaic.</p>
        <p className="flex gap-2 *:rounded-[4px] *:border *:border-line *:px-2 *:py-0.5">
          <span>Uninstall</span>
          <span>Settings</span>
        </p>
        <p className="flex items-center gap-1.5">
          <span className="text-soft">Private Browsing:</span> {tick} Allow in Private Browsing
        </p>
      </div>
    </div>
  );
}

const openSafari = () =>
  desktopApi()
    ?.openApp('Safari')
    .catch((error) => console.error('[SafariSetupGuide] Failed to open Safari:', error));

export function SafariSetupGuide({ onClose }: { onClose: () => void }) {
  return (
    <Dialog
      open
      topmost
      width="reading"
      title="Enable Workmosaic in Safari"
      onClose={onClose}
      footer={
        <Button look="primary" size="large" className="w-full" onClick={onClose}>
          Got it
        </Button>
      }
    >
      <ol className="flex flex-col gap-4">
        <Step number={1} title="Open Safari" text="Find Safari in your Dock or Applications folder.">
          <button
            type="button"
            onClick={openSafari}
            className={cx(drawing, 'flex items-center gap-2.5 py-2 pr-4 pl-3 text-left hover:bg-hover')}
          >
            <img src={BROWSER_ICONS.safari} alt="" className="size-7" />
            <span>
              <span className="block font-medium">Safari</span>
              <span className="text-soft">Click to open</span>
            </span>
          </button>
        </Step>
        <Step
          number={2}
          title="Go to Safari > Settings"
          text={
            <>
              In the menu bar, click <b>Safari</b>, then select <b>Settings...</b> (or press{' '}
              <kbd className="rounded-[4px] border border-line px-1 font-sans text-12">⌘,</kbd>)
            </>
          }
        >
          <SafariMenu />
        </Step>
        <Step
          number={3}
          title="Enable the Workmosaic extension"
          text={
            <>
              Go to the <b>Extensions</b> tab, find <b>Workmosaic</b> in the list, and check the box to enable
              it.
            </>
          }
        >
          <ExtensionsPane />
        </Step>
      </ol>
    </Dialog>
  );
}
