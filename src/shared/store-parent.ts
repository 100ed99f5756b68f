/**
 * The channel between the main process and the store process, which main forks with Node's own IPC and
 * `serialization: "advanced"`. Ports can't cross it: main's line to the store runs in `data` messages,
 * and a page's line is a socket that main has checked and hands over together with the message.
 */
import type { StoreChildMessage, StoreInit } from './store/protocol.ts'

export type MainToStore =
  | StoreInit
  /**
   * Comes with a `net.Socket`. The store finishes the handshake and speaks `SocketLine` on it:
   * `webSocketServer.handleUpgrade(request, socket, head, (ws) => { socket.resume(); new SocketLine(ws) })`,
   * the server made with `{ noServer: true, perMessageDeflate: false, maxPayload: 2 ** 28 }`.
   */
  | { type: 'port'; role: 'home' | 'editor'; request: UpgradeRequest; head: Uint8Array }
  /**
   * Main has closed its end of the socket that came last. Until then it goes on reading from it, and what a page
   * said would be gone: the handshake, after which the page speaks, waits for this.
   */
  | { type: 'port-free' }
  | { type: 'locale'; locale: string }
  /** One message on main's own store port. */
  | { type: 'data'; data: unknown }

export type StoreToMain = StoreChildMessage | { type: 'data'; data: unknown }

export interface UpgradeRequest {
  method: string
  url: string
  headers: Record<string, string | string[] | undefined>
}
