import { defineConfig } from 'vitest/config'

const EVERYWHERE = ['packages', 'main', 'platform', 'pages', 'test', 'scripts']

/** Real windows, browsers and child processes share CI's machine; a fault that is real fails three times in a row. */
const retry = process.env.CI ? 2 : 0

/** For what hangs, never for what is slow: the machine may have much else to do. */
const limits = { testTimeout: 300_000, hookTimeout: 300_000, expect: { poll: { timeout: 60_000, interval: 20 } } }

export default defineConfig({
  test: {
    // What a test's program writes down as it ends can come too late for the report.
    onUnhandledError: ({ message }) => !String(message).endsWith('while "onUserConsoleLog" was pending'),
    projects: [
      {
        test: {
          name: 'unit',
          include: EVERYWHERE.map((folder) => `${folder}/**/*.test.{ts,tsx}`),
          exclude: ['**/*.desktop.test.ts', '**/node_modules/**'],
          environment: 'node',
          globalSetup: 'test/serve-pages.ts',
          ...limits,
          retry,
        },
      },
      {
        test: {
          name: 'desktop',
          include: EVERYWHERE.map((folder) => `${folder}/**/*.desktop.test.ts`),
          environment: 'node',
          // Real windows on virtual displays: each file has its own, but the machine's cores are shared.
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
          ...limits,
          retry,
        },
      },
    ],
  },
})
