import { resolveFormat } from '../../../shared/social/index.ts'
import { brandList } from '../../brands/repo.ts'

/** In English; a brand's own format is known once the brands were read. */
export const formatName = (formatId: string): string | null =>
  resolveFormat(formatId, brandList.get().brands)?.name ?? null
