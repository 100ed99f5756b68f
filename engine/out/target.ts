import { isDesign } from '../../src/shared/document/kinds.ts'
import { boundsOf, overlaps } from '../../src/shared/geometry/matrix.ts'
import type { ExportSettings, Paint } from '../../src/shared/schema/index.ts'
import { pageOf, shownKind } from '../doc/layers.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { drawnBounds } from '../look/bounds.ts'
import { pictureHash } from '../look/pictures.ts'
import { inkBox, unionOf } from './ink-box.ts'

/** One picture or page of an export: which layers, where on their page, how large. */
export interface Target {
  readonly layers: readonly { layer: Layer; matrix: Matrix }[]
  readonly box: Box
  readonly scale: number
  /** Set when a whole page is exported */
  readonly page: Layer | null
}

/** What some layers cover on their page; null when they draw nothing. */
export function exportBox(layers: Target['layers'], absolute: boolean): Box | null {
  let box: Box | null = null
  for (const { layer, matrix } of layers) {
    const { x, y } = layer.laid.size
    const own = boundsOf(matrix, 0, 0, x, y)
    if (absolute) box = unionOf(box, own)
    else {
      const isWhole = layer.get('type') === 'SLICE' || isDesign(shownKind(layer))
      box = unionOf(box, unionOf(isWhole ? own : null, inkBox(layer, matrix)))
    }
  }
  return box && box.width >= 0 && box.height >= 0
    ? { ...box, width: Math.max(box.width, 1e-3), height: Math.max(box.height, 1e-3) }
    : null
}

/** Whether a picture ends exactly where a frame does, which people lay beside others. */
export function endsWithFrame({ layers, box }: Target): boolean {
  const [{ layer, matrix }] = layers
  if (layers.length > 1 || !isDesign(shownKind(layer))) return false
  const own = boundsOf(matrix, 0, 0, layer.laid.size.x, layer.laid.size.y)
  return Math.abs(own.width - box.width) < 1e-3 && Math.abs(own.height - box.height) < 1e-3
}

function scaleOf(settings: Partial<ExportSettings>, box: Box): number {
  const { type = 'CONTENT_SCALE', value = 1 } = settings.constraint ?? {}
  const scale =
    type === 'CONTENT_WIDTH' ? value / box.width : type === 'CONTENT_HEIGHT' ? value / box.height : value
  return Number.isFinite(scale) && scale > 0 ? scale : 1
}

/** The layers behind references; without any, the shown page with its visible layers. */
export function targetOf(
  instance: EngineInstance,
  refs: readonly string[],
  settings: Partial<ExportSettings>,
): Target | null {
  const page = refs.length === 0 ? instance.page : null
  const chosen = page
    ? page.children.filter((l) => l.get('visible'))
    : refs.map((ref) => instance.doc.layer(ref)).filter((l): l is Layer => l !== null)
  const layers = chosen.map((layer) => ({ layer, matrix: instance.doc.pageMatrix(layer) }))
  const box = exportBox(layers, settings.useAbsoluteBounds === true)
  return box && { layers, box, scale: scaleOf(settings, box), page }
}

/** Every layer that shows, from the given ones down. */
export function* shownLayers(layers: Iterable<Layer>): Iterable<Layer> {
  for (const layer of layers) {
    yield layer
    yield* shownLayers(layer.children.filter((c) => c.get('visible')))
  }
}

/** Every visible paint of layers, with those of their letters and areas and of what their patterns repeat. */
export function* shownPaints(layers: Iterable<Layer>, sources = new Set<Layer>()): Iterable<[Layer, Paint]> {
  for (const layer of shownLayers(layers)) {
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
      if (source && !sources.has(source)) yield* shownPaints([source], sources.add(source))
    }
  }
}

/** Hashes of the pictures that layers show. */
export function picturesOf(layers: Iterable<Layer>): string[] {
  const hashes = new Set([...shownPaints(layers)].map(([, paint]) => pictureHash(paint.image?.hash)))
  hashes.delete('')
  return [...hashes]
}

/** The layers whose ink an export shows: its own or, where it shows what lies around, all that meet its box. */
export function drawnLayers({ layers, box, page }: Target, settings: Partial<ExportSettings>): Layer[] {
  const around = settings.contentsOnly === false && !page ? pageOf(layers[0].layer) : null
  if (!around) return layers.map(({ layer }) => layer)
  return around.children.filter((top) => {
    const { x, y, width, height } = drawnBounds(top)
    return top.get('visible') && overlaps(boundsOf(top.laid.transform, x, y, width, height), box)
  })
}
