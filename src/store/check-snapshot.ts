import { findSnapshotLosses, NodeTable } from '../shared/document/index.ts'
import { decodeMessage, type GuidText, type Message } from '../shared/schema/index.ts'
import type { SnapshotAnswer, SnapshotSave } from '../shared/store/index.ts'
import { invalidInputError } from './workspace/rules.ts'

/**
 * Decodes and checks a whole document that an editor sends to replace the stored one, `storedDocument`. `losses` lists
 * nodes and fields that the stored document has and the new one lacks. With any losses, the new document must be
 * refused.
 */
export function checkEngineSnapshot(
  { message: bytes, refused = [] }: Pick<SnapshotSave, 'message' | 'refused'>,
  storedDocument: NodeTable,
): { message: Message; losses: SnapshotAnswer['losses'] | null } {
  let message: Message
  try {
    message = decodeMessage(bytes)
  } catch (error) {
    throw invalidInputError(`the snapshot doesn't decode: ${(error as Error).message}`)
  }
  const changes = message.nodeChanges ?? []
  const [first] = changes
  if (first?.type !== 'DOCUMENT' || first.guid?.sessionID !== 0 || first.guid.localID !== 0) {
    throw invalidInputError('a snapshot starts with the DOCUMENT node')
  }
  if (changes.some((change) => change.phase !== 'CREATED'))
    throw invalidInputError('a snapshot holds CREATED nodes only')
  const { total, missingNodes, droppedFields, examples } = findSnapshotLosses(
    storedDocument,
    NodeTable.fromMessage(message),
    new Map(refused.map(([node, fields]) => [node as GuidText, new Set(fields)])),
  )
  const losses = { missingNodes, droppedFields: Object.fromEntries(droppedFields), examples }
  return { message, losses: total > 0 ? losses : null }
}
