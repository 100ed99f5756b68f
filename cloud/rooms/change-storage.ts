import type { RefusalCode } from '../../src/shared/cloud/errors.ts'
import { CLOSE } from '../../src/shared/cloud/room.ts'
import { bytesLeftForChanges } from '../accounts/quotas.ts'
import { type Db, DbError } from '../engines/db.ts'
import { recordEdit } from '../files/file-history.ts'
import type { Service } from '../service.ts'
import type { PendingChange, Room } from './room.ts'
import { readRightsRevisions, rightsScopesOf } from './room-rights.ts'
import type { Session } from './room-session.ts'
import { type Frame, frameEncryptionContext } from './stored-changes.ts'

const MB = 1024 * 1024
/** How long a change waits for others that can be stored together with it, in ms */
const COLLECT_MS = 3
/** If the waiting changes have at least this size in bytes, they are stored immediately. */
const MIN_BYTES_TO_STORE_AT_ONCE = MB
/** Approximate maximum size of the changes in one transaction, in bytes */
const MAX_TRANSACTION_BYTES = 16 * MB
/**
 * Maximum size of all changes that wait to be stored, in bytes. Above it, the service stops reading from clients that
 * send more changes.
 */
const MAX_WAITING_BYTES = 64 * MB
/** How often a file that is being edited is marked as changed, in ms. */
const TOUCH_INTERVAL_MS = 10_000

export interface CommitListeners {
  /** Checks the rights of clients again after a change of rights. Disconnects clients that may no longer write. */
  recheckRights(sessions: Iterable<Session>): Promise<void>
  /** Called when another process has taken over this room. */
  lost(room: Room): void
}

type CommitOutcome = 'stored' | 'rights changed' | 'lost' | 'no storage'

/**
 * Stores the changes of all rooms (live sessions of files). Puts many changes into one transaction, because each
 * transaction has to wait for the disk.
 */
export class ChangeCommitter {
  readonly #rooms = new Set<Room>()
  #timer: NodeJS.Timeout | undefined
  /** Approximate size of all changes that wait to be stored, in bytes */
  #bytes = 0
  #running = false
  readonly #pausedSessions = new Set<Session>()

  constructor(
    readonly service: Service,
    readonly reactions: CommitListeners,
  ) {}

