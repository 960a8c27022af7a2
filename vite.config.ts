import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** The pages. What runs beside them is built by `scripts/build.ts`. */
export default defineConfig({
  root: 'src/ui',
  // Relative addresses work from a server and from the file system of a packaged program.
  base: './',
  plugins: [react(), tailwindcss()],
  build: {
    outDir: '../../dist',
    emptyOutDir: true,
    target: 'chrome130',
    // The one document loads its parts in order; the polyfill would only delay the first paint.
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000,
  },
});
