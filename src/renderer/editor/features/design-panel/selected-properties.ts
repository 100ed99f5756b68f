import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  type ClipboardFormats,
  encodeClipboardMessage,
  stripReferences,
} from '../../../../shared/clipboard/index.ts'
import { hasMovedEntries, mapOldToNewEntryIndices } from '../../../../shared/document/index.ts'
import { isGroup } from '../../../../shared/document/layer-kinds.ts'
import { type EngineNodeChange, encodeMessage } from '../../../../shared/schema/index.ts'
import { type NonLayerSelection, nonLayerSelectionsOf, protectSelectedLayers } from '../../commands/index.ts'
import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import { originKeyOf } from '../../links/follow-link.ts'
import type { SelectableList, SelectedRows } from '../../panel/selected-rows.ts'
import { type CopiedProperties, createPropertiesMessage, FIELD_OF_SECTION } from './copied-properties.ts'

const MAX_DEPTH = 64
const REMOVE_LABELS = { fill: 'Remove fill', stroke: 'Remove stroke', effect: 'Remove effect' } as const
const PASTE_LABELS = { fill: 'Add fill', stroke: 'Add stroke', effect: 'Add effect' } as const

/**
 * Returns the layers whose paints or effects a section of the panel shows. Groups have effects but no paints, so for
 * paints this returns their children.
 */
function layersShownInSection(ed: EditorController, section: SelectableList): NodeRecord[] {
  const read = (refs: readonly string[], depth: number): NodeRecord[] =>
    ed.engine.readNodes(refs, { childIds: true }).flatMap((node) => {
      if (section === 'effect' || !isGroup(node) || depth >= MAX_DEPTH) return [node]
      return read(node.childIds ?? [], depth + 1)
    })
  return read(ed.selection, 0)
}

function propertyListOf(ed: EditorController, node: NodeRecord, section: SelectableList): readonly object[] {
  const own = node[FIELD_OF_SECTION[section]] ?? []
  // The characters of a text can have other fills than the layer itself. If all characters have the same fills, the
  // panel shows those.
  const { characters = '', styleOverrideTable = [] } = node.textData ?? {}
  if (section !== 'fill' || !styleOverrideTable.some(({ fillPaints }) => fillPaints)) return own
  const range = ed.engine.textRangeStyle(node.guid, { from: 0, to: characters.length })
  return range?.values.fillPaints ?? own
}

/**
 * Returns the paints or effects that all layers have in common. Null if the layers differ, because a selected row would
 * then stand for a different paint in each of them.
 */
function commonPropertyList(
  ed: EditorController,
  targets: readonly NodeRecord[],
  section: SelectableList,
): readonly object[] | null {
  const [first, ...others] = targets.map((node) => propertyListOf(ed, node, section))
  return first && others.every((list) => isEquivalentEngineValue(list, first)) ? first : null
}

/**
 * Returns the rows that are selected in the panel. While a text is being edited, shortcuts apply to the text, so this
 * is null.
 */
const selectedPropertyRows = (ed: EditorController) => (ed.engine.textEdit ? null : ed.ui.get().propertyRows)

function readSelectedRows(ed: EditorController): CopiedProperties | null {
  const selected = selectedPropertyRows(ed)
  if (!selected) return null
  const list = commonPropertyList(ed, layersShownInSection(ed, selected.section), selected.section)
  const items = selected.rows.flatMap((at) => list?.[at] ?? [])
  return items.length > 0 ? { section: selected.section, items } : null
}

/** Encodes the selected paints or effects for the clipboard. Returns null if none are selected. */
export function encodeSelectedRows(ed: EditorController): ClipboardFormats | null {
  const copied = readSelectedRows(ed)
  if (!copied) return null
  const fileKey = originKeyOf(ed)
  const message = createPropertiesMessage(copied, { layers: ed.selection, page: ed.store.page, fileKey })
  return encodeClipboardMessage(encodeMessage(message), { fileKey, pasteID: message.pasteID, plain: '' })
}

/**
 * Deletes the paints or effects that are selected in the panel. Returns false if none are selected, because "Delete"
 * then applies to the selected layers.
 */
