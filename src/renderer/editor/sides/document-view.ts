import { createEngine, type Engine } from '../../../../engine/index.ts'
import type { LayerRecord } from '../../../shared/dev/changes/compare-design.ts'
import type { Setting } from '../../../shared/export/settings.ts'
import type { EditorController } from '../controller/controller.ts'
import { fonts } from '../fonts/index.ts'
import { ViewerDoc } from '../inspect/viewer-doc.ts'

/** A document from which layers can be read and drawn, such as one of two versions that are compared. */
export interface DocumentView {
  engine: Engine
  doc: ViewerDoc
  image: (hash: string) => Promise<Uint8Array | null>
  end(): void
}

/** Returns the open document in its present state. */
export const createOpenDocumentView = (ed: EditorController): DocumentView => ({
  engine: ed.engine,
  doc: new ViewerDoc(ed.engine),
  image: (hash) => ed.images.bytes(hash),
  end() {},
})

/**
 * Opens another document in an engine without a canvas. `load` passes the document to the engine, and returns 0 on
 * success.
 */
export async function viewDocument(
  image: DocumentView['image'],
  load: (engine: Engine) => number,
): Promise<DocumentView> {
  const engine = await createEngine(null, { fonts })
  try {
    engine.setImageSource(image)
    if (load(engine) !== 0) throw new Error('the document could not be read')
    return { engine, doc: new ViewerDoc(engine), image, end: () => engine.destroy() }
  } catch (error) {
    engine.destroy()
    throw error
  }
}

/** Opens a saved version of the open file. */
export async function openVersionView(ed: EditorController, versionId: string): Promise<DocumentView> {
  const { source } = ed
  if (!source.openVersion) throw new Error('this file keeps no versions')
  const document = await source.openVersion(versionId)
  return viewDocument(
    (hash) => ed.images.bytes(hash),
    (engine) => engine.load(document),
  )
}

/** Returns a layer and all its descendants, including those inside instances. */
export const readSubtree = ({ engine }: DocumentView, root: string): LayerRecord[] =>
  engine.readNodes([root], { subtree: true })

/** Maximum length of an image's longer side, in px. */
const MAX_IMAGE_SIDE = 1200
const MAX_IMAGE_SCALE = 2

/** Draws a layer as a PNG image. Returns null if it can't be drawn. */
export const renderLayerPng = async (side: DocumentView, layer: string): Promise<Uint8Array | null> =>
  (await renderLayerPngWithSize(side, layer))?.bytes ?? null

/**
 * Draws a layer as a PNG image, and returns its size on the page in px. The image is larger than the layer if it has
 * shadows, for example.
 */
export async function renderLayerPngWithSize(
  { engine, image }: DocumentView,
  layerId: string,
): Promise<{ bytes: Uint8Array; width: number; height: number } | null> {
  const node = engine.destroyed ? null : engine.readNode(layerId, { fields: ['size', 'isSoftDeleted'] })
  const size = node?.size
  // a deleted component that still has instances remains in the document, but is invisible
  if (!size || node.isSoftDeleted) return null
  const scale = Math.min(MAX_IMAGE_SCALE, MAX_IMAGE_SIDE / Math.max(1, size.x, size.y))
  const setting: Setting = {
    imageType: 'PNG',
    constraint: { type: 'CONTENT_SCALE', value: scale },
    contentsOnly: true,
  }
  const { renderEngineExport } = await import('../../../shared/export/render-export.ts')
  const { bytes } = await renderEngineExport(engine, image, [layerId], setting)
  if (!bytes) return null
  // read the width and height from the header of the PNG file
  const head = new DataView(bytes.buffer, bytes.byteOffset)
  return { bytes, width: head.getUint32(16) / scale, height: head.getUint32(20) / scale }
}
