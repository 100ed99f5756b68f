/*
 * Exports three functions on documents. Each is taken from the document module if that exports it,
 * and otherwise replaced by the fallback given below. The choice is made once, when this module is
 * loaded.
 */
import * as document from '../shared/document/index.ts'
import type { Message } from '../shared/schema/index.ts'

interface Losses {
  total: number
  missingNodes: number
  droppedFields: Record<string, number>
  examples: string[]
}

type Tables = (a: document.NodeTable, b: document.NodeTable) => unknown
const {
  restoreDiff: restore,
  withNewAssetIdentity: renew,
  snapshotLosses: losses,
} = document as unknown as Record<string, unknown>

export const restoreDiff = (restore ?? document.diffTables) as (
  a: document.NodeTable,
  b: document.NodeTable,
) => Message
export const withNewAssetIdentity = (renew ?? ((message: Message) => message)) as (
  message: Message,
) => Message
export const snapshotLosses = (losses ??
  ((head: document.NodeTable, offered: document.NodeTable) => {
    const missing = [...head.nodes.keys()].filter((key) => !offered.nodes.has(key))
    // At most eight examples are listed, while the totals count all: ten missing nodes give a
    // total of 10 and eight examples.
    const examples = missing.slice(0, 8).map((key) => `${key} missing`)
    return { total: missing.length, missingNodes: missing.length, droppedFields: {}, examples }
  })) as (...tables: Parameters<Tables>) => Losses
