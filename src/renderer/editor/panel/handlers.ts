import type { NodeRecord } from '../../../../engine/index.ts'
import type { ChangeInfo, ExitReason } from '../../../shared/design/interaction.ts'
import type { NumericInputProps } from '../../design/index.ts'
import { scrubFrom } from '../../design/numbers/stepping.ts'
import type { EditorController } from '../controller/controller.ts'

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
 * - `scrubEach`: a scrub whose values are no plain numbers, such as paddings.
 *
 * All values of one gesture are one undo step, Escape takes them back. One-shot choices (a menu, a toggle) use
 * `ed.setProps(refs, fields, label)` or `ed.batch(label, write)`. Labels of steps are English and never translated.
 */
export type Fields = Record<string, unknown>

/** The fields that a layer gets; nothing leaves it alone. */
export type WriteLayer = (node: NodeRecord) => Fields | null | undefined

export type FieldHandlers = Required<
  Pick<NumericInputProps, 'onChange' | 'onStep' | 'onExpression' | 'onScrubBy' | 'onCancel' | 'onExit'>
>

export const FINAL = (source: ChangeInfo['source']): ChangeInfo => ({ final: true, source })

/** The layers as they are now. */
export const readLayers = (ed: EditorController, refs: readonly string[]): NodeRecord[] =>
  ed.store.readNodes(refs).filter((node) => node !== null)

/** Writes what `write` answers for each layer; layers that get the same are written together. */
export function writeEach(ed: EditorController, refs: readonly string[], write: WriteLayer): void {
  const groups = new Map<string, { refs: string[]; fields: Fields }>()
  for (const node of readLayers(ed, refs)) {
    const fields = write(node)
    if (!fields) continue
    const key = JSON.stringify(fields, keepAbsent)
    const group = groups.get(key)
    if (group) group.refs.push(node.guid)
    else groups.set(key, { refs: [node.guid], fields })
  }
  if (groups.size > 0) ed.engine.setEach([...groups.values()])
}

/** Without this, an absent field would count as equal to one that isn't named. */
const keepAbsent = (_: string, value: unknown) => (value === undefined ? '\0absent' : value)

export function editEach(
  ed: EditorController,
  label: string,
  info: Pick<ChangeInfo, 'final'>,
  refs: readonly string[],
  write: WriteLayer,
): boolean {
  return ed.edit(label, info, () => writeEach(ed, refs, write))
}

/** What the layers were when a scrub began. Another field, or other layers, start afresh. */
interface Scrub {
  key: string
  starts: Map<string, unknown>
}
const scrubs = new WeakMap<EditorController, Scrub>()

export const cancelScrub = (ed: EditorController): void => {
  scrubs.delete(ed)
  ed.cancelEdit()
}

/** One value of a scrub: `write` gets each layer with what `read` said of it when the scrub began. */
export function scrubEach<Value>(
  ed: EditorController,
  label: string,
  info: Pick<ChangeInfo, 'final'>,
  refs: readonly string[],
  read: (node: NodeRecord) => Value,
  write: (node: NodeRecord, start: Value) => Fields | null | undefined,
): boolean {
  const key = `${label}\0${refs.join()}`
  let scrub = scrubs.get(ed)
  if (scrub?.key !== key) {
    ed.finishEdit()
    scrub = { key, starts: new Map(readLayers(ed, refs).map((node) => [node.guid, read(node)])) }
    scrubs.set(ed, scrub)
  }
  const { starts } = scrub
  if (info.final) scrubs.delete(ed)
  return editEach(ed, label, info, refs, (node) =>
    write(node, starts.has(node.guid) ? (starts.get(node.guid) as Value) : read(node)),
  )
}

/** The selection changed or a section went away: a gesture that was still open is kept as its step. */
export function endGestures(ed: EditorController): void {
  scrubs.delete(ed)
  if (!ed.engine.destroyed) ed.finishEdit()
}

/** Leaving a field by Enter or Escape gives the keys back to the canvas; Tab and a press elsewhere go on. */
export const exitToCanvas =
  (ed: EditorController) =>
  (reason: ExitReason): void => {
    if (reason === 'enter' || reason === 'escape') ed.focusCanvas()
  }

/** Every handler of a number field over several layers; see the top of this file. */
export function perLayer(
  ed: EditorController,
  label: string,
  refs: readonly string[],
  get: (node: NodeRecord) => number,
  set: (node: NodeRecord, value: number) => Fields | null | undefined,
  clamp: (value: number) => number = (value) => value,
): FieldHandlers {
  const each = (info: ChangeInfo, next: (value: number) => number) =>
    editEach(ed, label, info, refs, (node) => set(node, clamp(next(get(node)))))
  return {
    onChange: (value, info) => void editEach(ed, label, info, refs, (node) => set(node, value)),
    onStep: (delta) => void each(FINAL('step'), (value) => value + delta),
    onExpression: (rule, info) => void each(info, rule),
    onScrubBy: (offset, info) =>
      void scrubEach(ed, label, info, refs, get, (node, start) => set(node, clamp(scrubFrom(start, offset)))),
    onCancel: () => cancelScrub(ed),
    onExit: exitToCanvas(ed),
  }
}
