// `npm run bench [name ...]` runs benchmarks. They print one result in each line, as `name value unit`. A ratio is our
// result divided by that of the best other library in the same run, so we are ahead if it is below 1. Only this command
// installs the other libraries.
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { checkNode, installPackages, needBrowser, root } from '../setup.mjs'

checkNode()
installPackages()
const folder = join(root, 'scripts/bench')
if (existsSync(join(folder, 'package-lock.json'))) installPackages(folder)

const all = readdirSync(folder)
  .filter((name) => name.endsWith('.ts') && !name.startsWith('_'))
  .map((name) => name.slice(0, -3))
const asked = process.argv.slice(2)
const unknown = asked.filter((name) => !all.includes(name))
if (unknown.length > 0) {
  console.error(`No bench is called ${unknown.join(', ')}. There are: ${all.join(', ')}.`)
  process.exit(1)
}

let failed = false
for (const name of asked.length > 0 ? asked : all) {
  const run = spawnSync(process.execPath, ['--expose-gc', '--import', 'tsx', join(folder, `${name}.ts`)], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, MIRELO_BROWSER: needBrowser() },
  })
  if (run.status !== 0) {
    console.error(`${name} failed`)
    failed = true
  }
}
process.exit(failed ? 1 : 0)
