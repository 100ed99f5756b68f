import type { NodeRecord } from '../../../../../engine/index.ts'
import { isFrame, isRectangle } from '../../../../shared/document/kinds.ts'
import { t } from '../../../../shared/i18n/index.ts'
import {
  GLASS_FROST,
  MULTI_OPACITY,
  NOISE_SIZE_MAX,
  PROGRESSIVE_MAX,
} from '../../../../shared/look/constants.ts'
import type { IconName } from '../../../design/index.ts'

export type Effect = NonNullable<NodeRecord['effects']>[number]
export type EffectType = NonNullable<Effect['type']>

/** What menus offer; the first stands in for types this version doesn't know. */
export const EFFECT_TYPES = [
  { value: 'INNER_SHADOW', label: 'Inner shadow', icon: '24.effect.inner-shadow' },
  { value: 'DROP_SHADOW', label: 'Drop shadow', icon: '24.effect.drop-shadow' },
  { value: 'FOREGROUND_BLUR', label: 'Layer blur', icon: '24.effect.layer-blur' },
  { value: 'BACKGROUND_BLUR', label: 'Background blur', icon: '24.effect.background-blur' },
  { value: 'NOISE', label: 'Noise', icon: '24.effect.noise' },
  { value: 'GRAIN', label: 'Texture', icon: '24.effect.texture' },
  { value: 'GLASS', label: 'Glass', icon: '24.effect.glass' },
] as const satisfies readonly { value: EffectType; label: string; icon: IconName }[]

export const typeInfo = (type: string | undefined) =>
  EFFECT_TYPES.find(({ value }) => value === type) ?? EFFECT_TYPES[0]

export const SLIDER_RANGE = {
  radius: [0, 100],
  spread: [-50, 50],
  offset: [-100, 100],
  noiseSize: [0, NOISE_SIZE_MAX],
} as const

const BLACK_25 = { r: 0, g: 0, b: 0, a: 0.25 }
const GLASS_DEFAULTS = {
  specularAngle: -45,
  specularIntensity: 0.8,
  refractionIntensity: 0.8,
  refractionRadius: 20,
  chromaticAberration: 0.5,
  reflectionDistance: 0,
  bevelSize: 1,
  radius: GLASS_FROST,
}
const CLEAR = { r: 1, g: 1, b: 1, a: 0 }

const newSeed = () => 1 + Math.floor(Math.random() * 0x7ffffffe)
const isBlur = (type: string | undefined) => type === 'FOREGROUND_BLUR' || type === 'BACKGROUND_BLUR'
export const isShadow = (type: string | undefined) => type === 'DROP_SHADOW' || type === 'INNER_SHADOW'
export const isProgressive = (effect: Effect) => isBlur(effect.type) && effect.blurOpType === 'PROGRESSIVE'

/** The members an effect still needs to be of a type. `lineOnly`: all layers are lines, which have no height. */
export function fillIns(effect: Effect, type: EffectType, lineOnly = false): Effect {
  // a 0 is a choice too
  const lacking = (fields: Effect): Effect =>
    Object.fromEntries(Object.entries(fields).filter(([key]) => effect[key as keyof Effect] === undefined))
  switch (type) {
    case 'GRAIN':
      return lacking({ noiseSize: { x: 4, y: 4 }, seed: newSeed(), clipToShape: false })
    case 'NOISE':
      return lacking({
        noiseType: 'MONOTONE',
        noiseSize: { x: 0.5, y: 0.5 },
        opacity: MULTI_OPACITY,
        density: 1,
        secondaryColor: { r: 1, g: 1, b: 1, a: 0.25 },
        seed: newSeed(),
      })
    case 'GLASS': {
      const { radius: _, ...values } = GLASS_DEFAULTS
      return lacking({ ...values, secondaryColor: CLEAR })
    }
    case 'CUSTOM':
      return lacking({ clipToShape: true })
  }
  if (!isBlur(type) || effect.blurOpType !== 'PROGRESSIVE') return {}
  return {
    radius: Math.min(PROGRESSIVE_MAX, effect.radius ?? 0),
    startRadius: Math.min(PROGRESSIVE_MAX, effect.startRadius ?? 0),
    ...lacking(
      lineOnly
        ? { startOffset: { x: 0, y: -0.5 }, endOffset: { x: 1, y: -0.5 } }
        : { startOffset: { x: 0.5, y: 0 }, endOffset: { x: 0.5, y: 1 } },
    ),
  }
}

