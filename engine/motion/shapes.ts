/*
 * Turns a design into a flat list of vector shapes with keyframes, and draws as images what paths
 * can't describe. `collectMotionShapes` walks through the layers in paint order and links each
 * shape to its parent by id. A text with separately moving elements becomes an empty parent with
 * one or two shapes for each element. Where a shape has a raster or effects, only the image's
 * placement is stored, and `rasterizeLayer` draws the pixels for the same box on request. Both
 * work on an export engine whose motion is turned off first, so they see the layers at rest.
 */
import { IDENTITY_MATRIX, multiply } from '../../src/shared/geometry/matrix.ts'
import { formatSvgPath } from '../../src/shared/look/path-data.ts'
import {
  type ImagePlacement,
  type LayerImageContent,
  type MotionShape,
  type SceneEffects,
  type ScenePath,
  type SceneShadow,
  toSvgMatrix,
} from '../../src/shared/motion/vector-scene.ts'
import type { Effect } from '../../src/shared/schema/index.ts'
import { clipsChildren, paintsChildren } from '../doc/layer-tree.ts'
import type { EnginePixels } from '../engine.ts'
import { drawPixels, imageSizeOf, pictureLook } from '../export/pixels.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import { dependsOnBackground } from '../look/background-dependence.ts'
import { mixesWithBackground } from '../look/blend.ts'
import { shadowColor } from '../look/effects.ts'
import { setKit } from '../look/kit.ts'
import { layerWithFields } from '../look/layer-variant.ts'
import { outlineOf } from '../look/outline.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'
import { mustClipShadows, shadowPathAndClip, shadowTraitsOf } from '../look/shadows.ts'
import { fillAndStrokeArea } from '../look/stroke.ts'
import { outlinesOfTextElement } from '../look/text.ts'
import { getOrCreateExportEngine } from './export-engine.ts'
import { keyframeTimesAndCurves } from './keyframe-times.ts'
import { type AnimationPlan, animationPlanOf } from './layer-plan.ts'
import { paintedPathsOf, paintedPathsOfCharacters, toSceneColor, toSceneFigure } from './painted-paths.ts'
import { movingElementsOf } from './staggered-text.ts'

/**
 * Describes a design's layers as vector shapes, for the export of animations. Layers that can't be described by paths
 * are exported as images.
 */

export function getExportEngineWithoutMotion(
  editedEngine: EngineInstance,
  rootId: string,
  exportId: number | undefined,
) {
  const twin = getOrCreateExportEngine(editedEngine, rootId, exportId ?? null)
  // The view is changed before the update, so that callers read a layout without any animated
  // values.
  twin?.pose.setView({ on: false })
  twin?.it.updateDerivedState()
  setKit(editedEngine.kit)
  return twin
}

/**
 * Effects without a `visible` field count as visible. Colors are already converted for the scene
 * here, so the shadows built from this list must not convert them again.
 */
export const visibleEffectsOf = (layer: Layer): readonly Effect[] =>
  layer
    .get('effects')
    .filter(({ visible }) => visible !== false)
    .map((effect) => (effect.color ? { ...effect, color: toSceneColor(effect.color, layer) } : effect))

/** Returns the part of a layer that is drawn as an image, and the image's box. */
function imagePartOf(layer: Layer, part: LayerImageContent): { part: Layer; box: Box } {
  // Exports apply position, opacity and blend mode to the image, so it is drawn without them.
  const plain = { opacity: 1, blendMode: 'PASS_THROUGH', mask: false } as const
  if (part === 'all') return { part: layerWithFields(layer, plain), box: paintedBoundsOf(layer) }
  // A frame's stroke is painted over its children, so it isn't part of this image.
  if (part === 'own')
    return {
      part: layerWithFields(layer, { ...plain, strokePaints: [] }, []),
      box: hooks.paintedBoxOf(layer),
    }
  // The box is measured on the layer without effects, so it belongs to exactly what the image
  // shows.
  const ink = layerWithFields(layer, { ...plain, effects: [] }, [])
  return { part: ink, box: hooks.paintedBoxOf(ink) }
}

/**
 * The transform only moves the image to the box's corner in the layer's coordinates. A box at (-4,
 * -4) with a width of 108 gives a width of 108 and [1, 0, 0, 1, -4, -4].
 */
const imagePlacementOf = (layer: Layer, part: LayerImageContent): ImagePlacement => {
  const { x, y, width } = imagePartOf(layer, part).box
  return { width, transform: [1, 0, 0, 1, x, y] }
}

const isOutlineShadow = ({ type }: Effect) => type === 'DROP_SHADOW' || type === 'INNER_SHADOW'

