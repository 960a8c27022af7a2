import { render } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { pass, withStandIn } from '../testing/testPage.tsx';
import { PRODUCT_TOUR_DELAY_MS, ProductTour } from './ProductTour.tsx';

const shownSteps = () => document.querySelectorAll('.driver-popover').length;

function drawHome() {
  vi.useFakeTimers();
  const standIn = withStandIn();
  const drawn = render(
    <>
      <div data-tour="timeline" />
      <ProductTour enabled signedIn onActiveChange={() => undefined} />
    </>,
  );
  return { ...standIn, drawn };
}

it.each(['settings:openTab', 'navigate-to-settings', 'help:open'])('gives way to %s', async (channel) => {
  const { push } = drawHome();
  await pass(PRODUCT_TOUR_DELAY_MS);
  await vi.waitFor(() => expect(shownSteps()).toBe(1));
  await push(channel, {});
  expect(shownSteps()).toBe(0);
});

it('waits for the next start where a dialog has come up before it', async () => {
  const { drawn, sent } = drawHome();
  drawn.container.append(Object.assign(document.createElement('div'), { role: 'dialog' }));
  await pass(PRODUCT_TOUR_DELAY_MS);
  expect(sent('productTour:markSeen')).toEqual([]);
});
