import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.ts', 'host/**/*.test.ts', 'renderer/**/*.test.ts'],
          // The slowest takes a second or two, but the machine may be busy.
          testTimeout: 60_000,
        },
      },
      {
        test: {
          name: 'window',
          include: ['test/**/*.test.ts'],
          globalSetup: ['test/harness/build.ts'],
          // Only a test that hangs comes near these: the machine may be busy with other things.
          testTimeout: 300_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 60_000 } },
        },
      },
    ],
  },
})
