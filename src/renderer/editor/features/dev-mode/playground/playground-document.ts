import { createEngine } from '../../../../../../engine/index.ts'
import { EditorController } from '../../../controller/controller.ts'
import { EngineStore } from '../../../controller/engine-store.ts'
import { fonts } from '../../../fonts/index.ts'
import { CanvasController } from '../../../input/index.ts'
import { EMPTY_DOCUMENT } from '../../../samples/empty.ts'
import { createMemorySource } from '../../../source/memory-source.ts'

/** A temporary document with one instance of a component. It is never saved. */
export interface PlaygroundDocument {
  ed: EditorController
  instance: string
  end(): void
}

/**
 * Returns the layer to copy into the temporary document. For a variant, this is the component set, so that all variants
 * are available.
 */
function findComponentToCopy(ed: EditorController, layerId: string): string | null {
  const info = ed.engine.componentInfo(layerId)
  if (!info || info.kind === 'NONE' || info.kind.endsWith('_SUBLAYER')) return null
  return info.kind === 'VARIANT' ? (info.main?.set ?? layerId) : layerId
}

/**
 * Creates a temporary document with an instance of a component. Returns null if the layer isn't a component or can't be
 * copied.
 */
export async function createPlaygroundDocument(
  sourceEditor: EditorController,
  layerId: string,
  canvas: HTMLCanvasElement,
  theme: 'LIGHT' | 'DARK',
): Promise<PlaygroundDocument | null> {
  const root = findComponentToCopy(sourceEditor, layerId)
  const bytes = root && sourceEditor.engine.encodeSelectionKiwi({ refs: [root] })
  if (!bytes) return null
  const { images } = sourceEditor.source
  const source = createMemorySource(EMPTY_DOCUMENT, { ...(images && { images }) })
  const engine = await createEngine(canvas, { fonts, sessionID: 1, theme })
  const ends = [() => engine.destroy()]
  const end = () => {
    for (const stop of ends.splice(0).reverse()) stop()
  }
  try {
    engine.load(EMPTY_DOCUMENT)
    engine.setFileKey('quorix-playground')
    const store = new EngineStore(engine)
    ends.push(() => store.dispose())
    const ed = new EditorController(engine, store, source, { uiHidden: true })
    ends.push(() => ed.dispose(), ed.images.attach(), new CanvasController(canvas, engine).attach())
    ed.images.releaseUploads()
    const instance = pasteAsInstance(
      ed,
      bytes,
      sourceEditor.engine.readNode(layerId, { fields: ['name'] })?.name,
    )
    if (!instance) throw new Error('nothing came of the copy')
    engine.setSelection([])
    // Show only the instance, not the component next to it. With the hand tool, users can move the view but not edit.
    engine.setFocus(instance)
    engine.setTool('HAND')
    engine.command('ZOOM_TO_FIT')
    return { ed, instance, end }
  } catch (error) {
    console.warn('editor: no playground', error)
    end()
    return null
  }
}

function pasteAsInstance(
  ed: EditorController,
  bytes: Uint8Array,
  variantName: string | undefined,
): string | null {
  const { engine } = ed
  if (engine.pasteKiwi(bytes, { inPlace: true }) <= 0) return null
  const [pasted] = engine.getSelection().refs
  const info = pasted ? engine.componentInfo(pasted) : null
  if (!pasted || info?.kind === 'INSTANCE') return pasted ?? null
  const variants = engine.readNode(pasted, { fields: [], childIds: true })?.childIds ?? []
  const named = engine.readNodes(variants, { fields: ['name'] }).find((each) => each.name === variantName)
  const main = info?.kind === 'COMPONENT_SET' && named ? named.guid : pasted
  const { created } = engine.runCommand('INSERT_INSTANCE', { main, x: 0, y: 0 })
  return created[0] ?? null
}
