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

// Marks in a document that say which updates and merges it contains. They are part of the document, so they stay
// correct when an older version is restored, that is undone, or the file moves to another device.

const OWNER = 'mirelo.branches'
const ROOT = '0:0'

export type BranchMarkers = ReadonlyMap<string, string>

/** Key of the mark in a branch that names its latest update from the main file. */
const UPDATE = 'update'
const branchIdOf = ({ branchKey, branchFileKey }: BranchRecord) => branchKey ?? branchFileKey

/** Returns the mark for a branch that now contains the main file's changes up to `mainSeq`. */
export const createUpdateMarker = (record: BranchRecord, mainSeq: number): BranchMarkers =>
  new Map([[UPDATE, `${branchIdOf(record)} ${mainSeq}`]])

/**
 * Returns up to which change of the main file a branch was updated, or null if it never was. A mark that was copied
 * from another branch is ignored.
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

/** Removes the marks from a document and returns them. A merge must not show them as changes. */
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

/** Only these kinds of changes can bring back an earlier or later state of a document, with other marks. */
const MARK_CHANGING_KINDS: readonly FileChange['kind'][] = ['restore', 'undo', 'redo', 'remote']

export const mayChangeBranchMarkers = ({ kind, message }: Pick<FileChange, 'kind' | 'message'>): boolean =>
  MARK_CHANGING_KINDS.includes(kind) &&
  (decodeMessage(message).nodeChanges ?? []).some(
    ({ guid, pluginData, clearedFields = [] }) =>
      guid !== undefined &&
      guidKey(guid) === ROOT &&
      (pluginData !== undefined || clearedFields.some((id) => nodeFieldName(id) === 'pluginData')),
  )
