/** Measures the heap memory of a running application's Node.js processes through their inspectors. */
import { on, once } from 'node:events'
import { WebSocket } from 'ws'
import { type Application, waitUntil } from './application.ts'

/** Environment variables for `startApplication`. With them, each process writes its inspector's URL to the output. */
export const INSPECTOR_ENV = { NODE_OPTIONS: '--inspect=127.0.0.1:0' }

/**
 * Returns the heap sizes in bytes after a forced garbage collection. Compiled code isn't counted, since its size
 * depends on how busy the machine is.
 */
export async function measureHeaps(app: Application): Promise<{ main: number; store: number }> {
  // the main process starts the store process, so its inspector's URL comes first
  const [main, store] = await waitUntil('both inspectors', () => {
    const addresses = app.output().match(/ws:\/\/127\.0\.0\.1:\d+\/[\w-]+/g)
    return addresses && addresses.length >= 2 ? addresses : null
  })
  return { main: await measureHeapAt(main), store: await measureHeapAt(store!) }
}

async function measureHeapAt(inspectorUrl: string): Promise<number> {
  const socket = new WebSocket(inspectorUrl)
  await once(socket, 'open')
  socket.send(JSON.stringify({ id: 1, method: 'HeapProfiler.takeHeapSnapshot' }))
  let text = ''
  for await (const [message] of on(socket, 'message')) {
    const { id, params } = JSON.parse(String(message))
    if (id) break
    text += params.chunk ?? ''
  }
  socket.close()

  const { snapshot, nodes } = JSON.parse(text)
  const fields: string[] = snapshot.meta.node_fields
  const type = fields.indexOf('type')
  const size = fields.indexOf('self_size')
  const code = snapshot.meta.node_types[type].indexOf('code')
  let bytes = 0
  for (let at = 0; at < nodes.length; at += fields.length) {
    if (nodes[at + type] !== code) bytes += nodes[at + size]
  }
  return bytes
}