/**
 * Returns nothing if no effect is visible, so that the shape gets no `effects` field.
 */
function sceneEffectsOf(layer: Layer): SceneEffects | undefined {
  const list = visibleEffectsOf(layer)
  if (!list.length) return
  const cast = shadowTraitsOf(layer)
  // A single effect of another type, such as a blur, is enough to make this false. The separate
  // shadow shapes are then left out for the whole layer.
  const isOutline = cast.whole && list.every(isOutlineShadow)
  const shadows = isOutline && mustClipShadows(cast) && list.map((effect) => sceneShadowOf(effect, layer))
  const pictures = { all: imagePlacementOf(layer, 'all'), own: imagePlacementOf(layer, 'own') }
  return { ...cast, list, isOutline, ...(shadows && { shadows }), ...pictures }
}

function sceneShadowOf(effect: Effect, layer: Layer): SceneShadow {
  const { path, clip } = shadowPathAndClip(effect, layer)
  const [r, g, b, a] = shadowColor(effect.color)
  return {
    isInner: effect.type === 'INNER_SHADOW',
    color: { r, g, b, a },
    radius: effect.radius ?? 0,
    area: toSceneFigure(path),
    clip: clip && toSceneFigure(clip),
  }
}

/** Whether a layer repeats its children. The copies can't be exported as shapes. */
const repeatsChildren = (layer: Layer) => layer.get('type') === 'TRANSFORM'

/** Returns the outline at which a layer cuts off its children, as SVG path data. Null if it doesn't. */
export const childrenClipOf = (layer: Layer): string | null =>
  layer.children.length && paintsChildren(layer) && clipsChildren(layer)
    ? formatSvgPath(outlineOf(layer).fill)
    : null

/**
 * Values of a shape that stays still and paints nothing. All shapes that spread this object share
 * its arrays, so these must be replaced and never filled in place.
 */
const NO_MOTION = {
  opacity: 1,
  paths: [] as ScenePath[],
  turns: [],
  curves: [],
  anchor: [0, 0],
} satisfies Partial<MotionShape>
/**
 * The samples use the same ids. Both sides must therefore number the elements in the order of
 * `movingElementsOf`.
 */
export const elementNodeId = (layer: Layer, i: number) => `${layer.id}/${i}`

/** Converts a matrix from a text's coordinates to those of the box that clips one of its words or characters. */
export const toBoxCoordinates = ({ x, y }: Box, matrix: Matrix) =>
  multiply({ ...IDENTITY_MATRIX, m02: -x, m12: -y }, matrix)

/**
 * Returns a shape for each character, word or line of a text that moves separately. If the animation clips these
 * elements to their boxes, each shape is placed inside another shape that clips it.
 */
function textElementShapes(layer: Layer, plan: AnimationPlan): MotionShape[] | null {
  // Null for a text that moves as a whole, which makes the caller export it like any other layer.
  const all = movingElementsOf(layer, plan)
  const elements = all?.map(({ element }) => element) ?? []
  const text = layer.get('textData')?.characters ?? ''
  return (
    all?.flatMap(({ element, parts }, i): MotionShape[] => {
      const { paths } = paintedPathsOfCharacters(layer, outlinesOfTextElement(layer, element, elements))
      const { from, to, box } = element
      const { x, y, width, height } = box
      const letters: MotionShape = {
        ...NO_MOTION,
        node: elementNodeId(layer, i),
        parent: layer.id,
        name: text.slice(from, to),
        transform: toSvgMatrix(IDENTITY_MATRIX),
        width,
        height,
        paths,
        anchor: [x + width / 2, y + height / 2],
        ...keyframeTimesAndCurves(parts),
      }
      // One animation that clips its content is enough to put the element into a box, even if its
      // other animations don't clip.
      if (!parts.some(({ behaviour }) => behaviour.clipContent)) return [letters]
      const node = `${letters.node}/box`
      // The rectangle starts at 0 because the frame's own transform already moves it to the box's
      // position.
      const clip = `M0 0L${width} 0L${width} ${height}L0 ${height}Z`
      // `NO_MOTION` comes after `letters` to remove the paths and keyframes again. The frame has
      // to stand still while the letters move inside it. For a box at x = 30, the frame moves by
      // 30 and the letters by -30, so at rest they stay where they were.
      const frame = { ...letters, ...NO_MOTION, node, clip, transform: [1, 0, 0, 1, x, y] as const }
      return [
        frame,
        { ...letters, parent: node, transform: toSvgMatrix(toBoxCoordinates(box, IDENTITY_MATRIX)) },
      ]
    }) ?? null
  )
}

