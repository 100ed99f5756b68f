import { vi } from 'vitest'
import { createEngine, type Engine } from '../../../../engine/index.ts'
import { currentToast, dismissToast } from '../../design/index.ts'
import { createMemorySource } from '../source/memory-source.ts'
import { EditorController } from './controller.ts'
import { EngineStore } from './engine-store.ts'

/** Creates an editor for a document without needing a browser, for tests of panels and menus. */
export async function createTestEditor(
  document: Parameters<typeof createMemorySource>[0],
): Promise<EditorController & { engine: Engine }> {
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => setTimeout(run, 0))
  vi.stubGlobal('cancelAnimationFrame', clearTimeout)
  vi.stubGlobal('window', { addEventListener() {}, removeEventListener() {} })
  const engine = await createEngine(null)
  const source = createMemorySource(document)
  engine.load((await source.load()) as Parameters<Engine['load']>[0])
  return new EditorController(engine, new EngineStore(engine), source)
}

/** Returns the messages that were shown to the user since the last call, and closes them. */
export function takeToastMessages(): string[] {
  const messages: string[] = []
  for (let toast = currentToast(); toast; toast = currentToast()) {
    messages.push(toast.message)
    dismissToast(toast.id)
  }
  return messages
}
