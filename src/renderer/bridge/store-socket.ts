import { SocketLine } from '../../shared/socket-line.ts'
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
  const line = new SocketLine(new WebSocket(`ws://${location.host}/_store?token=${token}`))
  const sides: Sides = {
    toStore: (message) => line.post(message),
    toPage: (message, arrays) =>
      port.postMessage(
        message,
        arrays.map((array) => array.buffer as ArrayBuffer),
      ),
  }
  const between = makeGoBetween?.(sides)
  // byte arrays arrived in buffers of their own
  line.listen((message, arrays) => between?.fromStore(message) || sides.toPage(message, arrays))
  line.onClose(() => {
    port.postMessage(CLOSE)
    port.close()
  })
  port.onmessage = ({ data }) => {
    if (data === CLOSE) line.close()
    else if (!between?.fromPage(data)) line.post(data)
  }
  return line
}
