import { Link } from '../../shared/link.ts'
import { CLOSE } from '../../shared/store/transport.ts'

/** Stands between a page and the store. Each side answers true for a message that it has taken out. */
export interface GoBetween {
  fromStore(message: unknown): boolean
  fromPage(message: unknown): boolean
}

export interface Sides {
  toStore(message: unknown): void
  /** The arrays' buffers go along without a copy. */
  toPage(message: unknown, arrays: ArrayBufferView[]): void
}

/** Makes the store's socket the other end of a page's port. */
export function joinStore(token: string, port: MessagePort, makeGoBetween?: (sides: Sides) => GoBetween) {
  const link = new Link(new WebSocket(`ws://${location.host}/_store?token=${token}`))
  const sides: Sides = {
    toStore: (message) => link.post(message),
    toPage: (message, arrays) =>
      port.postMessage(
        message,
        arrays.map((array) => array.buffer as ArrayBuffer),
      ),
  }
  const between = makeGoBetween?.(sides)
  // byte arrays arrived in buffers of their own
  link.listen((message, arrays) => between?.fromStore(message) || sides.toPage(message, arrays))
  link.onClose(() => {
    port.postMessage(CLOSE)
    port.close()
  })
  port.onmessage = ({ data }) => {
    if (data === CLOSE) link.close()
    else if (!between?.fromPage(data)) link.post(data)
  }
  return link
}
