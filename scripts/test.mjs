// `npm test`: sets up by itself and runs everything. With words behind it, only the tests whose path
// holds one, and a failing one isn't tried again.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { checkNode, installPackages, needBrowser, root } from './setup.mjs'

checkNode()
installPackages()
installPackages(join(root, 'cloud'))
process.env.MIRELO_BROWSER = needBrowser()

const only = process.argv.slice(2)
const failed = []

function step(name, file, args) {
  const started = Date.now()
  console.log(`\n== ${name}`)
  const run = spawnSync(process.execPath, [file, ...args], { cwd: root, stdio: 'inherit' })
  console.log(
    `== ${name}: ${run.status === 0 ? 'fine' : 'FAILED'}, ${((Date.now() - started) / 1000).toFixed(0)} s`,
  )
  if (run.status !== 0) failed.push(name)
  return run.status === 0
}

const tool = (path) => join(root, 'node_modules', path)
const vitest = (project, words = only, more = [], name = `${project} tests`) =>
  step(name, tool('vitest/vitest.mjs'), [
    'run',
    '--project',
    project,
    '--passWithNoTests',
    ...(only.length > 0 ? ['--retry=0'] : []),
    ...more,
    ...words,
  ])

/**
 * A test that fails is tried again where it stands. Where it began with what the ones before it left, that is gone by
 * then, and a file whose application didn't start is left out whole. So up to three red files run once more from their
 * beginning, with nothing else beside them; what the first run said stays in the output.
 */
function realRuns() {
  const report = join(tmpdir(), `mirelo-real-runs-${process.pid}.json`)
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
  const fine = vitest('e2e', only, only.length > 0 ? [] : reporters)
  if (!existsSync(report)) return
  const { testResults } = JSON.parse(readFileSync(report, 'utf8'))
  rmSync(report)
  if (fine) return
  const red = testResults.filter(({ status }) => status === 'failed')
  // without a failed file, something else went wrong, and no names would mean all files
  if (red.length === 0 || red.length > 3) return
  const again = red.map(({ name }) => name)
  if (vitest('e2e', again, ['--maxWorkers=1'], `${again.map((name) => basename(name)).join(', ')} once more`))
    failed.splice(failed.indexOf('e2e tests'), 1)
}

step('types', tool('typescript/bin/tsc'), ['--noEmit', '-p', '.'])
step("the service's types", tool('typescript/bin/tsc'), ['--noEmit', '-p', 'cloud'])
if (only.length === 0) {
  step('lint and format', tool('@biomejs/biome/bin/biome'), ['check', '--max-diagnostics=30', '.'])
  step('imports', join(root, 'scripts/check-imports.mjs'), [])
}
vitest('unit')
vitest('cloud')
// the same on a database server and an object store, as Debian's packages bring them
if (['/usr/lib/postgresql', '/usr/bin/swift-proxy-server', '/usr/bin/memcached'].every(existsSync))
  vitest('cloud-servers')
else console.log('\n== cloud-servers tests: left out, without PostgreSQL, Swift and memcached')
step('build', join(root, 'scripts/build.mjs'), [])
if (existsSync(join(root, 'e2e'))) realRuns()

if (failed.length > 0) {
  console.log(`\nFailed: ${failed.join(', ')}`)
  process.exit(1)
}
console.log('\nAll is fine.')
