/*
 * Parses the effects and layout guides that agents write, and fills the gaps with defaults. Both
 * list parsers share one convention: a bad entry adds a message with its path to `errors` and is
 * left out of the result. A returned list is therefore complete only if no errors were added.
 */
import { isObject } from '../../../json.ts'
import {
  createDefaultEffect,
  type Effect,
  migrateLegacyGlassEffect,
  missingEffectDefaults,
} from '../../../look/effects.ts'
import { createDefaultLayoutGuide, type LayoutGuide } from '../../../look/layout-guides.ts'
import { validateList } from '../limits.ts'
import { convertFromAgents } from '../values.ts'

const ONE_GLASS = 'a layer has one GLASS effect at most'

/**
 * An unset value stays unset instead of becoming a limit. With limits 1 and 100, 150 gives 100 and
 * 0 gives 1.
 */
const clampOrUndefined = (low: number, value: number | undefined, high: number) =>
  value === undefined ? undefined : Math.min(high, Math.max(low, value))

/** Limits the values of a glass effect to the ranges that the design panel allows. */
function normalizeGlassEffect(effect: Effect): Effect {
  if (effect.type !== 'GLASS') return effect
  // Migration comes first, so that the limits apply to the migrated values.
  const glass = migrateLegacyGlassEffect(effect)
  return {
    ...glass,
    refractionRadius: clampOrUndefined(1, glass.refractionRadius, 100),
    reflectionDistance: clampOrUndefined(0, glass.reflectionDistance, 1),
    bevelSize: 1,
  }
}

function parseEffect(value: unknown, path: string, errors: string[]): Effect | null {
  if (!isObject(value)) {
    errors.push(`${path}: an effect object`)
    return null
  }
  // `errors` may already hold messages about earlier entries, so only its growth shows that this
  // one failed.
  const before = errors.length
  const given = convertFromAgents('Effect', false, { type: 'DROP_SHADOW', ...value }, path, errors) as Effect
  if (errors.length > before) return null
  const whole = { ...createDefaultEffect(given.type), ...given }
  // Later spreads win. `blurOpType` is read from `whole` because it may come from the defaults,
  // and `given` is repeated so that the progressive defaults can't replace what the agent wrote.
  const effect = {
    ...whole,
    ...(whole.blurOpType === 'PROGRESSIVE' && missingEffectDefaults(given, given.type!)),
    ...given,
  }
  if (effect.type !== 'CUSTOM' || effect.customEffectId) return normalizeGlassEffect(effect)
  errors.push(`${path}.customEffectId: a shader effect needs its shader`)
  return null
}

export function parseEffects(value: unknown, path: string, errors: string[]): Effect[] | undefined {
  let glasses = 0
  return validateList('Effect', value, path, errors, 'a list of effects ([] for none)')?.flatMap(
    (each, i) => {
      const effect = parseEffect(each, `${path}[${i}]`, errors)
      // Only effects that parsed as GLASS are counted: the first is kept, and each further one is
      // refused. A null becomes an empty list, which `flatMap` drops.
      if (effect?.type !== 'GLASS' || ++glasses === 1) return effect ?? []
      errors.push(`${path}[${i}]: ${ONE_GLASS}`)
      return []
    },
  )
}

export function parseLayoutGuides(value: unknown, path: string, errors: string[]): LayoutGuide[] | undefined {
  return validateList('LayoutGrid', value, path, errors, 'a list of layout guides ([] for none)')?.flatMap(
    (each, i) => {
      const before = errors.length
      const given = convertFromAgents('LayoutGrid', false, each, `${path}[${i}]`, errors) as LayoutGuide
      if (errors.length > before) return []
      // The axis matters only for STRIPES: with Y they become ROWS, with another axis or none
      // COLUMNS.
      const kind = given.pattern !== 'STRIPES' ? 'GRID' : given.axis === 'Y' ? 'ROWS' : 'COLUMNS'
      return { ...createDefaultLayoutGuide(kind), ...given }
    },
  )
}
