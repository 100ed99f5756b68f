import type { NodeRecord } from '../../../../../engine/index.ts'
import { type ChangeInfo, isMixed } from '../../../../shared/design/interaction.ts'
import type { PickerPaint } from '../../../../shared/design/paint.ts'
import { isFrame } from '../../../../shared/document/layer-kinds.ts'
import { transferStopVariables } from '../../../../shared/look/gradient-stop-variables.ts'
import { BLACK_FILL, GREY_FILL, WHITE_FILL } from '../../../../shared/look/new-layer-defaults.ts'
import { DEFAULTS } from '../../../../shared/schema/index.ts'
import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import { applyPickerPaint, isGradientType, type Paint, toPickerPaint } from '../../images/paints.ts'
import { commonValue } from '../mixed.ts'
import { isSameExceptVariableValues, writeListKeepingVariableValues } from '../variable-values.ts'
import type { PaintField } from '../variables/field-bindings.ts'

/** Returns the paint that the "+" button adds to a list of fills or strokes. */
export function createDefaultPaint(
  field: PaintField,
  nodes: readonly NodeRecord[],
  paintCount: number,
): Paint {
  if (paintCount > 0) return { ...BLACK_FILL, opacity: 0.2 }
  if (field === 'strokePaints') return BLACK_FILL
  return nodes.length > 0 && nodes.every(isFrame) ? WHITE_FILL : GREY_FILL
}

/**
 * Whether two colours are equal apart from their alpha. The colour picker drops the alpha and shows the paint's opacity
 * instead.
 */
export const isSameRgb = (a: Paint['color'], b: Paint['color']): boolean =>
  !!a && !!b && isEquivalentEngineValue({ ...a, a: 1 }, { ...b, a: 1 })

/**
 * Converts a paint from the colour picker to the document's format. `originalPaint` is the paint before the change. If
 * the user changed a value that came from a variable, the variable is detached.
 */
export function paintFromPicker(originalPaint: Paint, pickerPaint: PickerPaint): Paint {
  const shownBefore = toPickerPaint(originalPaint)
  const paint = applyPickerPaint(originalPaint, pickerPaint)
  const isColorLeft =
    pickerPaint.type === 'SOLID' && shownBefore.type === 'SOLID' && isSameRgb(paint.color, shownBefore.color)
  // The picker shows a shader as a solid colour. Keep the shader if the user changed only the opacity or blend mode,
  // and not this colour.
  if (originalPaint.type === 'CUSTOM' && isColorLeft && !isEquivalentEngineValue(pickerPaint, shownBefore))
    return { ...originalPaint, opacity: paint.opacity, blendMode: paint.blendMode }
  // The colour itself is unchanged. Keep the original, because a colour from a variable may have an alpha that the
  // picker dropped.
  if (isColorLeft && originalPaint.type === 'SOLID' && originalPaint.color) paint.color = originalPaint.color
  if (!isEquivalentEngineValue(paint.color, originalPaint.color) || paint.type !== 'SOLID')
    delete paint.colorVar
  if (paint.opacity !== originalPaint.opacity) delete paint.opacityVar
  const stopsVar = isGradientType(paint.type) && transferStopVariables(originalPaint, paint.stops ?? [])
  if (stopsVar) paint.stopsVar = stopsVar
  else delete paint.stopsVar
  return paint
}

export const PICKED_CHANGE: ChangeInfo = { final: true, source: 'pick' }

export function writePaints(
  ed: EditorController,
  layerIds: readonly string[],
  field: PaintField,
  paints: readonly Paint[],
  undoLabel: string,
  info: Pick<ChangeInfo, 'final'> = PICKED_CHANGE,
): void {
  ed.edit(undoLabel, info, () => writeListKeepingVariableValues(ed, layerIds, field, paints))
}

const NONE: readonly Paint[] = []
export const paintsOf = (node: NodeRecord, field: PaintField): readonly Paint[] => node[field] ?? NONE

const withPaintDefaults = (paint: Paint): Paint => ({ ...DEFAULTS.Paint, ...paint })

/** Whether two lists of paints are equal. A missing field counts as its default value. */
const arePaintsEqual = (a: readonly Paint[], b: readonly Paint[]): boolean =>
  isEquivalentEngineValue(a, b) ||
  isSameExceptVariableValues(a.map(withPaintDefaults), b.map(withPaintDefaults))

/** Returns the paints that all layers have in common. Returns null if the layers' paints differ. */
export function commonPaints(nodes: readonly NodeRecord[], field: PaintField): readonly Paint[] | null {
  const shared = commonValue(nodes, (node) => paintsOf(node, field), arePaintsEqual)
  return isMixed(shared) ? null : (shared ?? [])
}
