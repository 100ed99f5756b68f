// `npm run cloud`: sets up and starts the cloud service; `npm run cloud move` brings its folder to servers. Settings: cloud/README.md.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { checkNode, installPackages, root } from './setup.mjs'

const parent = process.ppid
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
// npm's shell passes no signal on: it ends, and leaves this behind
const watch = setInterval(() => {
  if (!process.env.npm_lifecycle_event || process.ppid === parent) return
  clearInterval(watch)
  service.kill('SIGTERM')
}, 200)
service.on('exit', (code) => process.exit(code ?? 1))
