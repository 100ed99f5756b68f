import { SHA1 } from '../../shared/cloud/keys.ts'
import type { RoomRole } from '../../shared/cloud/room.ts'
import type { KeptTexts } from '../../shared/document/index.ts'
import { isObject } from '../../shared/json.ts'
import type { GuidText } from '../../shared/schema/index.ts'
import type { Block } from '../../shared/store/index.ts'
import type { KeptPlaces } from '../live/merge.ts'

/** What a copy of a shared file keeps of its room. */
export interface LinkRecord {
  /** The room's key: the file's on the server. */
  key: string
  /** This copy among all others of the file: a newer session of a copy replaces its older ones. */
  copy: string
  /** The last frame of the room that this copy holds. */
  since: number
  /** Tells that frame from another one with its number. Missing until the room said it. */
  last?: { seq: number; mark: string }
  /** The last entry of the file's journal that the room has; those before it aren't sent again. */
  acked: number
  /** The journal lost frames of the room that this copy held: it needs the room's document. */
  isShort?: true
  /** The last entry from before the file was shared. Missing in records of earlier builds. */
  unsharedUntil?: number
  /** When it was last in step with the room, in ms since the epoch. Missing in records of earlier builds. */
  seenAt?: number
  role: RoomRole
  /** What the service said last of this person counts while it can't be asked: missing where it never did. */
  prototypeOnly?: boolean
  canExport?: boolean
  /** Whether those may copy the file who only look at it: who edited it closes it with them. */
  viewersCanCopy?: boolean
  /** They had it by more than its link: where only that with its password is left, their access ended. */
  invited?: boolean
  /** Rules keep the file closed. */
  closed?: Block
  /** The link has another password. */
  locked?: true
  /** A branch that was opened by a link of its own: it is no draft, whoever has its main file. */
  isBranch?: true
  /** It lies in Trash, by what the service said last. */
  trashed?: true
  /** A branch: its main file does. */
  mainTrashed?: true
  /** It got a new name here that the service lacks: those that went there since it had one. Of drafts their own records say that. */
  renamed?: string[]
  /** The file was registered, its first content hasn't arrived. */
  pendingUpload?: true
  /** The room had the file up to `acked` before a backup came back, here or at the service. */
  wasShared?: true
  /** That content, once it is on its way: up to which entry of the journal it goes, and its digest. */
  sent?: { seq: number; sha1: string }
  /** The account that the link belongs to. */
  uid?: string
  /** A change of several parts of which the room sent some back. */
  partial?: { batch: number; parts: number; echoed: number }
  /**
   * How the texts are in the room at frame `since` in which others wrote while changes of this copy waited: here they have
   * both.
   */
  texts: KeptTexts
  /** The same for places of layers: frames of the room, as much of them as says so. */
  places?: KeptPlaces
  /** Layers that others deleted and brought back: what was done to them meanwhile may still have to follow. */
  returned?: GuidText[]
  /** Pictures that still have to come. */
  images?: string[]
  /** Pictures that the room still has to get from here. */
  owed?: string[]
}

const COPY = /^[\w-]{24}$/

/** A saved record, field by field; null without a key. `newCopy` names a copy that has no name yet. */
export function readLinkRecord(value: unknown, newCopy: () => string): LinkRecord | null {
  const saved = (typeof value === 'object' && value ? value : {}) as Record<string, unknown>
  if (typeof saved.key !== 'string') return null
  const { key, copy, since, acked, role, uid } = saved
  const record: LinkRecord = {
    key,
    copy: typeof copy === 'string' && COPY.test(copy) ? copy : newCopy(),
    since: wholeOr0(since),
    acked: wholeOr0(acked),
    role: role === 'owner' || role === 'viewer' ? role : 'editor',
    texts: textsOf(saved.texts),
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
  const renamed = namesSent(saved.renamed)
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

/** Earlier builds kept only that there is a new name. */
export const namesSent = (value: unknown): string[] | undefined =>
  value === true ? [] : Array.isArray(value) ? value.filter((name) => typeof name === 'string') : undefined

const isImageId = (id: unknown) => typeof id === 'string' && SHA1.test(id)
const isKeptText = (text: unknown) => text === null || typeof text === 'string'
const isKeptPlace = (each: unknown) =>
  Array.isArray(each) && Number.isInteger(each[0]) && typeof each[1] === 'string'
const textsOf = (value: unknown): KeptTexts =>
  isObject(value) && Object.values(value).every(isKeptText) ? (value as KeptTexts) : {}
const wholeOr0 = (value: unknown): number => (Number.isInteger(value) ? (value as number) : 0)
