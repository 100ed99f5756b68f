import type { StudioBrief } from '../../../../../shared/agents/post-briefs.ts'
import { type Brand, defaultFormats } from '../../../../../shared/brands/records.ts'
import {
  brandFormatId,
  findFormat,
  nearestFormat,
  SOCIAL_DEFAULT_FORMATS,
} from '../../../../../shared/social/index.ts'

type Format = StudioBrief['formats'][number]

const DEFAULT_FORMAT_IDS = ['post', 'story']

/**
 * Returns the requested formats in the requested order, found by id or name. Unknown formats are left out. If none is
 * known, returns default formats instead: those of Social files, or else those of the brand.
 */
export function resolveFormats(brand: Brand, idsOrNames: readonly string[], isSocialFile: boolean): Format[] {
  const usual = defaultFormats()
  const own = brand.formats.length > 0 ? brand.formats : usual
  const asked = idsOrNames.flatMap((id): Format[] => {
    const name = id.trim().toLowerCase()
    const found =
      findFormat(id.trim()) ??
      own.find((format) => brandFormatId(brand.id, format.id) === id.trim()) ??
      own.find((format) => format.id === id.trim() || format.name.toLowerCase() === name) ??
      usual.find((format) => format.id === name)
    return found ? [found] : []
  })
  if (asked.length > 0) return asked
  if (isSocialFile) return SOCIAL_DEFAULT_FORMATS.flatMap((id) => findFormat(id) ?? [])
  const named = DEFAULT_FORMAT_IDS.flatMap((id) => own.find((format) => format.id === id) ?? [])
  return named.length > 0 ? named : own.slice(0, 2)
}

/**
 * Returns the id of the format to store in a post. If neither the catalogue nor the brand has the post's format, that
 * is the catalogue's format with the nearest size.
 */
export function formatIdToStore(brand: Brand, { id, width, height }: Format): string {
  if (findFormat(id)) return id
  if (brand.formats.some((format) => format.id === id)) return brandFormatId(brand.id, id)
  return nearestFormat(width, height)?.id ?? id
}
