import type { IncomingMessage, Server } from 'node:http'
import { type WebSocket, WebSocketServer } from 'ws'
import {
  CLOSE,
  HEARTBEAT_REPLY,
  HEARTBEAT_TEXT,
  INBOX_PATH,
  ROOM_TIMES,
} from '../../src/shared/cloud/room.ts'
import type { NotificationItem } from '../../src/shared/notifications/notification-types.ts'
import { authenticate } from '../accounts/sessions.ts'
import { clientIpOf } from '../http/client-ip.ts'
import type { Service } from '../service.ts'
import type { InboxMessage } from './inbox-messages.ts'
import { hideFileDetails, notificationVisibilityOf } from './notification-access.ts'

const MAX_SOCKETS_PER_USER = 50
/** Maximum size of a message from a client, in bytes. Clients only send "ping". */
const MAX_MESSAGE_BYTES = 100
/** Time without a message after which a connection is closed, in ms. Clients send "ping" every minute. */
const IDLE_TIMEOUT_MS = 3 * 60_000

/**
 * Accepts the WebSockets through which users receive notifications, even if they have no file open. Notifications for
 * users who aren't connected aren't kept here.
 */
export function acceptNotificationSockets(service: Service, server: Server): { stop(): void } {
  const sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: MAX_MESSAGE_BYTES,
  })
  const open = new Map<string, Map<WebSocket, { signIn: string; ip: string; heardAt: number }>>()

  async function receive(socket: WebSocket, token: string, ip: string) {
    const { user, guest, session } = await authenticate(service, token, ip)
    const own = open.get(user.id) ?? new Map()
    if (guest || own.size >= MAX_SOCKETS_PER_USER || socket.readyState !== socket.OPEN)
      return socket.close(CLOSE.access)
    open.set(user.id, own)
    const state = { signIn: session.id, ip, heardAt: performance.now() }
    own.set(socket, state)
    socket.on('message', (data, isBinary) => {
      state.heardAt = performance.now()
      if (!isBinary && String(data) === HEARTBEAT_TEXT) socket.send(HEARTBEAT_REPLY, () => {})
    })
    socket.on('close', () => {
      own.delete(socket)
      if (own.size === 0 && open.get(user.id) === own) open.delete(user.id)
    })
  }

  server.on('upgrade', (request: IncomingMessage, socket, head) => {
    const [path, query] = (request.url ?? '').split('?', 2)
    if (path !== INBOX_PATH) return
    sockets.handleUpgrade(request, socket, head, (opened) => {
      opened.on('error', () => {})
      const token = new URLSearchParams(query).get('token') ?? ''
      const ip = clientIpOf(request, service.settings.proxies, service.passing)
      receive(opened, token, ip).catch(() => opened.close(CLOSE.access))
    })
  })

  /**
   * Sends a notification to all connections of a user. Details are removed for connections from networks in which the
   * organisation doesn't allow access to the file.
   */
  async function tell({ userId: id, message }: InboxMessage) {
    const item = message.item as NotificationItem | undefined
    for (const [socket, { ip }] of open.get(id) ?? []) {
      const hearing = item?.fileKey
        ? await notificationVisibilityOf(service, { id, ip }, item.fileKey)
        : 'all'
      const heard = item ? { ...message, item: hideFileDetails(item, hearing) } : message
      socket.send(JSON.stringify(heard), () => {})
    }
  }

  /**
   * Settles when the last notification has been sent. They are sent one after another: each contains the number of
   * unread notifications, so the newest must arrive last.
   */
  let told = Promise.resolve()
  const quit = [
    service.bus.on('inbox', (text) => {
      told = told
        .then(() => tell(JSON.parse(text)))
        .catch((error) => service.settings.printLine(`A notice was lost: ${error}`))
    }),
    service.bus.on('session-ended', (id) => {
      for (const own of open.values())
        for (const [socket, { signIn }] of own) if (signIn === id) socket.close(CLOSE.access)
    }),
  ]
  const looking = setInterval(() => {
    for (const own of open.values())
      for (const [socket, { heardAt }] of own)
        if (performance.now() - heardAt > IDLE_TIMEOUT_MS) socket.terminate()
  }, ROOM_TIMES.heartbeat)
  return {
    stop() {
      clearInterval(looking)
      for (const remove of quit) remove()
      for (const socket of sockets.clients) socket.close(CLOSE.moving)
    },
  }
}
