import { t } from '../../../../shared/i18n/index.ts'
import { type Effect, type EffectType, isProgressiveBlur } from '../../../../shared/look/effects.ts'
import { MAX_NOISE_SIZE } from '../../../../shared/look/option-ranges.ts'
import type { IconName } from '../../../design/index.ts'

/** Effect types that menus offer. The first is also shown for types that this version doesn't know. */
export const EFFECT_TYPES = [
  { value: 'INNER_SHADOW', label: 'Inner shadow', icon: '24.effect.inner-shadow' },
  { value: 'DROP_SHADOW', label: 'Drop shadow', icon: '24.effect.drop-shadow' },
  { value: 'FOREGROUND_BLUR', label: 'Layer blur', icon: '24.effect.layer-blur' },
  { value: 'BACKGROUND_BLUR', label: 'Background blur', icon: '24.effect.background-blur' },
  { value: 'NOISE', label: 'Noise', icon: '24.effect.noise' },
  { value: 'GRAIN', label: 'Texture', icon: '24.effect.texture' },
  { value: 'GLASS', label: 'Glass', icon: '24.effect.glass' },
] as const satisfies readonly { value: EffectType; label: string; icon: IconName }[]

export const effectTypeInfo = (type: string | undefined) =>
  EFFECT_TYPES.find(({ value }) => value === type) ?? EFFECT_TYPES[0]

export const SLIDER_RANGE = {
  radius: [0, 100],
  spread: [-50, 50],
  offset: [-100, 100],
  noiseSize: [0, MAX_NOISE_SIZE],
} as const

export const SPREAD_BLOCKER_TEXT = {
  fills: 'Frames need a visible fill for spread',
  clip: 'Frames need to clip content for spread',
  shape: 'Spread works on rectangles, ellipses and frames',
} as const

/** Returns the direction from which light falls on a glass effect, in degrees from 0 to below 360. */
export const glassLightAngle = ({ specularAngle = -45 }: Effect): number =>
  ((specularAngle % 360) + 360) % 360

const formatShort = (value: number | undefined) => String(Math.round((value ?? 0) * 100) / 100)
const formatPercent = (value: number) => `${Math.round(value * 100)}%`

/** Summarises an effect's settings in one line, for example "X 0 Y 4 B 4 S 0" for a shadow. */
export function effectSummary(effect: Effect): string {
  const size = () => {
    const { x, y } = effect.noiseSize ?? {}
    return x === y
      ? `${t('Size')} ${formatShort(x)}`
      : `${t('Size X')} ${formatShort(x)} ${t('Size Y')} ${formatShort(y)}`
  }
  switch (effect.type) {
    case 'DROP_SHADOW':
    case 'INNER_SHADOW':
      return `X ${formatShort(effect.offset?.x)} Y ${formatShort(effect.offset?.y)} B ${formatShort(effect.radius)} S ${formatShort(effect.spread)}`
    case 'FOREGROUND_BLUR':
    case 'BACKGROUND_BLUR':
      return isProgressiveBlur(effect)
        ? `${t('Progressive')} ${formatShort(effect.startRadius)} → ${formatShort(effect.radius)}`
        : `${t('Uniform')} ${formatShort(effect.radius)}`
    case 'GRAIN':
      return `${size()} R ${formatShort(effect.radius)}`
    case 'NOISE': {
      const kind =
        effect.noiseType === 'DUOTONE' ? t('Duo') : effect.noiseType === 'MULTITONE' ? t('Multi') : t('Mono')
      return `${kind} ${size()} D ${formatPercent(effect.density ?? 1)}`
    }
    case 'GLASS':
      return `A ${formatShort(glassLightAngle(effect))}° I ${formatPercent(effect.specularIntensity ?? 0.8)}`
  }
  return ''
}

/**
 * Converts between the position and the value of an exponential slider. The first half of the slider covers the lowest
 * 3 % of the values. Positions and values both run from `min` to `max`.
 */
export function createExponentialScale(min: number, max: number) {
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
