/*
 * Lists the kinds of layout guide with their labels and icons, and words a guide as a short
 * translated text in which unset fields get default values.
 */
import { t } from '../../../../shared/i18n/index.ts'
import { guideKind, type LayoutGuide, type LayoutGuideKind } from '../../../../shared/look/layout-guides.ts'
import type { IconName } from '../../../design/index.ts'

export const GUIDE_KINDS = [
  { value: 'GRID', label: 'Grid', icon: '24.guide.grid' },
  { value: 'COLUMNS', label: 'Columns', icon: '24.guide.columns' },
  { value: 'ROWS', label: 'Rows', icon: '24.guide.rows' },
] as const satisfies readonly { value: LayoutGuideKind; label: string; icon: IconName }[]

export const guideKindInfo = (guide: LayoutGuide) =>
  GUIDE_KINDS.find(({ value }) => value === guideKind(guide)) ?? GUIDE_KINDS[0]

/**
 * Rounds to at most two decimals and shows an unset number as 0, so 33.3333 becomes "33.33".
 */
const formatShort = (value: number | undefined) => String(Math.round((value ?? 0) * 100) / 100)

/** Describes a layout guide in a few words, for example "Grid 10", "5 columns (auto)" or "3 rows (48)". */
export function describeGuide(guide: LayoutGuide): string {
  const kind = guideKind(guide)
  if (kind === 'GRID') return t('Grid {size}', { size: formatShort(guide.sectionSize) })
  const n = guide.numSections ?? 5
  // An unset type counts as STRETCH, so a COLUMNS guide with no other fields set reads "5 columns
  // (auto)".
  const size = (guide.type ?? 'STRETCH') === 'STRETCH' ? t('auto') : formatShort(guide.sectionSize)
  return kind === 'ROWS' ? t('{n} rows ({size})', { n, size }) : t('{n} columns ({size})', { n, size })
}