  /**
   * Accepts a client's change, which is stored with the next transaction. It is sent to all clients only after it was
   * stored.
   */
  enqueueChange(sender: Session, batch: number, message: Uint8Array): void {
    sender.room.enqueueChange(sender, batch, message)
    this.#rooms.add(sender.room)
    this.#bytes += message.length
    if (this.#bytes > MAX_WAITING_BYTES) {
      sender.socket.pause()
      this.#pausedSessions.add(sender)
    }
    if (this.#running) return
    if (this.#bytes >= MIN_BYTES_TO_STORE_AT_ONCE) void this.#run()
    else this.#timer ??= setTimeout(() => this.#run(), COLLECT_MS)
  }

  async #run() {
    if (this.#running) return
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#running = true
    while (this.#rooms.size > 0) {
      const rooms = this.#selectNextChanges()
      await this.#commitRooms(rooms)
      for (const room of rooms) room.resolveStorageWaits()
      if (this.#bytes > MAX_WAITING_BYTES) continue
      for (const { socket } of this.#pausedSessions) socket.resume()
      this.#pausedSessions.clear()
    }
    this.#running = false
  }

  /**
   * Selects the changes for the next transaction. The rooms are sorted by key, because processes that lock them in
   * different orders could wait for each other forever.
   */
  #selectNextChanges(): Room[] {
    const rooms = [...this.#rooms].sort((a, b) => (a.key < b.key ? -1 : 1))
    let bytes = 0
    for (const room of rooms) {
      // Take at least one change of each room, so that a busy room doesn't delay the others.
      let count = 0
      while (count < room.waiting.length && (count === 0 || bytes < MAX_TRANSACTION_BYTES))
        bytes += room.waiting[count++].message.length
      room.storing = room.waiting.splice(0, count)
      if (room.waiting.length === 0) this.#rooms.delete(room)
    }
    this.#bytes = 0
    for (const { waiting } of this.#rooms) for (const { message } of waiting) this.#bytes += message.length
    return rooms.filter((room) => room.storing.length > 0)
  }

  async #commitRooms(rooms: Room[]) {
    const frames = new Map(rooms.map((room) => [room, toFrames(room)]))
    const touched = new Set<Room>()
    let outcomes: Map<Room, CommitOutcome>
    try {
      outcomes = await this.service.db.tx((t) => this.#store(t, frames, touched))
    } catch (error) {
      if (rooms.length === 1 || isStorageFull(error)) for (const room of rooms) this.#failed(room, error)
      // If several rooms were stored together, only one of them may have caused the error. Store each room separately.
      else for (const room of rooms) await this.#commitRooms([room])
      return
    }
    if (this.service.faults.dieUntold) process.kill(process.pid, 'SIGKILL')
    for (const room of touched) room.touchedAt = performance.now()
    const unjudged: Room[] = []
    for (const room of rooms) {
      const outcome = outcomes.get(room)
      if (outcome === 'rights changed') {
        unjudged.push(room)
        continue
      }
      if (outcome === 'no storage') {
        this.#disconnectSenders(room, {
          code: 'quota_exceeded',
          message: 'The storage of this file’s owner is full. Your changes stay on your computer.',
        })
        continue
      }
      room.storing = []
      if (outcome === 'stored') room.sendStoredChanges(frames.get(room)!)
      else this.reactions.lost(room)
    }
    await Promise.all(unjudged.map((room) => this.#recheckSenders(room)))
  }

  /**
   * Checks the rights of the senders again. The changes of those who may still write are added to the next transaction.
   */
  async #recheckSenders(room: Room) {
    await this.reactions.recheckRights(new Set(room.storing.map(({ from }) => from)))
    room.waiting = [...room.storing.filter(({ from }) => !from.refused), ...room.waiting]
    room.storing = []
    if (room.waiting.length > 0) this.#rooms.add(room)
  }

  async #store(t: Db, frames: Map<Room, Frame[]>, touched: Set<Room>): Promise<Map<Room, CommitOutcome>> {
    const writers = [...frames.keys()].flatMap((room) => room.storing.map(({ from }) => from))
    const revs = await readRightsRevisions(t, [
      ...new Set(writers.flatMap(({ sitter }) => rightsScopesOf(sitter))),
    ])
    const { keys } = this.service
    const now = this.service.now()
    const isJudged = ({ from }: PendingChange) =>
      from.judged.until > now &&
      rightsScopesOf(from.sitter).every((scope) => from.judged.revs.get(scope) === revs.get(scope))

    const outcomes = new Map<Room, CommitOutcome>()
    const judged = [...frames.keys()].filter((room) => {
      const sound = room.storing.every(isJudged)
      if (!sound) outcomes.set(room, 'rights changed')
      return sound
    })
    const isDue = ({ touchedAt }: Room) => performance.now() - touchedAt >= TOUCH_INTERVAL_MS
    for (const room of await this.#roomsWithoutStorage(t, judged.filter(isDue)))
      outcomes.set(room, 'no storage')
    const own = judged.filter((room) => !outcomes.has(room))
    const raised = await Promise.all(
      own.map((room) =>
        t.all<{ key_name: string | null }>(
          'UPDATE rooms SET head = $1, bytes = bytes + $5 WHERE key = $2 AND epoch = $3 AND head = $4 RETURNING key_name',
          [
            room.head + room.storing.length,
            room.key,
            room.epoch,
            room.head,
            room.storing.reduce((sum, { message }) => sum + message.length, 0),
          ],
        ),
      ),
    )
    const sealed = new Map<Room, Uint8Array[]>()
    for (const [i, room] of own.entries()) {
      const name = raised[i][0]?.key_name
      const seal = ({ seq, bytes }: Frame) =>
        keys.encrypt(name!, frameEncryptionContext(room.key, seq), bytes)
      if (name) sealed.set(room, await Promise.all(frames.get(room)!.map(seal)))
    }
    const writes: Promise<unknown>[] = []
    for (const [i, room] of own.entries()) {
      outcomes.set(room, raised[i].length > 0 ? 'stored' : 'lost')
      if (raised[i].length === 0) continue
      const [{ key_name }] = raised[i]
      for (const [j, { seq, session, batch, schema_sha1, bytes }] of frames.get(room)!.entries()) {
        const { userId } = room.storing[j].from.sitter
        writes.push(
          t.all(
            `INSERT INTO frames (room, seq, session, batch, user_id, at, schema_sha1, bytes, key_name)
             VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9)`,
            [
              room.key,
              seq,
              session,
              batch,
              userId,
              now,
              schema_sha1,
              sealed.get(room)?.[j] ?? bytes,
              key_name,
            ],
          ),
        )
      }
      if (!isDue(room)) continue
      touched.add(room)
      const { userId } = room.storing.at(-1)!.from.sitter
      writes.push(
        t.all('UPDATE files SET updated_at = $1, updated_by = $2 WHERE key = $3', [now, userId, room.key]),
        recordEdit(this.service, t, room.key, userId),
      )
    }
    await Promise.all(writes)
    return outcomes
  }

  /** Returns the rooms of files whose owners have no storage left. */
  async #roomsWithoutStorage(t: Db, rooms: Room[]): Promise<Room[]> {
    const owners = await Promise.all(
      rooms.map(({ key }) => t.all<{ id: string }>('SELECT owner_id AS id FROM files WHERE key = $1', [key])),
    )
    const full = new Map<string, boolean>()
    for (const [owner] of owners)
      if (owner && !full.has(owner.id))
        full.set(owner.id, (await bytesLeftForChanges(this.service, t, owner.id)) <= 0)
    return rooms.filter((_, i) => full.get(owners[i][0]?.id))
  }

  #failed(room: Room, error: unknown) {
    if (isStorageFull(error))
      return this.#disconnectSenders(room, {
        code: 'capacity_reached',
        message: 'The server has no room left. Your changes stay on your computer.',
      })
    this.service.settings.printLine(`Storing changes failed: ${(error as Error).stack}`)
    this.#disconnectSenders(room)
  }

  /**
   * Disconnects the senders of changes that couldn't be stored. When they connect again, they learn which of their
   * changes are stored, and send the others again.
   */
  #disconnectSenders(room: Room, full?: { code: RefusalCode; message: string }) {
    const writers = new Set(room.storing.map(({ from }) => from))
    room.storing = []
    for (const writer of writers) {
      if (full && !writer.ended) writer.say({ t: 'error', ...full })
      room.disconnectUnauthorized(writer, full ? CLOSE.full : CLOSE.moving)
    }
  }
}

const isStorageFull = (error: unknown) => error instanceof DbError && error.kind === 'full'

const toFrames = ({ head, storing }: Room): Frame[] =>
  storing.map(({ from, batch, message }, i) => ({
    seq: head + 1 + i,
    session: from.id,
    batch,
    schema_sha1: from.hello.schema ?? null,
    bytes: message,
  }))
