import type { Canvas } from 'canvaskit-wasm'
import {
  type Box,
  boxesOverlap,
  type Matrix,
  multiply,
  transformedBounds,
} from '../../src/shared/geometry/matrix.ts'
import { clipsChildren } from '../doc/layer-tree.ts'
import type { PaintSettings } from '../hooks.ts'
import { DEFAULT_VIEW } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { clipToOutline } from '../look/draw-shapes.ts'
import { outlineOf } from '../look/outline.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'
import { NestingDepth } from '../paint/nesting-depth.ts'
import { type PagePainter, toNativeMatrix } from '../paint/page-painter.ts'
import { AnimatedLayer, fitIntoCurrentBox } from './layer-animations.ts'
import { LayerSnapshot } from './layer-snapshots.ts'
import type { PrototypeRun } from './run.ts'
import type { VisibleScreen } from './visible-designs.ts'

const EVERYWHERE: Box = { x: -1e9, y: -1e9, width: 2e9, height: 2e9 }
const isAnimatedCopy = (layer: Layer) => layer instanceof LayerSnapshot || layer instanceof AnimatedLayer

/**
 * Returns paint settings for a screen or overlay of a running prototype. They paint each layer at its current scrolled
 * or animated position, and skip layers outside `paintArea`.
 */
export function createPaintSettings(
  run: PrototypeRun,
  painter: PagePainter,
  screen: VisibleScreen,
  toCanvasMatrix: Matrix,
  paintArea: Box,
  excludedLayers: ReadonlySet<Layer> | null = null,
) {
  const { layerAnimations, it } = run
  const shifts = run.scrollOffsetsOf(screen)
  const away = new Set<Layer>()
  const around = new Set<Layer>()
  // moved, animated and excluded layers can't be painted from recorded drawing commands, and neither can their
  // ancestors
  for (const moving of [
    shifts.movedLayers(),
    layerAnimations.layersWithAnimations(),
    run.media.mediaLayersOf(screen),
    excludedLayers ?? [],
  ])
    for (const layer of moving) {
      away.add(layer)
      for (let up: Layer | null = layer; up && !around.has(up); up = up.parent) around.add(up)
    }
  const descent = new NestingDepth()
  /** Transform from the coordinates of the layer that is being painted to those of the canvas. */
  let space = toCanvasMatrix

  /**
   * Paints a layer in its parent's coordinates, together with the removed layers that are fading out next to it.
   * `target` is the layer's position and size after layout and scrolling.
   */
  const draw = (into: Canvas, layer: Layer, target: Layer['laid']) => {
    for (const still of layerAnimations.fadingLayersAt(layer, 'behind'))
      put(into, still, still.laid.transform)
    for (const still of layerAnimations.fadingLayersAt(layer, 'under'))
      put(into, still, fitIntoCurrentBox(still, layerAnimations.animatedStateOf(layer, target), target))
    const stand = layerAnimations.animatedStateOf(layer, target) ?? layer
    const own = stand === layer ? target.transform : stand.laid.transform
    put(into, stand, own, layerAnimations.fadingLayersAt(layer, 'inside'))
    for (const still of layerAnimations.fadingLayersAt(layer, 'over')) put(into, still, still.laid.transform)
  }

  const put = (into: Canvas, layer: Layer, own: Matrix, inside: readonly LayerSnapshot[] = []) => {
    const within = multiply(space, own)
    const ink = paintedBoundsOf(layer)
    const isSeen = boxesOverlap(paintArea, transformedBounds(within, ink.x, ink.y, ink.width, ink.height))
    if (!isSeen && !inside.length) return
    if (!descent.enterOrPostpone(layer)) return
    const outside = space
    space = within
    into.save()
    into.concat(toNativeMatrix(own))
    const rests = !isAnimatedCopy(layer) && !around.has(layer)
    if (isSeen) painter.paintPrototypeLayer(into, layer, look, rests)
    if (inside.length) {
      // if the old parent clipped the layers that are fading out, clip them here as well
      if (clipsChildren(inside[0]!.parent ?? layer)) clipToOutline(into, outlineOf(layer), layer)
      const opacity = layer.get('opacity')
      if (opacity < 1) {
        const paint = new it.kit.Paint()
        paint.setAlphaf(opacity)
        into.saveLayer(paint)
        paint.delete()
      }
      for (const still of inside) put(into, still, still.laid.transform)
      if (opacity < 1) into.restore()
    }
    into.restore()
    space = outside
    for (const late of descent.leaveLayer()) {
      into.save()
      into.concat(toNativeMatrix(late.matrix))
      look.child(into, late.layer)
      into.restore()
    }
  }

  const look = {
    kit: it.kit,
    instance: it,
    scale: Math.abs(toCanvasMatrix.m00),
    raster: painter.raster,
    view: DEFAULT_VIEW,
    mediaFrame: (layer: Layer) => painter.media.imageOf(layer.animatedLayer ?? layer),
    place: (layer: Layer) => run.scrolledLayoutOf(layer, shifts).transform,
    standIn: (layer: Layer) => layerAnimations.animatedStateOf(layer, run.scrolledLayoutOf(layer, shifts)),
    isAway: (layer: Layer) => isAnimatedCopy(layer) || away.has(layer),
    child(into: Canvas, layer: Layer) {
      if (excludedLayers?.has(layer)) return
      if (layer instanceof LayerSnapshot) put(into, layer, layer.laid.transform)
      else draw(into, layer, run.scrolledLayoutOf(layer, shifts))
    },
    draw,
  } satisfies PaintSettings & { draw: unknown }
  const whole: PaintSettings = {
    ...look,
    child(into, layer) {
      const seen = paintArea
      paintArea = EVERYWHERE
      look.child(into, layer)
      paintArea = seen
    },
  }
  whole.whole = whole
  return Object.assign(look, { whole })
}
