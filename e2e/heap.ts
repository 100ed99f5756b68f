/** Weighs the Node.js processes of a running application through their inspectors. */
import { on, once } from 'node:events'
import { WebSocket } from 'ws'
import { type Application, until } from './application.ts'

/** For `startApplication`: each process then names its inspector's address in the output. */
export const INSPECTED = { NODE_OPTIONS: '--inspect=127.0.0.1:0' }

/**
 * Bytes that outlive a forced collection, without code: how much of a program the engine keeps
 * compiled, and whether it has counted its lines, depends on how busy the machine is.
 */
export async function heaps(app: Application): Promise<{ main: number; store: number }> {
  // the store is started by the main process, so it speaks second
  const [main, store] = await until('both inspectors', () => {
    const addresses = app.output().match(/ws:\/\/127\.0\.0\.1:\d+\/[\w-]+/g)
    return addresses && addresses.length >= 2 ? addresses : null
  })
  return { main: await heapAt(main), store: await heapAt(store!) }
}

async function heapAt(address: string): Promise<number> {
  const socket = new WebSocket(address)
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
