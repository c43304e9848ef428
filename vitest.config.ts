import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          isolate: false,
          include: ['src/**/*.test.ts', 'host/**/*.test.ts', 'renderer/**/*.test.ts'],
          // The slowest takes a second or two, but the machine may be busy.
          testTimeout: 60_000,
          expect: { poll: { timeout: 30_000 } },
        },
      },
      {
        test: {
          name: 'window',
          isolate: false,
          // Each drives a browser window, which keeps a second core busy.
          maxWorkers: '50%',
          // After the unit tests, which take seconds.
          sequence: { groupOrder: 1 },
          include: ['test/**/*.test.ts'],
          globalSetup: ['test/harness/setup.ts'],
          // Only a test that hangs comes near these: the machine may be busy with other things.
          testTimeout: 900_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 60_000 } },
        },
      },
    ],
  },
})
