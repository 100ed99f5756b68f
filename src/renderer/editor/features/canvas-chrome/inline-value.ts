import { keepImplicitPaddings } from '../../../../shared/document/index.ts'
import type { SpacingField } from '../../../../shared/geometry/spacing.ts'
import type { EditorController } from '../../controller/controller.ts'

const [LEFT, TOP, RIGHT, BOTTOM] = [
  'stackHorizontalPadding',
  'stackVerticalPadding',
  'stackPaddingRight',
  'stackPaddingBottom',
] as const

/** The layer fields that each padding area on the canvas changes. */
const PADDING_FIELDS: Readonly<Record<Exclude<SpacingField, 'GAP'>, readonly string[]>> = {
  PADDING_LEFT: [LEFT],
  PADDING_TOP: [TOP],
  PADDING_RIGHT: [RIGHT],
  PADDING_BOTTOM: [BOTTOM],
  PADDING_HORIZONTAL: [LEFT, RIGHT],
  PADDING_VERTICAL: [TOP, BOTTOM],
  PADDING_ALL: [LEFT, TOP, RIGHT, BOTTOM],
}

/** Sets the gap or padding that the user typed on the canvas. Gaps may be negative, paddings can't. */
export function saveInlineSpacing(
  ed: Pick<EditorController, 'setProps' | 'store'>,
  layerId: string,
  field: string,
  value: number,
): void {
  if (!Number.isFinite(value)) return
  if (field === 'GAP')
    return ed.setProps([layerId], { stackSpacing: value, stackPrimaryAlignItems: 'MIN' }, 'Gap')
  const paddings = Object.hasOwn(PADDING_FIELDS, field)
    ? PADDING_FIELDS[field as keyof typeof PADDING_FIELDS]
    : []
  if (paddings.length === 0) return
  const typed = Object.fromEntries(paddings.map((name) => [name, Math.max(0, value)]))
  ed.setProps([layerId], keepImplicitPaddings(ed.store.readNode(layerId) ?? {}, typed), 'Padding')
}
