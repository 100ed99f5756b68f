import type { FromRoom } from '../../shared/cloud/room.ts'
import type { MergeEntry, ReadDocumentWithout } from '../live/merge.ts'
import type { Log } from '../log.ts'
import type { LinkRecord } from './link-record.ts'

export interface Socket {
  send(data: string | Uint8Array): void
  close(code: number, reason: string): void
  /**
   * Returns the number of bytes received so far, including those of an incomplete message. Missing on platforms that
   * don't provide this number.
   */
  received?(): number
}

export interface SocketEvents {
  open(): void
  message(data: string | Uint8Array): void
  close(code: number): void
}

export interface TimeSource {
  /** Returns the current time in ms, from a clock that doesn't jump when the system time is changed. */
  now(): number
  /** Calls `run` after `ms`. Returns a function that cancels the call. */
  after(ms: number, run: () => void): () => void
}

/** The part of a shared file's journal after a certain entry. */
export interface JournalTail {
  /** The changes that were made on this device. */
  own: { seq: number; message: Uint8Array }[]
  /** Number of the last change from the service that the journal contains, or 0. */
  lastReceivedSeq: number
  /**
   * Fingerprint of the change `lastReceivedSeq`. It shows whether the service still has the same change under this number, which
   * may not be so after it was restored from a backup. Missing in journals of earlier versions.
   */
  mark?: string
}

/**
 * Why a shared file's connection has ended for good. Connecting again wouldn't help: either the user has lost access,
 * or the local copy has to be replaced.
 */
export type LinkEnd =
  | { why: 'unshared' | 'too-old' | 'parted' | 'too-large' | 'read-only' }
  | { why: 'closed'; code: string; gate?: unknown }

/** What a shared file's connection needs from the store, the network and the clock. */
export interface LinkHost {
  record: LinkRecord
  /**
   * Saves `record`. With `isUrgent`, the record must be on disk before anything else happens. Otherwise several saves
   * may be combined. If they are lost in a crash, the service only sends some changes again that the journal already
   * has.
   */
  save(isUrgent: boolean): Promise<void>
  /** Returns the URL of the file's WebSocket, or null if no user is signed in. */
  address(): string | null
  connect(address: string, events: SocketEvents): Socket
  time: TimeSource
  /**
   * Time in ms during which changes are collected before they are merged, while several people type in the same text.
   * If missing, each change is merged at once.
   */
  gatherMs?: number
  log: Log
  /** Random id of the running program, with which it recognises its connections among the file's participants. */
  client: string
  /**
   * Returns whether an editor on this device can respond to external programs' requests about the file. `helper` means
   * that it is a hidden editor.
   */
  renders?(): { render?: true; helper?: true }
  /**
   * Uploads the schema in which this client encodes changes, and returns its SHA-1. Returns undefined for guests, who
   * never send changes.
   */
  uploadSchema(): Promise<string | undefined>
  /** Called when the service lacks this client's schema, so that it is uploaded again. */
  schemaLost?(): void
  /** Returns a function that converts messages of other clients from the given schema to this client's. */
  schemaConverter(schema: string): Promise<(message: Uint8Array) => Uint8Array>
  /** Returns what the file's journal contains after the entry `after`. */
  readJournalTail(after: number): Promise<JournalTail>
  /**
   * Calls `make` and adds the returned entries to the file's journal. From the call of `make` on, no other change may
   * enter the journal, and the connection must already know all changes in it. Otherwise a change that is made during
   * the call would be lost on this device, but kept on all others. Returns the number of the journal's last entry.
   */
  addToJournal(make: (readDocumentWithout: ReadDocumentWithout) => Promise<MergeEntry[]>): Promise<number>
  /**
   * Uploads the file's first content if that hasn't succeeded yet. Apart from 'done', the result can be:
   * - 'later': the upload will be tried again automatically
   * - 'refused': the user has to start the upload again
   * - 'elsewhere': the service already has the content from another device
   */
  finishUpload?(): Promise<'done' | 'later' | 'refused' | 'elsewhere'>
  /** Uploads the images of a change before the change is sent. */
  sendImages?(ids: string[]): Promise<void>
  /** Downloads the images of a colleague's change. */
  fetchImages?(ids: string[]): Promise<void>
  /**
   * Saves a version of the file at the service. Called before this device sends the changes that it made during a long
   * time offline. Without `always`, nothing is saved if the last version is recent.
   */
  savepoint?(always: boolean): Promise<void>
  /**
   * Uploads the current document as the service's snapshot for the change number `seq`. `isAsInRoom` is called after
   * the document was read. If it returns false, the document may contain a local change that the service would then
   * apply a second time. In this case nothing is uploaded, and the result is false.
   */
  sendSnapshot?(seq: number, isAsInRoom: () => boolean): Promise<boolean>
  /**
   * Checks whether the user's access to the file has changed, for example by a new password. Returns true if the file
   * was closed for that reason, so that it isn't connected again.
   */
  checkAccess(): Promise<boolean>
  /**
   * Called when the state of the connection has changed. With `isPresence`, only other users' pointers or selections
   * have changed.
   */
  changed(isPresence?: true): void
  /** Passes on messages from the service that the connection doesn't handle itself, such as new comments. */
  onMessage(message: FromRoom): void
  /** Called when the connection has ended for good. */
  onEnd(end: LinkEnd): void
}
