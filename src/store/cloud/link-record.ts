import { SHA1 } from '../../shared/cloud/keys.ts'
import type { RoomRole } from '../../shared/cloud/room.ts'
import type { StoredTexts } from '../../shared/document/index.ts'
import { isObject } from '../../shared/json.ts'
import type { GuidText } from '../../shared/schema/index.ts'
import type { AccessRejection } from '../../shared/store/index.ts'
import type { SavedPositions } from '../live/merge.ts'

/**
 * How far a local copy of a shared file is synchronised with the service, and what the service last said about the
 * file. It is saved, so that the file also works offline after a restart.
 */
export interface LinkRecord {
  /** The file's key at the service. It differs from the file's key on this device. */
  key: string
  /** Random id of this local copy. If the copy connects again, the service closes its older connection. */
  copy: string
  /** Number of the last change from the service that the copy contains. */
  since: number
  /**
   * Fingerprint of the change `since`. It shows whether the service still has the same change under this number, which
   * may not be so after it was restored from a backup. Missing until the service has sent it.
   */
  last?: { seq: number; mark: string }
  /**
   * Number of the journal entry up to which the service has all changes. Later changes are sent with the next
   * connection.
   */
  acked: number
  /**
   * Set if the journal has lost changes from the service, for example by damage. The document must then be downloaded
   * again.
   */
  isShort?: true
  /** The last journal entry from before the file was shared. Missing in records of earlier versions. */
  unsharedUntil?: number
  /** When the copy was last fully synchronised, in ms since the epoch. Missing in records of earlier versions. */
  seenAt?: number
  role: RoomRole
  /**
   * Whether the user may only play the file's prototype, according to the service's last message. Missing until the
   * service has sent this.
   */
  prototypeOnly?: boolean
  /**
   * Whether the user may copy and export the file, according to the service's last message. Missing until the service
   * has sent this.
   */
  canExport?: boolean
  /**
   * Whether viewers may copy the file. If not, the local copy closes when the user's access ends, even if they were an
   * editor.
   */
  viewersCanCopy?: boolean
  /**
   * Whether the user has access as a member or through a team. If such a user loses this access and could only open the
   * file with a password, their access counts as ended.
   */
  invited?: boolean
  /** Why the file is closed to the user, for example by an organisation's rule. */
  closed?: AccessRejection
  /** Set if the link has a new password that the user must enter. */
  locked?: true
  /** Set for a branch that was opened with a link to the branch itself. It never becomes one of the user's drafts. */
  isBranch?: true
  /** Set if the file was in the trash when the service last said so. */
  trashed?: true
  /** For a branch: set if its main file was in the trash when the service last said so. */
  mainTrashed?: true
  /**
   * Set if the file was renamed here and the service doesn't have the new name yet. Lists the names that were sent
   * since the service last confirmed one. Drafts have this field in their own records.
   */
  renamed?: string[]
  /** Set while the file is registered at the service but its first content isn't uploaded. */
  pendingUpload?: true
  /**
   * Set if the content is uploaded again because this device or the service was restored from a backup. Before that,
   * the service had all changes up to the journal entry `acked`.
   */
  wasShared?: true
  /**
   * The first content while it is being uploaded: its last journal entry and its SHA-1. If the service's response gets
   * lost, the SHA-1 tells whether the service has this content or another device's.
   */
  sent?: { seq: number; sha1: string }
  /** The account that the link belongs to. */
  uid?: string
  /** A change that was sent in several parts, if the service has acknowledged only some of them. */
  partial?: { batch: number; parts: number; echoed: number }
  /**
   * Texts that other users have changed while this device had unacknowledged changes. They are stored as they are at
   * the service after the change `since`. The local document contains both users' changes.
   */
  texts: StoredTexts
  /**
   * Changes by others that move the same layers as unacknowledged changes of this device. Only positions and parents
   * are stored.
   */
  places?: SavedPositions
  /**
   * Layers that other users deleted and restored. Changes that were made to these layers in between may have to be
   * applied again.
   */
  returned?: GuidText[]
  /** SHA-1 of each image that still has to be downloaded. */
  images?: string[]
  /** SHA-1 of each image that still has to be uploaded. */
  owed?: string[]
}

