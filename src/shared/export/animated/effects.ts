import { isRound, type MotionSample, type MotionSamples, type RasterPart } from '../../motion/scene.ts'
import type { Effect } from '../../schema/index.ts'
import type { Scene, SceneLayer } from './scene.ts'

/** Shadows, blurs and pictures: what of a design a format says by itself, and what it needs pixels for. */

export interface Picture {
  node: string
  part: RasterPart
}
export interface Said {
  pictures: Picture[]
  /** Names of layers that do more than the format can say. */
  lost: string[]
}

export const isBlur = ({ type, blurOpType }: Effect) =>
  type === 'FOREGROUND_BLUR' && blurOpType !== 'PROGRESSIVE'
/** They change what lies under a layer, which no picture of the layer has. */
const isBackdrop = ({ type }: Effect) => type === 'BACKGROUND_BLUR' || type === 'GLASS'
/** What filters say, and what has values that can move: a filter in CSS, an effect in Lottie. */
const WORDS = {
  SVG: (one: Effect) => isBlur(one) || one.type === 'DROP_SHADOW' || one.type === 'INNER_SHADOW',
  LOTTIE: (one: Effect) => isBlur(one) || one.type === 'DROP_SHADOW',
}
const isMovable = WORDS.LOTTIE

const isMoving = ({ samples, children }: SceneLayer): boolean => samples.length > 1 || children.some(isMoving)

/** Lottie's round gradients are circles, which draw lines out unevenly where they are ovals. */
const hasOvalLine = ({ samples, shape }: SceneLayer): boolean =>
  samples.some(({ gradients }) =>
    gradients?.some((place, i) => place && shape.paths[i]?.stroke && !isRound(place)),
  )

/** Whether it looks as it does at rest at all times, wherever it goes. */
function keepsLook({ samples }: SceneLayer, rest = samples[0]!): boolean {
  const look = ({ t: _, o: __, ...own }: MotionSample) => JSON.stringify(own)
  const known = look(rest)
  return samples.every((sample) => sample === rest || look(sample) === known)
}

/** Whether its outline, lines and effects stay as they rest, wherever it goes and whatever its colours. */
export const keepsShape = ({ samples }: SceneLayer): boolean =>
  samples.every(
    ({ paths, effects, w, h, sw }) =>
      !paths && !effects && w === samples[0]!.w && h === samples[0]!.h && sw === samples[0]!.sw,
  )

/** A shadow is cut out where its layer lies; Lottie's shines through a fill that fades. */
const shinesThrough = ({ shape, samples }: SceneLayer, kept: readonly Effect[]): boolean =>
  shape.effects!.isOutline &&
  kept.some(({ type, showShadowBehindNode }) => type === 'DROP_SHADOW' && !showShadowBehindNode) &&
  samples.some(({ fills }) => fills.some((color) => color && color.a < 1))

/** Takes away from the scene what its format can't say, and puts pictures in its place where one tells the same. */
export function sayEffects({ root }: Scene, { layers }: MotionSamples, format: keyof typeof WORDS): Said {
  const said: Said = { pictures: [], lost: [] }
  const nodes = new Set<string>()
  const resting = new Map(layers.map(({ node, rest }) => [node, rest]))
  const visit = (layer: SceneLayer) => {
    const { shape, children } = layer
    nodes.add(shape.node)
    const isStill = keepsLook(layer, resting.get(shape.node))
    if (shape.effects) layer.shape = sayOne(layer, isStill, format, said)
    else if (shape.raster) {
      said.pictures.push({ node: shape.node, part: 'ink' })
      if (!isStill) said.lost.push(shape.name)
    }
    if (format === 'LOTTIE' && hasOvalLine(layer)) said.lost.push(shape.name)
    for (const child of children) visit(child)
  }
  visit(root)
  // what moves within something that is a picture
  for (const { node, name } of layers) if (!nodes.has(node)) said.lost.push(name)
  return { ...said, lost: [...new Set(said.lost)] }
}

function sayOne(
  layer: SceneLayer,
  isStill: boolean,
  format: keyof typeof WORDS,
  { pictures, lost }: Said,
): SceneLayer['shape'] {
  const { shape, children, samples } = layer
  const { effects, ...plain } = shape
  const { list, isOutline, own, all } = effects!
  const isSaid = list.every(WORDS[format])
  const picture = (part: 'own' | 'all') => {
    pictures.push({ node: shape.node, part })
    const lines = part === 'own' ? plain.paths.filter(({ source }) => source === 'strokes') : []
    return { ...plain, paths: lines, raster: part === 'own' ? own : all }
  }
  if (list.some(isBackdrop)) lost.push(shape.name)
  if (isStill && !(isSaid && format === 'SVG')) {
    if (!children.some(isMoving)) {
      layer.children = []
      const { clip: _, ...rest } = picture('all')
      return rest
    }
    if (isOutline) return picture('own')
  }
  if (shape.raster) pictures.push({ node: shape.node, part: 'ink' })
  const moves = samples.some((sample) => sample.effects)
  const kept = list.filter(moves ? isMovable : WORDS[format])
  const isShort = kept.length < list.length || (moves && list.some(({ spread }) => spread))
  const isOther = isShort || (format === 'LOTTIE' && shinesThrough(layer, kept))
  if (isOther || (shape.raster && !isStill)) lost.push(shape.name)
  return kept.length ? { ...plain, effects: { ...effects!, list: kept } } : plain
}

/** The effects that a shape kept, as they are at a time. */
export const effectsAt = ({ effects }: SceneLayer['shape'], sample: MotionSample): readonly Effect[] =>
  sample.effects ? sample.effects.filter(isMovable) : effects!.list

/** All that moves of an effect, as numbers. */
export const effectValues = ({ color, offset, radius = 0 }: Effect): number[] => {
  const { r = 0, g = 0, b = 0, a = 0.25 } = color ?? {}
  return [r, g, b, a, offset?.x ?? 0, offset?.y ?? 0, radius]
}

/** Whether something in it looks at what lies below. */
export const mixesIn = ({ children }: SceneLayer): boolean =>
  children.some((child) => child.shape.blend !== undefined || mixesIn(child))

/**
 * What is cut off together is set apart from what lies below. So a layer that blends is cut off by itself, and what is
 * cut off blends; what blends with an opaque ground may be cut off with that.
 */
export function cutParts(layers: readonly SceneLayer[]): { layers: SceneLayer[]; blend?: string }[] {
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

export const hasOpaqueGround = ({ shape }: SceneLayer): boolean =>
  shape.paths.some(({ source, paint }) => source === 'fills' && paint.type === 'SOLID' && paint.color.a === 1)
