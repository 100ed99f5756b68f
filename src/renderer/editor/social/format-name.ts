import { resolveFormat } from '../../../shared/social/index.ts'
import { brandList } from '../../brands/brands-repository.ts'

/**
 * Returns the English name of a format, or null if it is unknown. Formats that a brand defines are only known when the
 * brands have been loaded.
 */
export const formatName = (formatId: string): string | null =>
  resolveFormat(formatId, brandList.get().brands)?.name ?? null
