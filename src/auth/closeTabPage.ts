import { escapeHtml } from '@workmosaic/shared';

const OUTCOMES = {
  success: {
    heading: 'Sign-in complete',
    text: 'You can close this tab and return to Workmosaic.',
    color: '#4cc38a',
    mark: 'M7 12.5l3.4 3.4L17 9',
  },
  failure: {
    heading: 'Sign-in failed',
    text: 'Something went wrong. Return to Workmosaic and try again.',
    color: '#f2665e',
    mark: 'M8 8l8 8M16 8l-8 8',
  },
};

/** The browser's page at the end of a sign-in. */
export function closeTabPage(outcome: keyof typeof OUTCOMES, message?: string): string {
  const { heading, text, color, mark } = OUTCOMES[outcome];
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Workmosaic — ${heading}</title>
<style>
  :root { color-scheme: dark }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #1a1a1a; color: #f1f0ee;
    font: 15px/24px Inter, system-ui, sans-serif }
  main { box-sizing: border-box; max-width: 420px; padding: 32px; text-align: center }
  svg { width: 56px; height: 56px; border-radius: 50%; color: ${color};
    background: color-mix(in srgb, currentColor 14%, transparent) }
  h1 { margin: 20px 0 8px; font-size: 20px; line-height: 28px; font-weight: 600 }
  p { margin: 0; color: #b4b2ad; overflow-wrap: anywhere }
</style>
</head>
<body><main>
<svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round"
  stroke-linejoin="round" aria-hidden="true"><path d="${mark}"/></svg>
<h1>${heading}</h1>
<p>${escapeHtml(message || text)}</p>
</main></body>
</html>`;
}
