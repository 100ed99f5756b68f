import { isFrame, isRectangle } from '../document/layer-kinds.ts'
import type { EngineNodeChange } from '../schema/index.ts'
import { DEFAULT_GLASS_FROST, MAX_PROGRESSIVE_BLUR, MULTICOLOR_NOISE_OPACITY } from './option-ranges.ts'

export type Effect = NonNullable<EngineNodeChange['effects']>[number]
export type EffectType = NonNullable<Effect['type']>

const BLACK_25 = { r: 0, g: 0, b: 0, a: 0.25 }
const GLASS_DEFAULTS = {
  specularAngle: -45,
  specularIntensity: 0.8,
  refractionIntensity: 0.8,
  refractionRadius: 20,
  chromaticAberration: 0.5,
  reflectionDistance: 0,
  bevelSize: 1,
  radius: DEFAULT_GLASS_FROST,
}
const TRANSPARENT_WHITE = { r: 1, g: 1, b: 1, a: 0 }

const createRandomSeed = () => 1 + Math.floor(Math.random() * 0x7ffffffe)
const isBlurType = (type: string | undefined) => type === 'FOREGROUND_BLUR' || type === 'BACKGROUND_BLUR'
export const isShadowType = (type: string | undefined) => type === 'DROP_SHADOW' || type === 'INNER_SHADOW'
export const isProgressiveBlur = (effect: Effect) =>
  isBlurType(effect.type) && effect.blurOpType === 'PROGRESSIVE'

/**
 * Returns default values for the properties that `effect` lacks but needs for this type. With `isHorizontalBlur`, a
 * progressive blur runs from left to right instead of downwards. Lines need this, because they have no height.
 */
export function missingEffectDefaults(effect: Effect, type: EffectType, isHorizontalBlur = false): Effect {
  // existing values are kept, even if they are 0
  const lacking = (fields: Effect): Effect =>
    Object.fromEntries(Object.entries(fields).filter(([key]) => effect[key as keyof Effect] === undefined))
  switch (type) {
    case 'GRAIN':
      return lacking({ noiseSize: { x: 4, y: 4 }, seed: createRandomSeed(), clipToShape: false })
    case 'NOISE':
      return lacking({
        noiseType: 'MONOTONE',
        noiseSize: { x: 0.5, y: 0.5 },
        opacity: MULTICOLOR_NOISE_OPACITY,
        density: 1,
        secondaryColor: { r: 1, g: 1, b: 1, a: 0.25 },
        seed: createRandomSeed(),
      })
    case 'GLASS': {
      const { radius: _, ...values } = GLASS_DEFAULTS
      return lacking({ ...values, secondaryColor: TRANSPARENT_WHITE })
    }
    case 'CUSTOM':
      return lacking({ clipToShape: true })
  }
  if (!isBlurType(type) || effect.blurOpType !== 'PROGRESSIVE') return {}
  return {
    radius: Math.min(MAX_PROGRESSIVE_BLUR, effect.radius ?? 0),
    startRadius: Math.min(MAX_PROGRESSIVE_BLUR, effect.startRadius ?? 0),
    ...lacking(
      isHorizontalBlur
        ? { startOffset: { x: 0, y: -0.5 }, endOffset: { x: 1, y: -0.5 } }
        : { startOffset: { x: 0.5, y: 0 }, endOffset: { x: 0.5, y: 1 } },
    ),
  }
}

export function createDefaultEffect(type: EffectType = 'DROP_SHADOW'): Effect {
  const effect: Effect = {
    type,
    blendMode: 'NORMAL',
    color: { ...BLACK_25 },
    offset: { x: 0, y: 4 },
    radius: 4,
    spread: 0,
    visible: true,
    showShadowBehindNode: false,
    ...(type === 'NOISE' && { opacity: 0.25 }),
    ...(type === 'GLASS' && { ...GLASS_DEFAULTS, radius: 4, secondaryColor: { ...TRANSPARENT_WHITE } }),
  }
  return { ...effect, ...missingEffectDefaults(effect, type) }
}

/** Changes an effect's type. Its other properties are kept, and missing ones are added. */
export function changeEffectType(effect: Effect, type: EffectType, isLine = false): Effect {
  const { customEffectId: _, componentPropAssignments: __, ...rest } = effect
  const next: Effect = { ...(effect.type === 'CUSTOM' ? rest : effect), type }
  return { ...next, ...missingEffectDefaults(next, type, isLine) }
}

/** Converts a glass effect from the older format to the current one. */
export function migrateLegacyGlassEffect(effect: Effect): Effect {
  const { bevelSize, refractionRadius, reflectionDistance } = effect
  if (effect.type !== 'GLASS' || typeof bevelSize !== 'number' || bevelSize <= 1) return effect
  return {
    ...effect,
    refractionRadius: bevelSize,
    reflectionDistance: reflectionDistance ?? Math.min(1, Math.max(0, (refractionRadius ?? 0) / 100)),
    bevelSize: 1,
  }
}

/** Effects that a layer can have only once. It can have any number of the others. */
const SINGLE_USE_EFFECTS: ReadonlySet<string> = new Set(['FOREGROUND_BLUR', 'BACKGROUND_BLUR', 'GLASS'])

/** Returns the types that the effect at `editedIndex` can't change to, because the layer already has such an effect. */
export const unavailableEffectTypes = (
  effects: readonly Effect[],
  editedIndex: number,
): ReadonlySet<string> =>
  new Set(
    effects.flatMap(({ type }, at) =>
      at !== editedIndex && type && SINGLE_USE_EFFECTS.has(type) ? [type] : [],
    ),
  )

/** Returns why the shadows of these layers can't have a spread. Null if they all can. */
export function reasonAgainstShadowSpread(
  nodes: readonly EngineNodeChange[],
): 'fills' | 'clip' | 'shape' | null {
  for (const node of nodes) {
    if (isRectangle(node.type) || node.type === 'ELLIPSE') continue
    if (!isFrame(node)) return 'shape'
    const filled = (node.fillPaints ?? []).some(
      (paint) =>
        paint.visible !== false &&
        (paint.opacity ?? 1) * (paint.type === 'SOLID' ? (paint.color?.a ?? 1) : 1) >= 0.01,
    )
    if (!filled) return 'fills'
    if (node.frameMaskDisabled === true) return 'clip'
  }
  return null
}
