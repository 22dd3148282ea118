import { fileURLToPath } from 'node:url';
import { svelte } from '@sveltejs/vite-plugin-svelte';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  plugins: [svelte()],
  build: {
    outDir: '../build/pages',
    emptyOutDir: true,
    target: 'safari18', // WebKitGTK 2.50
    assetsInlineLimit: 0, // the pages' policy allows files only
    rollupOptions: {
      input: ['index.html'].map((page) => fileURLToPath(new URL(page, import.meta.url))),
    },
  },
  // Known from the start, so that a page under work isn't loaded anew when it first needs one.
  optimizeDeps: { include: ['@playcanvas/splat-transform', 'mediabunny', 'playcanvas'] },
  worker: { format: 'es' },
  test: { include: ['src/**/*.test.ts'], testTimeout: 120_000 },
});
