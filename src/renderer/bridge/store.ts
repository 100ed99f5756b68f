import { STORE_PORT_MESSAGE, STORE_PORT_WANTED } from '../../shared/store/protocol.ts'
import type { BridgeStart, StoreWay } from '../../shared/wire.ts'
import type { StoreLineStart } from '../workers/store-line.ts'
import type { Line } from './line.ts'
import { joinStore } from './storeSocket.ts'

/** Holds the newest line to the store and gives it to the page when the page asks, then each later one. */
export function forwardStorePort(start: BridgeStart, line: Line) {
  let held: { port: MessagePort; generation: number } | null = null
  let newest = 0
  let asked = false

  function handOn() {
    if (!held || !asked) return
    const { port, generation } = held
    held = null
    postMessage({ type: STORE_PORT_MESSAGE, generation }, location.origin, [port])
  }

  /** Answers the store's end of the page's next port. */
  function newPort(generation: number): MessagePort {
    const { port1, port2 } = new MessageChannel()
    held?.port.close()
    held = { port: port2, generation }
    newest = generation
    handOn()
    return port1
  }

  const join = ({ token, generation }: StoreWay) => void joinStore(token, newPort(generation))

  function joinAside(way: StoreWay, fileKey: string, tabId: string | null) {
    const worker = new Worker('/_shell/store-line.js', { name: 'Store line' })
    worker.postMessage({ token: way.token, fileKey, tabId } satisfies StoreLineStart, [
      newPort(way.generation),
    ])
    worker.onerror = (event) => {
      // its script didn't load, so its token is still good
      if (!(event instanceof ErrorEvent) && way.generation === newest) join(way)
    }
  }

  // a page that couldn't be isolated is about to be replaced
  if (start.store && (crossOriginIsolated || start.isolation === 'window')) {
    const query = new URLSearchParams(location.search)
    const fileKey = query.has('editor') && query.get('file')
    if (fileKey) joinAside(start.store, fileKey, query.get('tab'))
    else join(start.store)
  }
  line.on('store', join)
  addEventListener('message', (event) => {
    if (event.source !== window || event.origin !== location.origin) return
    if (event.data?.type !== STORE_PORT_WANTED) return
    asked = true
    handOn()
  })
}
