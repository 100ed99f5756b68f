import { availableParallelism, totalmem } from 'node:os'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

const exclude = ['**/node_modules/**', '**/dist/**']
/** ms to wait for something: what a busy machine takes longer for still comes. */
const PATIENCE = 20_000
/** The same for real programs. Must match `WAIT_TIMEOUT_MS` in `e2e/application.ts`. */
const LONG_PATIENCE = 60_000

/**
 * Starts the longest real run first. A fresh clone knows no durations and starts large files first: this small one
 * last.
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
          expect: { poll: { timeout: PATIENCE } },
          // the line of a test that needed it says so
          retry: 1,
        },
      },
      {
        // needs the service's own packages: `npm test` installs them, or `npm ci` in cloud/
        test: {
          name: 'cloud',
          include: ['cloud/**/*.test.ts'],
          exclude,
          setupFiles: ['scripts/wait-longer.ts'],
          // several services and computers at once; nothing is tried again in a file whose service didn't start in time
          testTimeout: 5 * LONG_PATIENCE,
          hookTimeout: 5 * LONG_PATIENCE,
          expect: { poll: { timeout: PATIENCE } },
          retry: 1,
        },
      },
      {
        // the same on the servers that several processes share; `npm test` leaves it out where there are none
        test: {
          name: 'cloud-servers',
          include: ['cloud/**/*.test.ts'],
          exclude,
          setupFiles: ['scripts/wait-longer.ts'],
          testTimeout: 5 * LONG_PATIENCE,
          hookTimeout: 5 * LONG_PATIENCE,
          expect: { poll: { timeout: PATIENCE } },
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
          testTimeout: 5 * LONG_PATIENCE,
          hookTimeout: 5 * LONG_PATIENCE,
          // real programs on a busy machine: a second try tells a slow start from a fault
          retry: 2,
          expect: { poll: { timeout: LONG_PATIENCE } },
          // Each test file starts a separate browser, so these tests run after the others. A test file needs about one
          // core and up to 2 GB of memory.
          maxWorkers: Math.max(1, Math.round(Math.min(availableParallelism() * 0.75, totalmem() / 2 ** 31))),
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
