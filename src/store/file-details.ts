/*
 * Turns figures that the caller has already gathered about one file into its details: storage per
 * kind of content, version counts, the time of the last edit and a list of activity.
 * `fileDetailsOf` brings it together, taking activity from versions, editing sessions and previews
 * and sorting it newest first. Nothing here reads the disk or keeps state between calls.
 * `detectBlobKind` works separately, on bytes alone.
 */
import type {
  ActivityEntry,
  BatchKind,
  BlobKind,
  FileDetails,
  FileMeta,
  StoragePart,
  VersionKind,
  VersionRecord,
} from '../shared/store/index.ts'

export interface BlobStat {
  size: number
  kind: BlobKind
}

export interface FrameStat {
  sessionID: number
  wallClock: number
  kind: BatchKind
}

/**
 * Sizes are in bytes. `frames` is no size: the last edit time and the session activity are
 * computed from it.
 */
export interface DiskUsage {
  document: number
  versions: number
  thumbnail: number
  frames: FrameStat[]
}

/**
 * Makes one character of each byte, so signatures with bytes above 0x7f can be compared as
 * strings. `subarray` stops at the end of a short blob, which gives a shorter string.
 */
const asciiText = (bytes: Uint8Array, from: number, to: number) =>
  String.fromCharCode(...bytes.subarray(from, to))

/** Detects whether a blob is an image or media (video or audio), from its first 16 bytes. */
export function detectBlobKind(head: Uint8Array): BlobKind {
  const [first = -1, second = -1, third = -1] = head
  const start = asciiText(head, 0, 4)
  const format = asciiText(head, 8, 12)
  // WebP and WAVE both start with RIFF, so bytes 8 to 11 must decide between image and media.
  if (start === '\x89PNG' || start === 'GIF8' || (start === 'RIFF' && format === 'WEBP')) return 'image'
  if (first === 0xff && second === 0xd8 && third === 0xff) return 'image'
  if (asciiText(head, 4, 8) === 'ftyp' || start === '\x1a\x45\xdf\xa3' || start.startsWith('ID3'))
    return 'media'
  // The mask keeps the top three bits: 0xfb gives 0xe0 and matches, while the 0xd8 of a JPEG gives
  // 0xc0 and doesn't.
  if ((first === 0xff && (second & 0xe0) === 0xe0) || start === 'OggS') return 'media'
  if (start === 'RIFF' && format === 'WAVE') return 'media'
  // Text has no fixed signature, so leading whitespace is allowed, but the tag must start early
  // enough to fit into these 16 bytes.
  return /^\s*<(svg|\?xml)/.test(asciiText(head, 0, 16)) ? 'image' : 'other'
}

const VERSION_ACTIVITY: Record<VersionKind, Pick<ActivityEntry, 'kind' | 'action'>> = {
  named: { kind: 'version', action: 'named' },
  restore: { kind: 'restored', action: 'restored' },
  publish: { kind: 'published', action: 'publish' },
  branch: { kind: 'branch', action: 'branch-created' },
  merge: { kind: 'merged', action: 'merged' },
  update: { kind: 'merged', action: 'updated' },
  import: { kind: 'imported', action: 'import' },
  autosave: { kind: 'edited', action: 'autosave' },
}

export function activityFromVersions(
  versions: readonly VersionRecord[],
  created: { at: number; imported: string | null },
): ActivityEntry[] {
  // A kind without an entry in the table is dropped, because its activity would have neither
  // `kind` nor `action`.
  const entries: ActivityEntry[] = versions
    .filter((version) => version.kind in VERSION_ACTIVITY)
    .map((version) => ({
      id: `l:v:${version.id}`,
      at: version.createdAt,
      ...VERSION_ACTIVITY[version.kind],
      actor: null,
      detail: versionDetail(version, created.imported),
      source: 'local',
    }))
  // An import version already marks the start of the file. A second entry would show the import
  // twice.
  if (versions.some((version) => version.kind === 'import')) return entries
  const kind = created.imported === null ? 'created' : 'imported'
  const start: ActivityEntry = {
    id: 'l:created',
    at: created.at,
    kind,
    action: kind,
    actor: null,
    detail: created.imported,
    source: 'local',
  }
  return [start, ...entries]
}

/**
 * The order matters: an import shows the file name even if the version has a title, and a title
 * wins over a library version. An untitled publish with `libraryVersion` 3 gives "v3".
 */
