import {
  applyMessageToTree,
  createComponentRestoreMessage,
  findCycleFrom,
  type LayerTree,
  mayChangeOutline,
  Outline,
  type OutlineDamage,
} from '../shared/document/index.ts'
import { decodeMessage, encodeMessage, type GuidText, guidKey, type Message } from '../shared/schema/index.ts'
import type { BatchKind } from '../shared/store/index.ts'
import { correctSimultaneousChanges } from './live/correct-tree.ts'
import { createRestoringMessage } from './live/moved-out-layers.ts'
import { buildTree } from './live/room-tree.ts'
import { extractPositions, ownPositionsIn } from './live/unacknowledged-changes.ts'

/** An older state of a document and all changes since then, still encoded. */
export interface KeptHistory {
  start: Uint8Array
  changes: Uint8Array[]
}

/** A change that is about to be added to a file's journal. */
export interface JournalEntryInput {
  /** 0 if the change doesn't come from an editor on this device. */
  sessionID: number
  batchSeq: number
  kind: BatchKind
  label: string
  wallClock: number
  message: Uint8Array
  /** The decoded `message`, if it was decoded already. */
  decoded?: Message
}

/**
 * A change to a shared file by an editor that hadn't received the latest journal entries yet. `seen` is the last entry
 * that the editor had received.
 */
export interface LateChange extends Pick<JournalEntryInput, 'sessionID' | 'message' | 'decoded'> {
  fileKey: string
  seq: number
  seen: number
}

/**
 * A change to a shared file that was received from the service, or a correction that this device adds when merging it.
 */
export type MergedChange = Pick<JournalEntryInput, 'kind' | 'message' | 'decoded'> &
  Partial<Pick<JournalEntryInput, 'batchSeq' | 'label'>>

export const STORE_CHANGE = { sessionID: 0, batchSeq: 0, label: '' }

/**
 * Keeps a file's layer tree valid when several editors change it at once. For example, one moves frame A into B while
 * another moves B into A.
 */
export class TreeRepairer {
  /**
   * The only session that has changed the tree so far. Its editor knows every change, so its changes aren't checked.
   */
  #onlyEditingSession = 0
  #outline: Outline | null = null

  /** Called when an editor has loaded the whole document and started a new edit session. */
  sessionStarted(sessionID: number): void {
    this.#onlyEditingSession = sessionID
  }

  /**
   * Returns a change and, if it would break the layer tree, further changes that repair it. They are saved together.
   * `unseen` is the number of latest journal entries that the change's editor didn't have yet.
   */
  async withRepairs(
    entry: JournalEntryInput,
    message: Message,
    readHistory: () => Promise<KeptHistory>,
    onError: (error: unknown) => void,
    unseen = 0,
  ): Promise<JournalEntryInput[]> {
    try {
      return await this.#findRepairs(entry, message, readHistory, unseen)
    } catch (error) {
      // a change that can't be checked is saved all the same, or the user's work would be lost
      this.discardTree()
      onError(error)
      return [entry]
    }
  }

  async #findRepairs(
    entry: JournalEntryInput,
    message: Message,
    readKept: () => Promise<KeptHistory>,
    unseen: number,
  ): Promise<JournalEntryInput[]> {
    const { sessionID, wallClock } = entry
    if (!mayChangeOutline(message)) return [entry]
    if (sessionID && sessionID === this.#onlyEditingSession) {
      this.#outline?.apply(message)
      return [entry]
    }
    this.#onlyEditingSession = 0
    const read = async () => {
      const { start, changes } = await readKept()
      return { start: decodeMessage(start), changes: changes.map(decodeMessage) }
    }
    if (!this.#outline) {
      const { start, changes } = await read()
      this.#outline = new Outline([start, ...changes])
    }
    const isTaken = this.#outline.mayConflictWithDeletion(message, unseen > 0)
    const broken = this.#outline.applyAndFindDamage(message)
    if (!broken && !isTaken) return [entry]
    const { start, changes } = await read()
    const past = [start, ...changes]
    const mending = broken ? createRepairs(past, message, broken) : []
    if (broken) this.#outline.applyRepairs(broken, mending)
    const back = isTaken ? createMovedOutRestoration(start, changes, message, unseen) : null
    // a restored instance may lack its main component, which must then be restored too
    const lacking = back && this.#outline.applyAndFindDamage(back)
    const more = lacking ? createRepairs([...past, message, ...mending], back, lacking) : []
    if (lacking) this.#outline.applyRepairs(lacking, more)
    if (back) mending.push(back, ...more)
    return [
      entry,
      ...mending.map(
        (decoded): JournalEntryInput => ({
          ...STORE_CHANGE,
          kind: 'merge',
          wallClock,
          message: encodeMessage(decoded),
          decoded,
        }),
      ),
    ]
  }

  /**
   * Discards the known tree, so that it is read again. Needed when a checked change wasn't saved, or an unchecked one
   * was.
   */
  discardTree(): void {
    this.#outline = null
  }
}

