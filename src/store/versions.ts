import { SCHEMA_BINARY } from '../shared/schema/index.ts'
import {
  type FileMeta,
  type OpenedFile,
  StoreError,
  type VersionInput,
  type VersionKind,
  type VersionRecord,
} from '../shared/store/index.ts'
import { invalidInputError, newId } from './workspace/rules.ts'

/** The properties of a version that is about to be created. */
export interface NewVersion {
  kind: VersionKind
  title?: string | null
  description?: string | null
  restoredFrom?: string | null
  libraryVersion?: number | null
  editors?: string[]
  /** Whether an autosave is kept regardless of its age, for example because it is needed to undo a merge. */
  isKept?: true
}

export const newVersionId = newId

const cleanText = (value: unknown): string | null => (typeof value === 'string' && value.trim()) || null

/**
 * Checks the input for a version that the user creates. `versionExists` returns whether the file has a version with
 * that id.
 */
export function checkVersionInput(input: VersionInput, versionExists: (id: string) => boolean): NewVersion {
  const kind = input?.kind ?? 'named'
  if (kind !== 'named' && kind !== 'restore') throw invalidInputError(`bad version kind ${kind}`)
  const restoredFrom = kind === 'restore' ? (input.restoredFrom ?? null) : null
  if (kind === 'restore') {
    if (!restoredFrom) throw invalidInputError('a restore version names the version it restored')
    if (!versionExists(restoredFrom)) throw missingVersionError(restoredFrom)
  }
  return { kind, title: cleanText(input.title), description: cleanText(input.description), restoredFrom }
}

export const missingVersionError = (id: string) => new StoreError('not-found', `no version ${id}`)

export function createVersionRecord(
  input: NewVersion,
  snapshotInfo: {
    now: number
    seq: number
    sizeBytes: number
    blobRefs: string[]
    derivedDataVersion?: number
  },
): VersionRecord {
  const record: VersionRecord = {
    id: newVersionId(),
    kind: input.kind,
    title: input.title ?? null,
    description: input.description ?? null,
    createdAt: snapshotInfo.now,
    seq: snapshotInfo.seq,
    sizeBytes: snapshotInfo.sizeBytes,
    blobRefs: [...snapshotInfo.blobRefs],
    restoredFrom: input.restoredFrom ?? null,
    libraryVersion: input.libraryVersion ?? null,
  }
  if (snapshotInfo.derivedDataVersion) record.derivedDataVersion = snapshotInfo.derivedDataVersion
  if (input.editors) record.editors = input.editors
  return record
}

/** Returns the record with a new title and description. An autosave that gets a title becomes a named version. */
export function withPatchedTexts(
  record: VersionRecord,
  patch: { title?: string | null; description?: string | null },
): VersionRecord {
  const next = { ...record }
  if (patch.title !== undefined) next.title = cleanText(patch.title)
  if (patch.description !== undefined) next.description = cleanText(patch.description)
  if (next.kind === 'autosave' && next.title) next.kind = 'named'
  return next
}

/** Returns a version in the form of an opened file that can only be viewed. */
export function versionAsOpenedFile(
  meta: FileMeta,
  record: Pick<VersionRecord, 'seq' | 'derivedDataVersion'>,
  snapshot: Uint8Array,
): OpenedFile {
  return {
    meta: structuredClone(meta),
    mode: 'view',
    sessionID: 0,
    schema: SCHEMA_BINARY.slice(),
    snapshot,
    snapshotSeq: record.seq,
    derivedDataVersion: record.derivedDataVersion ?? 0,
    journal: [],
    headSeq: record.seq,
    ui: null,
    recovery: null,
  }
}

const DAY = 86_400_000

/** Sorts by position in the journal before time, because the system clock may have been wrong. */
const newestFirst = (a: VersionRecord, b: VersionRecord) => b.seq - a.seq || b.createdAt - a.createdAt

/**
 * A version as it is stored. It has some fields that pages don't receive. `countedMedia` says which kinds of media
 * `blobRefs` includes.
 */
export type StoredVersion = VersionRecord & { sha1?: string; isKept?: true; countedMedia?: number }

/**
 * Decides which old autosaves to delete. All are kept for 30 days, then one per day up to 180 days, then one per week.
 */
export function selectVersionsToKeep(
  records: readonly StoredVersion[],
  now: number,
): { keep: StoredVersion[]; drop: StoredVersion[] } {
  const keep: StoredVersion[] = []
  const drop: StoredVersion[] = []
  const taken = new Set<string>()
  for (const record of [...records].sort(newestFirst)) {
    const age = now - record.createdAt
    if (record.kind !== 'autosave' || record.isKept || age < 30 * DAY) {
      keep.push(record)
      continue
    }
    const day = Math.floor(record.createdAt / DAY)
    // day 0 of the Unix epoch was a Thursday, so adding 3 makes weeks start on Monday
    const bucket = age < 180 * DAY ? `d${day}` : `w${Math.floor((day + 3) / 7)}`
    if (taken.has(bucket)) drop.push(record)
    else keep.push(record)
    taken.add(bucket)
  }
  return { keep, drop }
}

/** Returns a version's date and time, used to name a copy of an untitled version. */
export function versionDateLabel(createdAt: number): string {
  // the Swedish format is year-month-day, so names sort by time
  return new Date(createdAt).toLocaleString('sv-SE', { dateStyle: 'short', timeStyle: 'short' })
}
