/**
 * Messages between the main process and its child process, the store. They are sent over Node's IPC with
 * `serialization: "advanced"`, which can't transfer message ports. Connections to the store therefore work as follows:
 * - The main process sends requests to the store as `data` messages.
 * - A page connects with a socket. The main process checks the socket and passes it on to the store with a `port`
 *   message.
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
   * Sent when the main process has closed its copy of the last socket. Until then, it could still read data that the
   * page sends to the store, and this data would be lost. The store therefore waits for this message before it finishes
   * the handshake.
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
