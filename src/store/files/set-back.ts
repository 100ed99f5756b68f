import { readdir, rename, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { NodeTable } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage, type Message } from '../../shared/schema/index.ts'
import type { FrameRecord } from '../disk/journal.ts'
import { encodeSnapshot, readPackedSnapshot } from '../disk/snapshot-file.ts'
import type { Head } from './actor.ts'
import { soundChanges, startAnew } from './gap.ts'
import type { Loader } from './load.ts'
import { acrossGap } from './salvage.ts'
import { type FileState, pastOf, segmentSeqOf, snapshotSeqOf } from './state.ts'
import { setUndoHistoryAside } from './undo-file.ts'

/** Journals and documents that lie in a file's folder though its state doesn't name them. */
export interface Beside {
  /** Written after the state, which goes on in them. */
  later: string[]
  /** They lay there before the state came: a backup was copied over what had gone on since. */
  earlier: string[]
}

/** So long the files of one folder are on their way where the whole of it is copied. */
const ONE_COPY_MS = 1000

/** Nothing else tells when a file came to its place: copies can have any date and any number. */
const arrivedAt = (path: string) => stat(path).then(({ ctimeMs }) => ctimeMs)

export async function besideState({ dir, isMoved }: Loader, { head }: FileState): Promise<Beside> {
  const known = new Set([head, ...pastOf(head)].flatMap(({ snapshot, segments }) => [snapshot, ...segments]))
  const beside: Beside = { later: [], earlier: [] }
  const others = (await readdir(dir)).filter(
    (name) => !known.has(name) && (segmentSeqOf(name) ?? snapshotSeqOf(name)) !== null,
  )
  if (others.length === 0) return beside
  const state = await arrivedAt(join(dir, 'store.json'))
  const since = isMoved ? await copiedSince(dir, known, state) : state - ONE_COPY_MS
  for (const name of others.sort())
    beside[(await arrivedAt(join(dir, name))) < since ? 'earlier' : 'later'].push(name)
  return beside
}

/** When the first file came of the copy that brought a state. */
async function copiedSince(dir: string, known: ReadonlySet<string>, state: number): Promise<number> {
  const isOfCopy = (at: number) => at >= state - ONE_COPY_MS
  // the folder itself came with it
  if (isOfCopy((await stat(dir)).birthtimeMs)) return state - ONE_COPY_MS
  const arrivals = await Promise.all([...known].map((name) => arrivedAt(join(dir, name)).catch(() => state)))
  return Math.min(state, ...arrivals.filter(isOfCopy))
}

/** A document that is nowhere else any more. */
export interface Outdone {
  bytes: Uint8Array
  table: NodeTable
  seq: number
  /** When somebody last changed it, in ms since the epoch. */
  at: number
}

/**
 * The backup's document is the file's, as whoever copied it here expects, and what had come after it becomes a version. The
 * journal's numbers go on behind both: another backup may have some of them. A shared file's stay as its room counts them,
 * which brings what it got since. False where nothing had come.
 */
export async function setBack(loader: Loader, head: Head, earlier: readonly string[]): Promise<boolean> {
  const { dir, keepOutdone } = loader
  const newest = await newestDocument(loader, earlier, head.lastSeq)
  const segments = earlier.filter((name) => segmentSeqOf(name) !== null)
  const later = await soundChanges(loader, segments, newest?.seq ?? head.lastSeq)
  if (!newest && later.length === 0) return false

  const decoded = (frames: readonly FrameRecord[]) => frames.map(({ message }) => decodeMessage(message))
  const { snapshot, frames } = head.fresh!
  const own = [decodeMessage(await snapshot!.message()), ...decoded(frames)]
  const { seq: from, messages } = newest ?? { seq: head.lastSeq, messages: own }
  const isWhole = later.every(({ seq }, i) => seq === from + 1 + i)
  const table = isWhole
    ? tableOf([...messages, ...decoded(later)])
    : acrossGap(messages[0]!, messages.slice(1), decoded(later))
  const last = later.at(-1)
  const seq = last?.seq ?? from
  const bytes = encodeSnapshot(encodeMessage(table.toMessage({ keepDerived: true })))
  const keep = async () => {
    await keepOutdone({ bytes, table, seq, at: last?.wallClock ?? newest!.at })
    // documents last: they have most of it
    for (const name of earlier) await rename(join(dir, name), join(dir, `${name}.dropped`))
  }
  if (loader.isShared) {
    await keep()
      .then(() => setUndoHistoryAside(dir))
      .catch((error) => {
        head.unsaved = error
      })
    return true
  }
  const next = { seq: seq + 1, hlc: last?.hlc ?? head.lastHlc }
  await startAnew(loader, head, tableOf(own), next, keep)
  head.recovery ??= { truncatedBytes: 0, droppedFrames: 0, fellBackTo: null }
  head.recovery.isSetBack = true
  return true
}

function tableOf(messages: readonly Message[]): NodeTable {
  const [start, ...changes] = messages
  const table = NodeTable.fromMessage(start!)
  for (const change of changes) table.apply(change)
  return table
}

async function newestDocument({ dir }: Loader, names: readonly string[], after: number) {
  for (const name of names.toReversed()) {
    const seq = snapshotSeqOf(name)
    if (seq === null || seq <= after) continue
    try {
      const path = join(dir, name)
      const packed = await readPackedSnapshot(path)
      return { seq, messages: [decodeMessage(await packed.message())], at: (await stat(path)).mtimeMs }
    } catch {}
  }
  return null
}
