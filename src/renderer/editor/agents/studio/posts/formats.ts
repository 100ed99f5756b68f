import type { StudioBrief } from '../../../../../shared/agents/briefs.ts'
import { type Brand, defaultFormats } from '../../../../../shared/brands/records.ts'
import {
  brandFormatId,
  formatById,
  nearestFormat,
  SOCIAL_DEFAULT_FORMATS,
} from '../../../../../shared/social/index.ts'

type Format = StudioBrief['formats'][number]

const USUAL = ['post', 'story']

/**
 * The formats that were asked for by id or by name, in that order; those that nobody knows are passed over. A board's own
 * formats, or the brand's, when none is left.
 */
export function formatsFor(brand: Brand, ids: readonly string[], social: boolean): Format[] {
  const usual = defaultFormats()
  const own = brand.formats.length > 0 ? brand.formats : usual
  const asked = ids.flatMap((id): Format[] => {
    const name = id.trim().toLowerCase()
    const found =
      formatById(id.trim()) ??
      own.find((format) => brandFormatId(brand.id, format.id) === id.trim()) ??
      own.find((format) => format.id === id.trim() || format.name.toLowerCase() === name) ??
      usual.find((format) => format.id === name)
    return found ? [found] : []
  })
  if (asked.length > 0) return asked
  if (social) return SOCIAL_DEFAULT_FORMATS.flatMap((id) => formatById(id) ?? [])
  const named = USUAL.flatMap((id) => own.find((format) => format.id === id) ?? [])
  return named.length > 0 ? named : own.slice(0, 2)
}

/** As a post's record names it. One that a brand lacks is the catalogue's of that size. */
export function postFormatId(brand: Brand, { id, width, height }: Format): string {
  if (formatById(id)) return id
  if (brand.formats.some((format) => format.id === id)) return brandFormatId(brand.id, id)
  return nearestFormat(width, height)?.id ?? id
}
