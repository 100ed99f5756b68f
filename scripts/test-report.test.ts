/*
 * Runs Vitest with the custom reporter on small generated test files, and checks whether its JSON
 * report separates errors of a failed file from other errors. Each case has exactly one failed
 * test, so only `hasOtherErrors` varies.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { root } from './setup.mjs'

const FAILS = "test('fails', () => expect(1).toBe(2))"
/**
 * The wait keeps the test running until the rejection is noticed. The test itself passes.
 */
const REJECTS = "void Promise.reject(new Error('late')); await new Promise((done) => setTimeout(done, 50))"

test.each([
  ['a failed test', {}, false],
  ['an error in the failed file', { failed: `${FAILS}; test('rejects', async () => { ${REJECTS} })` }, false],
  ['an error in another file', { other: `test('rejects', async () => { ${REJECTS} })` }, true],
  ['a killed process', { other: "test('ends', () => process.kill(process.pid, 'SIGKILL'))" }, true],
])('reports errors that belong to no failed file: %s', (_, files, hasOtherErrors) => {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-report-'))
  try {
    // A case that has its own `failed` entry replaces the default code.
    for (const [name, code] of Object.entries({ failed: FAILS, ...files }))
      writeFileSync(join(folder, `${name}.test.mjs`), code)
    const report = join(folder, 'report.json')
    // Separate worker processes let a test kill its own process without ending the run, which must
    // still write the report. The generated files import nothing, so they need `--globals`.
    const { status } = spawnSync(process.execPath, [
      join(root, 'node_modules/vitest/vitest.mjs'),
      ...['run', '--root', folder, '--globals', '--pool=forks', '--maxWorkers=1'],
      ...[`--reporter=${join(root, 'scripts/test-report.ts')}`, `--outputFile.json=${report}`],
    ])
    expect(status).toBe(1)
    const { testResults, ...rest } = JSON.parse(readFileSync(report, 'utf8'))
    expect(rest).toMatchObject({ numFailedTests: 1, hasOtherErrors })
  } finally {
    rmSync(folder, { recursive: true })
  }
})
