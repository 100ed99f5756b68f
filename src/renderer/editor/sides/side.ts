import { createEngine, type Engine } from '../../../../engine/index.ts'
import type { LayerRecord } from '../../../shared/dev/changes/design.ts'
import type { Setting } from '../../../shared/export/settings.ts'
import type { EditorController } from '../controller/controller.ts'
import { fonts } from '../fonts/index.ts'
import { ViewerDoc } from '../inspect/viewer-doc.ts'

/** One of two documents that are looked at beside each other: the open one, or a version of it. */
export interface Side {
  engine: Engine
  doc: ViewerDoc
  image: (hash: string) => Promise<Uint8Array | null>
  end(): void
}

/** The document as it is now. */
export const openSide = (ed: EditorController): Side => ({
  engine: ed.engine,
  doc: new ViewerDoc(ed.engine),
  image: (hash) => ed.images.bytes(hash),
  end() {},
})

/** Another document, in an engine without a canvas. `load` answers 0 when the engine took it. */
export async function documentSide(image: Side['image'], load: (engine: Engine) => number): Promise<Side> {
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

/** A version of the open file. */
export async function versionSide(ed: EditorController, version: string): Promise<Side> {
  const { source } = ed
  if (!source.openVersion) throw new Error('this file keeps no versions')
  const document = await source.openVersion(version)
  return documentSide(
    (hash) => ed.images.bytes(hash),
    (engine) => engine.load(document),
  )
}

/** A layer with all that lies in it, instances' layers too. */
export const layersOf = ({ engine }: Side, root: string): LayerRecord[] =>
  engine.readNodes([root], { subtree: true })

const LONGEST = 1200
const MOST = 2

/** A layer's picture as PNG; null where it can't be drawn. */
export const pictureOf = async (side: Side, layer: string): Promise<Uint8Array | null> =>
  (await sizedPicture(side, layer))?.bytes ?? null

/** The same with its size on the page in px, which may be larger than the layer: shadows count. */
export async function sizedPicture(
  { engine, image }: Side,
  layer: string,
): Promise<{ bytes: Uint8Array; width: number; height: number } | null> {
  const node = engine.destroyed ? null : engine.readNode(layer, { fields: ['size', 'isSoftDeleted'] })
  const size = node?.size
  // a deleted component that instances keep is nowhere to be seen
  if (!size || node.isSoftDeleted) return null
  const scale = Math.min(MOST, LONGEST / Math.max(1, size.x, size.y))
  const setting: Setting = {
    imageType: 'PNG',
    constraint: { type: 'CONTENT_SCALE', value: scale },
    contentsOnly: true,
  }
  const { renderEngineExport } = await import('../../../shared/export/pipeline.ts')
  const { bytes } = await renderEngineExport(engine, image, [layer], setting)
  if (!bytes) return null
  // a PNG begins with its size
  const head = new DataView(bytes.buffer, bytes.byteOffset)
  return { bytes, width: head.getUint32(16) / scale, height: head.getUint32(20) / scale }
}
