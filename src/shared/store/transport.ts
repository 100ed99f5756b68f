/** One end of a connection to the store. Messages are structured clones, so byte arrays needn't be encoded. */
export interface StoreTransport {
  send(message: unknown): void
  /**
   * Starts the delivery of messages. Calls `onMessage` for each message in order, and `onClose` once when the
   * connection is closed.
   */
  listen(onMessage: (message: unknown) => void, onClose: () => void): void
  close(): void
}

/** The methods of message ports that browsers and Node.js have in common. */
export interface PortLike {
  postMessage(message: unknown): void
  close(): void
  start?(): void
  addEventListener?(type: string, listener: (event: { data?: unknown }) => void): void
  on?(type: string, listener: (payload?: unknown) => void): unknown
}

export const CLOSE_MESSAGE = '\u0000close'

/**
 * Creates a connection over a message port. In browsers, closing a port doesn't notify the other end, so `close` first
 * sends a message about it.
 */
export function createPortTransport(port: PortLike): StoreTransport {
  let closed = false
  let onClosed = () => {}
  const end = () => {
    if (closed) return
    closed = true
    onClosed()
  }
  return {
    send(message) {
      if (closed) throw new Error('the port is closed')
      port.postMessage(message)
    },
    listen(onMessage, onClose) {
      onClosed = onClose
      const take = (message: unknown) => {
        if (message !== CLOSE_MESSAGE) return onMessage(message)
        port.close()
        end()
      }
      if (port.on) {
        port.on('message', take)
        port.on('close', end)
      } else {
        port.addEventListener?.('message', (event) => take(event.data))
        port.addEventListener?.('close', end)
      }
      port.start?.()
    },
    close() {
      if (closed) return
      try {
        port.postMessage(CLOSE_MESSAGE)
      } finally {
        port.close()
        end()
      }
    },
  }
}

/**
 * A connection that transfers messages: a `SocketChannel`, or the connection between the main process and the store
 * process.
 */
export interface MessageConnection {
  post(message: unknown): void
  listen(run: (message: unknown) => void): unknown
  onClose?(run: () => void): unknown
  close(): void
}

export function createConnectionTransport(connection: MessageConnection): StoreTransport {
  let closed = false
  connection.onClose?.(() => {
    closed = true
  })
  return {
    send(message) {
      if (closed) throw new Error('the line is closed')
      connection.post(message)
    },
    listen(onMessage, onClose) {
      connection.onClose?.(onClose)
      connection.listen(onMessage)
    },
    close: () => connection.close(),
  }
}
