import { AppWindow, Globe } from 'lucide-react';
import { useState } from 'react';
import { normalizeSiteInput } from '../browsers/index.ts';
import { Tabs, TextField } from '../kit/index.ts';
import { AppField } from './AppField.tsx';
import type { InstalledApp } from './suggestions.ts';

const EXAMPLE_SITE = 'example.com';

const KINDS = [
  { value: 'apps', label: 'Apps', icon: <AppWindow aria-hidden /> },
  { value: 'websites', label: 'Websites', icon: <Globe aria-hidden /> },
] as const;

interface Props {
  installedApps: readonly InstalledApp[];
  /** Listed already, so never suggested. */
  excludeApps: readonly string[];
  onAddApp: (name: string) => void;
  onAddWebsite: (pattern: string) => void;
  appsPlaceholder?: string;
  sitesPlaceholder?: string;
  /** The preview's word for the outcome. */
  verb?: string;
  /** The site that the typed text names; null where it names none. */
  siteOf?: (text: string) => string | null;
}

export function AddAppOrSitePicker({
  installedApps,
  excludeApps,
  onAddApp,
  onAddWebsite,
  appsPlaceholder = 'Search installed apps…',
  sitesPlaceholder = EXAMPLE_SITE,
  verb = 'block',
  siteOf = normalizeSiteInput,
}: Props) {
  const [kind, setKind] = useState<'apps' | 'websites'>('apps');
  const [appText, setAppText] = useState('');
  const [siteText, setSiteText] = useState('');
  const pattern = siteOf(siteText);

  return (
    <div className="flex items-start gap-2">
      <div className="flex h-9 shrink-0 items-center">
        <Tabs label={`What to ${verb}`} value={kind} options={KINDS} onChange={setKind} />
      </div>
      <div className="min-w-0 flex-1">
        {kind === 'apps' ? (
          <AppField
            installedApps={installedApps}
            excludeApps={excludeApps}
            placeholder={appsPlaceholder}
            text={appText}
            onText={setAppText}
            onAdd={onAddApp}
          />
        ) : (
          <TextField
            label="Website"
            hideLabel
            autoComplete="off"
            spellCheck={false}
            placeholder={sitesPlaceholder}
            value={siteText}
            hint={pattern && <Preview verb={verb} pattern={pattern} />}
            error={siteText.trim() && !pattern ? `Enter a valid domain (e.g. ${EXAMPLE_SITE})` : null}
            onChange={(event) => setSiteText(event.target.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || !pattern) return;
              onAddWebsite(pattern);
              setSiteText('');
            }}
          />
        )}
      </div>
    </div>
  );
}

function Preview({ verb, pattern }: { verb: string; pattern: string }) {
  const rule = <strong className="wrap-anywhere font-semibold text-text">{pattern}</strong>;
  return pattern.includes('/') ? (
    <>
      Will {verb} {rule} and everything under it
    </>
  ) : (
    <>
      Will {verb}: {rule}
    </>
  );
}
