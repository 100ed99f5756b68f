import { compareNames } from '../text-rules.ts'
import type { FileFontScope, FontFaceEntry, GoogleFamily, SharedFontFace } from './face.ts'

/** The font family that is shipped with the application. */
export const BUNDLED_FAMILY = 'Inter'

/**
 * Returns a style's name in a form for comparisons: "Semi Bold", "semi-bold" and "SemiBold" result in the same text.
 */
export const normalizeStyleName = (style: string): string => style.toLowerCase().replace(/[\s_-]/g, '')

const normalizeFamilyName = (family: string): string => family.toLowerCase()

/** Returns a key that identifies a font regardless of how its family and style are spelled. */
export const fontKey = ({ family = '', style = 'Regular' }: { family?: string; style?: string }): string =>
  `${normalizeFamilyName(family)}\n${normalizeStyleName(style)}`

// The order matters, since "extralight" contains "light" and "semibold" contains "bold".
const WEIGHTS: readonly [word: string, weight: number][] = [
  ['extralight', 200],
  ['ultralight', 200],
  ['semibold', 600],
  ['demibold', 600],
  ['extrabold', 800],
  ['ultrabold', 800],
  ['hairline', 100],
  ['thin', 100],
  ['light', 300],
  ['medium', 500],
  ['bold', 700],
  ['heavy', 900],
  ['black', 900],
]

/** Derives the weight and the slant from a style's name, such as "Semi Bold" or "600 Italic". */
export function parseStyleName(style: string): { weight: number; italic: boolean } {
  const key = normalizeStyleName(style)
  const number = Number(/^[1-9]00(?!\d)/.exec(key)?.[0])
  return {
    weight: number || (WEIGHTS.find(([word]) => key.includes(word))?.[1] ?? 400),
    italic: key.includes('italic') || key.includes('oblique'),
  }
}

type WeightAndSlant = { weight: number; italic: boolean }
const distance = (a: WeightAndSlant, b: WeightAndSlant) =>
  Math.abs(a.weight - b.weight) + (a.italic === b.italic ? 0 : 1000)

/** Returns the item with the most similar weight and slant, or undefined if the list is empty. */
function findNearestStyle<T>(
  list: readonly T[],
  wanted: WeightAndSlant,
  lookOf: (item: T) => WeightAndSlant,
): T | undefined {
  let best: T | undefined
  let least = Number.POSITIVE_INFINITY
  for (const item of list) {
    const score = distance(lookOf(item), wanted)
    if (score < least) [best, least] = [item, score]
  }
  return best
}

/**
 * Returns the face for the family and style that a document names. If the family has no such style, the most similar
 * one is returned. Undefined only if the family doesn't exist.
 */
export function matchFace(
  faces: readonly FontFaceEntry[],
  family: string,
  style: string,
): FontFaceEntry | undefined {
  const wanted = normalizeFamilyName(family)
  const candidates = faces.filter((face) => normalizeFamilyName(face.family) === wanted)
  const key = normalizeStyleName(style)
  return (
    candidates.find((face) => normalizeStyleName(face.style) === key) ??
    candidates.find((face) => face.postscriptName && normalizeStyleName(face.postscriptName) === key) ??
    findNearestStyle(candidates, parseStyleName(style), (face) => face)
  )
}

/**
 * Returns the style that is most similar to `wanted`. This keeps a text's style as far as possible when its font family
 * is changed.
 */
export function closestStyleName(styles: readonly string[], wanted: string): string {
  const key = normalizeStyleName(wanted)
  return (
    styles.find((style) => normalizeStyleName(style) === key) ??
    findNearestStyle(styles, parseStyleName(wanted), parseStyleName) ??
    wanted
  )
}

/** Returns the shared faces that a file can use: those of its organisation and of its team. */
export function sharedFacesForFile(
  shared: readonly SharedFontFace[],
  scope: FileFontScope | null | undefined,
): FontFaceEntry[] {
  if (!scope) return []
  return shared
    .filter((face) => face.orgId === scope.orgId && (face.teamId === null || face.teamId === scope.teamId))
    .map((face) => ({
      id: `s:${face.id}`,
      family: face.family,
      style: face.style,
      ...(face.postscriptName ? { postscriptName: face.postscriptName } : {}),
      weight: face.weight,
      italic: face.italic,
      source: 'shared' as const,
      collectionIndex: 0,
      ...(face.variable ? { variable: true } : {}),
      orgId: face.orgId,
      teamId: face.teamId,
    }))
}

/**
 * Combines the faces of all sources in one list. If several sources have the same family, only the first source's faces
 * are used. The order is: installed fonts, the team's, the organisation's, the application's own, Google Fonts.
 */
export function mergeFaces(
  local: readonly FontFaceEntry[],
  bundled: readonly FontFaceEntry[],
  google: readonly GoogleFamily[] = [],
  shared: readonly FontFaceEntry[] = [],
): FontFaceEntry[] {
  const faces = [...local]
  const taken = new Set(local.map((face) => normalizeFamilyName(face.family)))
  const add = (group: readonly FontFaceEntry[]) => {
    const fresh = group.filter((face) => !taken.has(normalizeFamilyName(face.family)))
    faces.push(...fresh)
    for (const face of fresh) taken.add(normalizeFamilyName(face.family))
  }
  add(shared.filter((face) => face.teamId))
  add(shared.filter((face) => !face.teamId))
  add(bundled)
  taken.add(normalizeFamilyName(BUNDLED_FAMILY))
  for (const { family, styles, axes, category, popularity } of google) {
    if (taken.has(normalizeFamilyName(family))) continue
    for (const { id, style, weight, italic } of styles) {
      faces.push({
        id,
        family,
        style,
        weight,
        italic,
        source: 'google',
        collectionIndex: 0,
        variable: axes.length > 0,
        category,
        popularity,
      })
    }
  }
  return faces
}

/** A font family with its styles, as font pickers show it. */
export interface FontFamilyGroup {
  family: string
  styles: string[]
  faces: FontFaceEntry[]
  source: 'google' | 'bundled' | 'shared' | 'local'
  variable: boolean
  category?: string
  popularity?: number
}

/**
 * Compares the names of two families for sorting. The order is the same in every language, so a list doesn't change
 * when the user changes the language.
 */
export const compareFamilies = (a: string, b: string): number =>
  compareNames(a, b) || (a < b ? -1 : a > b ? 1 : 0)

export const compareByWeight = (a: WeightAndSlant, b: WeightAndSlant): number =>
  a.weight - b.weight || Number(a.italic) - Number(b.italic)

export function groupFacesByFamily(faces: readonly FontFaceEntry[]): FontFamilyGroup[] {
  const families = new Map<string, FontFaceEntry[]>()
  for (const face of faces) {
    const list = families.get(face.family)
    if (list) list.push(face)
    else families.set(face.family, [face])
  }
  return [...families]
    .sort(([a], [b]) => compareFamilies(a, b))
    .map(([family, unsorted]) => {
      const sorted = unsorted.sort(compareByWeight)
      const first = sorted[0] as FontFaceEntry
      const { source, category, popularity } = first
      return {
        family,
        styles: [...new Set(sorted.map((face) => face.style))],
        faces: sorted,
        source: source === 'system' || source === 'user' ? 'local' : source,
        variable: sorted.some((face) => face.variable),
        ...(category === undefined ? {} : { category }),
        ...(popularity === undefined ? {} : { popularity }),
      }
    })
}
