import type { ComponentPropDef, Matrix, VariantPropSpec } from '../schema/index.ts'
import { idText } from '../variables/values.ts'

/** Variants of a component set. A variant's name lists its property values: "Size=Large, State=Hover". */

export type VariantValuePair = [property: string, value: string]

export function parseVariantName(name: string): VariantValuePair[] | null {
  const pieces = name
    .split(',')
    .map((piece) => piece.trim())
    .filter(Boolean)
  const pairs: VariantValuePair[] = []
  for (const piece of pieces) {
    const at = piece.indexOf('=')
    if (at < 1) return null
    pairs.push([piece.slice(0, at).trim(), piece.slice(at + 1).trim()])
  }
  return pairs.length ? pairs : null
}

/**
 * Makes a text usable as a value in a variant's name. Commas and equals signs would end the value there, so
 * they are replaced by full-width characters that look alike.
 */
export const escapeVariantValue = (text: string): string =>
  text.replaceAll(',', '，').replaceAll('=', '＝').trim()

export const formatVariantName = (pairs: Iterable<readonly [string, string]>): string =>
  [...pairs].map(([property, value]) => `${property}=${value}`).join(', ')

/** Renames a property, or one of its values, in a variant's name. Returns null if nothing changes. */
export function renameInVariantName(
  name: string,
  property: string,
  changes: { property?: string; value?: readonly [from: string, to: string] },
): string | null {
  const pairs = parseVariantName(name)
  if (!pairs) return null
  let changed = false
  for (const pair of pairs) {
    if (pair[0] !== property) continue
    if (changes.property !== undefined && changes.property !== property) {
      pair[0] = changes.property
      changed = true
    }
    if (changes.value && pair[1] === changes.value[0] && changes.value[1] !== pair[1]) {
      pair[1] = changes.value[1]
      changed = true
    }
  }
  return changed ? formatVariantName(pairs) : null
}

/**
 * Converts the values in a variant's name to the stored form, in which each value refers to its property definition by
 * id. Values without a definition are left out.
 */
export const toVariantSpecs = (
  defs: readonly ComponentPropDef[],
  pairs: readonly VariantValuePair[],
): VariantPropSpec[] =>
  pairs.flatMap(([property, value]) => {
    const def = defs.find((each) => each.type === 'VARIANT' && each.name === property)
    return def ? [{ propDefId: def.id, value }] : []
  })

/**
 * The fields of a variant that the functions in this file read. Ids can have any of the forms that `idText` accepts.
 */
export interface VariantLike {
  name?: string
  transform?: Matrix
  variantPropSpecs?: readonly { propDefId?: unknown; value?: string }[]
}
export interface SetLike {
  componentPropDefs?: readonly DefLike[]
  stateGroupPropertyValueOrders?: readonly { property?: string; values?: readonly string[] }[]
}
export type DefLike = { [K in keyof ComponentPropDef]?: unknown } & {
  name?: string
  type?: ComponentPropDef['type']
}

/**
 * Returns a variant's values by property name. They come from `variantPropSpecs` or, if it has none, from the
 * variant's name.
 */
export function variantValues(
  variant: VariantLike,
  setDefs: readonly DefLike[] | undefined,
): Map<string, string> {
  const values = new Map<string, string>()
  for (const { propDefId, value } of variant.variantPropSpecs ?? []) {
    const id = idText(propDefId)
    const def = setDefs?.find((each) => idText(each.id) === id)
    if (id && def) values.set(def.name ?? '', value ?? '')
  }
  if (!values.size)
    for (const [name, value] of parseVariantName(variant.name ?? '') ?? []) values.set(name, value)
  return values
}

export interface VariantProperty<D extends DefLike = DefLike> {
  name: string
  def?: D
  values: string[]
}

export function variantProperties<D extends DefLike>(
  set: Omit<SetLike, 'componentPropDefs'> & { componentPropDefs?: readonly D[] },
  variants: readonly VariantLike[],
): VariantProperty<D>[] {
  const defs = (set.componentPropDefs ?? []).filter(({ type }) => type === 'VARIANT')
  const found = new Map<string, VariantProperty<D>>()
  const add = (name: string, def?: D) => {
    let property = found.get(name)
    if (!property) {
      const order = set.stateGroupPropertyValueOrders?.find((each) => each.property === name)
      found.set(name, (property = { name, ...(def && { def }), values: [...(order?.values ?? [])] }))
    }
    return property
  }
  for (const def of defs) add(def.name ?? '', def)
  for (const variant of variants)
    for (const [name, value] of variantValues(variant, set.componentPropDefs)) {
      const { values } = add(name)
      if (!values.includes(value)) values.push(value)
    }
  return [...found.values()]
}

