import { Ban, Bell, Lock, Play, X } from 'lucide-react';
import type { Strictness } from '../blocking/index.ts';

const SITE = { domain: 'youtube.com', name: 'YouTube' };
const REASON = `${SITE.name} unrelated to task`;

/** A picture of a browser in which the mode has just acted. */
export function StrictnessDemo({ mode }: { mode: Strictness }) {
  return (
    <div
      aria-hidden
      className="w-90 shrink-0 overflow-hidden rounded-card border border-line bg-ground text-11"
    >
      <div className="flex h-7 items-center gap-1 border-line border-b bg-side px-2">
        <span className="size-2 rounded-full bg-bad" />
        <span className="size-2 rounded-full bg-warn" />
        <span className="size-2 rounded-full bg-good" />
        <span className="ml-2 rounded-control bg-ground px-2 text-soft">{SITE.domain}</span>
      </div>
      <div className="relative grid h-36 grid-cols-[1fr_80px] grid-rows-3 gap-2 p-3">
        <div className="row-span-3 flex flex-col gap-2">
          <div className="grid flex-1 place-items-center rounded-control bg-line">
            <Play className="size-5 text-faint" />
          </div>
          <div className="h-2 w-2/3 rounded-full bg-line" />
        </div>
        <div className="rounded-control bg-hover" />
        <div className="rounded-control bg-hover" />
        <div className="rounded-control bg-hover" />
        {mode === 'friendly' ? <DemoNotice /> : <DemoCover isLockdown={mode === 'lockdown'} />}
      </div>
    </div>
  );
}

function DemoNotice() {
  return (
    <div className="absolute top-2 right-2 rounded-control border border-line bg-float p-2 shadow-float">
      <p className="flex items-center gap-1 font-semibold">
        <Bell className="size-3 text-accent" />
        Distraction
        <X className="ml-auto size-3 text-soft" />
      </p>
      <p className="text-soft">{REASON}</p>
    </div>
  );
}

function DemoCover({ isLockdown }: { isLockdown: boolean }) {
  const Icon = isLockdown ? Lock : Ban;
  return (
    <div className="absolute inset-0 flex flex-col items-center justify-center gap-1 bg-ground/85 text-soft">
      <Icon className="size-5 text-bad" />
      <p className="font-semibold text-13 text-text">Distraction Blocked</p>
      <p>{isLockdown ? 'Lockdown mode. No overrides.' : REASON}</p>
      {!isLockdown && (
        <>
          <p className="rounded-control bg-accent-fill px-2 py-0.5 font-semibold text-on-accent">Close Tab</p>
          <p>4 unblocks left today</p>
        </>
      )}
    </div>
  );
}