export function deleteSelectedRows(ed: EditorController): boolean {
  const selected = selectedPropertyRows(ed)
  if (!selected) return false
  const { section, rows } = selected
  ed.ui.set({ propertyRows: null })
  const targets = layersShownInSection(ed, section)
  const list = commonPropertyList(ed, targets, section)
  if (!list) return true
  const left = list.filter((_, at) => !rows.includes(at))
  const refs = targets.map(({ guid }) => guid)
  ed.batch(REMOVE_LABELS[section], () => ed.engine.setProps(refs, { [FIELD_OF_SECTION[section]]: left }))
  return true
}

/**
 * Rows are selected by their index. If another user changes the list, adjusts the indices, so that the same paints or
 * effects stay selected.
 */
function remapRowSelectionOnChange(ed: EditorController): () => void {
  let selected: SelectedRows | null = null
  let list: readonly object[] = []
  const look = () => {
    const { propertyRows = null } = ed.ui.get()
    const isNew = propertyRows !== selected
    selected = propertyRows
    if (!selected) return
    const { section, rows, anchor } = selected
    const [first] = layersShownInSection(ed, section)
    const [before, after] = [list, first ? propertyListOf(ed, first, section) : []]
    list = after
    const to = isNew ? [] : mapOldToNewEntryIndices(before, after)
    if (!hasMovedEntries(to)) return
    const left = rows.flatMap((at) => to[at] ?? []).sort((a, b) => a - b)
    const start = to[before.length - 1 - anchor] ?? left.at(-1) ?? 0
    selected = left.length > 0 ? { section, rows: left, anchor: after.length - 1 - start } : null
    ed.ui.set({ propertyRows: selected })
    // Another user has deleted the selected rows. If this user is just about to press "Delete" for them, the selected
    // layers must not be deleted instead.
    if (!selected) protectSelectedLayers(ed)
  }
  const offs = [
    ed.engine.on('NODES_CHANGED', look),
    ed.ui.subscribe(() => {
      if ((ed.ui.get().propertyRows ?? null) !== selected) look()
    }),
  ]
  return () => {
    for (const off of offs) off()
  }
}

/**
 * Makes "Delete" apply to the paints or effects that are selected in the panel, until the user clicks the canvas or
 * selects other layers.
 */
export function attachRowSelection(ed: EditorController): () => void {
  const rows: NonLayerSelection = {
    isSelected: () => selectedPropertyRows(ed) != null,
    canDelete: () => true,
    delete: () => void deleteSelectedRows(ed),
    deselect: () => ed.ui.set({ propertyRows: null }),
  }
  nonLayerSelectionsOf(ed).add(rows)
  const unfollow = remapRowSelectionOnChange(ed)
  return () => {
    unfollow()
    nonLayerSelectionsOf(ed).delete(rows)
  }
}

/**
 * Prepares copied paints or effects for pasting into this file. If they come from another file, replaces references to
 * that file's variables and styles by their current values, because the same ids can belong to something else here.
 */
function stripForeignReferences(
  ed: EditorController,
  { section, items, fileKey }: CopiedProperties,
): readonly object[] {
  if ((fileKey ?? null) === originKeyOf(ed)) return items
  return (
    stripReferences({ [FIELD_OF_SECTION[section]]: items } as Partial<EngineNodeChange>)[
      FIELD_OF_SECTION[section]
    ] ?? []
  )
}

/**
 * Adds copied paints or effects to the selected layers, above the selected rows or at the top. Returns false if the
 * layers have different paints or effects, because there is no common position for new ones.
 */
export function pastePropertyRows(ed: EditorController, copied: CopiedProperties): boolean {
  const { section } = copied
  const items = stripForeignReferences(ed, copied)
  const targets = layersShownInSection(ed, section)
  const list = commonPropertyList(ed, targets, section)
  if (!list || items.length === 0) return false
  const selected = ed.ui.get().propertyRows
  const highest = selected?.section === section ? (selected.rows.at(-1) ?? list.length) : list.length
  const among = highest < list.length
  const at = among ? highest + 1 : list.length
  const next = list.toSpliced(at, 0, ...structuredClone(items))
  ed.batch(PASTE_LABELS[section], () => {
    for (const node of targets) {
      const first = section === 'stroke' && list.length === 0 && { strokeWeight: node.strokeWeight || 1 }
      ed.engine.setProps([node.guid], { [FIELD_OF_SECTION[section]]: next, ...first })
    }
  })
  const rows = items.map((_, i) => at + i)
  const anchor = next.length - at - items.length
  ed.ui.set({ propertyRows: among ? { section, rows, anchor } : null })
  return true
}
