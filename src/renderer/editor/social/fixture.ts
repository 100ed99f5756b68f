/*
 * Sets up and tears down an editor with an empty board for tests, and adds plain layers to its
 * posts. Every board that is created must also be closed, which disposes its services and destroys
 * its engine.
 */
import type { Engine } from '../../../../engine/index.ts'
import type { EngineNodeChange } from '../../../shared/schema/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { createTestEditor } from '../controller/fixture.ts'
import { disposeServices } from '../file-services.ts'
import { EMPTY_DOCUMENT } from '../samples/empty.ts'

export type TestBoard = EditorController & { engine: Engine }

/** Creates an editor that shows an empty board. */
export async function createTestBoard(): Promise<TestBoard> {
  const ed = await createTestEditor(EMPTY_DOCUMENT)
  Object.assign(ed.source, { editorType: 'buzz' })
  ed.ui.set({ mode: 'social' })
  return ed
}

export function closeBoard(ed: TestBoard): void {
  disposeServices(ed)
  ed.engine.destroy()
}

/**
 * Shared by all boards and never reset, so each new layer gets a later character than the one
 * before: 40 gives "(", then 41 gives ")".
 */
let places = 40

/** Adds a layer to a post, and returns the layer's id. */
export function addTestLayer(
  { engine }: TestBoard,
  parentId: string,
  [x, y, width, height]: [number, number, number, number],
  fields: EngineNodeChange,
): string {
  const guid = engine.newGuid()
  const place = {
    size: { x: width, y: height },
    transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
    parentIndex: { guid: parentId, position: String.fromCharCode(places++) },
  }
  // `fields` comes last, so a test can override the size, transform or parent set above.
  const nodeChanges = [{ guid, phase: 'CREATED' as const, ...place, ...fields }]
  const status = engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges }, 'user')
  // A truthy status means the change was refused. Throwing here stops a test from continuing with
  // the id of a layer that doesn't exist.
  if (status) throw new Error(`the engine refused a layer (${status})`)
  return guid
}
