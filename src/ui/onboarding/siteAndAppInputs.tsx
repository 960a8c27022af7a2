import { equalsIgnoreCase } from '@workmosaic/shared';
import { AppWindow, Globe } from 'lucide-react';
import { useState } from 'react';
import type { AppCandidate } from '../../bridge/channels/settings.ts';
import { captureEvent } from '../analytics/index.ts';
import { normalizeSiteInput } from '../browsers/index.ts';
import { AppField } from '../listPickers/index.ts';
import { highRiskSiteEntry, RULE_MAX_CHARS } from './demoEntries.ts';
import { HighRiskCard, RuleChips, RuleForm } from './demoParts.tsx';

const EXAMPLE_SITE = 'example.com';
const SITE_MAX_CHARS = 120;

interface WebsitesInputProps {
  hosts: string[];
  onHosts: (hosts: string[]) => void;
  /** The sites whose warning the person has put away. */
  dismissed: readonly string[];
  onDismiss: (host: string) => void;
  onUseCategory: (host: string) => void;
}

export function WebsitesInput({ hosts, onHosts, dismissed, onDismiss, onUseCategory }: WebsitesInputProps) {
  const [text, setText] = useState('');
  const typedHost = normalizeSiteInput(text);
  const warningOf = (host: string) => (dismissed.includes(host) ? undefined : highRiskSiteEntry(host));

  const add = () => {
    if (!typedHost) return;
    setText('');
    if (hosts.includes(typedHost)) return;
    onHosts([...hosts, typedHost]);
    captureEvent('onboarding_demo_website_added', { hostname: typedHost });
    if (!warningOf(typedHost)) return;
    captureEvent('onboarding_demo_high_risk_warning_shown', { domain: typedHost, source: 'sites' });
  };
  const dismiss = (host: string) => {
    onDismiss(host);
    captureEvent('onboarding_demo_high_risk_warning_dismissed', { domain: host });
  };
  const hint = typedHost ? (
    <>
      Will block <strong className="wrap-anywhere font-medium text-text">{typedHost}</strong> entirely.
    </>
  ) : (
    text.trim() && `Enter a valid domain (e.g. ${EXAMPLE_SITE}).`
  );
  return (
    <>
      <RuleForm
        label="Website"
        placeholder={EXAMPLE_SITE}
        maxLength={SITE_MAX_CHARS}
        value={text}
        hint={hint || '\u00a0'}
        canAdd={typedHost !== null}
        onText={setText}
        onAdd={add}
      />
      <RuleChips icon={<Globe />} mono labels={hosts} onLabels={onHosts} />
      {hosts.map((host) => {
        const site = warningOf(host);
        return (
          site && (
            <HighRiskCard
              key={host}
              site={site}
              action="Use category"
              onUse={() => onUseCategory(host)}
              onDismiss={() => dismiss(host)}
            />
          )
        );
      })}
    </>
  );
}

export function AppsInput(props: {
  installed: readonly AppCandidate[];
  names: string[];
  onNames: (names: string[]) => void;
}) {
  const { installed, names, onNames } = props;
  const [text, setText] = useState('');
  const add = (name: string) => {
    if (names.some((listed) => equalsIgnoreCase(listed, name))) return;
    onNames([...names, name]);
    const from_suggested = installed.some((app) => app.name === name && app.isSuggested);
    captureEvent('onboarding_demo_app_added', { app_name: name, from_suggested });
  };
  return (
    <>
      <AppField
        installedApps={installed}
        excludeApps={names}
        placeholder="Search installed apps or type a name…"
        text={text}
        maxLength={RULE_MAX_CHARS}
        picksOnly
        onText={setText}
        onAdd={add}
      />
      <RuleChips icon={<AppWindow />} labels={names} onLabels={onNames} />
    </>
  );
}
