/*
 * Writes a changed colour, gradient or variable to all paints that a list of uses points to. For
 * colours and gradients, `write` reads the current paints inside the edit, lets `changed` build
 * new lists from them and sends these to the engine. Live colour changes with many uses wait in
 * `pending`, which holds at most one timer per editor. Each new colour change and each cancel
 * drops that timer first, so an outdated value can't land later.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import type { PickerPaint } from '../../../../shared/design/paint.ts'
import type { EditorController } from '../../controller/controller.ts'
import { type Paint, toPicker } from '../../images/paints.ts'
import { bindPaint } from '../../variables/binding.ts'
import { editedPaint } from '../paints/edit.ts'
import type { PaintField } from '../variables/bind.ts'
import type { ColorUse } from './gather.ts'

type PaintLists = Map<string, Partial<Record<PaintField, Paint[]>>>
interface Color {
  r: number
  g: number
  b: number
}
export interface ColorChange {
  color?: Color
  opacity?: number
}

/** The changed lists of each layer; a paint that is gone meanwhile is passed over. */
function changed(
  nodes: readonly NodeRecord[],
  uses: readonly ColorUse[],
  next: (paint: Paint) => Paint,
): PaintLists {
  const byId = new Map(nodes.map((node) => [node.guid, node]))
  const lists: PaintLists = new Map()
  for (const { guid, field, index } of uses) {
    const paint = byId.get(guid)?.[field]?.[index]
    if (!paint) continue
    const own = lists.get(guid) ?? {}
    // The first use in a list copies it, and later uses write into that copy. Changes to fills 0
    // and 2 of one layer therefore end up in the same new list, and the list that was read stays
    // unchanged.
    const list = own[field] ?? [...(byId.get(guid)?.[field] ?? [])]
    list[index] = next(paint)
    lists.set(guid, { ...own, [field]: list })
  }
  return lists
}

/**
 * Only the given parts are replaced, so a change of opacity alone keeps the colour. Opacity is
 * compared with undefined so that 0 is written too.
 */
export const recolor = (
  nodes: readonly NodeRecord[],
  uses: readonly ColorUse[],
  next: ColorChange,
): PaintLists =>
  changed(nodes, uses, (paint) => ({
    ...paint,
    ...(next.color && { color: { ...next.color, a: 1 } }),
    ...(next.opacity !== undefined && { opacity: next.opacity }),
  }))

export const regradient = (
  nodes: readonly NodeRecord[],
  uses: readonly ColorUse[],
  next: PickerPaint,
): PaintLists =>
  // each gradient keeps its own place in its layer
  changed(nodes, uses, (paint) => editedPaint(paint, { ...toPicker(paint), ...next }))

const STEP = 'Selection colors'

function write(
  ed: EditorController,
  uses: readonly ColorUse[],
  info: Pick<ChangeInfo, 'final'>,
  lists: (nodes: NodeRecord[]) => PaintLists,
): void {
  ed.edit(STEP, info, () => {
    // A layer has one use per matching paint, so its id can occur several times; the set asks for
    // it once.
    const nodes = ed.engine.readNodes([...new Set(uses.map(({ guid }) => guid))], {
      fields: ['fillPaints', 'strokePaints'],
    })
    // layers that end up with the same paints are written together
    const groups = new Map<string, { refs: string[]; fields: Partial<Record<PaintField, Paint[]>> }>()
    for (const [guid, fields] of lists(nodes)) {
      // Paints count as equal if their JSON text is equal. A hundred layers with the same result
      // become one group with a hundred refs.
      const key = JSON.stringify(fields)
      const group = groups.get(key)
      if (group) group.refs.push(guid)
      else groups.set(key, { refs: [guid], fields })
    }
    if (groups.size > 0) ed.engine.setEach([...groups.values()])
  })
}

/** Up to so many uses follow a drag at once; more wait for a pause in it. */
const SELECTION_COLORS_DEBOUNCE_USES = 300
const DEBOUNCE_MS = 40
const pending = new WeakMap<EditorController, ReturnType<typeof setTimeout>>()

/** A live write that still waits is dropped: after a cancel or another selection it would open a step nobody ends. */
export function dropPendingColor(ed: EditorController): void {
  // With no timer waiting, this gets undefined and does nothing, so callers needn't check first.
  clearTimeout(pending.get(ed))
  pending.delete(ed)
}

export function writeSelectionColor(
  ed: EditorController,
  uses: readonly ColorUse[],
  change: ColorChange,
  info: Pick<ChangeInfo, 'final'>,
): void {
  dropPendingColor(ed)
  const run = () => write(ed, uses, info, (nodes) => recolor(nodes, uses, change))
  // A final change is written at once, however many uses it has. A live one with 300 uses is too,
  // but with 301 it waits 40 ms, and the next change replaces it if it comes sooner.
  if (info.final || uses.length <= SELECTION_COLORS_DEBOUNCE_USES) return run()
  pending.set(
    ed,
    setTimeout(() => {
      // The entry is removed first because this timer has already fired. The engine may have been
      // destroyed during the wait, so that is checked before writing.
      pending.delete(ed)
      if (!ed.engine.destroyed) run()
    }, DEBOUNCE_MS),
  )
}

export const writeGradientUses = (
  ed: EditorController,
  uses: readonly ColorUse[],
  paint: PickerPaint,
  info: Pick<ChangeInfo, 'final'>,
): void => write(ed, uses, info, (nodes) => regradient(nodes, uses, paint))

export const bindSelectionColor = (ed: EditorController, uses: readonly ColorUse[], variable: string): void =>
  void ed.batch('Apply variable', () => {
    for (const { guid, field, index } of uses) bindPaint(ed, [guid], field, index, variable)
  })

export function cancelSelectionColor(ed: EditorController): void {
  dropPendingColor(ed)
  ed.cancelEdit()
}
