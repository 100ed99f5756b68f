import {
  createPortTransport,
  STORE_PORT_MESSAGE,
  STORE_PORT_WANTED,
  StoreClient,
  type StoreClientOptions,
} from '../../shared/store/index.ts'
import { inflateRaw } from './inflate.ts'

/**
 * How long to wait before requesting a new connection, in ms. A store process that restarts provides one by itself
 * within this time.
 */
const RECONNECT_DELAY_MS = 2000
const MAX_RECONNECT_DELAY_MS = 30_000

/**
 * Creates the page's client for the store process. The bridge script of the page delivers a new connection each time
 * the store process starts.
 */
export function connectStore(options?: StoreClientOptions, page: Window = window): StoreClient {
  const client = new StoreClient({ inflateRaw, ...options })
  let newest = 0
  let ports = 0
  let wait = RECONNECT_DELAY_MS
  const ask = () => page.postMessage({ type: STORE_PORT_WANTED }, page.location.origin)
  client.connected.on(() => {
    wait = RECONNECT_DELAY_MS
  })
  page.addEventListener('message', (event: MessageEvent) => {
    const port = event.ports[0]
    if (event.source !== page || event.origin !== page.location.origin) return
    if (event.data?.type !== STORE_PORT_MESSAGE || !port) return
    const { generation } = event.data as { generation?: unknown }
    const number = typeof generation === 'number' ? generation : newest + 1
    if (number < newest) return
    newest = number
    const mine = ++ports
    const transport = createPortTransport(port)
    client.attach({
      ...transport,
      listen: (onMessage, onClose) =>
        transport.listen(onMessage, () => {
          onClose()
          // Perhaps only this connection is broken and the store is still running. Request a new one, so that waiting
          // calls don't wait for the store's next start.
          setTimeout(() => mine === ports && ask(), wait)
          wait = Math.min(wait * 2, MAX_RECONNECT_DELAY_MS)
        }),
    })
  })
  ask()
  return client
}
