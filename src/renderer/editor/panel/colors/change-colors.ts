import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import type { PickerPaint } from '../../../../shared/design/paint.ts'
import { mapOldToNewEntryIndices } from '../../../../shared/document/index.ts'
import { createAliasData } from '../../../../shared/variables/values.ts'
import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import { type Paint, toPickerPaint } from '../../images/paints.ts'
import { bindPaintColor, variableValueOnLayer } from '../../variables/binding.ts'
import type { StyleRecord } from '../../variables/variable-index.ts'
import { isSameRgb, paintFromPicker } from '../paints/paint-edits.ts'
import { isColor } from '../variables/asset-icons.tsx'
import type { PaintField } from '../variables/field-bindings.ts'
import { type ColorUse, styleOverridesOf } from './collect-colors.ts'

type Painted = Pick<NodeRecord, PaintField | 'textData' | 'vectorData'>
type PaintFieldsById = Map<string, Painted>
interface Color {
  r: number
  g: number
  b: number
}
export interface ColorChange {
  color?: Color
  opacity?: number
}

const runOf = (node: Painted, run: number | undefined) =>
  styleOverridesOf(node).find(({ styleID }) => styleID === run)

type Table = Pick<NonNullable<NodeRecord['textData']>, 'styleOverrideTable'>

/** Changes the style of one part of a text or of one area of a shape, and returns the changed fields of the layer. */
function withChangedStyleOverride(
  previousChanges: Painted,
  node: NodeRecord,
  { run }: ColorUse,
  changeStyle: (entry: NodeRecord) => NodeRecord,
): Painted {
  const field = node.textData ? 'textData' : 'vectorData'
  const data: Table = previousChanges[field] ?? node[field] ?? {}
  const styleOverrideTable = data.styleOverrideTable?.map((entry) =>
    entry.styleID === run ? changeStyle(entry as NodeRecord) : entry,
  )
  return { ...previousChanges, [field]: { ...data, styleOverrideTable } }
}

const NONE: readonly Paint[] = []

const paintListOf = (node: Painted | null | undefined, { field, run }: ColorUse): readonly Paint[] =>
  (run === undefined ? node?.[field] : node && runOf(node, run)?.fillPaints) ?? NONE

/** Returns the paint to which a use refers, if it still exists. */
export const paintOf = (node: Painted | null | undefined, use: ColorUse): Paint | undefined =>
  paintListOf(node, use)[use.index]

/** Returns the id of the style from which this paint comes, if there is one. */
export const styleIdOf = (node: NodeRecord, { field, run }: ColorUse): string | undefined =>
  (run === undefined ? node[STYLE_FIELD[field]] : runOf(node, run)?.styleIdForFill)?.guid

const readPainted = (ed: EditorController, uses: readonly ColorUse[]): NodeRecord[] =>
  ed.engine.readNodes([...new Set(uses.map(({ guid }) => guid))], {
    fields: ['fillPaints', 'strokePaints', 'textData', 'vectorData'],
  })

/**
 * Keeps track of all paints with a certain colour while the user changes it. If a colleague changes a layer's list of
 * paints in the meantime, the stored indexes are corrected.
 */
export class ColorUseTracker {
  readonly #lists = new Map<string, readonly Paint[]>()

  constructor(
    private readonly ed: EditorController,
    private uses: readonly ColorUse[],
  ) {
    this.currentUses()
  }

