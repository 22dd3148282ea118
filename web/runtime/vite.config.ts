// The viewer of exported web pages: one script that loads nothing else, with its worker in it.
import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vite';

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  plugins: [
    {
      name: 'workers-inside',
      enforce: 'pre',
      resolveId(source, importer) {
        return source.endsWith('?worker') ? this.resolve(`${source}&inline`, importer) : null;
      },
    },
  ],
  build: {
    outDir: '../../build/pages/html-viewer',
    emptyOutDir: true,
    target: 'es2022',
    lib: { entry: 'main.ts', formats: ['iife'], name: 'viewer', fileName: () => 'runtime.js' },
  },
});
