import {
  isLinearOrCircularGradient,
  type LayerImageContent,
  type SceneLayerSample,
  type SceneSamples,
} from '../../motion/vector-scene.ts'
import type { Effect } from '../../schema/index.ts'
import type { Scene, SceneLayer } from './scene.ts'

/**
 * Decides how a layer's shadows, blurs and images are exported: as effects if the format supports them, otherwise as
 * pixels.
 */

/** An image that must be rendered for the export, because the format can't represent this part of the layer. */
export interface RequiredImage {
  node: string
  part: LayerImageContent
}
/** The parts of a scene that the export format can't represent as shapes and effects. */
export interface UnsupportedParts {
  pictures: RequiredImage[]
  /** Names of layers that will look different, because the format doesn't support everything in them. */
  lost: string[]
}

export const isBlur = ({ type, blurOpType }: Effect) =>
  type === 'FOREGROUND_BLUR' && blurOpType !== 'PROGRESSIVE'
/**
 * Whether an effect changes the content behind the layer, for example by blurring it. An image of the layer alone can't
 * show such an effect.
 */
const isBackdrop = ({ type }: Effect) => type === 'BACKGROUND_BLUR' || type === 'GLASS'
/** The effects that each format supports: as filters in SVG, and as layer effects in Lottie. */
const SUPPORTED_EFFECTS = {
  SVG: (one: Effect) => isBlur(one) || one.type === 'DROP_SHADOW' || one.type === 'INNER_SHADOW',
  LOTTIE: (one: Effect) => isBlur(one) || one.type === 'DROP_SHADOW',
}
/**
 * Whether an effect's values can be animated. The same effects can be animated in SVG, with CSS filters, and in Lottie.
 */
const canAnimateEffect = SUPPORTED_EFFECTS.LOTTIE

const hasAnimation = ({ samples, children }: SceneLayer): boolean =>
  samples.length > 1 || children.some(hasAnimation)

/**
 * Whether a stroke has an elliptical gradient. Lottie only has circular ones, and stretching them would also stretch
 * the width of the stroke.
 */
const hasEllipticalStroke = ({ samples, shape }: SceneLayer): boolean =>
  samples.some(({ gradients }) =>
    gradients?.some((place, i) => place && shape.paths[i]?.stroke && !isLinearOrCircularGradient(place)),
  )

/**
 * Whether only a layer's transform and opacity change during the animation. Everything else must look as it does
 * without the animation.
 */
function onlyMovesOrFades({ samples }: SceneLayer, restSample = samples[0]!): boolean {
  const look = ({ t: _, o: __, ...own }: SceneLayerSample) => JSON.stringify(own)
  const known = look(restSample)
  return samples.every((sample) => sample === restSample || look(sample) === known)
}

/**
 * Whether a layer's outline, stroke weight and effects stay the same during the animation. Its position and colours may
 * change.
 */
export const keepsOutlineAndEffects = ({ samples }: SceneLayer): boolean =>
  samples.every(
    ({ paths, effects, w, h, sw }) =>
      !paths && !effects && w === samples[0]!.w && h === samples[0]!.h && sw === samples[0]!.sw,
  )

/**
 * Whether Lottie players would show a layer's shadow through its semi-transparent fill. The application itself doesn't
 * draw a shadow behind its layer.
 */
const showsShadowThroughFill = ({ shape, samples }: SceneLayer, kept: readonly Effect[]): boolean =>
  shape.effects!.isOutline &&
  kept.some(({ type, showShadowBehindNode }) => type === 'DROP_SHADOW' && !showShadowBehindNode) &&
  samples.some(({ fills }) => fills.some((color) => color && color.a < 1))

/**
 * Removes effects that the format doesn't support, or replaces them by images. Modifies the scene. Returns the images
 * to render, and the layers that will look different.
 */
