/*
 * Turns a variable's value into display text, with one case for each type. Casts trust that the
 * value matches `type`; only easings are checked, and give an empty text if invalid.
 */
import { t } from '../i18n/index.ts'
import { EASING_LABELS, formatCustomEasing, isEasing } from '../motion/easing.ts'
import type { Color } from '../schema/index.ts'
import type { VarType } from './values.ts'

/** Rounds a number. Halves are always rounded up, also in negative numbers. */
const roundHalfUp = (value: number, digits = 0) => Math.floor(value * 10 ** digits + 0.5) / 10 ** digits

/** Returns a variable's value as text for lists and input fields. */
export function formatVariableValue(type: VarType, value: unknown): string {
  if (value === null || value === undefined) return ''
  switch (type) {
    case 'COLOR': {
      const { r, g, b, a } = value as Color
      const hex = [r, g, b]
        .map((channel) =>
          roundHalfUp(channel * 255)
            .toString(16)
            .padStart(2, '0'),
        )
        .join('')
      // A missing alpha counts as opaque. The suffix depends on the rounded percentage: 0.5 adds "
      // 50%", while 0.996 rounds to 100 and adds nothing.
      const alpha = roundHalfUp((a ?? 1) * 100)
      return hex.toUpperCase() + (alpha < 100 ? ` ${alpha}%` : '')
    }
    case 'FLOAT':
      return String(roundHalfUp(value as number, 2))
    case 'STRING':
      return String(value)
    case 'BOOLEAN':
      // Anything other than true itself, even 1, is shown as false.
      return value === true ? 'true' : 'false'
    case 'TIMING':
      return `${roundHalfUp(value as number)}ms`
    case 'EASING': {
      if (!isEasing(value)) return ''
      const numbers = formatCustomEasing(value)
      return t(EASING_LABELS[value.type]) + (numbers ? ` (${numbers})` : '')
    }
  }
}
