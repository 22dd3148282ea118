import { fileURLToPath } from 'node:url';
import { svelte } from '@sveltejs/vite-plugin-svelte';
import type { Plugin } from 'vite';
import { defineConfig } from 'vitest/config';

// The converter brings a whole viewer as text, and a second way to write SPZ. Nobody here asks for them, and
// they are four fifths of its size.
const lean_converter = (): Plugin => ({
  name: 'lean-converter',
  enforce: 'pre',
  resolveId: (id) => (/\/spz-\w+\.js$/.test(id) ? '\0nothing' : null),
  load: (id) => (id === '\0nothing' ? 'export default null' : null),
  transform(code, id) {
    if (!id.endsWith('splat-transform/dist/index.mjs')) return null;
    const start = code.indexOf('var jsSource = "');
    return start < 0 ? null : `${code.slice(0, start)}var jsSource = ""${code.slice(code.indexOf('";\n', start) + 1)}`;
  },
});

// The editor is a page of its own, served to outside browsers from /editor/: `--mode editor`.
export default defineConfig(({ mode }) => ({
  base: mode === 'editor' ? './' : '/',
  plugins: [
    svelte(),
    {
      name: 'index-of-editor',
      enforce: 'post',
      generateBundle(_options, bundle) {
        if (mode === 'editor' && bundle['editor.html']) bundle['editor.html'].fileName = 'index.html';
      },
    },
  ],
  build: {
    outDir: mode === 'editor' ? '../build/pages/editor' : '../build/pages',
    emptyOutDir: true,
    target: 'safari18', // WebKitGTK 2.50
    assetsInlineLimit: 0, // the pages' policy allows files only
    rollupOptions: {
      input: ['index.html', 'editor.html']
        .filter((page) => mode === 'test' || (page === 'editor.html') === (mode === 'editor'))
        .map((page) => fileURLToPath(new URL(page, import.meta.url))),
    },
  },
  // Known from the start, so that a page under work isn't loaded anew when it first needs one.
  optimizeDeps: { include: ['@playcanvas/splat-transform', 'mediabunny', 'playcanvas'] },
  worker: { format: 'es', plugins: () => [lean_converter()] },
  test: { include: ['src/**/*.test.ts'], setupFiles: 'tests/browser_globals.ts', testTimeout: 120_000 },
}));
