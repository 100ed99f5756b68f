import { FONT_STYLE_NAME_BY_WEIGHT } from '../text/styles.ts'
import type { GoogleFamily } from './face.ts'
import { compareByWeight, compareFamilies } from './match.ts'

/**
 * Reads the data of the Google Fonts service. This code runs in the main process, and in pages of the web version,
 * which has no main process.
 */

export interface GoogleFontsUrls {
  /** The URL of the list with all families. */
  catalog: string
  /**
   * The URL of the folder that contains the font files. It has a folder for each licence, with a folder for each
   * family.
   */
  repository: string
  /** The URL for the download of a family. The family's name is appended. */
  downloads: string
  /**
   * The URL of a style sheet with a font that contains only certain characters. The family and the characters are
   * appended as `?family=…&text=…`.
   */
  subset: string
}

export const GOOGLE_FONTS_URLS: GoogleFontsUrls = {
  catalog: 'https://fonts.google.com/metadata/fonts',
  repository: 'https://raw.githubusercontent.com/google/fonts/main',
  downloads: 'https://fonts.google.com/download/list?family=',
  subset: 'https://fonts.googleapis.com/css2',
}

/** Returns the URLs of a mirror of the service, or of a test server. */
export const createMirrorUrls = (baseUrl: string): GoogleFontsUrls => {
  const root = baseUrl.replace(/\/+$/, '')
  return {
    catalog: `${root}/catalog`,
    repository: `${root}/repository`,
    downloads: `${root}/downloads?family=`,
    subset: `${root}/subset`,
  }
}

/** The folders of the repository, one for each licence. Most families are in the first one. */
export const LICENCE_FOLDERS = ['ofl', 'apache', 'ufl'] as const

export function googleStyleName(weight: number, italic: boolean): string {
  const name = FONT_STYLE_NAME_BY_WEIGHT.get(weight) ?? 'Regular'
  if (!italic) return name
  return weight === 400 ? 'Italic' : `${name} Italic`
}

export interface GoogleFace {
  family: string
  variable: boolean
  weight: number
  italic: boolean
}

/**
 * Returns the id of a face. All upright styles of a variable family share one file and therefore one id, and so do all
 * italic ones.
 */
function googleFaceId({ family, variable, weight, italic }: GoogleFace): string {
  return `g:${variable ? 'v' : weight}${italic ? 'i' : ''}:${family}`
}

export function parseGoogleFaceId(id: string): GoogleFace | null {
  const match = /^g:(v|\d+)(i?):([^]+)$/.exec(id)
  if (!match) return null
  const [, kind, slant, family] = match as unknown as [string, string, string, string]
  const variable = kind === 'v'
  return { family, variable, weight: variable ? 400 : Number(kind), italic: slant === 'i' }
}

/** Returns the name of a family's folder. It is used in paths, so everything except letters and digits is removed. */
export const familyFolderName = (family: string): string => family.toLowerCase().replace(/[^a-z0-9]/g, '')

/**
 * Parses a JSON response. Some of the service's responses start with a line that prevents their use as a script, so
 * everything before the first brace is skipped.
 */
export function parseGuardedJson(text: string): unknown {
  const start = text.indexOf('{')
  return start < 0 ? undefined : JSON.parse(text.slice(start))
}

interface RawFamily {
  family?: unknown
  category?: unknown
  popularity?: unknown
  axes?: { tag?: unknown; min?: unknown; max?: unknown; defaultValue?: unknown }[]
  fonts?: Record<string, unknown>
}

export function parseCatalog(text: string): GoogleFamily[] {
  const data = parseGuardedJson(text) as { familyMetadataList?: RawFamily[] } | undefined
  if (!data) throw new Error('google fonts: not a catalog')
  const families: GoogleFamily[] = []
  for (const raw of Array.isArray(data.familyMetadataList) ? data.familyMetadataList : []) {
    const { family, category, popularity } = raw ?? {}
    if (typeof family !== 'string' || !family) continue
    const axes = (Array.isArray(raw.axes) ? raw.axes : [])
      .filter((axis) => typeof axis?.tag === 'string')
      .map(({ tag, min, max, defaultValue }) => ({
        tag: tag as string,
        min: Number(min),
        max: Number(max),
        default: Number(defaultValue),
      }))
    const styles = Object.keys(raw.fonts ?? {})
      .map((key) => /^(\d+)(i?)$/.exec(key))
      .filter((match) => match && FONT_STYLE_NAME_BY_WEIGHT.has(Number(match[1])))
      .map((match) => {
        const [weight, italic] = [Number(match?.[1]), match?.[2] === 'i']
        const id = googleFaceId({ family, variable: axes.length > 0, weight, italic })
        return { style: googleStyleName(weight, italic), weight, italic, id }
      })
      .sort(compareByWeight)
    if (styles.length === 0) continue
    families.push({
      family,
      category: typeof category === 'string' ? category : '',
      popularity: typeof popularity === 'number' ? popularity : 1_000_000,
      axes,
      styles,
    })
  }
  return families.sort((a, b) => compareFamilies(a.family, b.family))
}

/** A font file of a family in the service's repository. */
export interface FamilyFile {
  style: 'normal' | 'italic'
  weight: number
  filename: string
}

/** Returns the font files that a family's METADATA.pb lists. */
export function parseMetadataPb(text: string): FamilyFile[] {
  const files: FamilyFile[] = []
  for (const [, block] of text.matchAll(/^fonts\s*\{([^]*?)^\}/gm)) {
    const quoted = (name: string) =>
      new RegExp(`^[^\\S\\n]*${name}:\\s*"((?:[^"\\\\]|\\\\.)*)"`, 'm').exec(block as string)?.[1]
    const weight = Number(/^[^\S\n]*weight:\s*(\S+)/m.exec(block as string)?.[1])
    const [style, filename] = [quoted('style'), quoted('filename')]
    if (filename && (style === 'normal' || style === 'italic') && Number.isFinite(weight)) {
      files.push({ style, weight, filename })
    }
  }
  return files
}

/**
 * Returns the file for a weight and slant: the variable font if there is one, or else the file with the nearest weight.
 */
export function pickFontFile(
  files: readonly FamilyFile[],
  weight: number,
  italic: boolean,
): FamilyFile | undefined {
  const slanted = files.filter((file) => (file.style === 'italic') === italic)
  const pool = slanted.length > 0 ? slanted : files
  const variable = pool.find((file) => file.filename.includes('['))
  if (variable) return variable
  let best: FamilyFile | undefined
  for (const file of pool) {
    if (!best || Math.abs(file.weight - weight) < Math.abs(best.weight - weight)) best = file
  }
  return best
}

/** Whether a file name contains no path, so that the file can't be written outside its folder. */
export const isNameWithoutPath = (name: string): boolean =>
  name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name)
