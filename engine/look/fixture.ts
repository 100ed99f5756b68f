/*
 * Lets tests in Node.js describe layers briefly, load them and paint them to PNG bytes.
 * Descriptions become a flat list of node records, which either a bare Doc or an engine without a
 * canvas loads. Await startPaintingInNode before painting: it returns the kit that the painting
 * helpers take, and installs the hooks through which nested layers are painted.
 */
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Canvas, CanvasKit } from 'canvaskit-wasm'
import type { GUID, NodeChange, Paint } from '../../src/shared/schema/index.ts'
import { Doc } from '../doc/doc.ts'
import { hooks, type PaintSettings } from '../hooks.ts'
import { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { startTextInNode } from '../text/fixture.ts'
import { installPainting } from './install.ts'
import { setKit } from './kit.ts'
import { paintLayersWithMasks } from './masks.ts'
import { nativeMatrix } from './paints.ts'

/** Loads the drawing module and the built-in fonts for tests in Node.js. */
export async function startPaintingInNode(): Promise<CanvasKit> {
  const require = createRequire(import.meta.url)
  const path = require.resolve('canvaskit-wasm/bin/full/canvaskit.js')
  // The module asks for its companion files by bare name, so locateFile points it to the folder of
  // the resolved script, whatever the working directory is.
  const kit: CanvasKit = await require(path)({ locateFile: (file: string) => join(dirname(path), file) })
  setKit(kit)
  installPainting(hooks)
  await startTextInNode()
  return kit
}

export const solidPaint = (r: number, g: number, b: number, opacity = 1): Paint => ({
  type: 'SOLID',
  color: { r, g, b, a: 1 },
  opacity,
})

export type Drawn = Partial<NodeChange> & {
  x?: number
  y?: number
  w?: number
  h?: number
  children?: Drawn[]
}

/** Creates a document with one page that contains these layers. */
export function createTestDocument(layers: readonly Drawn[], blobs: readonly Uint8Array[] = []): Doc {
  const doc = new Doc(1)
  doc.load(createTestRecords(layers), blobs)
  return doc
}

/**
 * Creates an engine without a canvas, with these layers on its page. Layers without a guid get the ids 1:10, 1:11 and
 * so on.
 */
export function createTestEngine(
  kit: CanvasKit,
  layers: readonly Drawn[],
  blobs: readonly Uint8Array[] = [],
): EngineInstance {
  const engine = new EngineInstance({ sessionID: 1, theme: 'LIGHT', wire: 'kiwi' }, kit)
  engine.doc.load(createTestRecords(layers), blobs)
  engine.resetAfterLoad(null)
  return engine
}

export function createTestRecords(layers: readonly Drawn[]): NodeChange[] {
  let id = 10
  const records: NodeChange[] = [
    { guid: { sessionID: 0, localID: 0 }, type: 'DOCUMENT' },
    {
      guid: { sessionID: 0, localID: 1 },
      type: 'CANVAS',
      parentIndex: { guid: { sessionID: 0, localID: 0 }, position: '!' },
    },
    {
      guid: { sessionID: 0, localID: 2 },
      type: 'CANVAS',
      internalOnly: true,
      parentIndex: { guid: { sessionID: 0, localID: 0 }, position: '~' },
    },
  ]
  const add = (drawn: Drawn, parent: GUID, index: number) => {
    const { x = 0, y = 0, w = 100, h = 100, children = [], ...fields } = drawn
    // The counter moves only when a guid is missing, and a parent takes its number before its
    // children: layer A with child B, then layer C, get 1:10, 1:11 and 1:12.
    const guid = fields.guid ?? { sessionID: 1, localID: id++ }
    // The order matters: fields of the description may replace the default type, size and
    // transform, but not the guid and parent set after them. Positions are two characters that
    // sort like the index: 0 gives "!!", 1 gives '!"' and 64 gives '"!'.
    records.push({
      type: 'ROUNDED_RECTANGLE',
      size: { x: w, y: h },
      transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
      ...fields,
      guid,
      parentIndex: { guid: parent, position: String.fromCharCode(33 + (index >> 6), 33 + (index & 63)) },
    })
    children.forEach((child, i) => {
      add(child, guid, i)
    })
  }
  layers.forEach((layer, i) => {
    add(layer, { sessionID: 0, localID: 1 }, i)
  })
  return records
}

export function createTestPaintSettings(kit: CanvasKit, scale = 1): PaintSettings {
  const look: PaintSettings = {
    kit,
    instance: { doc: null, emit() {}, redraw() {}, preparePageLayout() {} } as never,
    scale,
    raster: true,
    view: {} as never,
    leaves: true,
    // Passes the same settings on to nested layers; save and restore keep a child's transform away
    // from its siblings.
    child(canvas: Canvas, layer: Layer) {
      canvas.save()
      canvas.concat(nativeMatrix(layer.laid.transform))
      hooks.paint(canvas, layer, look)
      canvas.restore()
    },
  }
  return look
}

export function renderPng(kit: CanvasKit, doc: Doc, width: number, height: number, scale = 1): Uint8Array {
  const surface = kit.MakeSurface(Math.round(width * scale), Math.round(height * scale))
  if (!surface) throw new Error('No surface')
  const canvas = surface.getCanvas()
  canvas.clear(kit.WHITE)
  canvas.scale(scale, scale)
  paintLayersWithMasks(canvas, doc.pages[0].children, createTestPaintSettings(kit, scale))
  const image = surface.makeImageSnapshot()
  const bytes = image.encodeToBytes()
  // These objects live in WebAssembly memory, which isn't garbage collected, so they are freed
  // before a failed encoding throws.
  image.delete()
  surface.dispose()
  if (!bytes) throw new Error('No picture')
  return bytes
}
