import type { IncomingMessage, Server } from 'node:http'
import { type WebSocket, WebSocketServer } from 'ws'
import { isRoomKey, SHA1 } from '../../src/shared/cloud/keys.ts'
import { SIZES } from '../../src/shared/cloud/limits.ts'
import {
  CHANGES_UP_HEADER,
  HEARTBEAT_REPLY,
  HEARTBEAT_TEXT,
  INBOX_PATH,
  ROOM_TIMES,
  type ToRoom,
} from '../../src/shared/cloud/room.ts'
import type { RequestForwarder } from '../http/request-forwarding.ts'

export type Hello = Extract<ToRoom, { t: 'hello' }>

/** A new connection to a file, before its user was identified */
export interface PendingConnection {
  socket: WebSocket
  key: string
  token: string
  pass: string | undefined
  ip: string
  /** The client's first message; null if it sent something else first, sent nothing in time, or disconnected */
  hello: Promise<Hello | null>
  /** Receives all messages after the first one; null until the user was identified */
  hear: ((message: ToRoom | Uint8Array) => void) | null
  /** Called whenever the client sends anything, even a heartbeat */
  heard: () => void
}

/**
 * Accepts the WebSockets of all files. Browsers can't read why a connection wasn't accepted. So every connection is
 * accepted at first, and a refusal follows as a message and a close code.
 */
export function acceptFileSockets(
  server: Server,
  forwarding: RequestForwarder,
  clientIpOf: (request: IncomingMessage) => string,
  onConnection: (visit: PendingConnection) => void,
): WebSocketServer {
  const sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    // Larger messages are refused before memory is reserved for them.
    maxPayload: CHANGES_UP_HEADER + SIZES.change,
  })
  server.on('upgrade', (request: IncomingMessage, socket, head) => {
    // An error without a listener would end the process, and nothing else listens to this connection after the upgrade.
    socket.on('error', () => {})
    // Don't parse this as a URL, because that throws if a client sends an invalid one.
    const [path, query] = (request.url ?? '').split('?', 2)
    const asked = new URLSearchParams(query)
    // The WebSocket for notifications is handled elsewhere.
    if (path === INBOX_PATH) return
    const key = /^\/files\/([\w-]+)\/ws$/.exec(path)?.[1]
    if (!key || !isRoomKey(key)) return socket.end('HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n')
    const open = () =>
      sockets.handleUpgrade(request, socket, head, (opened) =>
        onConnection(
          createPendingConnection(opened, {
            key,
            token: asked.get('token') ?? '',
            pass: asked.get('pass') ?? undefined,
            ip: clientIpOf(request),
          }),
        ),
      )
    forwarding
      .forwardWebSocket(request, socket, head, key, clientIpOf(request))
      .then((isPassed) => isPassed || open())
      .catch(() => socket.destroy())
  })
  return sockets
}

function createPendingConnection(
  socket: WebSocket,
  request: Pick<PendingConnection, 'key' | 'token' | 'pass' | 'ip'>,
): PendingConnection {
  let greet: (hello: Hello | null) => void = () => {}
  const hello = new Promise<Hello | null>((resolve) => {
    greet = resolve
  })
  const visit: PendingConnection = { socket, ...request, hello, hear: null, heard: () => {} }
  const late = setTimeout(() => greet(null), ROOM_TIMES.hello)
  hello.then(() => clearTimeout(late))

  let greeted = false
  socket.on('message', (data: Buffer, isBinary) => {
    visit.heard()
    if (!isBinary && data.length <= HEARTBEAT_TEXT.length && String(data) === HEARTBEAT_TEXT)
      return socket.send(HEARTBEAT_REPLY, () => {})
    const message = isBinary ? data : parseTextMessage(data)
    if (!greeted) {
      greeted = true
      greet(message instanceof Uint8Array ? null : parseHello(message))
    } else if (!message) disconnectInvalidClient(socket)
    // If `hear` is missing, the client isn't admitted yet. It must not send changes before it knows which of its
    // changes are stored already.
    else if (visit.hear) visit.hear(message)
    else if (message instanceof Uint8Array) disconnectInvalidClient(socket)
  })
  socket.on('pong', () => visit.heard())
  socket.on('close', () => greet(null))
  // Ignore errors: after an invalid or too large message, the connection closes by itself.
  socket.on('error', () => {})
  return visit
}

/** WebSocket close code for clients that violate the protocol */
export const PROTOCOL_ERROR_CODE = 1008

/**
 * Disconnects a client that has sent an invalid message. Its later messages aren't accepted either, because changes
 * must be stored in order without a gap.
 */
export function disconnectInvalidClient(socket: WebSocket): void {
  socket.send(
    JSON.stringify({ t: 'error', code: 'bad-frame', message: 'That isn’t a message of a room' }),
    () => {},
  )
  socket.close(PROTOCOL_ERROR_CODE)
}

/** Parses a text message. Returns null if it is invalid. */
function parseTextMessage(data: Buffer): ToRoom | null {
  if (data.length > SIZES.roomText) return null
  try {
    // Parts of the message are sent to other clients, so remove `__proto__`, which could replace the prototype of their
    // objects.
    const message = JSON.parse(String(data), (name, value) => (name === '__proto__' ? undefined : value))
    return typeof message?.t === 'string' ? message : null
  } catch {
    return null
  }
}

const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0

function parseHello(message: ToRoom | null): Hello | null {
  if (message?.t !== 'hello') return null
  const { since, v, client, copy, schema } = message
  const fits =
    isCount(since) &&
    isCount(v) &&
    typeof client === 'string' &&
    client.length <= 100 &&
    (copy === undefined || (typeof copy === 'string' && /^[\w-]{24}$/.test(copy))) &&
    (schema === undefined || (typeof schema === 'string' && SHA1.test(schema)))
  return fits ? message : null
}