function versionDetail(version: VersionRecord, importedFileName: string | null): string | null {
  if (version.kind === 'import') return importedFileName
  if (version.title) return version.title
  return version.kind === 'publish' && version.libraryVersion ? `v${version.libraryVersion}` : null
}

const USER_CHANGE_KINDS: readonly BatchKind[] = ['edit', 'undo', 'redo', 'restore']

/** Returns one activity entry for each editing session, in the order in which the sessions began. */
export function activityFromSessions(frames: readonly FrameStat[]): ActivityEntry[] {
  // A map keeps the order of first insertion, and later changes to an entry don't move it.
  const sessions = new Map<number, ActivityEntry & { count: number }>()
  for (const { sessionID, kind, wallClock } of frames) {
    if (!USER_CHANGE_KINDS.includes(kind)) continue
    const entry = sessions.get(sessionID)
    if (entry) {
      // Clock times may run backwards within a session. Frames at 100, 250 and 200 give `at` 250
      // and `count` 3.
      entry.at = Math.max(entry.at, wallClock)
      entry.count++
    } else {
      sessions.set(sessionID, {
        id: `l:s:${sessionID}`,
        at: wallClock,
        kind: 'edited',
        action: 'session',
        actor: null,
        detail: null,
        count: 1,
        source: 'local',
      })
    }
  }
  return [...sessions.values()]
}

export interface DetailsInput {
  meta: FileMeta
  documentHere: boolean
  disk: DiskUsage
  versions: readonly VersionRecord[]
  /** The images and other blobs that the file refers to. An entry is null if the blob is missing on this device. */
  blobs: readonly (BlobStat | null)[]
  /**
   * `bytes` must leave out blobs that are also in `blobs`, or the total would count them twice.
   */
  previews: { count: number; at: readonly number[]; bytes: number }
}

export function fileDetailsOf(input: DetailsInput): FileDetails {
  const { meta, disk, versions, blobs, previews } = input
  const ofKind = (kind: BlobKind) => {
    // A missing blob is null and matches no kind, so the cast holds and `size` can be read.
    const found = blobs.filter((blob) => blob?.kind === kind) as BlobStat[]
    return { bytes: found.reduce((sum, blob) => sum + blob.size, 0), count: found.length }
  }
  const other = ofKind('other')
  const storage: StoragePart[] = [
    { kind: 'document', bytes: disk.document },
    { kind: 'images', ...ofKind('image') },
    { kind: 'media', ...ofKind('media') },
    { kind: 'versions', bytes: disk.versions, count: versions.length },
    { kind: 'previews', bytes: previews.bytes, count: previews.count },
    { kind: 'thumbnail', bytes: disk.thumbnail },
    ...(other.count > 0 ? [{ kind: 'other' as const, ...other }] : []),
  ]
  // Counts each version that isn't an autosave, titled or not: 5 versions with 2 autosaves give 3.
  const named = versions.filter((version) => version.kind !== 'autosave').length
  const created = { at: meta.createdAt, imported: meta.importedFrom?.name ?? null }
  const activity: ActivityEntry[] = [
    ...activityFromVersions(versions, created),
    ...activityFromSessions(disk.frames),
    ...previews.at.map(
      (at, index): ActivityEntry => ({
        id: `l:p:${index}`,
        at,
        kind: 'preview',
        action: 'preview',
        actor: null,
        detail: null,
        source: 'local',
      }),
    ),
  ]
  // Empty lists give null dates, since `Math.max()` without arguments is -Infinity. Sorting is
  // stable, so entries with equal times stay in the order versions, sessions, previews.
  return {
    fileKey: meta.fileKey,
    storage,
    totalBytes: storage.reduce((sum, part) => sum + part.bytes, 0),
    documentHere: input.documentHere,
    versions: {
      total: versions.length,
      named,
      autosaves: versions.length - named,
      latestAt: versions.length > 0 ? Math.max(...versions.map((version) => version.createdAt)) : null,
    },
    lastEditAt:
      disk.frames.length > 0 ? disk.frames.reduce((last, f) => Math.max(last, f.wallClock), 0) : null,
    missingImages: blobs.filter((blob) => blob === null).length,
    activity: activity.sort((a, b) => b.at - a.at),
  }
}
