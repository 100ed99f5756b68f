import { OK } from '../../../../engine/index.ts'
import { type EngineNodeChange, keyAfter } from '../../../shared/schema/index.ts'
import type { EditorController } from '../controller/controller.ts'

/** In front of everything that lies in it. */
export function topKey({ engine }: Pick<EditorController, 'engine'>, parent: string): string {
  const last = engine.readNode(parent, { fields: [], childIds: true })?.childIds?.at(-1)
  return keyAfter((last && engine.readNode(last, { fields: ['parentIndex'] })?.parentIndex?.position) || '')
}

/** Makes a layer within an open step, whatever is selected. Answers its id. */
export function createNode(ed: EditorController, parent: string, fields: EngineNodeChange): string {
  const { engine, source } = ed
  const guid = engine.newGuid()
  const parentIndex = { guid: parent, position: topKey(ed, parent) }
  const change = { parentIndex, ...fields, guid, phase: 'CREATED' as const }
  const message = { type: 'NODE_CHANGES' as const, sessionID: source.sessionID ?? 1, nodeChanges: [change] }
  const status = engine.applyChanges(message, 'user')
  if (status !== OK) throw new Error(`The engine refused the layer (status ${status})`)
  return guid
}

/** Runs something that selects layers; whatever of the selection is still there comes back. */
export function keepingSelection<Result>({ engine }: EditorController, run: () => Result): Result {
  const { refs } = engine.getSelection()
  const result = run()
  engine.setSelection(engine.readNodes(refs, { fields: [] }).map(({ guid }) => guid))
  return result
}
