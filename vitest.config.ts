import { availableParallelism, totalmem } from 'node:os'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

const exclude = ['**/node_modules/**', '**/dist/**']
/** How long `expect.poll` waits, in ms. The limit is high, because a busy machine may need longer. */
const POLL_TIMEOUT_MS = 20_000
/** The same for tests with real programs. Must match `WAIT_TIMEOUT_MS` in `e2e/application.ts`. */
const LONG_POLL_TIMEOUT_MS = 60_000

/**
 * Starts the longest end-to-end test first. In a fresh clone, the test runner doesn't know any durations yet. It starts
 * with the largest files, so this one, which is small, would be last.
 */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLongest = ({ moduleId }: TestSpecification) => Number(moduleId.endsWith('/many-files.e2e.ts'))
    return (await super.sort(files)).sort((a, b) => isLongest(b) - isLongest(a))
  }
}

export default defineConfig({
  test: {
    // Caches transformed modules in `node_modules`, by their content, so that one test file starts in half the time.
    // Compiler options aren't part of the keys: after changing them, run `npx vitest --clearCache`.
    experimental: { fsModuleCache: true },
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        plugins: [react()],
        test: {
          name: 'unit',
          include: ['{src,engine,schema,scripts}/**/*.test.{ts,tsx}'],
          exclude,
          setupFiles: ['scripts/freeze-shared.ts', 'scripts/wait-longer.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: POLL_TIMEOUT_MS } },
          // the output marks tests that succeeded only at the second attempt
          retry: 1,
        },
      },
      {
        // These tests need the packages of the service. `npm test` installs them, or `npm ci` in `cloud/`.
        test: {
          name: 'cloud',
          include: ['cloud/**/*.test.ts'],
          exclude,
          setupFiles: ['scripts/wait-longer.ts'],
          // A test starts several services and simulated devices. The limit also applies to starting the service, and
          // a file in which that fails isn't repeated.
          testTimeout: 5 * LONG_POLL_TIMEOUT_MS,
          hookTimeout: 5 * LONG_POLL_TIMEOUT_MS,
          expect: { poll: { timeout: POLL_TIMEOUT_MS } },
          retry: 1,
        },
      },
      {
        // The same tests with a database server and an object store. `npm test` skips them if these aren't installed.
        test: {
          name: 'cloud-servers',
          include: ['cloud/**/*.test.ts'],
          exclude,
          setupFiles: ['scripts/wait-longer.ts'],
          testTimeout: 5 * LONG_POLL_TIMEOUT_MS,
          hookTimeout: 5 * LONG_POLL_TIMEOUT_MS,
          expect: { poll: { timeout: POLL_TIMEOUT_MS } },
          retry: 1,
          globalSetup: 'cloud/testing/servers-setup.ts',
          sequence: { groupOrder: 1 },
        },
      },
      {
        test: {
          name: 'e2e',
          include: ['e2e/**/*.e2e.ts'],
          exclude,
          testTimeout: 5 * LONG_POLL_TIMEOUT_MS,
          hookTimeout: 5 * LONG_POLL_TIMEOUT_MS,
          // On a busy machine, a program may start too slowly. Repeating the test distinguishes this from a real fault.
          retry: 2,
          expect: { poll: { timeout: LONG_POLL_TIMEOUT_MS } },
          // Each test file starts a separate browser, so these tests run after the others. A test file needs about one
          // core and up to 2 GB of memory.
          maxWorkers: Math.max(1, Math.round(Math.min(availableParallelism() * 0.75, totalmem() / 2 ** 31))),
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
