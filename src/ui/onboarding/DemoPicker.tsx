import { AppWindow, Globe } from 'lucide-react';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { captureEvent } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { useRequest } from '../useRequest.ts';
import { CategoryPicker } from './CategoryPicker.tsx';
import type { DemoCategory } from './demoCategories.ts';
import { highRiskSiteEntry } from './demoEntries.ts';
import { FilterCard, PickerTab, ruleCountText, SitesAppsTab } from './demoParts.tsx';
import type { CategorySelection } from './onboardingData.ts';
import { OnboardingStepFooter, OnboardingStepLayout } from './StepLayout.tsx';
import { AppsInput, WebsitesInput } from './siteAndAppInputs.tsx';
import { StepHeading } from './stepParts.tsx';

interface DemoPickerProps {
  categorySelections: CategorySelection[];
  setCategorySelections: (chosen: CategorySelection[]) => void;
  staticWebsites: string[];
  setStaticWebsites: (hosts: string[]) => void;
  staticApps: string[];
  setStaticApps: (names: string[]) => void;
  seeds: readonly DemoCategory[];
  onSkipDemo: () => void;
  onBack: () => void;
}

interface Place {
  tab: 'sites_apps' | 'categories';
  inner: 'websites' | 'apps';
}

const WEBSITES: Place = { tab: 'sites_apps', inner: 'websites' };

/** The three kinds of rule, and the ways from one kind to a better one. It holds no rule itself. */
export function DemoPicker(props: DemoPickerProps) {
  const { categorySelections, staticWebsites, setStaticWebsites, staticApps } = props;
  const [place, setPlace] = useState(WEBSITES);
  const [categoryText, setCategoryText] = useState('');
  const [dismissed, setDismissed] = useState<readonly string[]>([]);
  const categoryField = useRef<HTMLInputElement>(null);
  const { answer: installed } = useRequest('installed', () => desktopApi()?.getInstalledApps());
  const ruleCount = categorySelections.length + staticWebsites.length + staticApps.length;

  const tabTo = (change: Partial<Place>) => {
    const next = { ...place, ...change };
    const active = next.tab === place.tab && next.inner === place.inner;
    const onClick = () => {
      if (active) return;
      setPlace(next);
      const inner_tab = next.tab === 'sites_apps' ? next.inner : null;
      captureEvent('onboarding_demo_tab_switched', { tab: next.tab, inner_tab });
    };
    return { active, onClick };
  };
  const moveToSites = (host: string) => {
    if (!staticWebsites.includes(host)) setStaticWebsites([...staticWebsites, host]);
    captureEvent('onboarding_demo_domain_redirected', { normalized: host });
    setPlace(WEBSITES);
    setCategoryText('');
  };
  const narrowToCategory = (source: 'categories' | 'sites') => (host: string) => {
    flushSync(() => {
      setStaticWebsites(staticWebsites.filter((listed) => listed !== host));
      setPlace({ ...place, tab: 'categories' });
      setCategoryText(highRiskSiteEntry(host)?.suggestedCategory ?? '');
      setDismissed([...dismissed, host]);
    });
    categoryField.current?.focus();
    captureEvent('onboarding_demo_high_risk_warning_accepted', { domain: host, source });
  };

  return (
    <OnboardingStepLayout
      layout="split"
      onBack={props.onBack}
      rightPanel={
        <FilterCard
          categorySelections={categorySelections}
          staticWebsites={staticWebsites}
          staticApps={staticApps}
        />
      }
      footer={
        <OnboardingStepFooter
          nextLabel={ruleCount > 0 ? 'Save & continue' : 'Skip for now'}
          onNext={props.onSkipDemo}
          note={
            ruleCount > 0
              ? `${ruleCountText(ruleCount)} active.`
              : 'Blocking is optional. You can set this up later under Blocks.'
          }
        />
      }
    >
      <StepHeading eyebrow="Optional" title="Block Distractions">
        Want help staying off certain sites? Workmosaic can block them during your focus time.
      </StepHeading>
      <div className="mb-4 flex gap-5 border-line border-b">
        <PickerTab label="Sites & Apps" {...tabTo({ tab: 'sites_apps' })} />
        <PickerTab label="Categories" {...tabTo({ tab: 'categories' })} />
      </div>
      {place.tab === 'categories' ? (
        <CategoryPicker
          fieldRef={categoryField}
          seeds={props.seeds}
          selections={categorySelections}
          onSelections={props.setCategorySelections}
          text={categoryText}
          onText={setCategoryText}
          onMoveToSites={moveToSites}
          onUseCategory={narrowToCategory('categories')}
        />
      ) : (
        <div className="flex flex-col gap-3">
          <div>
            <p className="font-medium">Completely block certain websites & apps</p>
            <p className="text-12 text-soft">Use this for things with no productive use for you.</p>
          </div>
          <div className="flex gap-1">
            <SitesAppsTab label="Websites" icon={<Globe />} {...tabTo({ inner: 'websites' })} />
            <SitesAppsTab label="Apps" icon={<AppWindow />} {...tabTo({ inner: 'apps' })} />
          </div>
          {place.inner === 'websites' ? (
            <WebsitesInput
              hosts={staticWebsites}
              onHosts={setStaticWebsites}
              dismissed={dismissed}
              onDismiss={(host) => setDismissed([...dismissed, host])}
              onUseCategory={narrowToCategory('sites')}
            />
          ) : (
            <AppsInput
              installed={Array.isArray(installed) ? installed : []}
              names={staticApps}
              onNames={props.setStaticApps}
            />
          )}
        </div>
      )}
    </OnboardingStepLayout>
  );
}
