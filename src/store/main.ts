import { setFlagsFromString } from 'node:v8'
import { hasProxy } from '../shared/cloud/proxies.ts'
import { parentChannel } from './channel.ts'
import { isCompactorThread, runCompactorThread } from './files/compactor.ts'
import { runStoreProcess } from './process.ts'
import { followColleague } from './testing.ts'

if (isCompactorThread()) {
  runCompactorThread()
} else if (process.send) {
  // a task that nobody waits for must not take the open files with it
  process.on('unhandledRejection', (error) => console.error('[store]', error))
  // a main process that is gone can't ask this one to stop
  process.once('disconnect', () => process.kill(process.pid, 'SIGTERM'))
  const { QUORIX_TEST, QUORIX_USER_DATA } = process.env
  if (hasProxy()) await import(new URL('./proxy.js', import.meta.url).href)
  runStoreProcess(parentChannel(), (store) => {
    // as in the main process: hot code is still optimised, merely warm code isn't kept a second time
    setFlagsFromString('--no-sparkplug')
    if (QUORIX_TEST === '1' && QUORIX_USER_DATA) followColleague(store, QUORIX_USER_DATA)
  })
} else {
  console.error('The store is started by the application.')
  process.exit(1)
}
