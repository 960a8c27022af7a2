import { basename } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { DOORS_ONLY_PASS_ON } from './scripts/tools/doors.ts';

/**
 * The entry is small and asks for its window's own part when it runs: until then the browser has fetched it. Both
 * windows load the one document, so a script picks, and neither fetches the other's.
 */
const fetchOwnPartEarly: Plugin = {
  name: 'fetch-own-part-early',
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle }) {
      if (!bundle) return html;
      const filesOf = (root: string) => {
        const part = Object.values(bundle).find(
          (each) => each.type === 'chunk' && each.moduleIds.some((id) => basename(id) === `${root}.tsx`),
        );
        if (part?.type !== 'chunk') throw new Error(`No part of the pages holds ${root}`);
        const files = new Set([part.fileName]);
        // It grows while it is gone through: a part's parts have parts of their own.
        for (const file of files) {
          const each = bundle[file];
          if (each.type !== 'chunk') continue;
          for (const needed of [...each.imports, ...(each.viteMetadata?.importedCss ?? [])])
            files.add(needed);
        }
        return JSON.stringify([...files].filter((file) => !html.includes(file)));
      };
      const script = `<script>
      for (const file of new URLSearchParams(location.search).get('blocker') === 'true' ? ${filesOf('BlockerApp')} : ${filesOf('App')}) {
        const kind = file.endsWith('.css') ? { rel: 'preload', as: 'style' } : { rel: 'modulepreload' };
        const link = { ...kind, crossOrigin: '', href: './' + file };
        document.head.append(Object.assign(document.createElement('link'), link));
      }
    </script>`;
      // Ahead of the styles: a script that comes after them waits until they have arrived.
      return html.replace('<script type="module"', (entry) => `${script}\n    ${entry}`);
    },
  },
};

/** The pages. What runs beside them is built by `scripts/build.ts`. */
export default defineConfig({
  root: 'src/ui',
  // Relative addresses work from a server and from the file system of a packaged program.
  base: './',
  plugins: [react(), tailwindcss(), fetchOwnPartEarly],
  build: {
    target: 'chrome130',
    // The one document loads its parts in order; the polyfill would only delay the first paint.
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000,
    rolldownOptions: { treeshake: DOORS_ONLY_PASS_ON },
  },
});