function motionShapeOf(layer: Layer, parent: string | null, plan: AnimationPlan | null): MotionShape {
  const { size, transform } = layer.laid
  // The root can't be a mask, because the export has nothing beside it that it could mask.
  const mask = layer.get('mask') && parent !== null ? (layer.get('maskType') ?? 'ALPHA') : undefined
  const shape: MotionShape = {
    node: layer.id,
    parent,
    name: layer.get('name'),
    transform: parent === null ? toSvgMatrix(IDENTITY_MATRIX) : toSvgMatrix(transform),
    opacity: Math.min(1, layer.get('opacity')),
    width: size.x,
    height: size.y,
    ...(mask && { mask }),
    paths: [],
    anchor: plan ? [plan.anchor.x * size.x, plan.anchor.y * size.y] : [0, 0],
    ...keyframeTimesAndCurves(plan ? [{ motion: plan, delayUs: 0 }] : []),
  }
  // Only the area of an outline mask counts. It is therefore filled with opaque white, and the
  // layer's paints, opacity and effects are ignored.
  if (mask === 'OUTLINE') {
    const paint = { type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 } } as const
    return {
      ...shape,
      opacity: 1,
      paths: [{ ...toSceneFigure(fillAndStrokeArea(layer)), paint, source: null, index: 0 }],
    }
  }
  const mode = layer.get('blendMode')
  const effects = sceneEffectsOf(layer)
  const clip = childrenClipOf(layer)
  const ink = paintedPathsOf(layer)
  // Layers that repeat their children need an image of everything. Others need one of their own
  // paint only if the paths don't cover it completely. `raster` and filled `paths` exclude each
  // other, so nothing is painted twice.
  const raster = repeatsChildren(layer) ? 'all' : !ink.whole && 'ink'
  return {
    ...shape,
    ...(mixesWithBackground(mode) && { blend: mode }),
    ...(mode === 'NORMAL' && dependsOnBackground(layer) && { isolates: true }),
    ...(effects && { effects }),
    ...(clip && { clip }),
    ...(raster ? { raster: imagePlacementOf(layer, raster) } : { paths: ink.paths }),
  }
}

export function collectMotionShapes(
  editedEngine: EngineInstance,
  rootId: string,
  exportId?: number,
): MotionShape[] | null {
  const twin = getExportEngineWithoutMotion(editedEngine, rootId, exportId)
  if (!twin) return null
  const shapes: MotionShape[] = []
  const visit = (layer: Layer, parent: string | null) => {
    // Returning here also leaves out all descendants of the layer.
    if (!layer.get('visible') || layer.get('type') === 'SLICE') return
    // The root gets no plan. It has no keyframes and, without a parent, an identity transform, so
    // the design starts at the export's origin.
    const plan = parent === null ? null : animationPlanOf(layer.node)
    const shape = motionShapeOf(layer, parent, plan)
    const parts = plan && !shape.raster && !shape.mask ? textElementShapes(layer, plan) : null
    // The layer's shape stays as the parent that carries its transform, opacity and whole-layer
    // motion. Its paths are removed because the element shapes already contain the letters.
    if (parts) return void shapes.push({ ...shape, paths: [] }, ...parts)
    shapes.push(shape)
    // The children must not be added if they have no effect on an outline mask, are already in the
    // image of a repeating layer, or aren't painted at all.
    if (shape.mask === 'OUTLINE' || repeatsChildren(layer) || !paintsChildren(layer)) return
    for (const child of childrenInPaintOrder(layer, layer.children)) visit(child, layer.id)
  }
  visit(twin.design, null)
  return shapes
}

/** Draws a layer, or a part of it, as an image, because it can't be exported as a vector shape. */
export function rasterizeLayer(
  editedEngine: EngineInstance,
  rootId: string,
  layerId: string,
  scale: number,
  { run, part = 'ink' }: { run?: number; part?: LayerImageContent } = {},
): EnginePixels | null {
  const twin = getExportEngineWithoutMotion(editedEngine, rootId, run)
  const layer = twin?.it.doc.layer(layerId)
  // Makes the same choice as `motionShapeOf`, so the pixels fit the placement stored in the shape.
  // A repeating layer is drawn with its children even if only its ink is requested.
  const raster = layer && imagePartOf(layer, part === 'ink' && repeatsChildren(layer) ? 'all' : part)
  const size = raster && imageSizeOf(raster.box, scale)
  // The result is null if the engine or the layer is missing, or if the box has no usable image
  // size at this scale.
  if (!twin || !raster || !size) return null
  return drawPixels(raster.box, size.width, size.height, null, false, (canvas) =>
    hooks.paint(canvas, raster.part, pictureLook(twin.it, scale)),
  )
}
