import { SCHEMA_BINARY } from '../shared/schema/index.ts'
import {
  type FileMeta,
  type OpenedFile,
  StoreError,
  type VersionInput,
  type VersionKind,
  type VersionRecord,
} from '../shared/store/index.ts'
import { invalid, newId } from './workspace/rules.ts'

/** What a version is made from, by the store itself or through `createVersion`. */
export interface NewVersion {
  kind: VersionKind
  title?: string | null
  description?: string | null
  restoredFrom?: string | null
  libraryVersion?: number | null
  editors?: string[]
  /** However old it gets, somebody may have to go back to it. */
  isKept?: true
}

export const newVersionId = newId

const cleanText = (value: unknown): string | null => (typeof value === 'string' && value.trim()) || null

/** A version somebody asked for; `exists` tells whether the file has a version of that id. */
export function cleanVersionInput(input: VersionInput, exists: (id: string) => boolean): NewVersion {
  const kind = input?.kind ?? 'named'
  if (kind !== 'named' && kind !== 'restore') throw invalid(`bad version kind ${kind}`)
  const restoredFrom = kind === 'restore' ? (input.restoredFrom ?? null) : null
  if (kind === 'restore') {
    if (!restoredFrom) throw invalid('a restore version names the version it restored')
    if (!exists(restoredFrom)) throw noVersion(restoredFrom)
  }
  return { kind, title: cleanText(input.title), description: cleanText(input.description), restoredFrom }
}

export const noVersion = (id: string) => new StoreError('not-found', `no version ${id}`)

export function versionRecord(
  input: NewVersion,
  head: { now: number; seq: number; sizeBytes: number; blobRefs: string[]; derivedDataVersion?: number },
): VersionRecord {
  const record: VersionRecord = {
    id: newVersionId(),
    kind: input.kind,
    title: input.title ?? null,
    description: input.description ?? null,
    createdAt: head.now,
    seq: head.seq,
    sizeBytes: head.sizeBytes,
    blobRefs: [...head.blobRefs],
    restoredFrom: input.restoredFrom ?? null,
    libraryVersion: input.libraryVersion ?? null,
  }
  if (head.derivedDataVersion) record.derivedDataVersion = head.derivedDataVersion
  if (input.editors) record.editors = input.editors
  return record
}

/** The record with the patch's texts; an autosave that gets a name becomes a named version. */
export function renamedVersion(
  record: VersionRecord,
  patch: { title?: string | null; description?: string | null },
): VersionRecord {
  const next = { ...record }
  if (patch.title !== undefined) next.title = cleanText(patch.title)
  if (patch.description !== undefined) next.description = cleanText(patch.description)
  if (next.kind === 'autosave' && next.title) next.kind = 'named'
  return next
}

/** A version as an open file: only to look at. */
export function openedVersion(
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

/** By the file's journal: the computer's clock may have been wrong meanwhile. */
const newestFirst = (a: VersionRecord, b: VersionRecord) => b.seq - a.seq || b.createdAt - a.createdAt

/** A version as a file's own list keeps it; `countedMedia` as in a file's state. */
export type StoredVersion = VersionRecord & { sha1?: string; isKept?: true; countedMedia?: number }

/** Autosaves thin out with age: all of 30 days, one a day to 180 days, one a week beyond. */
export function thinVersions(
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
    // the epoch was a Thursday: three days on, weeks begin on Monday
    const bucket = age < 180 * DAY ? `d${day}` : `w${Math.floor((day + 3) / 7)}`
    if (taken.has(bucket)) drop.push(record)
    else keep.push(record)
    taken.add(bucket)
  }
  return { keep, drop }
}

/** Names the copy of a version that has no title, by the day and time at which people see it in the history. */
export function versionDateLabel(createdAt: number): string {
  // of all languages this one writes them so that names sort by time
  return new Date(createdAt).toLocaleString('sv-SE', { dateStyle: 'short', timeStyle: 'short' })
}
