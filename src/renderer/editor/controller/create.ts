import { OK, type Status } from '../../../../engine/index.ts'
import { type EngineMessage, type EngineNodeChange, keyAfter } from '../../../shared/schema/index.ts'
import type { EditorController } from './controller.ts'

/** Makes layers within an open step, whatever is selected. */

/** In front of everything that lies in it. */
export function topKey({ engine }: Pick<EditorController, 'engine'>, parent: string): string {
  const last = engine.readNode(parent, { fields: [], childIds: true })?.childIds?.at(-1)
  return keyAfter((last && engine.readNode(last, { fields: ['parentIndex'] })?.parentIndex?.position) || '')
}

/** The error of a layer that the engine doesn't take, in the words of whoever makes it. */
type Refused = (status: Status) => Error

const refusedLayer: Refused = (status) => new Error(`The engine refused the layer (status ${status})`)

export function addLayers(
  { engine, source }: Pick<EditorController, 'engine' | 'source'>,
  layers: Pick<EngineMessage, 'nodeChanges' | 'blobs'>,
  refused = refusedLayer,
): void {
  const message = { ...layers, type: 'NODE_CHANGES' as const, sessionID: source.sessionID ?? 1 }
  const status = engine.applyChanges(message, 'user')
  if (status !== OK) throw refused(status)
}

/** In front of its neighbours, unless the fields name another place. Answers its id. */
export function createNode(
  ed: Pick<EditorController, 'engine' | 'source'>,
  parent: string,
  fields: EngineNodeChange,
  refused?: Refused,
): string {
  const guid = ed.engine.newGuid()
  const parentIndex = fields.parentIndex ?? { guid: parent, position: topKey(ed, parent) }
  addLayers(ed, { nodeChanges: [{ ...fields, parentIndex, guid, phase: 'CREATED' }] }, refused)
  return guid
}
