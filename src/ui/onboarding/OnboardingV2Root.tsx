import { CalendarRange, LockKeyhole, MousePointerClick } from 'lucide-react';
import { useRef, useState } from 'react';
import { Button } from '../kit/index.ts';
import { LOGO_URL } from '../shell/platform.ts';
import { ONBOARDING_DEFAULT_DATA, type OnboardingData } from './onboardingData.ts';

const POINTS = [
  {
    icon: <CalendarRange />,
    title: 'Your day, named',
    detail: 'What you work on becomes a timeline of tasks with hours.',
  },
  {
    icon: <MousePointerClick />,
    title: 'Nothing to start or type',
    detail: 'Workmosaic notices which app, window and page is in front.',
  },
  {
    icon: <LockKeyhole />,
    title: 'On this computer',
    detail: 'Your timeline is kept here, and it is yours.',
  },
];

interface OnboardingV2RootProps {
  onComplete: (result: OnboardingData) => Promise<void>;
}

/** What a new person sees first. */
export function OnboardingV2Root({ onComplete }: OnboardingV2RootProps) {
  const [busy, setBusy] = useState(false);
  const started = useRef(false);
  const complete = () => {
    if (started.current) return;
    started.current = true;
    setBusy(true);
    void onComplete({ ...ONBOARDING_DEFAULT_DATA });
  };
  return (
    <main className="drag grid h-full place-items-center p-8">
      <div className="no-drag flex w-105 animate-appear flex-col items-center text-center">
        <img src={LOGO_URL} alt="" className="mb-5 size-14" />
        <h1 className="font-semibold text-28">Welcome to Workmosaic</h1>
        <ul className="my-8 flex flex-col gap-5 text-left">
          {POINTS.map(({ icon, title, detail }) => (
            <li key={title} className="flex gap-4">
              <span
                aria-hidden
                className="grid size-9 shrink-0 place-items-center rounded-card border border-line text-accent [&_svg]:size-4.5"
              >
                {icon}
              </span>
              <span>
                <span className="block font-medium">{title}</span>
                <span className="text-soft">{detail}</span>
              </span>
            </li>
          ))}
        </ul>
        <Button look="primary" size="large" busy={busy} onClick={complete} className="w-full">
          Get started
        </Button>
      </div>
    </main>
  );
}
