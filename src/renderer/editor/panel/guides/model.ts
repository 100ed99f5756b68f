import type { NodeRecord } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { boundVariable } from '../../../../shared/variables/records.ts'
import { aliasData } from '../../../../shared/variables/values.ts'
import type { IconName } from '../../../design/index.ts'

export type Guide = NonNullable<NodeRecord['layoutGrids']>[number]
export type GuideKind = 'GRID' | 'COLUMNS' | 'ROWS'
/** The numbers of a guide that a variable can decide. */
export type GuideNumber = 'numSections' | 'offset' | 'sectionSize' | 'gutterSize'

export const GUIDE_KINDS = [
  { value: 'GRID', label: 'Grid', icon: '24.guide.grid' },
  { value: 'COLUMNS', label: 'Columns', icon: '24.guide.columns' },
  { value: 'ROWS', label: 'Rows', icon: '24.guide.rows' },
] as const satisfies readonly { value: GuideKind; label: string; icon: IconName }[]

const GUIDE_RED = { r: 1, g: 0, b: 0, a: 0.1 }
/** What Shift and an arrow move by until somebody says otherwise. */
const BIG_NUDGE = 10

export const guideKind = (guide: Guide): GuideKind =>
  guide.pattern === 'STRIPES' ? (guide.axis === 'Y' ? 'ROWS' : 'COLUMNS') : 'GRID'

export const guideInfo = (guide: Guide) =>
  GUIDE_KINDS.find(({ value }) => value === guideKind(guide)) ?? GUIDE_KINDS[0]

export function defaultGuide(kind: GuideKind = 'GRID', size = BIG_NUDGE): Guide {
  const common = { sectionSize: size, color: { ...GUIDE_RED }, visible: true, type: 'STRETCH' as const }
  if (kind === 'GRID') return { ...common, pattern: 'GRID', axis: 'X' }
  return {
    ...common,
    pattern: 'STRIPES',
    axis: kind === 'ROWS' ? 'Y' : 'X',
    numSections: 5,
    offset: 0,
    gutterSize: 20,
  }
}

/** The guide as another kind; its colour and what both kinds know stay. */
export function withGuideKind(guide: Guide, kind: GuideKind): Guide {
  if (guideKind(guide) === kind) return guide
  const fresh = defaultGuide(kind, guide.sectionSize ?? BIG_NUDGE)
  return { ...fresh, ...guide, pattern: fresh.pattern, axis: fresh.axis }
}

const short = (value: number | undefined) => String(Math.round((value ?? 0) * 100) / 100)

/** "Grid 10", "5 columns (auto)", "3 rows (48)". */
export function guideLabel(guide: Guide): string {
  const kind = guideKind(guide)
  if (kind === 'GRID') return t('Grid {size}', { size: short(guide.sectionSize) })
  const n = guide.numSections ?? 5
  const size = (guide.type ?? 'STRETCH') === 'STRETCH' ? t('auto') : short(guide.sectionSize)
  return kind === 'ROWS' ? t('{n} rows ({size})', { n, size }) : t('{n} columns ({size})', { n, size })
}

/** The variable behind one number of a guide. */
export const guideVariable = (guide: Guide, field: GuideNumber): string | null =>
  boundVariable(guide[`${field}Var`] as never)

/** Binds a number, which takes the variable's present value; null lets it go. */
export function withGuideVariable(
  guide: Guide,
  field: GuideNumber,
  variable: string | null,
  value?: unknown,
): Guide {
  const rest = { ...guide }
  delete rest[`${field}Var`]
  if (!variable) return rest
  return {
    ...rest,
    ...(typeof value === 'number' && { [field]: value }),
    [`${field}Var`]: aliasData('FLOAT', variable),
  }
}
