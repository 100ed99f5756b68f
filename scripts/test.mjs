// `npm test` installs what is needed, and runs all checks and tests. `npm test WORD ...` only runs the tests whose path
// contains one of the words, and doesn't repeat failed ones.
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join, relative } from 'node:path'
import {
  canStartBrowser,
  checkNode,
  findBrowser,
  installCommand,
  installPackages,
  missingTools,
  provideTools,
  root,
} from './setup.mjs'

/** Whether this is a CI run. If so, servers are installed too, and the run fails if tests had to be skipped. */
const isCI = !['', '0', 'false'].includes(process.env.CI ?? '')

checkNode()
installPackages()
installPackages(join(root, 'cloud'))
const missing = provideTools({ withServers: isCI })
const browser = findBrowser()
if (browser) process.env.MIRELO_BROWSER = browser

const only = process.argv.slice(2)
const isAll = only.length === 0
const failed = []
/**
 * The names of the failed tests, by project and file. They are printed at the end, where a long output is read first.
 */
const failedTests = new Map()
/** The skipped tests, with the tools that each of them lacks. */
const leftOut = new Map()

if (isAll && missing.length > 0)
  console.log(`Tests that need ${missing.join(', ')} are left out. Install them: ${installCommand(missing)}`)

const tool = (path) => join(root, 'node_modules', path)

function conclude(name, isFine, milliseconds) {
  console.log(`== ${name}: ${isFine ? 'fine' : 'FAILED'}, ${(milliseconds / 1000).toFixed(0)} s`)
  if (!isFine) failed.push(name)
  return isFine
}

async function step(name, file, args) {
  const started = Date.now()
  console.log(`\n== ${name}`)
  const [status] = await once(
    spawn(process.execPath, [file, ...args], { cwd: root, stdio: 'inherit' }),
    'exit',
  )
  return conclude(name, status === 0, Date.now() - started)
}

/** Starts a check in the background. Returns a function that waits for its end and prints its output. */
function startCheck(name, file, ...args) {
  const started = Date.now()
  const run = spawn(process.execPath, [file, ...args], { cwd: root, stdio: ['ignore', 'pipe', 'pipe'] })
  const output = []
  for (const stream of [run.stdout, run.stderr]) stream.on('data', (part) => output.push(part))
  const end = once(run, 'close').then(([status]) => [status === 0, Date.now() - started])
  return async () => {
    const [isFine, milliseconds] = await end
    console.log(`\n== ${name}`)
    process.stdout.write(Buffer.concat(output))
    conclude(name, isFine, milliseconds)
  }
}

/** Checks the types of a folder. Files that haven't changed since the last run aren't checked again. */
const startTypes = (name, folder, cache) =>
  startCheck(
    name,
    tool('typescript/bin/tsc'),
    ...['--noEmit', '-p', folder, '--incremental', '--tsBuildInfoFile', tool(`.cache/${cache}.tsbuildinfo`)],
    ...(process.stdout.isTTY ? ['--pretty'] : []),
  )

/**
 * Runs the tests of a project. Returns whether all succeeded, the paths of the files with failures, and whether there
 * were errors outside these files.
 */
async function vitest(project, words = only, more = [], name = `${project} tests`) {
  const report = join(tmpdir(), `mirelo-tests-${process.pid}.json`)
  const isFine = await step(name, tool('vitest/vitest.mjs'), [
    ...['run', '--project', project, '--passWithNoTests'],
    ...[
      '--reporter=default',
      `--reporter=${join(root, 'scripts/test-report.ts')}`,
      `--outputFile.json=${report}`,
    ],
    ...(isAll ? [] : ['--retry=0']),
    ...more,
    ...words,
  ])
  if (!existsSync(report)) return { isFine, red: [] }
  const { testResults, hasOtherErrors } = JSON.parse(readFileSync(report, 'utf8'))
  rmSync(report)
  for (const { name, status, assertionResults } of testResults) {
    const file = relative(root, name)
    for (const test of assertionResults)
      if (test.status === 'skipped' && test.meta.missing?.length > 0)
        leftOut.set(`${file}: ${test.fullName.trim()}`, test.meta.missing)
    const names = assertionResults
      .filter((test) => test.status === 'failed')
      .map((test) => test.fullName.trim())
    // for example if the file couldn't be loaded, or the application didn't start
    if (status === 'failed' && names.length === 0) names.push('an error outside its tests')
    failedTests.set(`${project}: ${file}`, names)
  }
  const red = testResults.filter(({ status }) => status === 'failed').map(({ name }) => name)
  return { isFine, red, hasOtherErrors }
}

