import {
  portTransport,
  STORE_PORT_MESSAGE,
  STORE_PORT_WANTED,
  StoreClient,
  type StoreClientOptions,
} from '../../shared/store/index.ts'
import { inflateRaw } from './inflate.ts'

/** A client on the ports that the view's bridge script hands over, one for each start of the store. */
export function connectStore(options?: StoreClientOptions, page: Window = window): StoreClient {
  const client = new StoreClient({ inflateRaw, ...options })
  let newest = 0
  page.addEventListener('message', (event: MessageEvent) => {
    const port = event.ports[0]
    if (event.source !== page || event.origin !== page.location.origin) return
    if (event.data?.type !== STORE_PORT_MESSAGE || !port) return
    const { generation } = event.data as { generation?: unknown }
    const number = typeof generation === 'number' ? generation : newest + 1
    if (number < newest) return
    newest = number
    client.attach(portTransport(port))
  })
  page.postMessage({ type: STORE_PORT_WANTED }, page.location.origin)
  return client
}
