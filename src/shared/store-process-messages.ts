/**
 * Messages between the main process and the store process, its child process, over Node's IPC with `serialization:
 * "advanced"`. This channel can't transfer message ports. Main's own connection to the store therefore consists of
 * `data` messages, and a page's connection is a socket that main has checked and passes on with a `port` message.
 */
import type { StoreChildMessage, StoreInit } from './store/protocol.ts'

export type MainToStore =
  | StoreInit
  /**
   * Passes on a page's connection, together with a `net.Socket`. The store finishes the WebSocket handshake and uses
   * `SocketChannel` on it:
   * `webSocketServer.handleUpgrade(request, socket, head, (ws) => { socket.resume(); new SocketChannel(ws) })`,
   * where the server has the options `{ noServer: true, perMessageDeflate: false, maxPayload: 2 ** 28 }`.
   */
  | { type: 'port'; role: 'home' | 'editor'; request: UpgradeRequest; head: Uint8Array }
  /**
   * Main has closed its copy of the last socket. Before that, main could still read data that the page sends to the
   * store, and it would be lost. The store therefore finishes the handshake only after this message.
   */
  | { type: 'port-free' }
  | { type: 'locale'; locale: string }
  /** A message on the main process's own connection to the store. */
  | { type: 'data'; data: unknown }

export type StoreToMain = StoreChildMessage | { type: 'data'; data: unknown }

export interface UpgradeRequest {
  method: string
  url: string
  headers: Record<string, string | string[] | undefined>
}