/**
 * Runs the tests of a project. A failed test is repeated immediately, but that can't help if it needs the state that
 * earlier tests in its file have left, if the application didn't start, or if the machine lacks memory for a moment. Up
 * to three failed files are therefore repeated from the beginning, one after another.
 */
async function runTests(project) {
  const { isFine, red, hasOtherErrors } = await vitest(project)
  // if no file has failed, the problem is another one, and an empty list of files would run all tests
  if (!isAll || isFine || red.length === 0 || red.length > 3) return
  // repeating the failed files can't show that the others are fine, for example if the process of one was killed
  if (hasOtherErrors) return
  const title = `${red.map((name) => basename(name)).join(', ')} once more`
  const again = await vitest(project, red, ['--no-file-parallelism'], title)
  if (again.isFine) failed.splice(failed.indexOf(`${project} tests`), 1)
}

/** Returns the projects that have tests whose path contains one of the words. */
function matchingProjects() {
  const list = [tool('vitest/vitest.mjs'), 'list', ...only, '--filesOnly', '--json']
  const { stdout } = spawnSync(process.execPath, list, { cwd: root, stdio: ['ignore', 'pipe', 'inherit'] })
  return new Set(JSON.parse(stdout).map(({ projectName }) => projectName))
}

const checks = [
  startTypes('types', '.', 'types'),
  startTypes("the service's types", 'cloud', 'service-types'),
  ...(isAll
    ? [
        startCheck('lint and format', tool('@biomejs/biome/bin/biome'), 'check', '--max-diagnostics=30', '.'),
        startCheck('imports', join(root, 'scripts/check-imports.mjs')),
      ]
    : []),
]
const endChecks = async () => {
  for (const end of checks.splice(0)) await end()
}
// if all tests run, show the results of the checks first; otherwise start with the tests
if (isAll) await endChecks()
const projects = isAll ? new Set(['unit', 'cloud', 'cloud-servers', 'e2e']) : matchingProjects()
if (projects.size === 0) {
  console.log(`\nNo test's path contains ${only.join(' or ')}.`)
  failed.push('tests')
}

/**
 * Whether a project can run, because all tools that it needs are installed. Otherwise, it is added to the skipped
 * tests.
 */
function canRun(project, ...tools) {
  if (!projects.has(project)) return false
  const lacking = missingTools(...tools)
  if (lacking.length > 0) leftOut.set(`${project} tests`, lacking)
  return lacking.length === 0
}

if (projects.has('unit')) await runTests('unit')
if (projects.has('cloud')) await runTests('cloud')
// the tests of the cloud service again, this time with a database server and an object store
if (canRun('cloud-servers', 'PostgreSQL', 'Swift', 'memcached')) await runTests('cloud-servers')
const isBuilt = projects.has('e2e') && (await step('build', join(root, 'scripts/build.mjs'), []))
if (isBuilt && canRun('e2e', 'Chromium', 'a font')) {
  // otherwise each test file would fail for the same reason
  if (canStartBrowser()) await runTests('e2e')
  else leftOut.set('e2e tests', ['a Chromium that starts'])
}
await endChecks()

if (leftOut.size > 0) {
  console.log('\nLeft out, and what they lack:')
  for (const [test, lacking] of leftOut) console.log(`  ${test} (${lacking.join(', ')})`)
  const wanted = new Set([...leftOut.values()].flat())
  const installable = missing.filter((name) => wanted.has(name))
  if (installable.length > 0) console.log(`Install them: ${installCommand(installable)}`)
  if (isCI) failed.push('tests were left out')
}
if (failed.length > 0) {
  for (const [file, names] of failedTests)
    for (const test of names) console.log(`Failed test of ${file}: ${test}`)
  console.log(`\nFailed: ${failed.join(', ')}`)
  process.exit(1)
}
console.log('\nAll is fine.')
