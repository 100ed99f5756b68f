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
import type { Passing } from '../http/passing.ts'

export type Hello = Extract<ToRoom, { t: 'hello' }>

/** A socket before anybody knows who it is. */
export interface Visit {
  socket: WebSocket
  key: string
  token: string
  pass: string | undefined
  ip: string
  /** Null when the socket closed, or said something else first, or nothing for too long. */
  hello: Promise<Hello | null>
  /** Set once there is somebody to hear what follows the hello. */
  hear: ((message: ToRoom | Uint8Array) => void) | null
  /** Called with everything that comes, whatever it is. */
  heard: () => void
}

/**
 * Takes the sockets of all rooms. Browsers can't read why an upgrade was refused, so everyone gets in as far as
 * here, and refusals come as a message and a close code.
 */
export function openDoor(
  server: Server,
  passing: Passing,
  addressOf: (request: IncomingMessage) => string,
  receive: (visit: Visit) => void,
): WebSocketServer {
  const sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    // checked before there is a buffer for it
    maxPayload: CHANGES_UP_HEADER + SIZES.change,
  })
  server.on('upgrade', (request: IncomingMessage, socket, head) => {
    // an upgraded socket has no other listener, and an error that nobody hears ends the process
    socket.on('error', () => {})
    // not read as an address: anybody can send what isn't one
    const [path, query] = (request.url ?? '').split('?', 2)
    const asked = new URLSearchParams(query)
    // the bell's own
    if (path === INBOX_PATH) return
    const key = /^\/files\/([\w-]+)\/ws$/.exec(path)?.[1]
    if (!key || !isRoomKey(key)) return socket.end('HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n')
    const open = () =>
      sockets.handleUpgrade(request, socket, head, (opened) =>
        receive(
          visitOf(opened, {
            key,
            token: asked.get('token') ?? '',
            pass: asked.get('pass') ?? undefined,
            ip: addressOf(request),
          }),
        ),
      )
    passing
      .socket(request, socket, head, key, addressOf(request))
      .then((isPassed) => isPassed || open())
      .catch(() => socket.destroy())
  })
  return sockets
}

function visitOf(socket: WebSocket, asked: Pick<Visit, 'key' | 'token' | 'pass' | 'ip'>): Visit {
  let greet: (hello: Hello | null) => void = () => {}
  const hello = new Promise<Hello | null>((resolve) => {
    greet = resolve
  })
  const visit: Visit = { socket, ...asked, hello, hear: null, heard: () => {} }
  const late = setTimeout(() => greet(null), ROOM_TIMES.hello)
  hello.then(() => clearTimeout(late))

  let greeted = false
  socket.on('message', (data: Buffer, isBinary) => {
    visit.heard()
    if (!isBinary && data.length <= HEARTBEAT_TEXT.length && String(data) === HEARTBEAT_TEXT)
      return socket.send(HEARTBEAT_REPLY, () => {})
    const message = isBinary ? data : read(data)
    if (!greeted) {
      greeted = true
      greet(message instanceof Uint8Array ? null : helloFrom(message))
    } else if (!message) badFrame(socket)
    // a change before the room is ready can only be somebody's who doesn't know what is stored already
    else if (visit.hear) visit.hear(message)
    else if (message instanceof Uint8Array) badFrame(socket)
  })
  socket.on('pong', () => visit.heard())
  socket.on('close', () => greet(null))
  // too large a frame, or none at all: the socket closes by itself
  socket.on('error', () => {})
  return visit
}

/** Closes on who breaks the rules of the talk. */
export const BAD = 1008

/** What comes behind a bad frame isn't taken either: the order of changes would have a hole. */
export function badFrame(socket: WebSocket): void {
  socket.send(
    JSON.stringify({ t: 'error', code: 'bad-frame', message: 'That isn’t a message of a room' }),
    () => {},
  )
  socket.close(BAD)
}

/** Null for what isn't a message of a room. */
function read(data: Buffer): ToRoom | null {
  if (data.length > SIZES.roomText) return null
  try {
    // others get what is in here: nobody's objects take another prototype from it
    const message = JSON.parse(String(data), (name, value) => (name === '__proto__' ? undefined : value))
    return typeof message?.t === 'string' ? message : null
  } catch {
    return null
  }
}

const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0

function helloFrom(message: ToRoom | null): Hello | null {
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
