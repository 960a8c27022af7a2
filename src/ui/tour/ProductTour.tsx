import type { DriveStep } from 'driver.js';
import { useEffect, useRef } from 'react';
import { captureEvent } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';

interface TourStep {
  id: string;
  title: string;
  description: string;
  side: 'bottom' | 'right' | 'left';
  align: 'center' | 'end';
}

/** Each step points at the element whose `data-tour` is its id. */
export const PRODUCT_TOUR_STEPS: readonly TourStep[] = [
  {
    id: 'timeline',
    title: 'Your timeline',
    description:
      'Workmosaic logs your work here automatically. Click Timeline in the sidebar for the full view.',
    side: 'bottom',
    align: 'center',
  },
  {
    id: 'blocks',
    title: 'Blocks',
    description: 'Manage blocked sites and apps here. Block Settings has strictness, app blocking, and more.',
    side: 'right',
    align: 'center',
  },
  {
    id: 'chatbot',
    title: 'Questions?',
    description: 'Ask our chatbot anything.',
    side: 'left',
    align: 'end',
  },
];

/** In place of the first step's text while nobody is signed in. */
const SIGNED_OUT_TIMELINE =
  'Workmosaic logs your work here once you have signed in. Click Timeline in the sidebar for the full view.';

export const PRODUCT_TOUR_DELAY_MS = 800;
const HOME_HASHES = ['', '#', '#/'];
const isHome = () => HOME_HASHES.includes(location.hash);
const anchorOf = ({ id }: TourStep) => `[data-tour="${id}"]`;

interface ProductTourProps {
  enabled: boolean;
  signedIn: boolean;
  onActiveChange: (active: boolean) => void;
  onEnded?: () => void;
}

/** Shows a new person around once; whatever ends it, it never comes back on this device. */
export function ProductTour({ enabled, signedIn, onActiveChange, onEnded }: ProductTourProps) {
  const latest = useRef({ signedIn, onActiveChange, onEnded });
  latest.current = { signedIn, onActiveChange, onEnded };
  const hasActed = useRef(false);

  useEffect(() => {
    if (!enabled || hasActed.current) return;
    let close: (() => void) | undefined;
    let ended = false;
    const end = () => {
      if (ended) return;
      ended = true;
      latest.current.onEnded?.();
    };
    if (!isHome()) {
      hasActed.current = true;
      return end();
    }
    const start = setTimeout(async () => {
      hasActed.current = true;
      // Something else has come up meanwhile. The tour then waits for the window's next start.
      if (!isHome() || document.querySelector('[role=dialog]')) return end();
      desktopApi()
        ?.productTour.markSeen()
        .catch(() => undefined);
      const steps = PRODUCT_TOUR_STEPS.filter((step) => document.querySelector(anchorOf(step))).map((step) =>
        step.id === 'timeline' && !latest.current.signedIn
          ? { ...step, description: SIGNED_OUT_TIMELINE }
          : step,
      );
      if (steps.length === 0) return end();
      const [{ driver }] = await Promise.all([import('driver.js'), import('./tour.css')]);
      if (ended) return;
      close = runTour(driver, steps, (active) => latest.current.onActiveChange(active), end);
    }, PRODUCT_TOUR_DELAY_MS);
    return () => {
      clearTimeout(start);
      if (close) close();
      else if (hasActed.current) ended = true;
    };
  }, [enabled]);

  return null;
}

function runTour(
  driver: typeof import('driver.js').driver,
  steps: readonly TourStep[],
  onActiveChange: (active: boolean) => void,
  onEnded: () => void,
): () => void {
  let shown = 0;
  let completed = false;
  const tour = driver({
    showProgress: true,
    progressText: '{{current}} of {{total}}',
    showButtons: ['next', 'close'],
    nextBtnText: 'Next',
    doneBtnText: 'Done',
    allowClose: true,
    overlayClickBehavior: 'close',
    disableActiveInteraction: true,
    stagePadding: 8,
    stageRadius: 12,
    popoverClass: 'wm-tour',
    steps: steps.map(
      (step): DriveStep => ({
        element: anchorOf(step),
        popover: { title: step.title, description: step.description, side: step.side, align: step.align },
      }),
    ),
    onHighlighted: (_element, _step, { state }) => {
      shown = state.activeIndex ?? 0;
      captureEvent('product_tour_step_viewed', { step_index: shown, step_id: steps[shown].id });
    },
    onNextClick: () => {
      if (!tour.isLastStep()) return tour.moveNext();
      completed = true;
      captureEvent('product_tour_completed');
      tour.destroy();
    },
    onDestroyed: () => {
      removeEventListener('hashchange', leave);
      for (const stop of stops) stop?.();
      if (!completed) captureEvent('product_tour_skipped', { step_index: shown });
      onActiveChange(false);
      onEnded();
    },
  });
  const leave = () => tour.isActive() && tour.destroy();
  // A notice can bring up another page or a dialog meanwhile, where there is nothing to point at.
  addEventListener('hashchange', leave);
  const api = desktopApi();
  const stops = [api?.onNavigateToSettings(leave), api?.onOpenSettingsTab(leave), api?.onOpenHelp(leave)];
  // The focus returns to where it was, which must not be nowhere.
  if (document.activeElement === document.body) document.querySelector<HTMLElement>('main')?.focus();
  tour.drive();
  onActiveChange(true);
  return leave;
}
