import { DOCUMENT_FORMAT_VERSION } from '../../shared/schema/index.ts'

/** A snapshot and the segments after it. */
export interface Generation {
  snapshot: string
  snapshotSeq: number
  /** Digest of the snapshot's file: a flipped bit must not pass for a document. */
  sha1?: string
  segments: string[]
  derivedDataVersion?: number
}

interface Head extends Generation {
  previous: Generation | null
  /** Of a shared file: the document from before the changes that its room still lacks, and the journal from there on. */
  unsent?: Generation
}

export interface SessionBlock {
  ordinal: number
  next: number
  /** Isn't part of it. */
  end: number
  /** The workspace's place that got it, but for its first. Elsewhere these numbers are somebody else's. */
  place?: string
}

/** `store.json`: what the store keeps about one file's document. */
export interface FileState {
  formatVersion: 1
  documentFormatVersion: number
  head: Head
  sessions: {
    /** Session counter of this device's next edit session on the file. */
    nextLocal: number
    lastBatchSeq: Record<string, number>
    /** Of a branch: the first session number past its reserved block. */
    blockEnd?: number
    /** Of a shared file: this computer's number in it and session numbers that the service gave to nobody else. */
    block?: SessionBlock
  }
  checkpoint: { lastAt: number | null; editedSince: boolean }
  thumbnail: { seq: number | null }
  blobRefs: string[]
  /** Which kinds of media that list knows: see `COUNTED_MEDIA`. */
  countedMedia?: number
  /** Blobs that left the document and may come back: by an undo, or with the previous generation. */
  retiredRefs?: string[]
  sync: null
  /** Names the file on the disk that has it: see `writeJsonInPlace`. */
  writtenTo?: string
}

/** 2: sounds on timelines, too. Lists from before are made anew before anybody deletes by them. */
export const COUNTED_MEDIA = 2

const isRecord = (value: unknown) => typeof value === 'object' && value !== null

const isGeneration = (value: Partial<Generation> | undefined): boolean =>
  typeof value?.snapshot === 'string' &&
  Number.isInteger(value.snapshotSeq) &&
  Array.isArray(value.segments) &&
  value.segments.every((name) => segmentSeqOf(String(name)) !== null)

/** Whether a file's contents are a state. One that isn't is made anew from the folder. */
export function isState(value: unknown): value is FileState {
  const { head, sessions, checkpoint, thumbnail, blobRefs } = (value ?? {}) as Partial<FileState>
  return (
    isGeneration(head) &&
    (head!.previous == null || isGeneration(head!.previous)) &&
    (head!.unsent === undefined || isGeneration(head!.unsent)) &&
    Number.isInteger(sessions?.nextLocal) &&
    isRecord(sessions!.lastBatchSeq) &&
    isRecord(checkpoint) &&
    isRecord(thumbnail) &&
    Array.isArray(blobRefs)
  )
}

const digits = (seq: number) => String(seq).padStart(12, '0')
export const snapshotName = (seq: number) => `snapshot-${digits(seq)}.kiwi`
export const segmentName = (baseSeq: number) => `journal-${digits(baseSeq)}.log`
const SNAPSHOT = /^snapshot-(\d{12})\.kiwi$/
const SEGMENT = /^journal-(\d{12})\.log$/

/** The sequence number in a snapshot's or segment's name, or null for any other name. */
export const snapshotSeqOf = (name: string) => seqIn(SNAPSHOT, name)
export const segmentSeqOf = (name: string) => seqIn(SEGMENT, name)

function seqIn(pattern: RegExp, name: string): number | null {
  const match = pattern.exec(name)
  return match && Number(match[1])
}

/** Set aside by a recovery: never read, never counted. */
export const isSetAside = (name: string) => name.includes('.damaged') || name.includes('.dropped')

export function newState(generation: Generation, blobRefs: string[]): FileState {
  return {
    formatVersion: 1,
    documentFormatVersion: DOCUMENT_FORMAT_VERSION,
    head: { ...generation, previous: null },
    sessions: { nextLocal: 1, lastBatchSeq: {} },
    checkpoint: { lastAt: null, editedSince: false },
    thumbnail: { seq: null },
    blobRefs,
    countedMedia: COUNTED_MEDIA,
    sync: null,
  }
}

/** What is kept of the past, oldest first. */
export const pastOf = ({ unsent, previous }: Pick<Head, 'unsent' | 'previous'>): Generation[] =>
  [unsent, previous].flatMap((each) => each ?? [])

/** The newest of some generations in a row that is from before a change, with the journal of all that follow it. */
export function reachingBackTo(past: readonly Generation[], seq: number): Generation | undefined {
  const from = Math.max(
    0,
    past.findLastIndex(({ snapshotSeq }) => snapshotSeq < seq),
  )
  const [first] = past.slice(from)
  return first && { ...first, segments: past.slice(from).flatMap(({ segments }) => segments) }
}

/** A generation without a version of its derived data when there is none. */
export function generation(
  snapshotSeq: number,
  sha1: string,
  segments: string[],
  derivedDataVersion: number,
): Generation {
  const made: Generation = { snapshot: snapshotName(snapshotSeq), snapshotSeq, sha1, segments }
  if (derivedDataVersion) made.derivedDataVersion = derivedDataVersion
  return made
}
