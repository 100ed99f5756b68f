import type { Server } from 'node:http'
import { isDeepStrictEqual } from 'node:util'
import type { WebSocket } from 'ws'
import { CLOSE, decodeClientChange, ROOM_TIMES, type ToRoom } from '../../src/shared/cloud/room.ts'
import { mainFileKeyOf } from '../access/access.ts'
import { onRoomNotice } from '../access/room-notices.ts'
import { authenticate } from '../accounts/sessions.ts'
import { DbError, firstRow } from '../engines/db.ts'
import { clientIpOf } from '../http/client-ip.ts'
import { createMinuteRateLimiter } from '../http/rate-limits.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { admitClient } from './admit-client.ts'
import { ChangeCommitter } from './change-storage.ts'
import {
  acceptFileSockets,
  disconnectInvalidClient,
  type PendingConnection,
  PROTOCOL_ERROR_CODE,
} from './file-sockets.ts'
import { MissedChangesSender } from './missed-changes.ts'
import { Room } from './room.ts'
import { type RoomUser, readRoomRights, rightsScopesOf } from './room-rights.ts'
import { Session } from './room-session.ts'
import { ROOM_KEY_NAME_SQL, readStoredFrames } from './stored-changes.ts'

const MB = 1024 * 1024
/** How many session numbers are reserved in the database at a time. Unused ones are lost when the process ends. */
const RESERVED_SESSION_IDS = 256
/** Maximum number of connections of one user */
const MAX_SOCKETS_PER_USER = 1000
/** How often connections are checked for clients that don't respond or are too slow, in ms */
const CONNECTION_CHECK_INTERVAL_MS = 5000
/** How often a user's rights are checked, even if no notification says that they have changed, in ms */
const RIGHTS_CHECK_INTERVAL_MS = 60_000
/** How often to check whether a link or a session has expired, in ms */
const EXPIRY_CHECK_INTERVAL_MS = 1000
/** How long an unused room stays open, in ms. Requests about its file may still be running. */
const IDLE_ROOM_LIFETIME_MS = 60_000
/**
 * A client is disconnected if more than `bytes` bytes wait to be sent to it for longer than `time` ms. When it connects
 * again, it gets the missed changes from the database.
 */
const SLOW_CLIENT_LIMITS = { bytes: 8 * MB, time: 30_000 }
/** How long connections may take to close when the service stops, in ms */
const CLOSE_TIMEOUT_MS = 1000

/**
 * Accepts connections to files, and stores and distributes what users change. A room is the live session of a file, and
 * belongs to one process.
 */
