import { DOCUMENT_FORMAT_VERSION } from '../../shared/schema/index.ts'

/** A snapshot, and the journal's segment files with the changes made after it. */
export interface SnapshotAndJournal {
  snapshot: string
  snapshotSeq: number
  /** Digest of the snapshot file, to detect damage. */
  sha1?: string
  segments: string[]
  derivedDataVersion?: number
}

interface Head extends SnapshotAndJournal {
  /** The snapshot before the current one. */
  previous: SnapshotAndJournal | null
  /**
   * For a shared file: the snapshot before the first change that wasn't sent to the cloud service, with the journal
   * since then.
   */
  unsent?: SnapshotAndJournal
}

/** Session numbers that the cloud service has reserved for this device in one file. */
export interface SessionBlock {
  /** Number of this device in the file. Session ids contain it, so those of different devices never collide. */
  ordinal: number
  /** The first number that isn't used yet. */
  next: number
  /** The first number after the reserved ones. */
  end: number
  /**
   * Id of the location of the workspace's folder for which the numbers were reserved. Missing for the original
   * location. A copy of the workspace in another location must not use these numbers.
   */
  place?: string
}

/** The content of `store.json`: the state of one file's document. */
export interface FileState {
  formatVersion: 1
  documentFormatVersion: number
  head: Head
  sessions: {
    /** The number of this device's next edit session in the file. */
    nextLocal: number
    /** By session id, the number of the session's last change. Only contains the most recent edit sessions. */
    lastBatchSeq: Record<string, number>
    /** For a branch: the first number after the session numbers that are reserved for it. */
    blockEnd?: number
    /** For a shared file: the session numbers that the cloud service has reserved for this device. */
    block?: SessionBlock
  }
  /** When the last automatic version was saved, and whether the file was edited since. */
  checkpoint: { lastAt: number | null; editedSince: boolean }
  thumbnail: { seq: number | null }
  /** Ids of the images and other media that the document uses. */
  blobRefs: string[]
  /** Which kinds of media `blobRefs` contains, see `MEDIA_LIST_VERSION`. */
  countedMedia?: number
  /** Ids of media that the document doesn't use any more, but that undo or the previous snapshot may still need. */
  retiredRefs?: string[]
  sync: null
  /**
   * Identity of the file on disk to which this state was written. If it differs from that of the file that contains the
   * state now, the file was copied or restored from a backup.
   */
  writtenTo?: string
}

/**
 * Current version of the lists of used media, such as `blobRefs`. Since version 2, they also contain the sounds of
 * animations. Older lists are rebuilt, so that these sounds aren't deleted as unused.
 */
export const MEDIA_LIST_VERSION = 2

const isRecord = (value: unknown) => typeof value === 'object' && value !== null

const isGeneration = (value: Partial<SnapshotAndJournal> | undefined): boolean =>
  typeof value?.snapshot === 'string' &&
  Number.isInteger(value.snapshotSeq) &&
  Array.isArray(value.segments) &&
  value.segments.every((name) => segmentSeqOf(String(name)) !== null)

/** Whether a value is a valid state. If not, the state is rebuilt from the files in the folder. */
export function isFileState(value: unknown): value is FileState {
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

/** Returns the number in the name of a snapshot file, or null for any other name. */
export const snapshotSeqOf = (name: string) => seqIn(SNAPSHOT, name)
/** Returns the number in the name of a journal's segment file, or null for any other name. */
export const segmentSeqOf = (name: string) => seqIn(SEGMENT, name)

function seqIn(pattern: RegExp, name: string): number | null {
  const match = pattern.exec(name)
  return match && Number(match[1])
}

/**
 * Whether a file was renamed because it was damaged or replaced. Such files are never read, and don't count as used
 * space.
 */
export const isSetAsideName = (name: string) => name.includes('.damaged') || name.includes('.dropped')

export function createFileState(generation: SnapshotAndJournal, blobRefs: string[]): FileState {
  return {
    formatVersion: 1,
    documentFormatVersion: DOCUMENT_FORMAT_VERSION,
    head: { ...generation, previous: null },
    sessions: { nextLocal: 1, lastBatchSeq: {} },
    checkpoint: { lastAt: null, editedSince: false },
    thumbnail: { seq: null },
    blobRefs,
    countedMedia: MEDIA_LIST_VERSION,
    sync: null,
  }
}

/** Returns the earlier snapshots that are still stored, oldest first. */
export const earlierSnapshotsOf = ({
  unsent,
  previous,
}: Pick<Head, 'unsent' | 'previous'>): SnapshotAndJournal[] =>
  [unsent, previous].flatMap((each) => each ?? [])

/**
 * Returns the latest snapshot from before a change, with all journal segments since then. `snapshots` are consecutive
 * snapshots, oldest first.
 */
export function snapshotBefore(
  snapshots: readonly SnapshotAndJournal[],
  seq: number,
): SnapshotAndJournal | undefined {
  const from = Math.max(
    0,
    snapshots.findLastIndex(({ snapshotSeq }) => snapshotSeq < seq),
  )
  const [first] = snapshots.slice(from)
  return first && { ...first, segments: snapshots.slice(from).flatMap(({ segments }) => segments) }
}

/** Describes a snapshot and the journal after it. `derivedDataVersion` is left out if it is 0. */
export function createSnapshotRecord(
  snapshotSeq: number,
  sha1: string,
  segments: string[],
  derivedDataVersion: number,
): SnapshotAndJournal {
  const made: SnapshotAndJournal = { snapshot: snapshotName(snapshotSeq), snapshotSeq, sha1, segments }
  if (derivedDataVersion) made.derivedDataVersion = derivedDataVersion
  return made
}
