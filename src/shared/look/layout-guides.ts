import type { EngineNodeChange } from '../schema/index.ts'
import { variableIdOfBinding } from '../variables/records.ts'
import { createAliasData } from '../variables/values.ts'

export type LayoutGuide = NonNullable<EngineNodeChange['layoutGrids']>[number]
export type LayoutGuideKind = 'GRID' | 'COLUMNS' | 'ROWS'
/** The numbers of a layout guide that can be bound to a variable. */
export type BindableGuideField = 'numSections' | 'offset' | 'sectionSize' | 'gutterSize'

const GUIDE_COLOR = { r: 1, g: 0, b: 0, a: 0.1 }
/** Default distance by which Shift and an arrow key move layers, in px. It is also the default size of guides. */
const DEFAULT_LARGE_NUDGE = 10

export const guideKind = (guide: LayoutGuide): LayoutGuideKind =>
  guide.pattern === 'STRIPES' ? (guide.axis === 'Y' ? 'ROWS' : 'COLUMNS') : 'GRID'

export function createDefaultLayoutGuide(
  kind: LayoutGuideKind = 'GRID',
  size = DEFAULT_LARGE_NUDGE,
): LayoutGuide {
  const common = { sectionSize: size, color: { ...GUIDE_COLOR }, visible: true, type: 'STRETCH' as const }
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

/** Changes a guide's kind, and keeps its colour and everything else that the new kind also has. */
export function changeGuideKind(guide: LayoutGuide, kind: LayoutGuideKind): LayoutGuide {
  if (guideKind(guide) === kind) return guide
  const fresh = createDefaultLayoutGuide(kind, guide.sectionSize ?? DEFAULT_LARGE_NUDGE)
  return { ...fresh, ...guide, pattern: fresh.pattern, axis: fresh.axis }
}

/** Returns the id of the variable that a guide's number is bound to, or null. */
export const guideVariableId = (guide: LayoutGuide, field: BindableGuideField): string | null =>
  variableIdOfBinding(guide[`${field}Var`] as never)

/**
 * Binds a guide's number to a variable and sets it to `resolvedValue`, the variable's current value. If `variableId` is
 * null, removes the binding.
 */
export function setGuideVariable(
  guide: LayoutGuide,
  field: BindableGuideField,
  variableId: string | null,
  resolvedValue?: unknown,
): LayoutGuide {
  const rest = { ...guide }
  delete rest[`${field}Var`]
  if (!variableId) return rest
  return {
    ...rest,
    ...(typeof resolvedValue === 'number' && { [field]: resolvedValue }),
    [`${field}Var`]: createAliasData('FLOAT', variableId),
  }
}
