// The cloud service under kills, and how fast changes come back. What it runs has the service's own packages.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { installPackages, root } from '../setup.mjs'

installPackages(join(root, 'cloud'))
const run = spawnSync(process.execPath, ['--import', 'tsx', join(root, 'cloud/testing/bench.ts')], {
  cwd: root,
  stdio: 'inherit',
})
process.exit(run.status ?? 1)
