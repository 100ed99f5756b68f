// Starts the benchmark of the cloud service, which measures how fast changes are acknowledged, and whether any are lost
// when the service is killed. It needs the packages of the service.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { installPackages, root } from '../setup.mjs'

installPackages(join(root, 'cloud'))
const run = spawnSync(process.execPath, ['--import', 'tsx', join(root, 'cloud/testing/bench.ts')], {
  cwd: root,
  stdio: 'inherit',
})
process.exit(run.status ?? 1)
