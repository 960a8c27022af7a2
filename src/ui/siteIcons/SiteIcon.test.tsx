import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { SiteIcon } from './SiteIcon.tsx';

vi.mock('../product/index.ts', () => ({ pageValues: { faviconService: 'https://icons.example/{host}' } }));
afterEach(cleanup);

it.each([
  ['docs.example.com', true],
  ['xn--bcher-kva.example', true],
  ['1.1.1.1.example.com', true],
  ['192.168.0.1', false],
  ['[fe80::1]', false],
  ['localhost', false],
  ['wiki', false],
  ['printer.local', false],
  ['payroll.corp', false],
  ['fritz.box', false],
])('asks a service for the picture of %s: %s', (lookupDomain, isAsked) => {
  const { container } = render(<SiteIcon lookupDomain={lookupDomain} fallbackLabel="a" />);
  expect(container.querySelector('img')?.getAttribute('src')).toBe(
    isAsked ? `https://icons.example/${lookupDomain}` : undefined,
  );
});
