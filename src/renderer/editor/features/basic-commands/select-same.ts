// Selects layers by their appearance. For selecting by position in the layer tree, see engine/commands/select.ts.

import type { NodeRecord } from '../../../../../engine/index.ts'
import { isEquivalentToAbsent, valueOrDefault } from '../../../../shared/document/index.ts'
import { type Color, DEFAULTS, SHAPE_PROPERTIES } from '../../../../shared/schema/index.ts'
import { withVisibleStyle } from '../../../../shared/text/visible-styles.ts'
import { firstSelectedLayers } from '../../commands/index.ts'
import type { EditorCommand } from '../../commands/types.ts'
import type { EditorController } from '../../controller/controller.ts'
import { cornerRadiiOf, RADIUS_FIELDS } from '../../panel/appearance/corners.ts'

type Fields = Record<string, unknown>

const DEFAULT_ITEMS: Readonly<Fields> = {
  fillPaints: DEFAULTS.Paint,
  strokePaints: DEFAULTS.Paint,
  effects: DEFAULTS.Effect,
}

const COLOR_CHANNELS: ReadonlySet<string> = new Set<keyof Color>(['r', 'g', 'b', 'a'])

/**
 * Converts values for `JSON.stringify`, so that equal values produce equal JSON. Numbers are rounded to 32 bits as in
 * files, colour channels to 8 bits, and keys are sorted.
 */
function canonicalJsonReplacer(key: string, value: unknown) {
  if (typeof value === 'number')
    return COLOR_CHANNELS.has(key) ? Math.round(Math.fround(value) * 255) : Math.fround(value)
  return value && typeof value === 'object' && !Array.isArray(value)
    ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
    : value
}

/**
 * Returns the value of a field for comparisons, or null if it is empty. Adds default values that may be missing in the
 * record.
 */
function comparableValue(node: NodeRecord, field: string): unknown {
  // instances count as equal if they have the same main component, regardless of their overrides
  if (field === 'symbolData') return node.symbolData?.symbolID ?? null
  if (field === 'strokeWeight') return node.strokePaints?.length ? valueOrDefault(node, 'strokeWeight') : null
  const value = (node as unknown as Fields)[field]
  if (isEquivalentToAbsent(field, value) || (Array.isArray(value) && value.length === 0)) return null
  const usual = DEFAULT_ITEMS[field]
  return usual ? (value as Fields[]).map((item) => ({ ...usual, ...item })) : value
}

/**
 * The fields of corner radii. A radius can be stored in one field or separately for each corner, so these fields are
 * compared together.
 */
const RADIUS_FIELD_SET = new Set<string>(RADIUS_FIELDS)

function radiusOf(node: NodeRecord): unknown {
  const [first, ...others] = cornerRadiiOf(node)
  return others.every((radius) => radius === first) ? first || null : [first, ...others]
}

/**
 * Returns a string that is equal for layers that look the same in these fields. Returns null if the layer has no values
 * in them.
 */
export function appearanceKey(node: NodeRecord, fields: readonly string[]): string | null {
  const values = fields.map((field) => (RADIUS_FIELD_SET.has(field) ? null : comparableValue(node, field)))
  if (fields.includes('cornerRadius')) values.push(radiusOf(node))
  return values.every((value) => value === null) ? null : JSON.stringify(values, canonicalJsonReplacer)
}

/** Selects all layers on the page that look the same as a selected layer in these fields. */
function selectLayersWithSameProperties(ed: EditorController, fields: readonly string[]) {
  const { engine, store } = ed
  // cache the computed keys, because computing one is slow and most layers on a large page look like others
  const known = new Map<string, string | null>()
  const lookOf = (read: NodeRecord) => {
    const node = withVisibleStyle(read)
    const written = JSON.stringify([node.type, ...fields.map((field) => (node as unknown as Fields)[field])])
    let found = known.get(written)
    if (found === undefined) known.set(written, (found = appearanceKey(node, fields)))
    return found
  }
  const begun = engine.readNodes(ed.selection, { fields: [...fields, 'textData'] })
  const wanted = new Set(begun.map(lookOf))
  wanted.delete(null)
  const all = engine.readNodes([store.page], {
    fields: [...fields, 'textData', 'locked', 'parentIndex'],
    subtree: true,
    visibleOnly: true,
  })
  // parents come before their children, so a locked parent is known when its children are checked
  const holders = new Map<string, string>()
  const locked = new Set<string>()
  for (const node of all) {
    const holder = node.parentIndex?.guid ?? ''
    holders.set(node.guid, holder)
    if (node.locked === true || locked.has(holder)) locked.add(node.guid)
  }
  // leave out the ancestors of the original selection, because a layer can't be selected together with its ancestors
  const around = new Set<string>()
  for (const { guid } of begun)
    for (let at = holders.get(guid); at && !around.has(at); at = holders.get(at)) around.add(at)
  const same = all.filter(
    (node) =>
      node.guid !== store.page &&
      !around.has(node.guid) &&
      !locked.has(node.guid) &&
      wanted.has(lookOf(node)),
  )
  if (same.length > 0) engine.setSelection(same.map(({ guid }) => guid))
}

const selectSameCommand = (
  id: string,
  label: string,
  fields: readonly string[],
  type?: NodeRecord['type'],
): EditorCommand => ({
  id: `edit.select-same-${id}`,
  label,
  enabled: (ed) => firstSelectedLayers(ed).some((layer) => !type || layer.type === type),
  run: (ed) => selectLayersWithSameProperties(ed, fields),
  agents: 'write',
})

export const selectSameCommands: readonly EditorCommand[] = [
  selectSameCommand('properties', 'Same properties', SHAPE_PROPERTIES),
  selectSameCommand('fill', 'Same fill', ['fillPaints']),
  selectSameCommand('stroke', 'Same stroke', ['strokePaints', 'strokeWeight']),
  selectSameCommand('effect', 'Same effect', ['effects']),
  selectSameCommand(
    'text',
    'Same text properties',
    ['fontName', 'fontSize', 'lineHeight', 'letterSpacing'],
    'TEXT',
  ),
  selectSameCommand('font', 'Same font', ['fontName'], 'TEXT'),
  selectSameCommand('instance', 'Same instance', ['symbolData'], 'INSTANCE'),
]