  currentUses(): readonly ColorUse[] {
    const nodes = new Map(readPainted(this.ed, this.uses).map((node) => [node.guid, node]))
    const moves = new Map<string, readonly (number | null)[] | null>()
    const next = this.uses.flatMap((use) => {
      const key = `${use.guid} ${use.field} ${use.run}`
      let to = moves.get(key)
      if (to === undefined) {
        const [before, after] = [this.#lists.get(key), paintListOf(nodes.get(use.guid), use)]
        moves.set(key, (to = before && before !== after ? mapOldToNewEntryIndices(before, after) : null))
        this.#lists.set(key, after)
      }
      const index = to ? to[use.index] : use.index
      return index === use.index ? [use] : index == null ? [] : [{ ...use, index }]
    })
    return (this.uses = next)
  }
}

/**
 * Applies `changePaint` to all uses of a colour, and returns the changed fields by layer. Paints that no longer exist
 * are skipped.
 */
export function fieldsWithChangedPaints(
  nodes: readonly NodeRecord[],
  uses: readonly ColorUse[],
  changePaint: (paint: Paint) => Paint,
): PaintFieldsById {
  const byId = new Map(nodes.map((node) => [node.guid, node]))
  const lists: PaintFieldsById = new Map()
  for (const use of uses) {
    const { guid, field, index, run } = use
    const node = byId.get(guid)
    const paint = paintOf(node, use)
    if (!node || !paint) continue
    let own = lists.get(guid) ?? {}
    if (run === undefined) {
      own[field] = (own[field] ?? node[field] ?? []).with(index, changePaint(paint))
      // Also write the fills of the text's parts. A new fill for the whole layer would otherwise replace them.
      if (field === 'fillPaints' && node.textData?.styleOverrideTable?.length) own.textData ??= node.textData
    } else
      own = withChangedStyleOverride(own, node, use, ({ styleIdForFill: _, ...entry }) => ({
        ...entry,
        fillPaints: entry.fillPaints?.with(index, removeOverriddenVariables(paint, changePaint(paint))),
      }))
    lists.set(guid, own)
  }
  return lists
}

/**
 * If the user has changed a value that came from a variable, removes the variable. For whole layers, the engine does
 * this itself.
 */
function removeOverriddenVariables(before: Paint, paint: Paint): Paint {
  const next = { ...paint }
  if (next.colorVar === before.colorVar && !isEquivalentEngineValue(next.color, before.color))
    delete next.colorVar
  if (next.opacityVar === before.opacityVar && next.opacity !== before.opacity) delete next.opacityVar
  return next
}

export const recolor =
  ({ color, opacity }: ColorChange) =>
  (paint: Paint): Paint => ({
    ...paint,
    ...(color && !isSameRgb({ ...color, a: 1 }, paint.color) && { color: { ...color, a: 1 } }),
    ...(opacity !== undefined && { opacity }),
  })

const STYLE_FIELD = { fillPaints: 'styleIdForFill', strokePaints: 'styleIdForStrokeFill' } as const

/**
 * Returns the fields that apply a style to all uses of a colour. A style replaces a whole list of paints. If a list
 * also has other paints, only the colour is changed instead.
 */
export function paintFieldsWithStyle(
  nodes: readonly NodeRecord[],
  uses: readonly ColorUse[],
  styleId: string,
  paints: readonly Paint[],
): PaintFieldsById {
  const byId = new Map(nodes.map((node) => [node.guid, node]))
  const id = { guid: styleId }
  const isAlone = (use: ColorUse) => {
    const node = byId.get(use.guid)
    return (
      (use.run === undefined ? node?.[use.field] : node && runOf(node, use.run)?.fillPaints)?.length === 1
    )
  }
  const [only, ...more] = paints
  const color = more.length === 0 && only?.type === 'SOLID' ? only.color : undefined
  const lists = color
    ? fieldsWithChangedPaints(
        nodes,
        uses.filter((use) => !isAlone(use)),
        // The colour can itself be transparent if it comes from a variable, so multiply its alpha by the paint's
        // opacity.
        (paint) => {
          const opacity = (only?.opacity ?? 1) * color.a
          return removeOverriddenVariables(paint, { ...paint, color: { ...color, a: 1 }, opacity })
        },
      )
    : new Map<string, Painted>()
  for (const use of uses.filter(isAlone)) {
    const { guid, field, run } = use
    const node = byId.get(guid)!
    let own: Painted = lists.get(guid) ?? {}
    const data = own.textData ?? node.textData
    if (run === undefined) {
      Object.assign(own, { [field]: paints, [STYLE_FIELD[field]]: id })
      if (field === 'fillPaints' && data?.styleOverrideTable?.length) own.textData = data
    } else
      own = withChangedStyleOverride(own, node, use, (entry) => ({
        ...entry,
        fillPaints: [...paints],
        styleIdForFill: id,
      }))
    lists.set(guid, own)
  }
  return lists
}

const UNDO_LABEL = 'Selection colors'

function writePaints(ed: EditorController, uses: readonly ColorUse[], next: (paint: Paint) => Paint): void {
  writePaintFields(ed, uses, (nodes) => fieldsWithChangedPaints(nodes, uses, next))
}

function writePaintFields(
  ed: EditorController,
  uses: readonly ColorUse[],
  fieldsFor: (nodes: readonly NodeRecord[]) => PaintFieldsById,
): void {
  const nodes = readPainted(ed, uses)
  // Group layers that get the same paints, and write each group at once.
  const groups = new Map<string, { refs: string[]; fields: Painted & Record<string, unknown> }>()
  for (const [guid, fields] of fieldsFor(nodes)) {
    const key = JSON.stringify(fields)
    const group = groups.get(key)
    if (group) group.refs.push(guid)
    else groups.set(key, { refs: [guid], fields: { ...fields } })
  }
  if (groups.size > 0) ed.engine.setEach([...groups.values()])
}

/**
 * The maximum number of uses of a colour that are changed immediately during a drag. If there are more, they are only
 * changed when the drag pauses.
 */
const SELECTION_COLORS_DEBOUNCE_USES = 300
/** How long a drag must pause before a colour with many uses is changed, in ms. */
const DEBOUNCE_MS = 40
const pending = new WeakMap<EditorController, ReturnType<typeof setTimeout>>()

/**
 * Discards a colour change that is waiting for a pause in the drag. Call this when the user has cancelled the drag or
 * selected something else. The change would otherwise start an undo step that is never ended.
 */
export function discardPendingColor(ed: EditorController): void {
  clearTimeout(pending.get(ed))
  pending.delete(ed)
}

export function writeSelectionColor(
  ed: EditorController,
  uses: readonly ColorUse[],
  change: ColorChange,
  info: Pick<ChangeInfo, 'final'>,
): void {
  discardPendingColor(ed)
  const run = () => void ed.edit(UNDO_LABEL, info, () => writePaints(ed, uses, recolor(change)))
  if (info.final || uses.length <= SELECTION_COLORS_DEBOUNCE_USES) return run()
  pending.set(
    ed,
    setTimeout(() => {
      pending.delete(ed)
      if (!ed.engine.destroyed) run()
    }, DEBOUNCE_MS),
  )
}

export const writeSelectionGradient = (
  ed: EditorController,
  uses: readonly ColorUse[],
  paint: PickerPaint,
  info: Pick<ChangeInfo, 'final'>,
): void =>
  // Only replace the fields that the picker edits, so that each gradient keeps its position in its layer.
  void ed.edit(UNDO_LABEL, info, () =>
    writePaints(ed, uses, (old) => paintFromPicker(old, { ...toPickerPaint(old), ...paint })),
  )

export const bindSelectionColor = (
  ed: EditorController,
  uses: readonly ColorUse[],
  variableId: string,
): void =>
  void ed.batch('Apply variable', () => {
    for (const { guid, field, index, run } of uses)
      if (run === undefined) bindPaintColor(ed, [guid], field, index, variableId)
    const words = uses.filter(({ run }) => run !== undefined)
    const color = variableValueOnLayer(ed, variableId)
    if (words.length > 0 && isColor(color))
      writePaints(ed, words, (paint) => ({
        ...paint,
        color,
        colorVar: createAliasData('COLOR', variableId) as never,
      }))
  })

export const applyStyleToSelectionColor = (
  ed: EditorController,
  uses: readonly ColorUse[],
  { id, node }: StyleRecord,
): void =>
  void ed.batch('Apply style', () =>
    writePaintFields(ed, uses, (nodes) => paintFieldsWithStyle(nodes, uses, id, node.fillPaints ?? [])),
  )

export function cancelSelectionColorEdit(ed: EditorController): void {
  discardPendingColor(ed)
  ed.cancelEdit()
}
