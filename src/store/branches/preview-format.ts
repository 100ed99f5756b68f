/*
 * Turns merge results and stored documents into the plain shapes that pages receive. A merge
 * result passes through createMergePreview, which maps each conflict's three values and adds the
 * ids and head numbers. Documents take a separate path through versionAsOpenedFile, and node
 * tables are encoded as messages.
 */
import type { NodeTable } from '../../shared/document/index.ts'
import {
  type MergeConflict,
  type MergeDirection,
  type MergeResult,
  MISSING_VALUE,
} from '../../shared/merge/index.ts'
import { encodeMessage } from '../../shared/schema/index.ts'
import type {
  ConflictValue,
  FileMeta,
  MergePreview,
  OpenedFile,
  PreviewConflict,
} from '../../shared/store/index.ts'
import { versionAsOpenedFile } from '../versions.ts'

/**
 * Wrapping keeps a value that is itself null apart from a missing one: null becomes { value: null
 * }, while MISSING_VALUE and undefined become plain null.
 */
const toConflictValue = (value: unknown): ConflictValue =>
  value === MISSING_VALUE || value === undefined ? null : { value }

const toPreviewConflict = (conflict: MergeConflict): PreviewConflict => ({
  ...conflict,
  base: toConflictValue(conflict.base),
  main: toConflictValue(conflict.main),
  branch: toConflictValue(conflict.branch),
})

export interface PreviewedHeads {
  previewId: string
  direction: MergeDirection
  mainHeadSeq: number
  branchHeadSeq: number
}

/** Converts the result of a merge to the preview that pages show. */
export function createMergePreview(
  { previewId, direction, mainHeadSeq, branchHeadSeq }: PreviewedHeads,
  { chunks, conflicts, unresolved, stats }: MergeResult,
): MergePreview {
  // Picks the four fields by name, so extra properties on a caller's larger object don't reach the
  // preview.
  const heads = { previewId, direction, mainHeadSeq, branchHeadSeq }
  return { ...heads, chunks, conflicts: conflicts.map(toPreviewConflict), unresolved, stats }
}

/** Returns a document in the form of an opened file that can only be viewed. */
export const documentAsOpenedFile = (
  meta: FileMeta,
  snapshot: Uint8Array,
  seq: number,
  derivedDataVersion = 0,
  schema?: Uint8Array,
): OpenedFile => {
  const opened = versionAsOpenedFile(meta, { seq, derivedDataVersion }, snapshot)
  return schema ? { ...opened, schema } : opened
}

export const encodeTable = (table: NodeTable): Uint8Array => encodeMessage(table.toMessage())