export function defaultEffect(type: EffectType = 'DROP_SHADOW'): Effect {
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
    ...(type === 'GLASS' && { ...GLASS_DEFAULTS, radius: 4, secondaryColor: { ...CLEAR } }),
  }
  return { ...effect, ...fillIns(effect, type) }
}

/** The effect as another type; what both know stays. */
export function withEffectType(effect: Effect, type: EffectType, lineOnly = false): Effect {
  const { customEffectId: _, componentPropAssignments: __, ...rest } = effect
  const next: Effect = { ...(effect.type === 'CUSTOM' ? rest : effect), type }
  return { ...next, ...fillIns(next, type, lineOnly) }
}

/** Stored glass of the older form as it is written today. */
export function vuzirGlass(effect: Effect): Effect {
  const { bevelSize, refractionRadius, reflectionDistance } = effect
  if (effect.type !== 'GLASS' || typeof bevelSize !== 'number' || bevelSize <= 1) return effect
  return {
    ...effect,
    refractionRadius: bevelSize,
    reflectionDistance: reflectionDistance ?? Math.min(1, Math.max(0, (refractionRadius ?? 0) / 100)),
    bevelSize: 1,
  }
}

/** One layer has one blur of each kind and one glass; everything else can be piled up. */
const ONCE: ReadonlySet<string> = new Set(['FOREGROUND_BLUR', 'BACKGROUND_BLUR', 'GLASS'])

/** The types that the effect at `index` may not take. */
export const fullTypes = (effects: readonly Effect[], index: number): ReadonlySet<string> =>
  new Set(effects.flatMap(({ type }, at) => (at !== index && type && ONCE.has(type) ? [type] : [])))

/** Why a shadow of these layers has no spread: the first layer's reason, null when all have one. */
export function spreadBlocker(nodes: readonly NodeRecord[]): 'fills' | 'clip' | 'shape' | null {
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

export const SPREAD_REASON = {
  fills: 'Frames need a visible fill for spread',
  clip: 'Frames need to clip content for spread',
  shape: 'Spread works on rectangles, ellipses and frames',
} as const

/** Where the light of a glass comes from, in degrees from 0 to below 360. */
export const lightAngle = ({ specularAngle = -45 }: Effect): number => ((specularAngle % 360) + 360) % 360

const short = (value: number | undefined) => String(Math.round((value ?? 0) * 100) / 100)
const percent = (value: number) => `${Math.round(value * 100)}%`

/** An effect's values in one line. */
export function effectSummary(effect: Effect): string {
  const size = () => {
    const { x, y } = effect.noiseSize ?? {}
    return x === y ? `${t('Size')} ${short(x)}` : `${t('Size X')} ${short(x)} ${t('Size Y')} ${short(y)}`
  }
  switch (effect.type) {
    case 'DROP_SHADOW':
    case 'INNER_SHADOW':
      return `X ${short(effect.offset?.x)} Y ${short(effect.offset?.y)} B ${short(effect.radius)} S ${short(effect.spread)}`
    case 'FOREGROUND_BLUR':
    case 'BACKGROUND_BLUR':
      return isProgressive(effect)
        ? `${t('Progressive')} ${short(effect.startRadius)} → ${short(effect.radius)}`
        : `${t('Uniform')} ${short(effect.radius)}`
    case 'GRAIN':
      return `${size()} R ${short(effect.radius)}`
    case 'NOISE': {
      const kind =
        effect.noiseType === 'DUOTONE' ? t('Duo') : effect.noiseType === 'MULTITONE' ? t('Multi') : t('Mono')
      return `${kind} ${size()} D ${percent(effect.density ?? 1)}`
    }
    case 'GLASS':
      return `A ${short(lightAngle(effect))}° I ${percent(effect.specularIntensity ?? 0.8)}`
  }
  return ''
}

/** A slider whose left half holds the small values. Positions and values both run from min to max. */
export function exponentialSlider(min: number, max: number) {
  const span = max - min
  const round = (value: number) => Math.round(value * 100) / 100
  return {
    toValue(position: number): number {
      if (position < min) return min
      if (position > max) return max
      return round(min + span * 10 ** (3 * ((position - min) / span - 1)))
    },
    fromValue(value: number): number {
      if (value <= min) return min
      if (value > max) return max
      return Math.max(min, round(min + span * (Math.log10((value - min) / span) / 3 + 1)))
    },
  }
}
