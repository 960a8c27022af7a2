import { escapeHtml } from '@workmosaic/shared';
import type { Response } from 'express';

const STYLE = `
  :root { color-scheme: light dark; --ground:#fff; --card:#f7f6f4; --line:rgb(0 0 0/.1); --text:#1f1e1c;
    --soft:#5b5953; --accent:#c2470c; --fill:#b9450a }
  @media (prefers-color-scheme: dark) { :root { --ground:#1a1a1a; --card:#202020; --line:rgb(255 255 255/.09);
    --text:#f1f0ee; --soft:#b4b2ad; --accent:#ff8b4d; --fill:#b9450a } }
  * { box-sizing:border-box }
  body { margin:0; padding:40px 16px; background:var(--ground); color:var(--text);
    font:13px/20px Inter,system-ui,sans-serif }
  main { max-width:560px; margin:auto }
  nav { display:flex; gap:16px; margin-bottom:24px }
  a { color:var(--accent) }
  h1 { font-size:20px; line-height:28px; font-weight:600; margin:0 0 8px }
  p { margin:0 0 16px; color:var(--soft) }
  article, form.card { background:var(--card); border:1px solid var(--line); border-radius:10px; padding:16px;
    margin-bottom:16px }
  article { overflow-wrap:anywhere }
  article h2 { font-size:15px; margin:0 0 4px; font-weight:600 }
  article p { margin:0; white-space:pre-line }
  small { color:var(--soft); font-size:12px }
  label { display:block; margin-bottom:12px; font-weight:500 }
  input { display:block; width:100%; height:32px; margin-top:4px; padding:0 8px; border-radius:6px; font:inherit;
    border:1px solid var(--line); background:var(--ground); color:var(--text) }
  button { height:32px; padding:0 12px; border-radius:6px; font:inherit; font-weight:500; cursor:pointer;
    border:1px solid var(--line); background:transparent; color:var(--text) }
  button.primary { background:var(--fill); border-color:transparent; color:#fff }
  :focus-visible { outline:2px solid var(--accent); outline-offset:2px }
  .row { display:flex; gap:8px; align-items:center; justify-content:space-between }
`;

/** One of the backend's own pages. `content` is HTML: escape what came from outside. */
export function sendPage(
  response: Response,
  { title, content, refreshSec }: { title: string; content: string; refreshSec?: number },
): void {
  const refresh = refreshSec ? `<meta http-equiv="refresh" content="${refreshSec}">` : '';
  response.set(
    'Content-Security-Policy',
    "default-src 'none'; img-src 'self'; style-src 'unsafe-inline'; frame-ancestors 'none'",
  );
  response.type('html').send(`<!doctype html><html lang="en"><head><meta charset="utf-8">
<meta name="viewport" content="width=device-width">${refresh}<title>${escapeHtml(title)}</title>
<style>${STYLE}</style></head><body><main>${content}</main></body></html>`);
}

export const NAVIGATION =
  '<nav><a href="/mails">Mails</a><a href="/sessions">Sessions</a><a href="/reports">Bug reports</a><a href="/events">Events</a><a href="/vendors">Ticket sources</a></nav>';
