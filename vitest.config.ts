import { defineConfig } from 'vitest/config'
import { closingLines } from './tools/lib/closing-lines.ts'

const OUTSIDE = ['**/node_modules/**', 'dist/**', 'data/**']
/** Journeys that need no browser. They run together with the unit tests. */
const WITHOUT_WINDOWS = ['journeys/{backup,service,transfers}/**/*.test.ts']
// On a busy machine, a long journey takes minutes. Each wait in a journey has its own, shorter time limit.
const PATIENCE = { testTimeout: 600_000, hookTimeout: 600_000, expect: { poll: { timeout: 60_000 } } }

export default defineConfig({
  test: {
    // Long enough for a busy machine, and short enough to end a test that hangs.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 30_000 } },
    reporters: ['default', closingLines],
    // Test titles can contain whole sentences from a table of cases. The default limit of 40 characters is too short.
    taskTitleValueFormatTruncate: 120,
    // Many tests cause failures on purpose, and the code logs each of them at length.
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
          // Each journey starts its own browser. With more than four at once, they only slow one another down.
          maxWorkers: 4,
          ...PATIENCE,
        },
      },
    ],
  },
})
