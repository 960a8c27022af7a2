import { X } from 'lucide-react';
import type { ComponentProps, FormEvent, ReactNode } from 'react';
import { Button, cx, IconButton, TextField } from '../kit/index.ts';
import type { HighRiskSite } from './demoEntries.ts';
import type { CategorySelection } from './onboardingData.ts';
import { WarningSign } from './stepParts.tsx';

export const ruleCountText = (count: number) => `${count} ${count === 1 ? 'rule' : 'rules'}`;

export function PickerTab(props: { active: boolean; onClick: () => void; label: string }) {
  return (
    <button
      type="button"
      aria-pressed={props.active}
      onClick={props.onClick}
      className="-mb-px h-9 border-transparent border-b-2 font-medium text-soft transition-colors duration-150 hover:text-text aria-pressed:border-accent aria-pressed:text-text"
    >
      {props.label}
    </button>
  );
}

/** One side of the demo's switch between websites and applications. */
export function SitesAppsTab(props: {
  active: boolean;
  onClick: () => void;
  icon: ReactNode;
  label: string;
}) {
  return (
    <button
      type="button"
      aria-pressed={props.active}
      onClick={props.onClick}
      className={cx(
        'inline-flex h-7 items-center gap-1.5 rounded-control px-2 font-medium text-12 transition-colors duration-150 [&_svg]:size-4',
        props.active ? 'bg-hover text-text' : 'text-faint hover:text-text',
      )}
    >
      {props.icon}
      {props.label}
    </button>
  );
}

interface RuleFormProps extends ComponentProps<typeof TextField> {
  canAdd: boolean;
  onText: (text: string) => void;
  onAdd: () => void;
}

/** A field whose text becomes a rule, by Enter or by the button at its end. */
export function RuleForm({ canAdd, onText, onAdd, ...field }: RuleFormProps) {
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onAdd();
  };
  return (
    <form onSubmit={submit} className="relative">
      <TextField
        {...field}
        hideLabel
        autoComplete="off"
        onChange={(event) => onText(event.target.value)}
        className="pr-14"
      />
      {canAdd && (
        <Button type="submit" size="small" className="absolute top-1 right-1">
          Add
        </Button>
      )}
    </form>
  );
}

export function RuleChips(props: {
  icon: ReactNode;
  mono?: boolean;
  labels: string[];
  onLabels: (kept: string[]) => void;
}) {
  const { labels, onLabels } = props;
  if (labels.length === 0) return null;
  return (
    <ul className="flex flex-wrap gap-1.5">
      {labels.map((label) => (
        <li
          key={label}
          className="flex max-w-full animate-appear items-center gap-1.5 rounded-control border border-line bg-card pl-2 text-12"
        >
          <span aria-hidden className="text-soft *:size-3.5">
            {props.icon}
          </span>
          <span className={cx('truncate', props.mono && 'font-mono')}>{label}</span>
          <IconButton
            size="small"
            label={`Remove ${label}`}
            icon={<X />}
            onClick={() => onLabels(labels.filter((kept) => kept !== label))}
          />
        </li>
      ))}
    </ul>
  );
}

export function HighRiskCard(props: {
  site: HighRiskSite;
  action: string;
  onUse: () => void;
  onDismiss: () => void;
}) {
  return (
    <div className="flex animate-appear items-center gap-2 rounded-card border border-warn/30 bg-warn/5 py-2 pr-1 pl-3">
      <WarningSign />
      <p role="status" className="flex-1 text-12">
        {props.site.copy}
      </p>
      <Button size="small" onClick={props.onUse}>
        {props.action}
      </Button>
      <IconButton size="small" label="Dismiss warning" icon={<X />} onClick={props.onDismiss} />
    </div>
  );
}

function FilterSection({ title, mono, items }: { title: string; mono?: boolean; items: readonly string[] }) {
  if (items.length === 0) return null;
  return (
    <div>
      <p className="font-medium text-12 text-faint">{title}</p>
      <ul className={cx('mt-1.5 flex flex-col gap-1', mono && 'font-mono')}>
        {items.map((item) => (
          <li key={item} className="wrap-anywhere flex animate-rise gap-2 [animation-duration:320ms]">
            <span aria-hidden className="font-sans text-accent">
              •
            </span>
            {item}
          </li>
        ))}
      </ul>
    </div>
  );
}

interface FilterCardProps {
  categorySelections: readonly CategorySelection[];
  staticWebsites: readonly string[];
  staticApps: readonly string[];
}

/** The chosen rules on a sheet with a folded corner. */
export function FilterCard({ categorySelections, staticWebsites, staticApps }: FilterCardProps) {
  const count = categorySelections.length + staticWebsites.length + staticApps.length;
  return (
    <div className="relative flex max-h-[80vh] min-h-110 w-90 flex-col gap-5 rounded-card bg-float p-6 [clip-path:polygon(0_0,calc(100%-28px)_0,100%_28px,100%_100%,0_100%)]">
      <span aria-hidden className="absolute top-0 right-0 size-7 rounded-bl-control bg-line" />
      <h2 className="font-semibold text-20">Filter</h2>
      <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto">
        {count === 0 && <p className="text-faint">Block when I see…</p>}
        <FilterSection title="Block when I see:" items={categorySelections.map(({ label }) => label)} />
        <FilterSection title="Block these sites:" mono items={staticWebsites} />
        <FilterSection title="Block these apps:" items={staticApps} />
      </div>
      <p className="tabular border-line border-t pt-3 text-12 text-faint">
        {count === 0 ? 'empty' : ruleCountText(count)}
      </p>
    </div>
  );
}
