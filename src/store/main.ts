import { setFlagsFromString } from 'node:v8'
import { hasProxy } from '../shared/cloud/proxies.ts'
import { openParentChannel } from './channel.ts'
import { isStoreWorkerThread, runStoreWorkerThread } from './files/compactor.ts'
import { runStoreProcess } from './process.ts'
import { simulateRemoteEdits } from './simulated-colleague.ts'

if (isStoreWorkerThread()) {
  runStoreWorkerThread()
} else if (process.send) {
  // without this listener, a failed background task would end the process, and with it all open files
  process.on('unhandledRejection', (error) => console.error('[store]', error))
  // the main process has ended without asking this process to stop, so stop now
  process.once('disconnect', () => process.kill(process.pid, 'SIGTERM'))
  const { QUORIX_TEST, QUORIX_USER_DATA } = process.env
  if (hasProxy()) await import(new URL('./proxy.js', import.meta.url).href)
  runStoreProcess(openParentChannel(), (store) => {
    // saves memory by turning off V8's baseline compiler, as in the main process; frequently used code is still
    // optimised
    setFlagsFromString('--no-sparkplug')
    if (QUORIX_TEST === '1' && QUORIX_USER_DATA) simulateRemoteEdits(store, QUORIX_USER_DATA)
  })
} else {
  console.error('The store is started by the application.')
  process.exit(1)
}
