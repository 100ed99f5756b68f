/** OpenType features with their English names, in the order in which the panel lists them. */
export const FEATURES: readonly { tag: string; label: string; group: 'letters' | 'numbers' }[] = [
  { tag: 'liga', label: 'Ligatures', group: 'letters' },
  { tag: 'dlig', label: 'Rare ligatures', group: 'letters' },
  { tag: 'calt', label: 'Contextual alternates', group: 'letters' },
  { tag: 'case', label: 'Case-sensitive forms', group: 'letters' },
  { tag: 'cpsp', label: 'Capital spacing', group: 'letters' },
  { tag: 'salt', label: 'Stylistic alternates', group: 'letters' },
  { tag: 'swsh', label: 'Swashes', group: 'letters' },
  { tag: 'titl', label: 'Titling', group: 'letters' },
  { tag: 'hist', label: 'Historical forms', group: 'letters' },
  { tag: 'kern', label: 'Kerning', group: 'letters' },
  { tag: 'tnum', label: 'Tabular numbers', group: 'numbers' },
  { tag: 'pnum', label: 'Proportional numbers', group: 'numbers' },
  { tag: 'lnum', label: 'Lining numbers', group: 'numbers' },
  { tag: 'onum', label: 'Old-style numbers', group: 'numbers' },
  { tag: 'frac', label: 'Fractions', group: 'numbers' },
  { tag: 'zero', label: 'Slashed zero', group: 'numbers' },
  { tag: 'ordn', label: 'Ordinals', group: 'numbers' },
  { tag: 'sups', label: 'Superscript', group: 'numbers' },
  { tag: 'subs', label: 'Subscript', group: 'numbers' },
]

/** Features that are on unless a text turns them off. */
const DEFAULT_FEATURES: ReadonlySet<string> = new Set(['liga', 'calt', 'kern'])
export const isOnByDefault = (tag: string): boolean => DEFAULT_FEATURES.has(tag)

/** Returns the stylistic sets and character variants among a font's features. They have numbers instead of names. */
export const numberedFeatures = (tags: readonly string[]): string[] =>
  [...new Set(tags)].filter((tag) => /^(ss|cv)\d\d$/.test(tag)).sort()

/** Returns the name of a feature as documents store it. */
const storedFeatureName = (tag: string): string => tag.toUpperCase()

export interface FeatureLists {
  toggledOnOTFeatures: string[]
  toggledOffOTFeatures: string[]
}

type FeatureToggles = Partial<Record<keyof FeatureLists, readonly string[]>>

/**
 * Returns whether each feature is turned on or off in a part of a text, as an object with one key per feature. In this
 * form, the features of several parts can be compared one by one.
 */
export const featureStatesByKey = ({
  toggledOnOTFeatures,
  toggledOffOTFeatures,
}: FeatureToggles): Record<string, boolean> =>
  Object.fromEntries([
    ...(toggledOffOTFeatures ?? []).map((name) => [`feature:${name}`, false]),
    ...(toggledOnOTFeatures ?? []).map((name) => [`feature:${name}`, true]),
  ])

export const featureKey = (tag: string): string => `feature:${storedFeatureName(tag)}`

/**
 * Returns the lists of enabled and disabled features after one of them was switched. A feature that is in its default
 * state is in neither list.
 */
export function featureListsAfterToggle(
  tag: string,
  enabled: boolean,
  enabledByDefault: boolean,
  toggledOn: readonly string[],
  toggledOff: readonly string[],
): FeatureLists {
  const name = storedFeatureName(tag)
  const without = (list: readonly string[]) => list.filter((each) => each !== name)
  const lists = { on: without(toggledOn), off: without(toggledOff) }
  if (enabled !== enabledByDefault) lists[enabled ? 'on' : 'off'].push(name)
  // return empty lists too, because characters without lists of their own use those of the whole text
  return { toggledOnOTFeatures: lists.on, toggledOffOTFeatures: lists.off }
}