export function replaceUnsupportedEffects(
  { root }: Scene,
  { layers }: SceneSamples,
  format: keyof typeof SUPPORTED_EFFECTS,
): UnsupportedParts {
  const said: UnsupportedParts = { pictures: [], lost: [] }
  const nodes = new Set<string>()
  const resting = new Map(layers.map(({ node, rest }) => [node, rest]))
  const visit = (layer: SceneLayer) => {
    const { shape, children } = layer
    nodes.add(shape.node)
    const isStill = onlyMovesOrFades(layer, resting.get(shape.node))
    if (shape.effects) layer.shape = replaceEffectsOfLayer(layer, isStill, format, said)
    else if (shape.raster) {
      said.pictures.push({ node: shape.node, part: 'ink' })
      if (!isStill) said.lost.push(shape.name)
    }
    if (format === 'LOTTIE' && hasEllipticalStroke(layer)) said.lost.push(shape.name)
    for (const child of children) visit(child)
  }
  visit(root)
  // layers inside a layer that became an image don't move any more, so they are reported as well
  for (const { node, name } of layers) if (!nodes.has(node)) said.lost.push(name)
  return { ...said, lost: [...new Set(said.lost)] }
}

function replaceEffectsOfLayer(
  layer: SceneLayer,
  hasConstantAppearance: boolean,
  format: keyof typeof SUPPORTED_EFFECTS,
  { pictures, lost }: UnsupportedParts,
): SceneLayer['shape'] {
  const { shape, children, samples } = layer
  const { effects, ...plain } = shape
  const { list, isOutline, own, all } = effects!
  const isSaid = list.every(SUPPORTED_EFFECTS[format])
  const picture = (part: 'own' | 'all') => {
    pictures.push({ node: shape.node, part })
    const lines = part === 'own' ? plain.paths.filter(({ source }) => source === 'strokes') : []
    return { ...plain, paths: lines, raster: part === 'own' ? own : all }
  }
  if (list.some(isBackdrop)) lost.push(shape.name)
  if (hasConstantAppearance && !(isSaid && format === 'SVG')) {
    if (!children.some(hasAnimation)) {
      layer.children = []
      const { clip: _, ...rest } = picture('all')
      return rest
    }
    if (isOutline) return picture('own')
  }
  if (shape.raster) pictures.push({ node: shape.node, part: 'ink' })
  const moves = samples.some((sample) => sample.effects)
  const kept = list.filter(moves ? canAnimateEffect : SUPPORTED_EFFECTS[format])
  const isShort = kept.length < list.length || (moves && list.some(({ spread }) => spread))
  const isOther = isShort || (format === 'LOTTIE' && showsShadowThroughFill(layer, kept))
  if (isOther || (shape.raster && !hasConstantAppearance)) lost.push(shape.name)
  return kept.length ? { ...plain, effects: { ...effects!, list: kept } } : plain
}

/** Returns the effects with which a layer is exported, with their values at one time of the animation. */
export const effectsAt = ({ effects }: SceneLayer['shape'], sample: SceneLayerSample): readonly Effect[] =>
  sample.effects ? sample.effects.filter(canAnimateEffect) : effects!.list

/** Returns the values of an effect that can be animated: its colour, offset and radius. */
export const effectValues = ({ color, offset, radius = 0 }: Effect): number[] => {
  const { r = 0, g = 0, b = 0, a = 0.25 } = color ?? {}
  return [r, g, b, a, offset?.x ?? 0, offset?.y ?? 0, radius]
}

/** Whether any layer inside this one has a blend mode, and so mixes with the layers behind it. */
export const hasBlendModeInside = ({ children }: SceneLayer): boolean =>
  children.some((child) => child.shape.blend !== undefined || hasBlendModeInside(child))

/**
 * Splits the children of a layer into groups that are clipped separately. Children that are clipped together can't
 * blend with anything behind their group. So each child with a blend mode gets a separate group, and the whole group is
 * blended.
 */
export function separateBlendedLayers(
  layers: readonly SceneLayer[],
): { layers: SceneLayer[]; blend?: string }[] {
  if (!layers.some(({ shape }) => shape.blend) || layers.some(({ shape }) => shape.mask))
    return [{ layers: [...layers] }]
  const parts: { layers: SceneLayer[]; blend?: string }[] = []
  for (const layer of layers) {
    const { blend, ...shape } = layer.shape
    const last = parts.at(-1)
    if (blend) parts.push({ layers: [{ ...layer, shape }], blend })
    else if (last && !last.blend) last.layers.push(layer)
    else parts.push({ layers: [layer] })
  }
  return parts
}

/**
 * Whether a layer has an opaque fill. Its children can then only blend with this fill, so all of them can be clipped
 * together with it.
 */
export const hasOpaqueFill = ({ shape }: SceneLayer): boolean =>
  shape.paths.some(({ source, paint }) => source === 'fills' && paint.type === 'SOLID' && paint.color.a === 1)
