import { useEffect } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { DemoPicker } from './DemoPicker.tsx';
import { sortCategoriesByIdentity } from './demoCategories.ts';
import { useOnboardingV2 } from './onboardingContext.ts';
import { isSeedCategory } from './onboardingData.ts';
import { captureStepCompleted } from './steps.ts';

const disarm = () =>
  void desktopApi()
    ?.onboarding.disarmDemo({ closeTab: false })
    .catch(() => undefined);

/** Collects the rules for blocking. They stay in the onboarding's data, and reach the lists at its end. */
export function DemoStep() {
  const { data, updateData, goNext, goBack } = useOnboardingV2();
  const { blockCategorySelections, blockStaticWebsites, blockStaticApps } = data;
  useEffect(() => disarm, []);

  const next = () => {
    captureEvent('onboarding_demo_skipped', {
      subjective_count: blockCategorySelections.length,
      static_website_count: blockStaticWebsites.length,
      static_app_count: blockStaticApps.length,
      has_custom: !blockCategorySelections.every(isSeedCategory),
    });
    captureStepCompleted('demo', { blocked: false, mode: 'skip' });
    goNext();
  };
  return (
    <DemoPicker
      categorySelections={blockCategorySelections}
      setCategorySelections={(chosen) => updateData({ blockCategorySelections: chosen })}
      staticWebsites={blockStaticWebsites}
      setStaticWebsites={(hosts) => updateData({ blockStaticWebsites: hosts })}
      staticApps={blockStaticApps}
      setStaticApps={(names) => updateData({ blockStaticApps: names })}
      seeds={sortCategoriesByIdentity(data.identity)}
      onSkipDemo={next}
      onBack={goBack}
    />
  );
}
