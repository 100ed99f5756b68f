import type { NodeRecord } from '../../../../../engine/index.ts'
import { type ChangeInfo, isMixed } from '../../../../shared/design/interaction.ts'
import type { PickerPaint } from '../../../../shared/design/paint.ts'
import { isFrame } from '../../../../shared/document/kinds.ts'
import { boundStops } from '../../../../shared/look/bound-stops.ts'
import { BLACK, GREY, WHITE } from '../../../../shared/look/new-layers.ts'
import { DEFAULTS } from '../../../../shared/schema/index.ts'
import { sameData } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import { fromPicker, isGradientType, type Paint, toPicker } from '../../images/paints.ts'
import { sameBound, setBoundList } from '../given.ts'
import { common } from '../mixed.ts'
import type { PaintField } from '../variables/bind.ts'

/** What a list of fills or strokes gains by its plus button. */
export function newPaint(field: PaintField, nodes: readonly NodeRecord[], existing: number): Paint {
  if (existing > 0) return { ...BLACK, opacity: 0.2 }
  if (field === 'strokePaints') return BLACK
  return nodes.length > 0 && nodes.every(isFrame) ? WHITE : GREY
}

/** Whether two colours differ by their alpha at most, of which pickers know nothing: they show a paint's opacity. */
export const isSameRgb = (a: Paint['color'], b: Paint['color']): boolean =>
  !!a && !!b && sameData({ ...a, a: 1 }, { ...b, a: 1 })

/** The picker's paint in the document's form. What was chosen by hand isn't a variable's any more. */
export function editedPaint(base: Paint, next: PickerPaint): Paint {
  const told = toPicker(base)
  const paint = fromPicker(base, next)
  const isColorLeft = next.type === 'SOLID' && told.type === 'SOLID' && isSameRgb(paint.color, told.color)
  // shown as a plain colour, which it becomes once somebody chooses that
  if (base.type === 'CUSTOM' && isColorLeft && !sameData(next, told))
    return { ...base, opacity: paint.opacity, blendMode: paint.blendMode }
  // that of a variable may let something through by itself
  if (isColorLeft && base.type === 'SOLID' && base.color) paint.color = base.color
  if (!sameData(paint.color, base.color) || paint.type !== 'SOLID') delete paint.colorVar
  if (paint.opacity !== base.opacity) delete paint.opacityVar
  const stopsVar = isGradientType(paint.type) && boundStops(base, paint.stops ?? [])
  if (stopsVar) paint.stopsVar = stopsVar
  else delete paint.stopsVar
  return paint
}

export const FINAL_PICK: ChangeInfo = { final: true, source: 'pick' }

export function writePaints(
  ed: EditorController,
  refs: readonly string[],
  field: PaintField,
  paints: readonly Paint[],
  label: string,
  info: Pick<ChangeInfo, 'final'> = FINAL_PICK,
): void {
  ed.edit(label, info, () => setBoundList(ed, refs, field, paints))
}

const NONE: readonly Paint[] = []
export const paintsOf = (node: NodeRecord, field: PaintField): readonly Paint[] => node[field] ?? NONE

const whole = (paint: Paint): Paint => ({ ...DEFAULTS.Paint, ...paint })

/** Whoever writes a paint may leave out what is usual. */
const samePaints = (a: readonly Paint[], b: readonly Paint[]): boolean =>
  sameData(a, b) || sameBound(a.map(whole), b.map(whole))

/** The paints that all layers share, null when they differ. */
export function sharedPaints(nodes: readonly NodeRecord[], field: PaintField): readonly Paint[] | null {
  const shared = common(nodes, (node) => paintsOf(node, field), samePaints)
  return isMixed(shared) ? null : (shared ?? [])
}
