import { SocketChannel } from '../../shared/socket-channel.ts'
import { CLOSE_MESSAGE } from '../../shared/store/transport.ts'

/**
 * Intercepts messages between a page and the store. Its functions return true if they have handled a message, which is
 * then not passed on.
 */
export interface MessageInterceptor {
  fromStore(message: unknown): boolean
  fromPage(message: unknown): boolean
}

export interface StoreConnection {
  toStore(message: unknown): void
  /** Sends a message to the page. The buffers of the arrays are transferred instead of copied. */
  toPage(message: unknown, arrays: ArrayBufferView[]): void
}

/** Connects a page's message port to the store process, through a WebSocket. */
export function connectPortToStore(
  token: string,
  port: MessagePort,
  createInterceptor?: (sides: StoreConnection) => MessageInterceptor,
) {
  const line = new SocketChannel(new WebSocket(`ws://${location.host}/_store?token=${token}`))
  const sides: StoreConnection = {
    toStore: (message) => line.post(message),
    toPage: (message, arrays) =>
      port.postMessage(
        message,
        arrays.map((array) => array.buffer as ArrayBuffer),
      ),
  }
  const between = createInterceptor?.(sides)
  // each byte array has its own buffer, so it can be transferred without copying
  line.listen((message, arrays) => between?.fromStore(message) || sides.toPage(message, arrays))
  line.onClose(() => {
    port.postMessage(CLOSE_MESSAGE)
    port.close()
  })
  port.onmessage = ({ data }) => {
    if (data === CLOSE_MESSAGE) line.close()
    else if (!between?.fromPage(data)) line.post(data)
  }
  return line
}
