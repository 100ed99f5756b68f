// `npm run cloud`: sets up and starts the cloud service; `npm run cloud move` brings its folder to servers. Settings: cloud/README.md.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { checkNode, installPackages, root } from './setup.mjs'

checkNode()
installPackages()
installPackages(join(root, 'cloud'))

const service = spawn(
  process.execPath,
  ['--import', 'tsx', join(root, 'cloud/main.ts'), ...process.argv.slice(2)],
  {
    cwd: root,
    stdio: 'inherit',
  },
)
// the terminal interrupts both; other signals reach only this one
process.on('SIGINT', () => {})
process.on('SIGTERM', () => service.kill('SIGTERM'))
service.on('exit', (code) => process.exit(code ?? 1))
