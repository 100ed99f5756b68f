import type { NodeRecord, WrittenFields } from '../../../../engine/index.ts'
import type { ChangeInfo, ExitReason } from '../../../shared/design/interaction.ts'
import { readField } from '../../../shared/document/index.ts'
import type { NumericInputProps } from '../../design/index.ts'
import { applyScrubOffset } from '../../design/numbers/stepping.ts'
import type { EditorController } from '../controller/controller.ts'
import { idsKey } from '../controller/hooks.ts'

/**
 * Functions with which all sections of the panel change the selected layers. The changes while the user drags or types
 * in a field are a single undo step, and Escape reverts them. The labels of undo steps are in English and are never
 * translated.
 * - `createNumberFieldHandlers` returns the handlers to pass to a `NumericInput` for several layers. A typed value is
 *   written to every layer. Arrow keys, calculations such as "*2" and dragging start from each layer's own value, so
 *   they also work in a field that shows "Mixed".
 * - `editLayers` writes one value of a drag or of typing. It calls a function for each layer, which returns the fields
 *   to change.
 * - `ed.setProps` and `ed.batch` are enough for single choices, such as in a menu.
 */
export type Fields = WrittenFields

/**
 * A function that returns the fields to change in a layer, or null to leave the layer unchanged. `start` is the layer
 * as it was before the user began to drag or type.
 */
export type GetLayerFields = (node: NodeRecord, start: NodeRecord) => Fields | null | undefined

export type FieldHandlers = Required<
  Pick<NumericInputProps, 'onChange' | 'onStep' | 'onExpression' | 'onScrubBy' | 'onCancel' | 'onExit'>
>

export const finalChange = (source: ChangeInfo['source']): ChangeInfo => ({ final: true, source })

/** Returns the current records of the given layers. Layers that no longer exist are left out. */
export const readLayers = (ed: EditorController, refs: readonly string[]): NodeRecord[] =>
  ed.store.readNodes(refs).filter((node) => node !== null)

/**
 * Calls `fieldsFor` for each layer and writes the fields that it returns. Layers that get the same values are grouped,
 * so that thousands of layers are written quickly.
 */
export function writeLayerFields(
  ed: EditorController,
  layerIds: readonly string[],
  fieldsFor: GetLayerFields,
  nodesAtStart?: ReadonlyMap<string, NodeRecord>,
): void {
  const writes: { refs: string[]; fields: Fields }[] = []
  const known = new Map<unknown, (typeof writes)[number]>()
  for (const node of readLayers(ed, layerIds)) {
    const fields = fieldsFor(node, nodesAtStart?.get(node.guid) ?? node)
    if (!fields) continue
    const value = firstValue(fields)
    // Look for a group with the same values. Objects such as transforms usually differ between layers, so they are only
    // compared with the previous group.
    const alike = typeof value === 'object' ? writes.at(-1) : known.get(value)
    if (alike && areFieldsIdentical(alike.fields, fields)) {
      alike.refs.push(node.guid)
      continue
    }
    const next = { refs: [node.guid], fields }
    writes.push(next)
    if (typeof value !== 'object') known.set(value, next)
  }
  if (writes.length > 0) ed.engine.setEach(writes)
}

function firstValue(fields: Fields): unknown {
  for (const name in fields) return readField(fields, name)
}

/**
 * Compares values with `===` and not by their contents. Transforms and sizes mostly differ between layers, so comparing
 * their contents would take more time than it saves.
 */
function areFieldsIdentical(a: Fields, b: Fields): boolean {
  for (const name in a) if (readField(a, name) !== readField(b, name) || isFieldMissing(b, name)) return false
  for (const name in b) if (isFieldMissing(a, name)) return false
  return true
}
const isFieldMissing = (fields: Fields, name: string) =>
  readField(fields, name) === undefined && !(name in fields)

/**
 * A drag, or any other series of changes in one field. `starts` contains the layers as they were when it began. Each
 * new value is calculated from them, so a size that was dragged down to 0 can still grow again. A change in another
 * field or of other layers begins a new gesture.
 */
interface Gesture {
  label: string
  layers: string
  starts: ReadonlyMap<string, NodeRecord>
}
const gestures = new WeakMap<EditorController, Gesture>()

/**
 * Returns the layers as they were when the current gesture began. Returns undefined for a change that is complete at
 * once, such as a click.
 */
