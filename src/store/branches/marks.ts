import type { NodeTable } from '../../shared/document/index.ts'
import type { MergedTable } from '../../shared/merge/index.ts'
import {
  decodeMessage,
  guidKey,
  type Message,
  type NodeChange,
  nodeFieldName,
  type PluginData,
} from '../../shared/schema/index.ts'
import type { BranchRecord, FileChange } from '../../shared/store/index.ts'

// What a document says of its branches. It stands in the document itself, so that it stays true however the document
// changes: a version restored, that undone, a damaged journal, somebody else's computer.

const OWNER = 'mirelo.branches'
const ROOT = '0:0'

export type Marks = ReadonlyMap<string, string>

/** Of a branch: the last update from the main file that the document holds. */
const UPDATE = 'update'
const ownId = ({ branchKey, branchFileKey }: BranchRecord) => branchKey ?? branchFileKey

/** An update goes by the main file's number that it brings the branch up to. */
export const updateMarks = (record: BranchRecord, mainSeq: number): Marks =>
  new Map([[UPDATE, `${ownId(record)} ${mainSeq}`]])

/** Null before the first one; what a copy of another branch says counts for nothing. */
export function updateIn(record: BranchRecord, marks: Marks): number | null {
  const [id, mainSeq] = marks.get(UPDATE)?.split(' ') ?? []
  return id === ownId(record) && Number.isInteger(Number(mainSeq)) ? Number(mainSeq) : null
}

/** Its value is the number of the merge in the main file's journal. */
export const mergeOf = ({ branchFileKey }: BranchRecord) => `merge ${branchFileKey}`

const isMark = ({ pluginID }: PluginData) => pluginID === OWNER

export const marksOf = (table: NodeTable): Marks =>
  new Map(
    (table.get(ROOT)?.pluginData ?? []).flatMap((data) =>
      isMark(data) && data.key ? [[data.key, data.value ?? '']] : [],
    ),
  )

/** Takes the marks out: they are no work that could be merged. */
export function takeMarks(table: NodeTable): Marks {
  const marks = marksOf(table)
  const root = table.get(ROOT)
  if (!root || marks.size === 0) return marks
  const { pluginData, ...rest } = root
  const others = pluginData!.filter((data) => !isMark(data))
  table.nodes.set(ROOT, others.length > 0 ? { ...rest, pluginData: others } : rest)
  return marks
}

/** The change that makes a head the merged document, which then also carries these marks. */
export function withMarks(batch: Message, merged: MergedTable, marks: Marks): Message {
  const root = merged.get(ROOT)
  if (!root) return batch
  const own = [...marks].map(([key, value]) => ({ pluginID: OWNER, key, value }))
  const pluginData = [...(root.pluginData ?? []), ...own]
  const isRoot = ({ guid }: NodeChange) => guid !== undefined && guidKey(guid) === ROOT
  const { clearedFields, ...changed } = batch.nodeChanges?.find(isRoot) ?? { guid: root.guid }
  const left = clearedFields?.filter((id) => nodeFieldName(id) !== 'pluginData') ?? []
  const change: NodeChange = { ...changed, pluginData, ...(left.length > 0 && { clearedFields: left }) }
  const others = batch.nodeChanges?.filter((each) => !isRoot(each)) ?? []
  return { ...batch, nodeChanges: [...others, change] }
}

/** Only these can take a document back, or forth again. */
const TURNING: readonly FileChange['kind'][] = ['restore', 'undo', 'redo', 'remote']

export const mayTurnMarks = ({ kind, message }: Pick<FileChange, 'kind' | 'message'>): boolean =>
  TURNING.includes(kind) &&
  (decodeMessage(message).nodeChanges ?? []).some(
    ({ guid, pluginData, clearedFields = [] }) =>
      guid !== undefined &&
      guidKey(guid) === ROOT &&
      (pluginData !== undefined || clearedFields.some((id) => nodeFieldName(id) === 'pluginData')),
  )
