import { isDesign } from '../../src/shared/document/layer-kinds.ts'
import { boxesOverlap, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { ExportSettings, Paint } from '../../src/shared/schema/index.ts'
import { pageOf, visibleKindOf } from '../doc/layer-tree.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { imageHashToHex } from '../look/images.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'
import { measurePaintedBounds, unionOfBoxes } from './painted-bounds.ts'

/** One image or PDF page to export: its layers with their positions on the page, the exported box and the scale. */
export interface ExportTarget {
  readonly layers: readonly { layer: Layer; matrix: Matrix }[]
  readonly box: Box
  readonly scale: number
  /** The page, if a whole page is exported. Null if single layers are. */
  readonly page: Layer | null
}

/**
 * Returns the box that an export of the layers covers on their page. Null if they draw nothing. With `usesLayerSizes`,
 * strokes and shadows that extend beyond the layers aren't included.
 */
export function exportBox(layers: ExportTarget['layers'], usesLayerSizes: boolean): Box | null {
  let box: Box | null = null
  for (const { layer, matrix } of layers) {
    const { x, y } = layer.laid.size
    const own = transformedBounds(matrix, 0, 0, x, y)
    if (usesLayerSizes) box = unionOfBoxes(box, own)
    else {
      const isWhole = layer.get('type') === 'SLICE' || isDesign(visibleKindOf(layer))
      box = unionOfBoxes(box, unionOfBoxes(isWhole ? own : null, measurePaintedBounds(layer, matrix)))
    }
  }
  return box && box.width >= 0 && box.height >= 0
    ? { ...box, width: Math.max(box.width, 1e-3), height: Math.max(box.height, 1e-3) }
    : null
}

/**
 * Whether the exported image ends exactly at the edges of a frame. Users may place such images side by side, so they
 * must not have a transparent border.
 */
export function endsAtFrameEdge({ layers, box }: ExportTarget): boolean {
  const [{ layer, matrix }] = layers
  if (layers.length > 1 || !isDesign(visibleKindOf(layer))) return false
  const own = transformedBounds(matrix, 0, 0, layer.laid.size.x, layer.laid.size.y)
  return Math.abs(own.width - box.width) < 1e-3 && Math.abs(own.height - box.height) < 1e-3
}

function exportScaleOf(settings: Partial<ExportSettings>, box: Box): number {
  const { type = 'CONTENT_SCALE', value = 1 } = settings.constraint ?? {}
  const scale =
    type === 'CONTENT_WIDTH' ? value / box.width : type === 'CONTENT_HEIGHT' ? value / box.height : value
  return Number.isFinite(scale) && scale > 0 ? scale : 1
}

/**
 * Returns what to export: the layers with the ids in `layerIds` or, if the list is empty, all visible layers of the
 * current page.
 */
export function exportTargetOf(
  instance: EngineInstance,
  layerIds: readonly string[],
  settings: Partial<ExportSettings>,
): ExportTarget | null {
  const page = layerIds.length === 0 ? instance.page : null
  const chosen = page
    ? page.children.filter((l) => l.get('visible'))
    : layerIds.map((ref) => instance.doc.layer(ref)).filter((l): l is Layer => l !== null)
  const layers = chosen.map((layer) => ({ layer, matrix: instance.doc.pageMatrix(layer) }))
  const box = exportBox(layers, settings.useAbsoluteBounds === true)
  return box && { layers, box, scale: exportScaleOf(settings, box), page }
}

/** Returns the layers and all their visible descendants. */
export function* visibleLayersIn(layers: Iterable<Layer>): Iterable<Layer> {
  for (const layer of layers) {
    yield layer
    yield* visibleLayersIn(layer.children.filter((c) => c.get('visible')))
  }
}

/**
 * Returns all visible paints of the layers and their descendants. Includes paints of single characters and vector
 * areas, and those of layers that patterns repeat.
 */
export function* visiblePaintsIn(
  layers: Iterable<Layer>,
  sources = new Set<Layer>(),
): Iterable<[Layer, Paint]> {
  for (const layer of visibleLayersIn(layers)) {
    const styles = [
      ...(layer.get('textData')?.styleOverrideTable ?? []),
      ...(layer.get('vectorData')?.styleOverrideTable ?? []),
    ]
    const paints = [
      ...layer.get('fillPaints'),
      ...layer.get('strokePaints'),
      ...styles.flatMap((s) => s.fillPaints ?? []),
    ]
    for (const paint of paints) {
      if (paint.visible === false) continue
      yield [layer, paint]
      const source = paint.type === 'PATTERN' ? layer.node.doc.node(paint.sourceNodeId) : null
      if (source && !sources.has(source)) yield* visiblePaintsIn([source], sources.add(source))
    }
  }
}

export function imageHashesOf(layers: Iterable<Layer>): string[] {
  const hashes = new Set([...visiblePaintsIn(layers)].map(([, paint]) => imageHashToHex(paint.image?.hash)))
  hashes.delete('')
  return [...hashes]
}

/**
 * Returns the layers that are visible in an export. These are the exported layers or, if the export includes its
 * surroundings, all top-level layers that overlap its box.
 */
export function layersVisibleInExport(
  { layers, box, page }: ExportTarget,
  settings: Partial<ExportSettings>,
): Layer[] {
  const around = settings.contentsOnly === false && !page ? pageOf(layers[0].layer) : null
  if (!around) return layers.map(({ layer }) => layer)
  return around.children.filter((top) => {
    const { x, y, width, height } = paintedBoundsOf(top)
    return top.get('visible') && boxesOverlap(transformedBounds(top.laid.transform, x, y, width, height), box)
  })
}
