import { OK, type Status } from '../../../../engine/index.ts'
import { type EngineMessage, type EngineNodeChange, keyAfter } from '../../../shared/schema/index.ts'
import type { EditorController } from './controller.ts'

/** Creates layers as part of an undo step that is already open, independently of the selection. */

/** Returns the sort key that places a new layer in front of all other children of `parent`. */
export function sortKeyInFront({ engine }: Pick<EditorController, 'engine'>, parent: string): string {
  const last = engine.readNode(parent, { fields: [], childIds: true })?.childIds?.at(-1)
  return keyAfter((last && engine.readNode(last, { fields: ['parentIndex'] })?.parentIndex?.position) || '')
}

/**
 * Creates the error to throw if the engine refuses a layer. Callers can pass their own function to choose the message.
 */
type CreateRefusalError = (status: Status) => Error

const layerRefusedError: CreateRefusalError = (status) =>
  new Error(`The engine refused the layer (status ${status})`)

export function addLayers(
  { engine, source }: Pick<EditorController, 'engine' | 'source'>,
  layers: Pick<EngineMessage, 'nodeChanges' | 'blobs'>,
  createError = layerRefusedError,
): void {
  const message = { ...layers, type: 'NODE_CHANGES' as const, sessionID: source.sessionID ?? 1 }
  const status = engine.applyChanges(message, 'user')
  if (status !== OK) throw createError(status)
}

/**
 * Creates a layer and returns its id. The layer is placed in front of its siblings, unless `fields` contains a
 * position.
 */
export function createNode(
  ed: Pick<EditorController, 'engine' | 'source'>,
  parentId: string,
  fields: EngineNodeChange,
  createError?: CreateRefusalError,
): string {
  const guid = ed.engine.newGuid()
  const parentIndex = fields.parentIndex ?? { guid: parentId, position: sortKeyInFront(ed, parentId) }
  addLayers(ed, { nodeChanges: [{ ...fields, parentIndex, guid, phase: 'CREATED' }] }, createError)
  return guid
}
