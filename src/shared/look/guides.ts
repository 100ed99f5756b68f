import type { EngineNodeChange } from '../schema/index.ts'
import { boundVariable } from '../variables/records.ts'
import { aliasData } from '../variables/values.ts'

export type Guide = NonNullable<EngineNodeChange['layoutGrids']>[number]
export type GuideKind = 'GRID' | 'COLUMNS' | 'ROWS'
/** The numbers of a guide that a variable can decide. */
export type GuideNumber = 'numSections' | 'offset' | 'sectionSize' | 'gutterSize'

const GUIDE_RED = { r: 1, g: 0, b: 0, a: 0.1 }
/** What Shift and an arrow move by until somebody says otherwise. */
const BIG_NUDGE = 10

export const guideKind = (guide: Guide): GuideKind =>
  guide.pattern === 'STRIPES' ? (guide.axis === 'Y' ? 'ROWS' : 'COLUMNS') : 'GRID'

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