const COPY_ID = /^[\w-]{24}$/

/**
 * Reads a saved record, checking each field. Returns null if it has no key. `createCopyId` creates a random id if the
 * record has none.
 */
export function parseLinkRecord(value: unknown, createCopyId: () => string): LinkRecord | null {
  const saved = (typeof value === 'object' && value ? value : {}) as Record<string, unknown>
  if (typeof saved.key !== 'string') return null
  const { key, copy, since, acked, role, uid } = saved
  const record: LinkRecord = {
    key,
    copy: typeof copy === 'string' && COPY_ID.test(copy) ? copy : createCopyId(),
    since: integerOrZero(since),
    acked: integerOrZero(acked),
    role: role === 'owner' || role === 'viewer' ? role : 'editor',
    texts: readTexts(saved.texts),
  }
  if (Number.isInteger(saved.unsharedUntil)) record.unsharedUntil = saved.unsharedUntil as number
  if (Number.isFinite(saved.seenAt)) record.seenAt = saved.seenAt as number
  if (typeof saved.prototypeOnly === 'boolean') record.prototypeOnly = saved.prototypeOnly
  if (typeof saved.canExport === 'boolean') record.canExport = saved.canExport
  if (typeof saved.viewersCanCopy === 'boolean') record.viewersCanCopy = saved.viewersCanCopy
  if (typeof saved.invited === 'boolean') record.invited = saved.invited
  const { code, gate } = (saved.closed ?? {}) as Record<string, unknown>
  if (typeof code === 'string') record.closed = { code, gate }
  if (saved.locked === true) record.locked = true
  if (saved.isShort === true) record.isShort = true
  if (saved.trashed === true) record.trashed = true
  if (saved.mainTrashed === true) record.mainTrashed = true
  const renamed = readSentNames(saved.renamed)
  if (renamed) record.renamed = renamed
  if (saved.isBranch === true) record.isBranch = true
  if (saved.pendingUpload === true) record.pendingUpload = true
  if (saved.wasShared === true) record.wasShared = true
  const last = (saved.last ?? {}) as Record<string, unknown>
  if (Number.isInteger(last.seq) && typeof last.mark === 'string')
    record.last = { seq: last.seq as number, mark: last.mark }
  const { seq, sha1 } = (saved.sent ?? {}) as Record<string, unknown>
  if (Number.isInteger(seq) && typeof sha1 === 'string') record.sent = { seq: seq as number, sha1 }
  if (typeof uid === 'string' && uid) record.uid = uid
  const { batch, parts, echoed } = (saved.partial ?? {}) as Record<string, number>
  if ([batch, parts, echoed].every(Number.isInteger) && echoed! < parts!)
    record.partial = { batch: batch!, parts: parts!, echoed: echoed! }
  const returned = (Array.isArray(saved.returned) ? saved.returned : []).filter(
    (key) => typeof key === 'string',
  )
  if (returned.length > 0) record.returned = returned
  if (Array.isArray(saved.places) && saved.places.every(isKeptPlace)) record.places = saved.places
  for (const name of ['images', 'owed'] as const) {
    const ids = (Array.isArray(saved[name]) ? saved[name] : []).filter(isImageId)
    if (ids.length > 0) record[name] = ids
  }
  return record
}

/** Reads the names that were sent for a renamed file. Earlier versions of the application saved only `true`. */
export const readSentNames = (value: unknown): string[] | undefined =>
  value === true ? [] : Array.isArray(value) ? value.filter((name) => typeof name === 'string') : undefined

const isImageId = (id: unknown) => typeof id === 'string' && SHA1.test(id)
const isKeptText = (text: unknown) => text === null || typeof text === 'string'
const isKeptPlace = (each: unknown) =>
  Array.isArray(each) && Number.isInteger(each[0]) && typeof each[1] === 'string'
const readTexts = (value: unknown): StoredTexts =>
  isObject(value) && Object.values(value).every(isKeptText) ? (value as StoredTexts) : {}
const integerOrZero = (value: unknown): number => (Number.isInteger(value) ? (value as number) : 0)
