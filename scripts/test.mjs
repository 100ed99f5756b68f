// `npm test`: sets up by itself and runs everything. With words behind it, only the tests whose path
// holds one, and a failing one isn't tried again.
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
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
}

const tool = (path) => join(root, 'node_modules', path)
const vitest = (project) =>
  step(`${project} tests`, tool('vitest/vitest.mjs'), [
    'run',
    '--project',
    project,
    '--passWithNoTests',
    ...(only.length > 0 ? ['--retry=0'] : []),
    ...only,
  ])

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
if (existsSync(join(root, 'e2e'))) vitest('e2e')

if (failed.length > 0) {
  console.log(`\nFailed: ${failed.join(', ')}`)
  process.exit(1)
}
console.log('\nAll is fine.')
