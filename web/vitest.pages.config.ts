import { defineConfig } from 'vitest/config';

// The pages as a whole, in a browser. Generous limits: the machine may be busy.
export default defineConfig({
  test: { include: ['tests/**/*.test.ts'], testTimeout: 120_000, hookTimeout: 120_000, maxWorkers: 3, minWorkers: 1 },
});
