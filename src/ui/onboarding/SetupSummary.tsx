import { AppWindow, Ban, CalendarRange, NotebookText, UserRound } from 'lucide-react';
import { LOGO_URL } from '../product/index.ts';
import { ruleCountText } from './demoParts.tsx';
import { useOnboardingV2 } from './onboardingContext.ts';

/** The setup so far, which an account keeps. */
export function SetupSummary() {
  const { data, heldWorkContext } = useOnboardingV2();
  const rules = [data.blockCategorySelections, data.blockStaticWebsites, data.blockStaticApps].flat().length;
  const lines = [
    { Icon: CalendarRange, label: 'Daily timeline', state: 'Starts with your account' },
    {
      Icon: AppWindow,
      label: data.extensionInstalled ? 'Browsers connected' : 'Browsers',
      state: data.extensionInstalled ? 'Pages have their names' : 'Not connected yet',
    },
    {
      Icon: NotebookText,
      label: 'Work context',
      state: heldWorkContext.trim() ? 'Written' : 'Can follow later',
    },
    { Icon: Ban, label: 'Blocking', state: rules > 0 ? ruleCountText(rules) : 'Off' },
  ];
  return (
    <figure className="w-90 rounded-dialog border border-line bg-card">
      <figcaption className="flex items-center gap-3 border-line border-b p-5">
        <img src={LOGO_URL} alt="" className="size-9" />
        <span>
          <span className="block font-semibold text-15">Your setup</span>
          <span className="text-soft">Ready to save</span>
        </span>
      </figcaption>
      <ul className="flex flex-col gap-4 p-5">
        {lines.map(({ Icon, label, state }) => (
          <li key={label} className="flex items-center gap-3">
            <Icon aria-hidden className="size-4 text-accent" />
            {label}
            <span className="ml-auto text-12 text-soft">{state}</span>
          </li>
        ))}
      </ul>
      <div className="flex items-center gap-3 border-line border-t p-5">
        <span className="grid size-9 place-items-center rounded-full bg-hover">
          <UserRound aria-hidden className="size-4 text-soft" />
        </span>
        <p className="flex-1">
          <span className="block font-medium">Account</span>
          <span className="text-12 text-soft">Sign in to save your profile</span>
        </p>
        <span className="size-2 rounded-full bg-accent" />
      </div>
    </figure>
  );
}
