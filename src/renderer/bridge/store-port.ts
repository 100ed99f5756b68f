import type { BridgeStart, StoreAccess } from '../../shared/page-messages.ts'
import { STORE_PORT_MESSAGE, STORE_PORT_WANTED } from '../../shared/store/protocol.ts'
import { startWorker } from '../workers/start-worker.ts'
import type { StoreLineStart } from '../workers/store-line.ts'
import type { MainConnection } from './main-connection.ts'
import { connectPortToStore } from './store-socket.ts'

/**
 * Connects the page to the store process. The page receives a port to the store when it requests one, and a new port
 * after each restart of the store. If it requests a port again, it has lost the connection.
 */
export function connectPageToStore(start: BridgeStart, connection: MainConnection) {
  let held: { port: MessagePort; generation: number } | null = null
  let newest = 0
  let asked = false

  function handOn() {
    if (!held || !asked) return
    const { port, generation } = held
    held = null
    postMessage({ type: STORE_PORT_MESSAGE, generation }, location.origin, [port])
  }

  function hold(port: MessagePort, generation: number) {
    held?.port.close()
    held = { port, generation }
    handOn()
  }

  function join({ token, generation }: StoreAccess) {
    const { port1, port2 } = new MessageChannel()
    newest = generation
    hold(port2, generation)
    connectPortToStore(token, port1)
  }

  function joinAside(way: StoreAccess, fileKey: string, tabId: string | null) {
    newest = way.generation
    const facts: StoreLineStart = { token: way.token, fileKey, tabId }
    const worker = startWorker('store-line', 'Store line', facts)
    worker.onmessage = ({ ports: [port] }) => {
      if (way.generation === newest) hold(port!, way.generation)
    }
    worker.onerror = (event) => {
      // the worker's script couldn't be loaded. Connect without the worker, because the token hasn't been used and is
      // still valid
      if (!(event instanceof ErrorEvent) && way.generation === newest) join(way)
    }
  }

  // don't connect a page without the required isolation, because it is about to be reloaded
  if (start.store && (crossOriginIsolated || start.isolation === 'window')) {
    const query = new URLSearchParams(location.search)
    const fileKey = query.has('editor') && query.get('file')
    if (fileKey) joinAside(start.store, fileKey, query.get('tab'))
    else join(start.store)
  }
  connection.on('store', join)
  addEventListener('message', (event) => {
    if (event.source !== window || event.origin !== location.origin) return
    if (event.data?.type !== STORE_PORT_WANTED) return
    if (asked && !held) connection.send({ t: 'storeLost' })
    asked = true
    handOn()
  })
}
