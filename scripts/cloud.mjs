// `npm run cloud` installs and starts the cloud service. `npm run cloud move` copies its data to a database and an
// object store. Settings: cloud/README.md.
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
// Ctrl+C in a terminal reaches both processes, so the service ends by itself. Other signals have to be passed on
process.on('SIGINT', () => {})
process.on('SIGTERM', () => service.kill('SIGTERM'))
// npm's shell doesn't pass signals on. When it ends, this process gets another parent and stops the service
const watch = setInterval(() => {
  if (!process.env.npm_lifecycle_event || process.ppid === parent) return
  clearInterval(watch)
  service.kill('SIGTERM')
}, 200)
service.on('exit', (code) => process.exit(code ?? 1))
