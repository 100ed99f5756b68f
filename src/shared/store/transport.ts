/** One end of a store port. Messages are structured clones: byte arrays travel as they are. */
export interface StoreTransport {
  send(message: unknown): void
  /** Calls `onMessage` for each message in order, `onClose` once, and lets the messages flow. */
  listen(onMessage: (message: unknown) => void, onClose: () => void): void
  close(): void
}

/** What a page's message port and Node.js's have in common. */
export interface PortLike {
  postMessage(message: unknown): void
  close(): void
  start?(): void
  addEventListener?(type: string, listener: (event: { data?: unknown }) => void): void
  on?(type: string, listener: (payload?: unknown) => void): unknown
}

export const CLOSE = '\u0000close'

/**
 * A transport over a message port. A page's port doesn't tell its other end that it was closed, so
 * `close` says so itself before it closes.
 */
export function portTransport(port: PortLike): StoreTransport {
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
        if (message !== CLOSE) return onMessage(message)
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
        port.postMessage(CLOSE)
      } finally {
        port.close()
        end()
      }
    },
  }
}

/** A `SocketLine`, or the main process's line to the store process. */
export interface Line {
  post(message: unknown): void
  listen(run: (message: unknown) => void): unknown
  onClose?(run: () => void): unknown
  close(): void
}

export function lineTransport(line: Line): StoreTransport {
  let closed = false
  line.onClose?.(() => {
    closed = true
  })
  return {
    send(message) {
      if (closed) throw new Error('the line is closed')
      line.post(message)
    },
    listen(onMessage, onClose) {
      line.onClose?.(onClose)
      line.listen(onMessage)
    },
    close: () => line.close(),
  }
}
