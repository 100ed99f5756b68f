import { FORMAT_ENTRIES, type FormatEntry, PREFERRED_PLATFORMS } from './format-catalogue.ts'

export interface SocialFormat extends FormatEntry {
  /** "first" if the format's platform is one of the `PREFERRED_PLATFORMS`, otherwise "catalogue". */
  tier: 'first' | 'catalogue'
}
/** A post format that a brand defines itself. It only has a name and a size, without a platform's limits. */
export interface BrandFormat {
  id: string
  name: string
  width: number
  height: number
}
export interface HasFormats {
  id: string
  formats: readonly BrandFormat[]
}

export const SOCIAL_FORMATS: readonly SocialFormat[] = FORMAT_ENTRIES.map((entry) => ({
  ...entry,
  tier: PREFERRED_PLATFORMS.includes(entry.platform) ? 'first' : 'catalogue',
}))
const BY_ID = new Map(SOCIAL_FORMATS.map((format) => [format.id, format]))
/** Index of each format in the catalogue, by the format's id. */
const RANK = new Map(SOCIAL_FORMATS.map(({ id }, at) => [id, at]))

export const findFormat = (id: string | null | undefined): SocialFormat | null => BY_ID.get(id ?? '') ?? null
export const formatsOfPlatform = (platform: string): SocialFormat[] =>
  SOCIAL_FORMATS.filter((format) => format.platform === platform)
/** Returns a number for sorting formats in the order of the catalogue. Formats that aren't part of it come last. */
export const formatSortIndex = (id: string): number => RANK.get(id) ?? SOCIAL_FORMATS.length

export const brandFormatId = (brandId: string, formatId: string): string => `brand:${brandId}:${formatId}`

export function parseBrandFormatId(id: string): { brandId: string; formatId: string } | null {
  const [, brandId, formatId] = /^brand:([^:]+):(.+)$/s.exec(id) ?? []
  return brandId && formatId ? { brandId, formatId } : null
}

/**
 * Returns the format with this id, or null. Formats that a brand defines are only found if `brands` contains that
 * brand.
 */
export function resolveFormat(
  id: string,
  brands?: readonly HasFormats[] | null,
): SocialFormat | BrandFormat | null {
  const own = parseBrandFormatId(id)
  if (!own) return findFormat(id)
  const brand = brands?.find((each) => each.id === own.brandId)
  return brand?.formats.find((each) => each.id === own.formatId) ?? null
}

/**
 * Returns the format with the most similar aspect ratio. If several have nearly the same ratio, the one with the most
 * similar size is chosen.
 */
export function nearestFormat(width: number, height: number, platform?: string): SocialFormat | null {
  if (!(width > 0 && height > 0)) return null
  const pool = platform ? formatsOfPlatform(platform) : SOCIAL_FORMATS
  const same = pool.find((format) => format.width === width && format.height === height)
  if (same) return same
  const score = (format: SocialFormat) =>
    Math.abs(Math.log(format.width / format.height) - Math.log(width / height)) * 1e6 +
    Math.abs(format.width * format.height - width * height) / 1e6
  let best: SocialFormat | null = null
  for (const format of pool) if (!best || score(format) < score(best)) best = format
  return best
}

/**
 * Returns the catalogue format that determines where the platform's controls cover a post. For a format that a brand
 * defines, this is a story format of the same size. Returns null if there is none.
 */
export function findPlatformFormat(formatId: string, width: number, height: number): SocialFormat | null {
  if (!parseBrandFormatId(formatId)) return findFormat(formatId)
  const isThis = (format: SocialFormat) =>
    format.kind === 'story' && format.width === width && format.height === height
  return SOCIAL_FORMATS.find(isThis) ?? null
}
