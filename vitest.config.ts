import { defineConfig } from 'vitest/config'
import { closingLines } from './tools/lib/closing-lines.ts'

const OUTSIDE = ['**/node_modules/**', 'dist/**', 'data/**']
/** Journeys that need no browser, and so needn't wait for one. */
const WITHOUT_WINDOWS = ['journeys/{backup,service,transfers}/**/*.test.ts']
// Each wait in them ends by itself; where many others work, a long one takes minutes.
const PATIENCE = { testTimeout: 600_000, hookTimeout: 600_000, expect: { poll: { timeout: 60_000 } } }

export default defineConfig({
  test: {
    // A busy machine is no fault of the code; what hangs still ends.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 30_000 } },
    reporters: ['default', closingLines],
    // Much of what tests try goes wrong on purpose, and is told at length.
    silent: 'passed-only',
    setupFiles: ['tools/lib/patient-tests.ts'],
    projects: [
      {
        extends: true,
        test: { name: 'unit', include: ['**/*.test.{ts,tsx}'], exclude: [...OUTSIDE, 'journeys/**'] },
      },
      {
        extends: true,
        test: { name: 'without windows', include: WITHOUT_WINDOWS, exclude: OUTSIDE, ...PATIENCE },
      },
      {
        extends: true,
        test: {
          name: 'journeys',
          sequence: { groupOrder: 1 },
          include: ['journeys/**/*.test.ts'],
          exclude: [...OUTSIDE, ...WITHOUT_WINDOWS],
          globalSetup: 'tools/lib/journey-pages.ts',
          // Each has a browser of its own, and more of them at once only wait for one another.
          maxWorkers: 4,
          ...PATIENCE,
        },
      },
    ],
  },
})
