/** What the features of fonts are called in the panel, in its order; the numbered sets follow. */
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

/** Fonts apply these unless a text says otherwise. */
const USUALLY_ON: ReadonlySet<string> = new Set(['liga', 'calt', 'kern'])
export const onByDefault = (tag: string): boolean => USUALLY_ON.has(tag)

/** Stylistic sets and character variants are numbered by their fonts. */
export const numberedFeatures = (tags: readonly string[]): string[] =>
  [...new Set(tags)].filter((tag) => /^(ss|cv)\d\d$/.test(tag)).sort()

/** As documents name a feature. */
const featureName = (tag: string): string => tag.toUpperCase()

export interface FeatureLists {
  toggledOnOTFeatures: string[]
  toggledOffOTFeatures: string[]
}

type Toggled = Partial<Record<keyof FeatureLists, readonly string[]>>

/** Each feature that letters switch by themselves, under a key of its own: others may differ between the words. */
export const featureKeys = ({
  toggledOnOTFeatures,
  toggledOffOTFeatures,
}: Toggled): Record<string, boolean> =>
  Object.fromEntries([
    ...(toggledOffOTFeatures ?? []).map((name) => [`feature:${name}`, false]),
    ...(toggledOnOTFeatures ?? []).map((name) => [`feature:${name}`, true]),
  ])

export const featureKey = (tag: string): string => `feature:${featureName(tag)}`

/** The lists with one feature switched; what a font does by itself stands in neither. */
export function switched(
  tag: string,
  value: boolean,
  byDefault: boolean,
  on: readonly string[],
  off: readonly string[],
): FeatureLists {
  const name = featureName(tag)
  const without = (list: readonly string[]) => list.filter((each) => each !== name)
  const lists = { on: without(on), off: without(off) }
  if (value !== byDefault) lists[value ? 'on' : 'off'].push(name)
  // empty lists, too: words without one go by that of their text
  return { toggledOnOTFeatures: lists.on, toggledOffOTFeatures: lists.off }
}