/**
 * Returns the changes that have to follow `message` to repair the layer tree. Conflicts are resolved as in shared
 * files.
 */
function createRepairs(
  earlierChanges: readonly Message[],
  message: Message,
  { isOfTree, mains }: OutlineDamage,
): Message[] {
  const places = extractPositions(message)
  const mending: Message[] = []
  if (isOfTree && places) {
    const met = findFirstUnknownChange(earlierChanges, places)
    const { messages, reasserts } = correctSimultaneousChanges({
      treeAtService: buildTree(earlierChanges.slice(0, met)),
      otherChanges: earlierChanges.slice(met),
      lastServiceSeq: 1,
      ownChanges: [places],
      ownPositions: ownPositionsIn([{ positions: places }]),
    })
    const nodeChanges = [...messages.flatMap((each) => each.nodeChanges), ...reasserts]
    if (nodeChanges.length > 0) mending.push({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges })
  }
  const kept =
    mains.size > 0 ? createComponentRestoreMessage([...earlierChanges, message, ...mending], mains) : null
  return kept ? [...mending, kept] : mending
}

/**
 * Returns a change that restores layers which one editor had moved out of a frame before another deleted that frame.
 * Null if there are none.
 */
function createMovedOutRestoration(
  startDocument: Message,
  changes: readonly Message[],
  message: Message,
  unseenCount: number,
) {
  const moved = new Set(movedLayerKeys(message))
  const deletion = changes.findLastIndex(({ nodeChanges = [] }) =>
    nodeChanges.some(({ guid, phase }) => phase === 'REMOVED' && guid && moved.has(guidKey(guid))),
  )
  // an editor that moves a deleted layer can't have received the deletion yet
  const first = Math.min(changes.length - unseenCount, deletion < 0 ? changes.length : deletion)
  const isOwn = ({ sessionID }: Message) => !!sessionID && sessionID === message.sessionID
  const missed = changes.slice(Math.max(0, first))
  const known = [...changes.slice(0, Math.max(0, first)), ...missed.filter(isOwn)]
  return createRestoringMessage(
    [startDocument, ...known],
    missed.filter((each) => !isOwn(each)),
    [message],
  )
}

/**
 * Returns the index of the first change that the author of `positionChange` can't have known. This matters if two
 * editors moved layers into each other.
 */
function findFirstUnknownChange(earlierChanges: readonly Message[], positionChange: Message): number {
  const tree = [...earlierChanges, positionChange].reduce(applyMessageToTree, new Map() as LayerTree)
  const own = new Set(movedLayerKeys(positionChange))
  const circle = new Set([...own].flatMap((key) => findCycleFrom(tree, key) ?? []))
  const isOther = (key: GuidText) => circle.has(key) && !own.has(key)
  const met =
    circle.size > 0 ? earlierChanges.findLastIndex((each) => movedLayerKeys(each).some(isOther)) : -1
  return met > 0 ? met : earlierChanges.length
}

const movedLayerKeys = ({ nodeChanges = [] }: Message): GuidText[] =>
  nodeChanges.flatMap(({ guid, parentIndex }) => (guid && parentIndex ? guidKey(guid) : []))
