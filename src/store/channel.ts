import type { Socket } from 'node:net'
import { WebSocketServer } from 'ws'
import { type PlainSocket, SocketChannel } from '../shared/socket-channel.ts'
import { createConnectionTransport } from '../shared/store/index.ts'
import type { MainToStore, StoreToMain } from '../shared/store-process-messages.ts'
import type { StoreParent } from './process.ts'

/** Connects the store process with the main process that started it, over Node.js's IPC channel. */
export function openParentChannel(): StoreParent {
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 2 ** 28 })
  const post = (message: StoreToMain) => {
    if (process.connected) process.send!(message)
  }
  const dataListeners = new Set<(data: unknown) => void>()
  const early: unknown[] = []
  let finishHandshake: (() => void) | undefined
  const mainPort = createConnectionTransport({
    post: (data) => post({ type: 'data', data }),
    listen(run) {
      dataListeners.add(run)
      for (const data of early.splice(0)) run(data)
    },
    onClose: (run) => process.once('disconnect', run),
    close: () => {},
  })
  return {
    post,
    listen(handlers) {
      process.on('message', (message: MainToStore, handle: Socket | undefined) => {
        switch (message?.type) {
          case 'init':
            return handlers.init(message, mainPort)
          case 'locale':
            return handlers.locale(message.locale)
          case 'data':
            if (dataListeners.size === 0) early.push(message.data)
            for (const run of dataListeners) run(message.data)
            return
          case 'port': {
            if (!handle) return
            const { role, request, head } = message
            // a page that disconnects before the handshake causes a socket error, which would end the process if it
            // weren't handled
            handle.on('error', () => handle.destroy())
            // `request` is a plain object, which is enough here: the handshake only reads its method, URL and headers
            finishHandshake = () =>
              sockets.handleUpgrade(request as never, handle, Buffer.from(head), (socket) => {
                handle.resume()
                const transport = createConnectionTransport(
                  new SocketChannel(socket as unknown as PlainSocket),
                )
                handlers.port(role, { ...transport, send: batchSocketWrites(handle, transport.send) })
              })
            return
          }
          case 'port-free':
            finishHandshake?.()
            finishHandshake = undefined
        }
      })
    },
  }
}

/**
 * Wraps `send` so that all messages of one event loop turn are written to the socket together. This makes many small
 * responses cheap.
 */
function batchSocketWrites(socket: Socket, send: (message: unknown) => void): (message: unknown) => void {
  let corked = false
  return (message) => {
    if (!corked) {
      corked = true
      socket.cork()
      process.nextTick(() => {
        corked = false
        socket.uncork()
      })
    }
    send(message)
  }
}
