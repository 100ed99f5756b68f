/*
 * Loads the list of font families and narrows it down for the font picker. The hook fetches the
 * list when a component mounts and whenever the font service reports a change, and keeps the
 * latest result for components that mount later. Filtering first removes families that the picker
 * hides, then applies the chosen filter, then the search words. Names are compared in lower case,
 * so sets and maps of names passed in must have lower-case keys.
 */
import { useEffect, useState } from 'react'
import { type FontFamilyGroup, normalizeStyleName } from '../../../../shared/fonts/match.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../../shared/store/index.ts'
import type { MenuEntry } from '../../../design/index.ts'
import { fonts } from '../../fonts/index.ts'

export type FontFamilyEntry = FontFamilyGroup
export interface FontName {
  family: string
  style: string
  /**
   * Whether the user chose only a family. Texts then keep their styles, or get the closest ones that the family has.
   */
  nearest?: boolean
}
/** Names of the font families in a file, in lower case. A map also says how often each family is used. */
export type FileFamilies = ReadonlySet<string> | ReadonlyMap<string, number>

/**
 * Shared by all users of the hook, so that a newly mounted one starts with the last loaded list
 * instead of null.
 */
let lastFamilies: FontFamilyEntry[] | null = null

/** Returns all available font families, or null until they have been loaded. */
export function useFontFamilies(): FontFamilyEntry[] | null {
  const [list, setList] = useState(lastFamilies)
  useEffect(() => {
    let alive = true
    // A failed load is ignored and leaves the earlier list in place. A result that arrives after
    // unmounting still updates the shared list, but not the state of the component.
    const load = () => {
      fonts.listFamilies().then(
        (families) => {
          lastFamilies = families
          if (alive) setList(families)
        },
        () => {},
      )
    }
    load()
    const off = fonts.onListChange(load)
    return () => {
      alive = false
      off()
    }
  }, [])
  return list
}

export const ALL_FONTS = 'all'
export const FONT_FILTERS = [
  { value: ALL_FONTS, label: 'All fonts' },
  { value: 'file', label: 'In this file' },
  { value: 'popular', label: 'Popular' },
  { value: 'google', label: 'Google Fonts' },
  { value: 'variable', label: 'Variable' },
  { value: 'org', label: 'Shared fonts' },
  { value: 'uploaded', label: 'Uploaded by you' },
  { value: 'installed', label: 'Installed by you' },
] as const
export type FontFilter = (typeof FONT_FILTERS)[number]['value']

/**
 * The organization's entry needs a name, and the uploaded and installed fonts appear unless local
 * is explicitly false. If none of them remain, the last separator is left out too.
 */
export function fontFilterMenuEntries(
  orgName: string | null = null,
  opts: { local?: boolean } = {},
): MenuEntry[] {
  const entry = (value: FontFilter, label?: string): MenuEntry => ({
    id: value,
    label: label ?? t(FONT_FILTERS.find((filter) => filter.value === value)?.label ?? value),
  })
  const tail = [
    ...(orgName ? [entry('org', t('Used at {org}', { org: orgName }))] : []),
    ...(opts.local === false ? [] : [entry('uploaded'), entry('installed')]),
  ]
  const head: MenuEntry[] = [
    entry(ALL_FONTS),
    '-',
    entry('file'),
    '-',
    entry('popular'),
    entry('google'),
    entry('variable'),
  ]
  return tail.length > 0 ? [...head, '-', ...tail] : head
}

/**
 * Families of the online catalogue that the font picker doesn't offer, because they contain icons, placeholders or
 * other symbols instead of letters.
 */
const HIDDEN_CATALOGUE_FONTS: ReadonlySet<string> = new Set([
  'adobe blank',
  'flow block',
  'flow circular',
  'flow rounded',
  'material icons',
  'material icons outlined',
  'material icons round',
  'material icons sharp',
  'material icons two tone',
  'redacted',
  'redacted script',
])
/**
 * Families that the online catalogue contains, but that users know as system fonts. The filter for the catalogue leaves
 * them out.
 */
const KNOWN_SYSTEM_FONTS: ReadonlySet<string> = new Set([
  'arial',
  'courier new',
  'georgia',
  'times new roman',
  'verdana',
])
/**
 * The only families starting with "playwrite " that the picker offers from the catalogue.
 */
const SHOWN_PLAYWRITE = new Set(['playwrite us modern', 'playwrite us trad'])

/**
 * Families without styles are hidden whatever their source. The rules about names apply only to
 * the online catalogue, so an installed font with the same name stays visible.
 */
