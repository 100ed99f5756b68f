import type { NodeRecord, WrittenFields } from '../../../../engine/index.ts'
import type { ChangeInfo, ExitReason } from '../../../shared/design/interaction.ts'
import { valueIn } from '../../../shared/document/index.ts'
import type { NumericInputProps } from '../../design/index.ts'
import { scrubFrom } from '../../design/numbers/stepping.ts'
import type { EditorController } from '../controller/controller.ts'
import { keyOf } from '../controller/hooks.ts'

/**
 * How the panel's fields write. Every section builds on these:
 *
 * - `perLayer(ed, 'Opacity', refs, get, set, clamp)`: all handlers of a `NumericInput` over several layers.
 *   A typed value goes to every layer; an arrow step, a typed rule ("*2") and a scrub start from each layer's own
 *   value, so a field that shows Mixed can still be stepped and scrubbed.
 *
 *       <NumericInput label={t('Opacity')} value={mixedNumber(nodes.map(opacity))} {...perLayer(…)} />
 *
 * - `editEach(ed, label, info, refs, write)`: one value of a gesture; `write(layer)` answers the fields of each.
 *
 * All values of one gesture are one undo step, Escape takes them back. One-shot choices (a menu, a toggle) use
 * `ed.setProps(refs, fields, label)` or `ed.batch(label, write)`. Labels of steps are English and never translated.
 */
export type Fields = WrittenFields

/** The fields that a layer gets; nothing leaves it alone. `start`: the layer as it was when the gesture began. */
export type WriteLayer = (node: NodeRecord, start: NodeRecord) => Fields | null | undefined

export type FieldHandlers = Required<
  Pick<NumericInputProps, 'onChange' | 'onStep' | 'onExpression' | 'onScrubBy' | 'onCancel' | 'onExit'>
>

export const FINAL = (source: ChangeInfo['source']): ChangeInfo => ({ final: true, source })

/** The layers as they are now. */
export const readLayers = (ed: EditorController, refs: readonly string[]): NodeRecord[] =>
  ed.store.readNodes(refs).filter((node) => node !== null)

/** Writes what `write` answers for each layer; those that get the same are written together. */
export function writeEach(
  ed: EditorController,
  refs: readonly string[],
  write: WriteLayer,
  starts?: ReadonlyMap<string, NodeRecord>,
): void {
  const writes: { refs: string[]; fields: Fields }[] = []
  const known = new Map<unknown, (typeof writes)[number]>()
  for (const node of readLayers(ed, refs)) {
    const fields = write(node, starts?.get(node.guid) ?? node)
    if (!fields) continue
    const value = firstValue(fields)
    // places and sizes are objects of each layer's own
    const alike = typeof value === 'object' ? writes.at(-1) : known.get(value)
    if (alike && sameFields(alike.fields, fields)) {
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
  for (const name in fields) return valueIn(fields, name)
}

/** By the values' identity: looking into places and sizes, which mostly differ, costs more than it saves. */
function sameFields(a: Fields, b: Fields): boolean {
  for (const name in a) if (valueIn(a, name) !== valueIn(b, name) || lacks(b, name)) return false
  for (const name in b) if (lacks(a, name)) return false
  return true
}
const lacks = (fields: Fields, name: string) => valueIn(fields, name) === undefined && !(name in fields)

/**
 * What the layers were when a gesture began: each of its values starts from there again, so that a size scrubbed
 * down to nothing comes back as it was. Another field, or other layers, start afresh.
 */
interface Gesture {
  label: string
  layers: string
  starts: ReadonlyMap<string, NodeRecord>
}
const gestures = new WeakMap<EditorController, Gesture>()

/** Nothing for a value that is its whole gesture. */
export function startsOf(
  ed: EditorController,
  label: string,
  info: Pick<ChangeInfo, 'final'>,
  refs: readonly string[],
): Gesture['starts'] | undefined {
  const layers = keyOf(refs)
  let gesture = gestures.get(ed)
  if (gesture && (gesture.label !== label || gesture.layers !== layers)) {
    ed.finishEdit()
    gesture = undefined
  }
  if (info.final) gestures.delete(ed)
  else {
    gesture ??= { label, layers, starts: new Map(readLayers(ed, refs).map((node) => [node.guid, node])) }
    gestures.set(ed, gesture)
  }
  return gesture?.starts
}

export function editEach(
  ed: EditorController,
  label: string,
  info: Pick<ChangeInfo, 'final'>,
  refs: readonly string[],
  write: WriteLayer,
): boolean {
  const starts = startsOf(ed, label, info, refs)
  return ed.edit(label, info, () => writeEach(ed, refs, write, starts))
}

export const cancelScrub = (ed: EditorController): void => {
  gestures.delete(ed)
  ed.cancelEdit()
}

/** The selection changed or a section went away: a gesture that was still open is kept as its step. */
export function endGestures(ed: EditorController): void {
  gestures.delete(ed)
  if (!ed.engine.destroyed) ed.finishEdit()
}

/** Leaving a field by Enter or Escape gives the keys back to the canvas; Tab and a press elsewhere go on. */
export const exitToCanvas =
  (ed: EditorController) =>
  (reason: ExitReason): void => {
    if (reason === 'enter' || reason === 'escape') ed.focusCanvas()
  }

/**
 * Every handler of a number field that stands for several numbers of each layer: `write` applies a rule to each of them,
 * as they were when the gesture began.
 */
export const perNumber = (
  ed: EditorController,
  label: string,
  refs: readonly string[],
  write: (node: NodeRecord, start: NodeRecord, next: (value: number) => number) => Fields | null | undefined,
): FieldHandlers =>
  byRule(ed, (info, next) => void editEach(ed, label, info, refs, (node, start) => write(node, start, next)))

const byRule = (
  ed: EditorController,
  each: (info: ChangeInfo, next: (value: number) => number) => void,
): FieldHandlers => ({
  onChange: (value, info) => each(info, () => value),
  onStep: (delta) => each(FINAL('step'), (value) => value + delta),
  onExpression: (rule, info) => each(info, rule),
  onScrubBy: (offset, info) => each(info, (value) => scrubFrom(value, offset)),
  onCancel: () => cancelScrub(ed),
  onExit: exitToCanvas(ed),
})

/**
 * Each layer's number as a gesture found it. A place on the page depends on the group around the layer, too, and that
 * moves along with the gesture's first value.
 */
const begun = new WeakMap<Gesture['starts'], ReadonlyMap<string, number>>()

function begunNumbers(starts: Gesture['starts'], get: (node: NodeRecord) => number) {
  let numbers = begun.get(starts)
  if (!numbers) {
    numbers = new Map([...starts].map(([id, start]) => [id, get(start)]))
    begun.set(starts, numbers)
  }
  return numbers
}

/** Every handler of a number field over several layers; see the top of this file. */
export function perLayer(
  ed: EditorController,
  label: string,
  refs: readonly string[],
  get: (node: NodeRecord) => number,
  set: (node: NodeRecord, value: number, start: NodeRecord) => Fields | null | undefined,
  clamp: (value: number) => number = (value) => value,
): FieldHandlers {
  return {
    ...byRule(ed, (info, next) => {
      const starts = startsOf(ed, label, info, refs)
      const numbers = starts && begunNumbers(starts, get)
      const write: WriteLayer = (node, start) =>
        set(node, clamp(next(numbers?.get(node.guid) ?? get(start))), start)
      ed.edit(label, info, () => writeEach(ed, refs, write, starts))
    }),
    onChange: (value, info) => void editEach(ed, label, info, refs, (node, start) => set(node, value, start)),
  }
}