export function startRoomServer(service: Service, server: Server): { stop(): Promise<void> } {
  const { db, nodes } = service
  const open = new Map<string, Room>()
  const opening = new Map<string, Promise<Room | null>>()
  const sockets = new Map<string, number>()
  const perMinute = createMinuteRateLimiter()
  const replay = new MissedChangesSender(service)
  let closing = false

  const committer = new ChangeCommitter(service, { recheckRights, lost: closeLostRoom })
  const { passing, settings } = service
  const door = acceptFileSockets(
    server,
    passing,
    (call) => clientIpOf(call, settings.proxies, passing),
    (visit) => {
      admitConnection(visit).catch((error) => disconnectWithError(visit.socket, error))
    },
  )
  service.line.setBeforeRequest(async (key) => {
    // If there are other processes, this one must own the room before it runs a request about the file.
    const room = open.get(key) ?? (nodes.isAlone ? null : await takeRoomOnce(key))
    if (room) room.usedAt = performance.now()
    return room?.waitUntilStored()
  })
  service.jobs.sessionsOf = (key) => open.get(key)?.sessions ?? []

  async function admitConnection(visit: PendingConnection) {
    if (closing) return visit.socket.close(CLOSE.moving)
    const { key, token, pass, socket } = visit
    const { user, guest, session: signIn } = await authenticate(service, token, visit.ip)
    const count = (sockets.get(user.id) ?? 0) + 1
    if (count > MAX_SOCKETS_PER_USER) throw new Refusal('rate_limited', 'Too many open files')
    sockets.set(user.id, count)
    socket.once('close', () => {
      const left = (sockets.get(user.id) ?? 1) - 1
      if (left > 0) sockets.set(user.id, left)
      else sockets.delete(user.id)
    })
    if (service.faults.limits) await perMinute('hello', user.id)

    const hello = await visit.hello
    if (!hello) return disconnectInvalidClient(socket)
    const sitter: RoomUser = {
      key,
      peopleKey: await mainFileKeyOf(db, key),
      token,
      pass,
      userId: user.id,
      guest,
      signInId: signIn.id,
      name: user.name,
      ip: visit.ip,
    }
    const judged = await readRoomRights(service, sitter)
    const room = await requireRoom(key)
    room.joiningCount++
    const session = new Session(socket, room, sitter, hello, judged)
    socket.once('close', () => {
      session.ended = true
      session.live = false
      room.removeSession(session)
      service.jobs.handleEditorDisconnect(session)
    })
    if (socket.readyState !== socket.OPEN) session.ended = true
    visit.heard = () => {
      session.heardAt = performance.now()
    }
    visit.hear = (message) => handleMessage(session, message)
    try {
      await admitClient(service, session, replay, () => reserveSessionId(room), recheckRights)
    } catch (error) {
      room.disconnectUnauthorized(session, sendDisconnectReason(socket, error))
    } finally {
      room.joiningCount--
    }
  }

  function handleMessage(session: Session, message: ToRoom | Uint8Array) {
    const { room } = session
    if (session.ended) return
    if (message instanceof Uint8Array) {
      session.countAndThrottle('bytes', message.length)
      const change = session.live ? decodeClientChange(message) : null
      if (!change) {
        disconnectInvalidClient(session.socket)
        room.disconnect(session, PROTOCOL_ERROR_CODE)
      } else if (session.role === 'viewer') room.disconnectUnauthorized(session, CLOSE.access)
      // Copy the change, because the buffer in which it arrived may be much larger.
      else committer.enqueueChange(session, change.batch, new Uint8Array(change.message))
    } else if (!room.sessions.has(session) || session.judged.prototypeOnly) return
    else if (message.t === 'presence') {
      session.countAndThrottle('presence', 1)
      room.presence.updatePresence(session, message.data)
    } else if (message.t === 'rest-job-done' || message.t === 'rest-job-failed')
      service.jobs.handleResult(session, message)
    else if (message.t === 'signal') {
      session.countAndThrottle('signal', 1)
      room.broadcast({ t: 'signal', from: session.id, data: message.data }, ({ id }) => id === message.to)
    }
  }

  async function requireRoom(key: string): Promise<Room> {
    const room = open.get(key) ?? (await takeRoomOnce(key))
    if (!room) throw new Refusal('not_found', 'There is nothing here, or not for you')
    return room
  }

  function takeRoomOnce(key: string): Promise<Room | null> {
    const owned = opening.get(key) ?? takeRoom(key).finally(() => opening.delete(key))
    opening.set(key, owned)
    return owned
  }

  /**
   * Makes this process the owner of a file's room. Returns null if there is no such file.
   * - `epoch` is increased. If the previous owner only hung for a while, it can then no longer store anything.
   * - Session numbers must never be used twice. Otherwise, a client would mistake another client's changes for changes
   *   that it has made. After a backup was restored, the service doesn't know which numbers were used since the backup.
   *   So new numbers are never lower than the current time in seconds.
   */
  async function takeRoom(key: string): Promise<Room | null> {
    const mine = await firstRow(
      db.all<{ epoch: number; head: number; next_session: number }>(
        `INSERT INTO rooms (key, owner, epoch, next_session, key_name)
         SELECT key, $2, 1, $3, ${ROOM_KEY_NAME_SQL} FROM files WHERE key = $1
         ON CONFLICT (key) DO UPDATE SET owner = $2, epoch = rooms.epoch + 1,
           next_session = CASE WHEN rooms.next_session < $6 THEN $6 ELSE rooms.next_session END + $4
         WHERE rooms.owner IS NULL OR rooms.owner = $2
           OR NOT EXISTS (SELECT 1 FROM nodes n WHERE n.id = rooms.owner AND n.alive_until > $5)
         RETURNING epoch, head, next_session`,
        [
          key,
          nodes.id,
          1 + RESERVED_SESSION_IDS,
          RESERVED_SESSION_IDS,
          nodes.clock(),
          Math.floor(nodes.clock() / 1000),
        ],
      ),
    )
    if (mine) {
      const { epoch, head, next_session: end } = mine
      const room = new Room(key, epoch, head, { next: end - RESERVED_SESSION_IDS, end })
      open.set(key, room)
      return room
    }
    // Another process was faster. When the client tries again, it is forwarded there.
    if (await nodes.otherRoomOwner(key))
      throw new Refusal('busy', 'The server is busy. Try again in a moment.')
    return null
  }

  async function reserveSessionId({ key, ids }: Room): Promise<number> {
    if (ids.next === ids.end) {
      const [{ end }] = await db.all<{ end: number }>(
        'UPDATE rooms SET next_session = next_session + $2 WHERE key = $1 RETURNING next_session AS "end"',
        [key, RESERVED_SESSION_IDS],
      )
      // Keep the numbers that another client may have reserved in the meantime.
      if (ids.next === ids.end) Object.assign(ids, { next: end - RESERVED_SESSION_IDS, end })
    }
    return ids.next++
  }

  function closeRoom(room: Room) {
    room.closed = true
    if (open.get(room.key) === room) open.delete(room.key)
  }

  /** Gives up an unused room, so that another process can take it. */
  async function releaseRoom(room: Room) {
    closeRoom(room)
    if (nodes.isAlone) return
    const sql = 'UPDATE rooms SET owner = NULL WHERE key = $1 AND owner = $2 AND epoch = $3'
    await db.all(sql, [room.key, nodes.id, room.epoch]).catch(() => {})
  }

  /**
   * Closes the rooms that other processes have taken while this one hung. Their clients connect again and are
   * forwarded.
   */
  async function closeLostRooms() {
    for (const room of [...open.values()]) {
      const now = await firstRow(
        db.all<{ epoch: number }>('SELECT epoch FROM rooms WHERE key = $1', [room.key]).catch(() => []),
      )
      if (now?.epoch !== room.epoch) closeLostRoom(room)
    }
  }
  nodes.onResumed(() => void closeLostRooms())

  function closeLostRoom(room: Room) {
    closeRoom(room)
    room.waiting = []
    for (const session of [...room.sessions]) room.disconnect(session, CLOSE.moving)
  }

  /**
   * Sends the change of a merged branch to all clients. Merging stores this change directly in the database, without
   * the room. If the room is storing other changes at this moment, that fails, and its clients connect again.
   */
  async function sendMergedChange(key: string) {
    const room = open.get(key)
    if (!room) return
    const frames = await readStoredFrames(service, key, room.head, Number.MAX_SAFE_INTEGER, 0)
    if (!room.closed && room.storing.length === 0 && frames[0]?.seq === room.head + 1)
      room.sendStoredChanges(frames)
  }

  /**
   * Checks the rights of clients again. Those with the same rights stay connected. All others are disconnected, and may
   * connect again with their new rights.
   */
  async function recheckRights(sessions: Iterable<Session>): Promise<void> {
    await Promise.all(
      [...sessions].map(async (session) => {
        try {
          const judged = await readRoomRights(service, session.sitter)
          const { role, prototypeOnly, canExport, policy, label } = session.judged
          const isSame =
            judged.role === role && judged.prototypeOnly === prototypeOnly && judged.canExport === canExport
          if (!isSame) return session.room.disconnectUnauthorized(session, CLOSE.access)
          session.judged = judged
          if (judged.policy?.cursorChat !== policy?.cursorChat || judged.policy?.audio !== policy?.audio)
            session.say({ t: 'policy', policy: judged.policy ?? { cursorChat: true, audio: true } })
          if (!isDeepStrictEqual(judged.label, label)) session.say({ t: 'label', label: judged.label })
        } catch (error) {
          session.room.disconnectUnauthorized(session, sendDisconnectReason(session.socket, error))
        }
      }),
    )
  }

  const disconnectWithError = (socket: WebSocket, error: unknown) =>
    socket.close(sendDisconnectReason(socket, error))

  /** Tells a client why it is disconnected. Returns the close code. */
  function sendDisconnectReason(socket: WebSocket, error: unknown): number {
    const say = (message: object) => socket.send(JSON.stringify(message), () => {})
    if (error instanceof Refusal) {
      if (error.code === 'busy') return CLOSE.moving
      if (error.code === 'not_found') say({ t: 'mp-signal', name: 'invalid-permissions' })
      else say({ t: 'error', code: error.code, message: error.message, gate: error.detail.gate })
      if (error.code === 'rate_limited') return CLOSE.full
      return error.code === 'not_found' ? CLOSE.unshared : CLOSE.access
    }
    if (error instanceof DbError && error.kind === 'full') {
      say({ t: 'error', code: 'capacity_reached', message: 'The server has no room left' })
      return CLOSE.full
    }
    service.settings.printLine(`A room failed: ${(error as Error).stack}`)
    return CLOSE.moving
  }

  const allSessions = () => [...open.values()].flatMap((room) => [...room.sessions])
  const quit = [
    onRoomNotice(service, ({ key, to, notice }) =>
      open
        .get(key)
        ?.broadcast(
          notice,
          ({ role, sitter }) => to === 'all' || (to === 'editors' ? role !== 'viewer' : sitter.userId === to),
        ),
    ),
    service.bus.on('rights', (scope) => {
      void recheckRights(
        allSessions().filter(({ sitter }) => rightsScopesOf(sitter).some((own) => own === scope)),
      )
    }),
    service.bus.on('wrote', (key) => {
      sendMergedChange(key).catch((error) => service.settings.printLine(`A merge wasn't told: ${error}`))
    }),
    service.bus.on('session-ended', (id) => {
      void recheckRights(allSessions().filter(({ sitter }) => sitter.signInId === id))
    }),
    service.bus.on('dev', () => {
      for (const socket of door.clients) socket.terminate()
    }),
  ]

  const looking = setInterval(() => {
    const now = performance.now()
    for (const session of allSessions()) {
      const silent = now - session.heardAt
      session.slowSince =
        session.socket.bufferedAmount < SLOW_CLIENT_LIMITS.bytes ? null : (session.slowSince ?? now)
      if (silent > ROOM_TIMES.deadAfter) session.socket.terminate()
      else if (now - (session.slowSince ?? now) > SLOW_CLIENT_LIMITS.time)
        session.room.disconnect(session, CLOSE.moving)
      else if (silent > ROOM_TIMES.heartbeat) session.socket.ping()
    }
    for (const room of open.values()) {
      if (!room.isIdle) room.usedAt = now
      else if (now - room.usedAt > IDLE_ROOM_LIFETIME_MS) void releaseRoom(room)
    }
    void recheckRights(allSessions().filter(({ judged }) => now - judged.at > RIGHTS_CHECK_INTERVAL_MS))
  }, CONNECTION_CHECK_INTERVAL_MS)

  const expiring = setInterval(() => {
    const now = service.now()
    void recheckRights(allSessions().filter(({ judged }) => judged.until <= now))
  }, EXPIRY_CHECK_INTERVAL_MS)

  return {
    async stop() {
      closing = true
      for (const timer of [looking, expiring]) clearInterval(timer)
      for (const remove of quit) remove()
      await Promise.all([...open.values()].map((room) => room.waitUntilStored()))
      // Release the rooms before disconnecting the clients, so that they find another process immediately.
      await db.all('UPDATE rooms SET owner = NULL WHERE owner = $1', [nodes.id]).catch(() => {})
      await nodes.stop()
      for (const session of allSessions()) session.room.disconnect(session, CLOSE.moving)
      for (const socket of door.clients) socket.close(CLOSE.moving)
      const left = [...door.clients].map((socket) => new Promise((done) => socket.once('close', done)))
      const late = setTimeout(() => {
        for (const socket of door.clients) socket.terminate()
      }, CLOSE_TIMEOUT_MS)
      await Promise.all(left)
      clearTimeout(late)
    },
  }
}
