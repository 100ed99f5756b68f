import type { NodeTable } from '../../shared/document/index.ts'
import type { MergedDocument } from '../../shared/merge/index.ts'
import {
  decodeMessage,
  guidKey,
  type Message,
  type NodeChange,
  nodeFieldName,
  type PluginData,
} from '../../shared/schema/index.ts'
import type { BranchRecord, FileChange } from '../../shared/store/index.ts'

// Marks in a document that record which branch updates and merges it contains. They are saved in the document itself.
// So they stay correct when a change is undone, an older version is restored, or the file is moved to another device.

const OWNER = 'mirelo.branches'
const ROOT = '0:0'

export type BranchMarkers = ReadonlyMap<string, string>

/** Key of the mark in a branch that names its latest update from the main file. */
const UPDATE = 'update'
const branchIdOf = ({ branchKey, branchFileKey }: BranchRecord) => branchKey ?? branchFileKey

/** Returns the mark that a branch contains all changes of the main file up to `mainSeq`. */
export const createUpdateMarker = (record: BranchRecord, mainSeq: number): BranchMarkers =>
  new Map([[UPDATE, `${branchIdOf(record)} ${mainSeq}`]])

/**
 * Returns the number of the main file's last change that the branch contains through an update, or null if the branch
 * was never updated. A mark that was copied from another branch is ignored.
 */
export function lastUpdateIn(record: BranchRecord, marks: BranchMarkers): number | null {
  const [id, mainSeq] = marks.get(UPDATE)?.split(' ') ?? []
  return id === branchIdOf(record) && Number.isInteger(Number(mainSeq)) ? Number(mainSeq) : null
}

/**
 * Returns the key of the mark in a main file for a merged branch. The mark's value is the number of the merge in the
 * journal.
 */
export const mergeMarkKey = ({ branchFileKey }: BranchRecord) => `merge ${branchFileKey}`

const isMark = ({ pluginID }: PluginData) => pluginID === OWNER

export const readBranchMarkers = (table: NodeTable): BranchMarkers =>
  new Map(
    (table.get(ROOT)?.pluginData ?? []).flatMap((data) =>
      isMark(data) && data.key ? [[data.key, data.value ?? '']] : [],
    ),
  )

/** Removes the marks from a document and returns them, so that a merge doesn't show them as changes. */
export function removeBranchMarkers(table: NodeTable): BranchMarkers {
  const marks = readBranchMarkers(table)
  const root = table.get(ROOT)
  if (!root || marks.size === 0) return marks
  const { pluginData, ...rest } = root
  const others = pluginData!.filter((data) => !isMark(data))
  table.nodes.set(ROOT, others.length > 0 ? { ...rest, pluginData: others } : rest)
  return marks
}

/** Adds marks to `batch`, the change that turns a document into the merged one. */
export function addBranchMarkers(batch: Message, merged: MergedDocument, markers: BranchMarkers): Message {
  const root = merged.get(ROOT)
  if (!root) return batch
  const own = [...markers].map(([key, value]) => ({ pluginID: OWNER, key, value }))
  const pluginData = [...(root.pluginData ?? []), ...own]
  const isRoot = ({ guid }: NodeChange) => guid !== undefined && guidKey(guid) === ROOT
  const { clearedFields, ...changed } = batch.nodeChanges?.find(isRoot) ?? { guid: root.guid }
  const left = clearedFields?.filter((id) => nodeFieldName(id) !== 'pluginData') ?? []
  const change: NodeChange = { ...changed, pluginData, ...(left.length > 0 && { clearedFields: left }) }
  const others = batch.nodeChanges?.filter((each) => !isRoot(each)) ?? []
  return { ...batch, nodeChanges: [...others, change] }
}

/** The kinds of changes that can change a document's marks, because they bring back another state of the document. */
const MARK_CHANGING_KINDS: readonly FileChange['kind'][] = ['restore', 'undo', 'redo', 'remote']

export const mayChangeBranchMarkers = ({ kind, message }: Pick<FileChange, 'kind' | 'message'>): boolean =>
  MARK_CHANGING_KINDS.includes(kind) &&
  (decodeMessage(message).nodeChanges ?? []).some(
    ({ guid, pluginData, clearedFields = [] }) =>
      guid !== undefined &&
      guidKey(guid) === ROOT &&
      (pluginData !== undefined || clearedFields.some((id) => nodeFieldName(id) === 'pluginData')),
  )