export function startOrContinueGesture(
  ed: EditorController,
  undoLabel: string,
  info: Pick<ChangeInfo, 'final'>,
  layerIds: readonly string[],
): Gesture['starts'] | undefined {
  const layers = idsKey(layerIds)
  let gesture = gestures.get(ed)
  if (gesture && (gesture.label !== undoLabel || gesture.layers !== layers)) {
    ed.finishEdit()
    gesture = undefined
  }
  if (info.final) gestures.delete(ed)
  else {
    gesture ??= {
      label: undoLabel,
      layers,
      starts: new Map(readLayers(ed, layerIds).map((node) => [node.guid, node])),
    }
    gestures.set(ed, gesture)
  }
  return gesture?.starts
}

export function editLayers(
  ed: EditorController,
  undoLabel: string,
  info: Pick<ChangeInfo, 'final'>,
  layerIds: readonly string[],
  fieldsFor: GetLayerFields,
): boolean {
  const starts = startOrContinueGesture(ed, undoLabel, info, layerIds)
  return ed.edit(undoLabel, info, () => writeLayerFields(ed, layerIds, fieldsFor, starts))
}

export const cancelScrub = (ed: EditorController): void => {
  gestures.delete(ed)
  ed.cancelEdit()
}

/**
 * Ends the current gesture and keeps its changes as an undo step. Called when the selection changes or a section
 * disappears.
 */
export function endGestures(ed: EditorController): void {
  gestures.delete(ed)
  if (!ed.engine.destroyed) ed.finishEdit()
}

/**
 * Returns a handler that moves the focus to the canvas when the user leaves a field with Enter or Escape. After Tab or
 * a click elsewhere, the browser moves the focus.
 */
export const exitToCanvas =
  (ed: EditorController) =>
  (reason: ExitReason): void => {
    if (reason === 'enter' || reason === 'escape') ed.focusCanvas()
  }

/**
 * Returns all handlers of a field that edits several numbers of each layer at once, such as its four corner radii.
 * `fieldsFor` passes each number of `start` to `next`, which returns the new number.
 */
export const createMultiNumberHandlers = (
  ed: EditorController,
  undoLabel: string,
  layerIds: readonly string[],
  fieldsFor: (
    node: NodeRecord,
    start: NodeRecord,
    next: (value: number) => number,
  ) => Fields | null | undefined,
): FieldHandlers =>
  handlersFromRule(
    ed,
    (info, next) =>
      void editLayers(ed, undoLabel, info, layerIds, (node, start) => fieldsFor(node, start, next)),
  )

const handlersFromRule = (
  ed: EditorController,
  each: (info: ChangeInfo, next: (value: number) => number) => void,
): FieldHandlers => ({
  onChange: (value, info) => each(info, () => value),
  onStep: (delta) => each(finalChange('step'), (value) => value + delta),
  onExpression: (rule, info) => each(info, rule),
  onScrubBy: (offset, info) => each(info, (value) => applyScrubOffset(value, offset)),
  onCancel: () => cancelScrub(ed),
  onExit: exitToCanvas(ed),
})

/**
 * The number that each layer had when a gesture began. It is stored because a position on the page can't be calculated
 * from `start` later: it also depends on the layer's group, which moves as soon as the first value is written.
 */
const numbersAtStart = new WeakMap<Gesture['starts'], ReadonlyMap<string, number>>()

function readNumbersAtStart(nodesAtStart: Gesture['starts'], readNumber: (node: NodeRecord) => number) {
  let numbers = numbersAtStart.get(nodesAtStart)
  if (!numbers) {
    numbers = new Map([...nodesAtStart].map(([id, start]) => [id, readNumber(start)]))
    numbersAtStart.set(nodesAtStart, numbers)
  }
  return numbers
}

/**
 * Returns all handlers of a `NumericInput` that shows one number of several layers. A typed value is written to every
 * layer. Arrow keys, calculations and dragging change each layer's own number.
 */
export function createNumberFieldHandlers(
  ed: EditorController,
  undoLabel: string,
  layerIds: readonly string[],
  readNumber: (node: NodeRecord) => number,
  fieldsFor: (node: NodeRecord, value: number, start: NodeRecord) => Fields | null | undefined,
  clamp: (value: number) => number = (value) => value,
): FieldHandlers {
  return {
    ...handlersFromRule(ed, (info, next) => {
      const starts = startOrContinueGesture(ed, undoLabel, info, layerIds)
      const numbers = starts && readNumbersAtStart(starts, readNumber)
      const write: GetLayerFields = (node, start) =>
        fieldsFor(node, clamp(next(numbers?.get(node.guid) ?? readNumber(start))), start)
      ed.edit(undoLabel, info, () => writeLayerFields(ed, layerIds, write, starts))
    }),
    onChange: (value, info) =>
      void editLayers(ed, undoLabel, info, layerIds, (node, start) => fieldsFor(node, value, start)),
  }
}