/** Variants whose vertical positions differ by at most this much are in the same row. */
const ROW = 0.5

/** Returns the default variant of a component set: the topmost one, or the leftmost in the top row. */
export function defaultVariantByPosition<V extends { transform?: Matrix }>(variants: readonly V[]): V | null {
  let best: V | null = null
  for (const variant of variants) {
    if (best) {
      const dy = (variant.transform?.m12 ?? 0) - (best.transform?.m12 ?? 0)
      const dx = (variant.transform?.m02 ?? 0) - (best.transform?.m02 ?? 0)
      if (!(dy < -ROW || (Math.abs(dy) <= ROW && dx < 0))) continue
    }
    best = variant
  }
  return best
}

/**
 * Returns the variant to show when a property of the current variant gets another value: the one whose other
 * values are most similar.
 */
export function findVariantWithValue<V extends VariantLike>(
  current: VariantLike,
  variants: readonly V[],
  setDefs: readonly DefLike[] | undefined,
  property: string,
  value: string,
): V | null {
  const own = variantValues(current, setDefs)
  own.delete(property)
  return findMostSimilarVariant(
    own,
    variants.filter((variant) => variantValues(variant, setDefs).get(property) === value),
    setDefs,
  )
}

/**
 * Returns the variant with the most property values in common with `values`. If several have equally many, returns the
 * first of them.
 */
export function findMostSimilarVariant<V extends VariantLike>(
  values: ReadonlyMap<string, string>,
  variants: readonly V[],
  setDefs: readonly DefLike[] | undefined,
): V | null {
  let best: V | null = null
  let most = -1
  for (const variant of variants) {
    const theirs = variantValues(variant, setDefs)
    let shared = 0
    for (const [name, own] of values) if (theirs.get(name) === own) shared++
    if (shared <= most) continue
    most = shared
    best = variant
  }
  return best
}

/** Pairs of values that turn a property with two values into a toggle: first on, then off. */
const TOGGLE_PAIRS = [
  ['true', 'false'],
  ['yes', 'no'],
  ['on', 'off'],
] as const

export function findToggleValues(values: readonly string[]): { on: string; off: string } | null {
  if (values.length !== 2) return null
  const plain = values.map((value) => value.trim().toLowerCase())
  for (const [on, off] of TOGGLE_PAIRS) {
    const [i, j] = [plain.indexOf(on), plain.indexOf(off)]
    if (i >= 0 && j >= 0) return { on: values[i], off: values[j] }
  }
  return null
}

export type VariantError =
  'PARSE_ERROR' | 'DUPLICATE_STATE_ERROR' | 'MISSING_PROPERTIES_ERROR' | 'TOO_MANY_STATES_ERROR'
/** All errors of variants, the most serious first. */
export const VARIANT_ERRORS: readonly VariantError[] = [
  'PARSE_ERROR',
  'DUPLICATE_STATE_ERROR',
  'MISSING_PROPERTIES_ERROR',
  'TOO_MANY_STATES_ERROR',
]
export const MOST_VARIANTS = 1000

/** Returns the error of each variant in a set, or null for a valid one, in the order of `variants`. */
export function variantErrors(
  variants: readonly VariantLike[],
  setDefs: readonly DefLike[] | undefined,
): (VariantError | null)[] {
  const values = variants.map((variant) => variantValues(variant, setDefs))
  const names = new Set(values.flatMap((each) => [...each.keys()]))
  const keys = values.map((each) => JSON.stringify([...names].map((name) => each.get(name) ?? null)))
  const counts = new Map<string, number>()
  for (const key of keys) counts.set(key, (counts.get(key) ?? 0) + 1)
  return variants.map((variant, i) => {
    if (!parseVariantName(variant.name ?? '')) return 'PARSE_ERROR'
    if (counts.get(keys[i])! > 1) return 'DUPLICATE_STATE_ERROR'
    return values[i].size < names.size ? 'MISSING_PROPERTIES_ERROR' : null
  })
}
