import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/** The entry is small and asks for the program's own part when it runs: until then the browser has fetched it. */
const fetchProgramEarly: Plugin = {
  name: 'fetch-program-early',
  transformIndexHtml: {
    order: 'post',
    handler(_html, { bundle }) {
      const program = Object.values(bundle ?? {}).find(
        (part) => part.type === 'chunk' && part.name === 'App',
      );
      if (program?.type !== 'chunk') return [];
      return [program.fileName, ...program.imports].map((file) => ({
        tag: 'link',
        attrs: { rel: 'modulepreload', crossorigin: true, href: `./${file}` },
        injectTo: 'head',
      }));
    },
  },
};

/** The pages. What runs beside them is built by `scripts/build.ts`. */
export default defineConfig({
  root: 'src/ui',
  // Relative addresses work from a server and from the file system of a packaged program.
  base: './',
  envPrefix: 'PUBLIC_',
  plugins: [react(), tailwindcss(), fetchProgramEarly],
  build: {
    outDir: '../../dist',
    emptyOutDir: true,
    target: 'chrome130',
    // The one document loads its parts in order; the polyfill would only delay the first paint.
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000,
  },
});
