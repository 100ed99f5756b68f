import type { DocNode } from '../../doc/node.ts'
import { E_INVALID, E_NOT_FOUND, E_READONLY, OK } from '../../engine.ts'
import type { Hooks } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import { isEditableAsPath, sortBackToFront } from '../target-layers.ts'
import { Freehand, setDrawSettings } from './freehand.ts'
import { GradientEdit } from './gradient.ts'
import { installSimplifyAndOffset } from './path-tool.ts'
import { placePathsInAutoLayout } from './pen.ts'
import { installPointCommands } from './point-commands.ts'
import { ProgressiveBlurEdit } from './progressive-blur.ts'
import { VectorEdit } from './vector-edit.ts'

function createVectorEdit(it: EngineInstance, layer: Layer): VectorEdit | null {
  if (layer.node !== layer || !isEditableAsPath(layer.node.type)) return null
  const selected = it.selection
    .map((ref) => it.doc.node(ref))
    .filter((n): n is DocNode => n !== null && isEditableAsPath(n.type))
  return new VectorEdit(it, selected.includes(layer.node) ? sortBackToFront(selected) : [layer.node])
}

/**
 * Whether a layer has an image fill. Double-clicking such a layer doesn't edit its path, because the user means the
 * image.
 */
const hasImageFill = (layer: Layer): boolean => layer.get('fillPaints').some((paint) => paint.image)

export const editCalls = {
  startVectorEdit(it, ref) {
    const layer = it.doc.layer(ref)
    if (!layer) return E_NOT_FOUND
    if (it.readOnly) return E_READONLY
    const edit = createVectorEdit(it, layer)
    if (!edit) return E_INVALID
    it.setMode(edit)
    // If another edit was open, it has just reported its end. Report the new edit again, so that the interface shows it
    // as active.
    edit.changed()
    return OK
  },
  setVectorEditTool(it, tool) {
    if (it.mode instanceof VectorEdit) it.mode.setTool(tool)
  },
  endVectorEdit(it) {
    if (it.mode instanceof VectorEdit) it.mode.exitEditMode()
  },
  letFlow(it, refs) {
    placePathsInAutoLayout(
      it,
      refs.flatMap((ref) => it.doc.node(ref) ?? []),
    )
  },
  startPaintEdit(it, ref, { paints, index }) {
    const layer = it.doc.layer(ref)
    if (!layer) return E_NOT_FOUND
    if (it.readOnly) return E_READONLY
    if ((paints !== 'fillPaints' && paints !== 'strokePaints') || !GradientEdit.canEdit(layer, paints, index))
      return E_INVALID
    it.setMode(new GradientEdit(it, layer, paints, index))
    return OK
  },
  setPaintEditStop(it, stop) {
    if (it.mode instanceof GradientEdit) it.mode.setStop(stop)
  },
  endPaintEdit(it) {
    if (it.mode instanceof GradientEdit || it.mode instanceof ProgressiveBlurEdit) it.setMode(null)
  },
  startBlurEdit(it, ref, index) {
    const layer = it.doc.layer(ref)
    if (!layer) return E_NOT_FOUND
    if (it.readOnly) return E_READONLY
    if (!ProgressiveBlurEdit.canEdit(layer, index)) return E_INVALID
    it.setMode(new ProgressiveBlurEdit(it, layer, index))
    return OK
  },
  setBlurEditHandle(it, handle) {
    if (it.mode instanceof ProgressiveBlurEdit) it.mode.selectHandle(handle)
  },
  setDrawToolSettings(it, given) {
    setDrawSettings(it, given)
    return OK
  },
} satisfies Hooks['calls']

export function installVectorEditing(hooks: Hooks): void {
  installPointCommands(hooks)
  installSimplifyAndOffset(hooks)
  const others = hooks.edit
  hooks.edit = (it, layer, at) =>
    others(it, layer, at) ?? (at && hasImageFill(layer) ? null : createVectorEdit(it, layer))
  hooks.tools.PEN = (it) => new VectorEdit(it, []).withTool('PEN')
  hooks.tools.PENCIL = (it) => new Freehand(it, 'PENCIL')
  hooks.tools.BRUSH = (it) => new Freehand(it, 'BRUSH')
  Object.assign(hooks.calls, editCalls)
}
