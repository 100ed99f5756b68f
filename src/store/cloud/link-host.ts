import type { FromRoom } from '../../shared/cloud/room.ts'
import type { Entry, ReadRoom } from '../live/merge.ts'
import type { Log } from '../log.ts'
import type { LinkRecord } from './link-record.ts'

export interface Socket {
  send(data: string | Uint8Array): void
  close(code: number, reason: string): void
  /** Bytes so far, those of a message that isn't whole yet among them. Not everywhere can it be told. */
  received?(): number
}

export interface SocketEvents {
  open(): void
  message(data: string | Uint8Array): void
  close(code: number): void
}

export interface Time {
  /** ms, of a clock that nobody sets. */
  now(): number
  /** Answers what calls it off. */
  after(ms: number, run: () => void): () => void
}

/** What a file's journal has after a number. */
export interface Kept {
  /** This copy's changes. */
  own: { seq: number; message: Uint8Array }[]
  /** The last frame of the room that is in it; 0 for none. */
  heard: number
  /** What tells that from another one with its number. Missing in journals of earlier builds. */
  mark?: string
}

/** Why a link is over; the copy needs something else than a new connection. */
export type LinkEnd =
  | { why: 'unshared' | 'too-old' | 'parted' | 'too-large' | 'read-only' }
  | { why: 'closed'; code: string; gate?: unknown }

export interface LinkHost {
  record: LinkRecord
  /**
   * What is urgent has to be on disk before anything else happens. The rest may wait and go together: of a record that
   * lags behind, the room only sends some frames again, which the journal knows.
   */
  save(isUrgent: boolean): Promise<void>
  /** Null while nobody is signed in. */
  address(): string | null
  connect(address: string, events: SocketEvents): Socket
  time: Time
  /** While several people type in one text: ms in which their changes are collected. Without it each is merged at once. */
  gatherMs?: number
  log: Log
  /** Names this program in the room. */
  client: string
  /** Whether an editor here can answer questions about the file for the room. */
  renders?(): { render?: true; helper?: true }
  /** The schema that this copy writes, stored at the service; nothing for guests, who never write. */
  schema(): Promise<string | undefined>
  /** The room doesn't know that schema. */
  schemaLost?(): void
  reader(schema: string): Promise<(message: Uint8Array) => Uint8Array>
  kept(after: number): Promise<Kept>
  /**
   * Journals what `make` answers, in one go. From the call of `make` on nothing else may enter the file's journal, and
   * the link has been told of all that is in it: else a change made meanwhile is lost here and wins elsewhere. Answers
   * the number of the journal's last entry then.
   */
  journal(make: (readRoom: ReadRoom) => Promise<Entry[]>): Promise<number>
  /**
   * Sends the file's first content, which hasn't arrived. "later" is tried again, "refused" only when somebody asks for
   * it, and "elsewhere" says that the room began with another computer's.
   */
  finishUpload?(): Promise<'done' | 'later' | 'refused' | 'elsewhere'>
  /** Sends the pictures of a change ahead of it. */
  sendImages?(ids: string[]): Promise<void>
  /** Gets those of a colleague's. */
  fetchImages?(ids: string[]): Promise<void>
  /**
   * Marks the room's state before what was made during a long time offline; `always`, however young the version before
   * it is.
   */
  savepoint?(always: boolean): Promise<void>
  /**
   * Sends the document as the room's snapshot at that frame. It is read in the file's own line, where `isAsInRoom` has to
   * hold: a change made just now would reach the room twice. False when it doesn't.
   */
  sendSnapshot?(seq: number, isAsInRoom: () => boolean): Promise<boolean>
  /** Whether something else than the connection stands in the way, such as a new password: then it takes over. */
  checkAccess(): Promise<boolean>
  /** Something that the file's state shows changed; perhaps only what people do there. */
  changed(isPresence?: true): void
  /** What the room says to others than the link. */
  hear(message: FromRoom): void
  ended(end: LinkEnd): void
}
