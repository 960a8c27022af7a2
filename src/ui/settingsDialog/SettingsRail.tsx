import { type LucideIcon, Wrench } from 'lucide-react';
import { Fragment } from 'react';

export const DEVELOPER_TAB = {
  group: 'Developer',
  id: 'developer',
  label: 'Developer',
  Icon: Wrench,
} as const;

interface SettingsRailProps {
  tabs: readonly { group: string; id: string; label: string; Icon: LucideIcon }[];
  selected: string;
  onSelect: (id: string) => void;
  paneId: string;
  version: string;
}

export function SettingsRail({ tabs, selected, onSelect, paneId, version }: SettingsRailProps) {
  return (
    <nav
      aria-label="Settings"
      className="flex w-52 shrink-0 max-lg:w-44 flex-col gap-0.5 overflow-y-auto border-line border-r bg-side px-2 pb-4"
    >
      {tabs.map(({ group, id, label, Icon }, index) => (
        <Fragment key={id}>
          {group !== tabs[index - 1]?.group && (
            <p className="mt-5 mb-1 px-2.5 font-medium text-12 text-faint">{group}</p>
          )}
          <button
            type="button"
            aria-current={id === selected ? 'page' : undefined}
            aria-controls={paneId}
            onClick={() => onSelect(id)}
            className="flex h-8 shrink-0 items-center gap-2.5 rounded-control px-2.5 font-medium text-soft transition-colors duration-150 hover:bg-hover hover:text-text aria-[current]:bg-hover aria-[current]:text-text aria-[current]:*:text-accent"
          >
            <Icon aria-hidden className="size-4" />
            {label}
          </button>
        </Fragment>
      ))}
      <p className="tabular mt-auto px-2.5 pt-4 text-12 text-faint">Workmosaic{version && ` v${version}`}</p>
    </nav>
  );
}
