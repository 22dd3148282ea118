import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';

// The pages as a whole, in a browser. Generous limits: the machine may be busy.
export default defineConfig({
  test: {
    include: ['tests/**/*.test.ts'],
    env: { FONTCONFIG_FILE: fileURLToPath(new URL('tests/fonts.conf', import.meta.url)) },
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    maxWorkers: 3,
    minWorkers: 1,
  },
});