export function isShownInFontPicker({ family, styles, source }: FontFamilyEntry): boolean {
  if (styles.length === 0) return false
  if (source !== 'google') return true
  const name = family.toLowerCase()
  if (HIDDEN_CATALOGUE_FONTS.has(name) || name.endsWith('charted')) return false
  return !name.startsWith('playwrite ') || SHOWN_PLAYWRITE.has(name)
}

const POPULAR_COUNT = 100

/** Returns the lower-case names of the most popular families and of the families that come with the application. */
function popularFamilyNames(families: readonly FontFamilyEntry[]): ReadonlySet<string> {
  // A lower number means more popular, so 1 comes before 7. Filtering makes a new array, which
  // keeps the sort from reordering the caller's list.
  const ranked = families
    .filter(({ popularity }) => popularity !== undefined)
    .sort((a, b) => (a.popularity ?? 0) - (b.popularity ?? 0))
    .slice(0, POPULAR_COUNT)
  // Bundled families come on top of the ranked ones and don't use up their limit. The set merges
  // those that are in both.
  const own = families.filter(({ source }) => source === 'bundled')
  return new Set([...own, ...ranked].map(({ family }) => family.toLowerCase()))
}

/**
 * Each run of characters other than letters, digits and dots becomes one space, so a hyphen
 * separates words just as a space does. Dots stay.
 */
const fold = (text: string): string =>
  normalizeForSearch(text)
    .replace(/[^\p{L}\p{N}.]+/gu, ' ')
    .trim()
/**
 * Splitting an empty text gives one empty word. Removing it makes a blank query count as no
 * search.
 */
const searchTokens = (query: string): string[] => fold(query).split(' ').filter(Boolean)

export function filterFamilies(
  families: readonly FontFamilyEntry[],
  filter: string,
  query: string,
  documentFamilies: FileFamilies = new Set(),
): FontFamilyEntry[] {
  const listed = families.filter(isShownInFontPicker)
  const name = ({ family }: FontFamilyEntry) => family.toLowerCase()
  // The function is declared further down, but it reads the two constants above, so it can't be
  // called before them.
  const filtered = filteredBy()
  const words = searchTokens(query)
  const [first] = words
  // Without search words the order of the filter stands, and families starting with a dot are
  // still included. Only a search drops them.
  if (!first) return [...filtered]
  const found = filtered
    .filter(({ family }) => !family.startsWith('.'))
    .map((entry) => ({ entry, folded: fold(entry.family) }))
    .filter(({ folded }) => words.every((word) => folded.includes(word)))
  // Every word must occur somewhere in the name, in any order, but only the first one decides the
  // ranking. For "sans open", Open Sans is found but comes after names that begin with "sans".
  // Within both groups the filtered order is kept.
  const begins = found.filter(({ folded }) => folded.startsWith(first))
  const others = found.filter(({ folded }) => !folded.startsWith(first))
  return [...begins, ...others].map(({ entry }) => entry)

  function filteredBy(): FontFamilyEntry[] {
    switch (filter) {
      case 'file': {
        const used = listed.filter((entry) => documentFamilies.has(name(entry)))
        // Only a map has counts to sort by, with the most used family first. A plain set keeps the
        // order of the list.
        if (!(documentFamilies instanceof Map)) return used
        return used.sort(
          (a, b) => (documentFamilies.get(name(b)) ?? 0) - (documentFamilies.get(name(a)) ?? 0),
        )
      }
      case 'popular': {
        const popular = popularFamilyNames(listed)
        return listed.filter((entry) => popular.has(name(entry)))
      }
      case 'installed':
        return listed.filter(({ source }) => source === 'local')
      case 'google':
        return listed.filter((entry) => entry.source === 'google' && !KNOWN_SYSTEM_FONTS.has(name(entry)))
      case 'variable':
        // The check of the length is needed because every() is true for an empty list, which would
        // count families without faces as variable.
        return listed.filter(({ faces }) => faces.length > 0 && faces.every((face) => face.variable))
      case 'org':
        return listed.filter(({ source }) => source === 'shared')
      case 'uploaded':
        return []
    }
    // An unknown filter, like the one for all fonts, ends up here and leaves the list as it is.
    return listed
  }
}

/**
 * Gives undefined both for a list that hasn't loaded yet and for a family that isn't in it.
 */
export const findFamily = (list: readonly FontFamilyEntry[] | null, family: string) =>
  list?.find((entry) => entry.family.toLowerCase() === family.toLowerCase())

/**
 * Both names are normalized, so spellings that normalize to the same text count as one style.
 */
export const hasFontStyle = ({ styles }: FontFamilyEntry, style: string): boolean =>
  styles.some((each) => normalizeStyleName(each) === normalizeStyleName(style))
