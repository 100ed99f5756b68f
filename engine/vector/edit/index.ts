/*
 * Connects the editing of paths, gradients and progressive blurs to the engine. A start call looks
 * up the layer, checks that it can be edited, then builds an edit object and makes it the engine's
 * mode. The mode is the only state these calls share: later calls test its class first, so they do
 * nothing when another kind of edit is open. Double clicks and the drawing tools reach the same
 * classes through the hooks set at the end.
 */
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

function createVectorEdit(engine: EngineInstance, layer: Layer): VectorEdit | null {
  // A layer that isn't its own document node gets null here, which `startVectorEdit` reports as
  // E_INVALID.
  if (layer.node !== layer || !isEditableAsPath(layer.node.type)) return null
  const selected = engine.selection
    .map((ref) => engine.doc.node(ref))
    .filter((n): n is DocNode => n !== null && isEditableAsPath(n.type))
  // The selection is edited together only if it includes the given layer. With A and B selected,
  // starting on C edits C alone.
  return new VectorEdit(engine, selected.includes(layer.node) ? sortBackToFront(selected) : [layer.node])
}

/**
 * Whether a layer has an image fill. A double click on such a layer doesn't start path editing, because the user means
 * the image.
 */
const hasImageFill = (layer: Layer): boolean => layer.get('fillPaints').some((paint) => paint.image)

export const editCalls = {
  startVectorEdit(engine, ref) {
    const layer = engine.doc.layer(ref)
    if (!layer) return E_NOT_FOUND
    // Comes after the lookup, so an unknown layer gives E_NOT_FOUND even in a read-only engine.
    if (engine.readOnly) return E_READONLY
    const edit = createVectorEdit(engine, layer)
    if (!edit) return E_INVALID
    engine.setMode(edit)
    // If another edit was open, it has just reported its end. Report the new edit again, so that the interface shows it
    // as active.
    edit.emitStateAndRedraw()
    return OK
  },
  setVectorEditTool(engine, tool) {
    if (engine.mode instanceof VectorEdit) engine.mode.setTool(tool)
  },
  endVectorEdit(engine) {
    if (engine.mode instanceof VectorEdit) engine.mode.exitEditMode()
  },
  letFlow(engine, refs) {
    placePathsInAutoLayout(
      engine,
      refs.flatMap((ref) => engine.doc.node(ref) ?? []),
    )
  },
  startPaintEdit(engine, ref, { paints, index }) {
    const layer = engine.doc.layer(ref)
    if (!layer) return E_NOT_FOUND
    if (engine.readOnly) return E_READONLY
    // The field name is checked first, so `canEdit` only ever receives one of these two paint
    // lists.
    if ((paints !== 'fillPaints' && paints !== 'strokePaints') || !GradientEdit.canEdit(layer, paints, index))
      return E_INVALID
    engine.setMode(new GradientEdit(engine, layer, paints, index))
    return OK
  },
  setPaintEditStop(engine, stop) {
    if (engine.mode instanceof GradientEdit) engine.mode.setStop(stop)
  },
  endPaintEdit(engine) {
    // Ends both gradient and blur edits. An open path edit stays.
    if (engine.mode instanceof GradientEdit || engine.mode instanceof ProgressiveBlurEdit)
      engine.setMode(null)
  },
  startBlurEdit(engine, ref, index) {
    const layer = engine.doc.layer(ref)
    if (!layer) return E_NOT_FOUND
    if (engine.readOnly) return E_READONLY
    if (!ProgressiveBlurEdit.canEdit(layer, index)) return E_INVALID
    engine.setMode(new ProgressiveBlurEdit(engine, layer, index))
    return OK
  },
  setBlurEditHandle(engine, handle) {
    if (engine.mode instanceof ProgressiveBlurEdit) engine.mode.selectHandle(handle)
  },
  setDrawToolSettings(engine, given) {
    setDrawSettings(engine, given)
    return OK
  },
} satisfies Hooks['calls']

export function installVectorEditing(hooks: Hooks): void {
  installPointCommands(hooks)
  installSimplifyAndOffset(hooks)
  // Keep the earlier handler before replacing it. It is asked first, and path editing is tried
  // only when it returns null or undefined.
  const others = hooks.edit
  hooks.edit = (it, layer, at) =>
    others(it, layer, at) ?? (at && hasImageFill(layer) ? null : createVectorEdit(it, layer))
  // Starts without any layer, unlike the edits created above.
  hooks.tools.PEN = (it) => new VectorEdit(it, []).withTool('PEN')
  hooks.tools.PENCIL = (it) => new Freehand(it, 'PENCIL')
  hooks.tools.BRUSH = (it) => new Freehand(it, 'BRUSH')
  Object.assign(hooks.calls, editCalls)
}
