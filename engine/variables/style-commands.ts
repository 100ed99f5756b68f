/*
 * Implements the commands that create, apply, detach, delete, move and group styles. Styles are
 * nodes on an internal page, and a layer holds both a reference to its style and a copy of the
 * style's values. Detaching therefore only has to clear the reference. Groups are not stored
 * anywhere: they are the path before the last part of a style's name, so the group commands just
 * rename styles. Commands check their arguments and refuse before they write.
 */
import {
  type ArgumentValues,
  flag,
  layerRefs,
  list,
  number,
  oneOf,
  optional,
  text,
} from '../../src/shared/calls/arguments.ts'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import type { NodeChange, TextData } from '../../src/shared/schema/index.ts'
import {
  createStyleFields,
  layerFieldsFromStyle,
  STYLE_KIND_SINGULAR,
  STYLE_KINDS,
  STYLE_NODE_TYPE,
  STYLE_SLOT,
  STYLE_SLOTS,
  type StyleKind,
  type StyleSlot,
  styleIdOf,
} from '../../src/shared/styles/styles.ts'
import {
  cleanVariableName,
  joinGroupName,
  nameAfterGroupRename,
  nextFreeName,
  splitName,
} from '../../src/shared/variables/names.ts'
import { newAssetTime } from '../assets/keys.ts'
import { defineCommand } from '../commands/command.ts'
import { indexesInWriteOrder } from '../commands/write-order.ts'
import { findLayerByPath } from '../components/inner-layer.ts'
import { contentOf } from '../components/property-values.ts'
import { visibleRecordOf } from '../components/visible-values.ts'
import { isLibraryCopy } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { E_READONLY } from '../engine.ts'
import type { Command } from '../hooks.ts'
import { type EngineInstance, FailedWithStatus } from '../instance.ts'
import type { Layer } from '../layer.ts'
import {
  styleOfSelectedText,
  targetWholeTextAtCaret,
  targetWholeTextUnlessStyled,
} from '../text/style-range.ts'
import {
  allocateSortPositions,
  bySortPosition,
  ensureInternalPage,
  internalPageOf,
  isNotDeleted,
  setUndoLabel,
} from './asset-lists.ts'
import { assetRegistryOf } from './asset-registry.ts'

const KIND = oneOf(...STYLE_KINDS)
const STYLES = { styles: list(text(), 'their ids') }
const GROUP = { type: KIND, group: text('its path') }

const nameOf = (node: DocNode) => node.rec.name ?? ''

/**
 * Returns the document's own styles of one kind, in their sort order. Callers depend on that
 * order, because they pass the result to `allocateSortPositions` with an index into it.
 */
export function localStylesOfKind(engine: EngineInstance, kind: StyleKind): DocNode[] {
  return (internalPageOf(engine.doc)?.nodes ?? [])
    .filter((node) => node.rec.styleType === kind && isNotDeleted(node) && !node.rec.sourceLibraryKey)
    .sort(bySortPosition)
}

/**
 * The registry can return a style that counts as deleted, so finding one isn't enough. `refuse`
 * doesn't return, which is why the result needs no null check.
 */
function requireStyle(engine: EngineInstance, id: string): DocNode {
  const style = assetRegistryOf(engine.doc).style(id)
  if (!style || !isNotDeleted(style)) engine.refuse({ code: 'not-found', name: 'The style' })
  return style
}

/**
 * Needed by commands that change the style itself. Applying a style only reads it, so `applyStyle`
 * uses `requireStyle` and also accepts styles from a library.
 */
function requireEditableStyle(engine: EngineInstance, id: string): DocNode {
  const style = requireStyle(engine, id)
  if (style.rec.sourceLibraryKey) throw new FailedWithStatus(E_READONLY)
  return style
}

/**
 * Returns the part of a layer to which a style of this kind applies. For fill styles, `target` decides between the fill
 * and the stroke.
 */
function styleSlotFor(kind: string, target = ''): StyleSlot {
  // Any target other than STROKE, in upper or lower case, means the fill. For other kinds, the
  // target has no influence.
  if (kind === 'FILL') return target.toUpperCase() === 'STROKE' ? 'stroke' : 'fill'
  return STYLE_SLOTS.find((slot) => STYLE_SLOT[slot].kind === kind)!
}

const CREATE = {
  type: KIND,
  name: optional(text()),
  from: optional(text('a layer')),
  target: optional(text('STROKE: from its strokes')),
  apply: optional(flag('to that layer')),
}

/**
 * Creates a style from a layer's current look, or with default content if no layer is given, and
 * returns its key. The siblings are read before the new node exists, so it doesn't count itself
 * when its name and position are chosen.
 */
function createStyle(engine: EngineInstance, args: ArgumentValues<typeof CREATE>): string[] {
  const kind = args.type
  const singular = STYLE_KIND_SINGULAR[kind]
  setUndoLabel(engine, `Create ${singular.toLowerCase()}`)
  const source = args.from ? engine.doc.layer(args.from) : null
  if (args.from && !source) engine.refuse({ code: 'not-found', name: 'The layer' })
  const slot = styleSlotFor(kind, args.target)
  // Only text and fill styles can come from selected characters. A fill style taken from the
  // strokes has the slot `stroke` and uses the whole layer.
  const ofWords = source && (slot === 'text' || slot === 'fill')
  // The style of the selected characters is spread last, so it replaces the values of the whole
  // layer.
  const look = source && { ...visibleRecordOf(source), ...(ofWords && styleOfSelectedText(source)) }
  // A style made from strokes is still a fill style, so the stroke paints are handed over as fill
  // paints.
  const content = createStyleFields(kind, slot === 'stroke' ? { fillPaints: look?.strokePaints } : look)
  const siblings = localStylesOfKind(engine, kind)
  const clean = cleanVariableName(args.name ?? '')
  const style = engine.steps.write!.create(ensureInternalPage(engine), {
    editInfo: newAssetTime(),
    type: STYLE_NODE_TYPE[kind],
    name: clean || nextFreeName(singular.replace(/ style$/, ''), siblings.map(nameOf)),
    styleType: kind,
    sortPosition: allocateSortPositions(engine, siblings, siblings.length)[0]!,
    size: { x: 100, y: 100 },
    visible: false,
    ...content,
  })
  if (args.apply && source) {
    // `applyStyleTo` reads the visible record of the style that was just created, so derived state
    // has to be brought up to date first.
    engine.updateDerivedState()
    if (ofWords) targetWholeTextAtCaret(source)
    applyStyleTo(engine, source, style, slot)
  }
  return [style.key]
}

/**
 * Applies a style to a layer, or to the selected characters of a text. Also copies the style's current values to the
 * layer.
 */
function applyStyleTo(engine: EngineInstance, layer: Layer, style: DocNode, slot: StyleSlot) {
  // The reference and the copied values go into a single write, with the reference last so that no
  // copied field can replace it.
  engine.steps.write!.setVisibleFields(layer, {
    ...layerFieldsFromStyle(visibleRecordOf(style), slot),
    [STYLE_SLOT[slot].field]: { guid: style.guid },
  })
}

const APPLY = { refs: layerRefs, style: text('its id'), target: optional(text('FILL or STROKE')) }

function applyStyle(engine: EngineInstance, args: ArgumentValues<typeof APPLY>, layerIds: readonly string[]) {
  const style = requireStyle(engine, args.style)
  const slot = styleSlotFor(style.rec.styleType!, args.target)
  // The style's own kind is accepted as a target as well. A text style thus allows TEXT, FILL or
  // STROKE, but the slot remains `text`, while EFFECT is refused.
  if (args.target && !['FILL', 'STROKE', style.rec.styleType].includes(args.target.toUpperCase()))
    engine.refuse({ code: 'wrong-type', name: nameOf(style) })
  // Text styles skip layers that aren't text, so a mixed selection works. The command is refused
  // only if no layer remains.
  const layers = engine.layers(layerIds).filter((layer) => slot !== 'text' || isText(layer.get('type')))
  if (!layers.length) engine.refuse({ code: layerIds.length ? 'nothing-to-apply' : 'nothing-selected' })
  // The indexes refer to the filtered `layers`, not to `layerIds`.
  for (const i of indexesInWriteOrder(engine, layers)) applyStyleTo(engine, layers[i]!, style, slot)
}

const DETACH = { refs: layerRefs, target: text('FILL, STROKE, TEXT, EFFECT or GRID') }

function detachStyle(
  engine: EngineInstance,
  { target }: ArgumentValues<typeof DETACH>,
  layerIds: readonly string[],
) {
  // Slots are the lower-case form of the target, so STROKE becomes `stroke`. The lookup on the
  // next line rejects names that aren't a slot.
  const slot = target.toLowerCase() as StyleSlot
  if (!STYLE_SLOT[slot]) engine.refuse({ code: 'no-such-field', name: target })
  // Calls itself for the runs of a text, so a layer also counts if only some of its characters
  // have a style.
  const hasStyle = (rec: Readonly<NodeChange>): boolean =>
    !!styleIdOf(rec, slot) || !!rec.textData?.styleOverrideTable?.some(hasStyle)
  const layers = engine.layers(layerIds).filter((layer) => hasStyle(visibleRecordOf(layer)))
  if (!layers.length) engine.refuse({ code: layerIds.length ? 'nothing-to-apply' : 'nothing-selected' })
  for (const i of indexesInWriteOrder(engine, layers)) {
    const layer = layers[i]!
    // If the selected characters have no style of their own, the style of the whole text is detached
    if (slot === 'text' || slot === 'fill')
      targetWholeTextUnlessStyled(layer, STYLE_SLOT[slot].field as 'styleIdForText')
    // Writes an empty reference, not undefined, which `deleteStyle` uses to remove a field. The
    // copied values aren't touched, so the layer keeps its look.
    engine.steps.write!.setVisibleFields(layer, { [STYLE_SLOT[slot].field]: {} })
  }
}

const STYLE = { style: text('its id') }

/**
 * Detaches the style from its users first, then looks at who still uses it to decide between
 * removing the node and only marking it as deleted.
 */
function deleteStyle(engine: EngineInstance, args: ArgumentValues<typeof STYLE>) {
  const style = requireEditableStyle(engine, args.style)
  const write = engine.steps.write!
  const { key } = style
  // Iterates over a copy, because detaching changes which nodes use the style.
  for (const user of [...assetRegistryOf(engine.doc).nodesUsing(key)]) {
    if (isLibraryCopy(user)) continue
    // An instance without content is treated like an ordinary layer.
    const isInstance = user.type === 'INSTANCE' && !!contentOf(user)
    if (!isInstance) detachStyleFrom(engine, user, key)
    for (const entry of user.rec.symbolData?.symbolOverrides ?? []) {
      // An override without a path applies to the instance itself. One whose layer can't be found
      // is skipped, so its reference stays.
      const layer = entry.guidPath?.guids?.length ? findLayerByPath(user, entry.guidPath.guids) : user
      if (layer) detachStyleFrom(engine, layer, key, entry)
    }
    // An instance's own style fields only repeat those of its component and don't override them, so they can simply be
    // removed
    for (const slot of isInstance ? STYLE_SLOTS : [])
      if (styleIdOf(user.rec, slot) === key) write.set(user, { [STYLE_SLOT[slot].field]: undefined })
  }
  // Without this update, the registry could still count the layers that were just detached, and
  // the style would be kept needlessly.
  engine.updateDerivedState()
  // Only deleted layers and library copies can still use the style now. For them, keep the style and mark it as deleted
  if (assetRegistryOf(engine.doc).nodesUsing(key).length) write.set(style, { isSoftDeleted: true })
  else write.remove(style)
}

/** Detaches a style from a layer without changing the layer's appearance. */
function detachStyleFrom(
  engine: EngineInstance,
  layer: Layer,
  styleId: string,
  storedOverride?: Readonly<NodeChange>,
) {
  const shown = visibleRecordOf(layer)
  const fields: Partial<NodeChange> = {}
  // With a stored override, only the references in that override count. The visible record also
  // contains styles inherited from the component, and clearing those would add overrides that the
  // instance didn't have.
  for (const slot of STYLE_SLOTS)
    if (styleIdOf(storedOverride ?? shown, slot) === styleId) fields[STYLE_SLOT[slot].field] = {}
  // For the same reason, the text runs are only rewritten if the override has text data of its
  // own.
  const textData =
    !storedOverride || storedOverride.textData ? textDataWithoutStyle(shown.textData, styleId) : null
  if (textData) fields.textData = textData
  // Runs at most once: it only tests whether there is a field to change, so a layer without this
  // style isn't written to.
  for (const _ in fields) {
    engine.steps.write!.setVisibleFields(layer, fields)
    return
  }
}

/**
 * Returns null if no run uses the style, which tells the caller to leave the text alone.
 */
function textDataWithoutStyle(data: TextData | undefined, styleId: string): TextData | null {
  const table = data?.styleOverrideTable
  if (!table?.some((run) => STYLE_SLOTS.some((slot) => styleIdOf(run, slot) === styleId))) return null
  return {
    ...data,
    styleOverrideTable: table.map((run) => {
      // Works on a copy, so the run in the layer's record isn't modified. Only the reference is
      // deleted, and the run's own values stay.
      const free = { ...run }
      for (const slot of STYLE_SLOTS)
        if (styleIdOf(run, slot) === styleId) delete free[STYLE_SLOT[slot].field]
      return free
    }),
  }
}

/**
 * Checks all styles before the caller writes the first one, so a bad ID can't leave a command half
 * done. An empty list is refused too, which lets callers read the first style.
 */
function requireEditableStyles(engine: EngineInstance, ids: readonly string[]): DocNode[] {
  const styles = ids.map((id) => requireEditableStyle(engine, id))
  if (!styles.length) engine.refuse({ code: 'not-found', name: 'The style' })
  return styles
}

const MOVE = { ...STYLES, index: number('among the others'), group: optional(text('its path')) }

function moveStyles(engine: EngineInstance, { styles, index, group }: ArgumentValues<typeof MOVE>) {
  const moving = requireEditableStyles(engine, styles)
  // `index` counts positions without the moved styles. With A, B, C and D, moving A to index 2
  // gives B, C, A, D.
  const others = localStylesOfKind(engine, moving[0]!.rec.styleType as StyleKind).filter(
    (each) => !moving.includes(each),
  )
  const keys = allocateSortPositions(engine, others, index, moving.length)
  for (const [i, node] of moving.entries()) {
    // Without `group`, names stay as they are. Otherwise only the last part is kept: `Brand/Red`
    // moved to `Accent` becomes `Accent/Red`.
    const name =
      group !== undefined ? cleanVariableName(joinGroupName(group, splitName(nameOf(node)).leaf)) : null
    engine.steps.write!.set(node, { sortPosition: keys[i]!, ...(name && { name }) })
  }
}

function requireValidGroupName(engine: EngineInstance, name: string): string {
  const clean = cleanVariableName(name)
  if (!clean) engine.refuse({ code: 'name-invalid', name })
  return clean
}

/**
 * A group exists only as long as a style's name starts with its path. The slash matters: `Brand`
 * matches `Brand/Red` and `Brand/Dark/Blue`, but not `Brandy/Red`.
 */
function requireStylesInGroup(engine: EngineInstance, { type, group }: ArgumentValues<typeof GROUP>) {
  const inside = localStylesOfKind(engine, type).filter((node) => nameOf(node).startsWith(`${group}/`))
  if (!inside.length) engine.refuse({ code: 'not-found', name: 'The group' })
  return { inside, path: group }
}

export const styleCommands: Record<string, Command> = {
  CREATE_STYLE: defineCommand('Create style', CREATE, createStyle),
  APPLY_STYLE: defineCommand('Apply style', APPLY, applyStyle),
  DETACH_STYLE: defineCommand('Detach style', DETACH, detachStyle),
  DELETE_STYLE: defineCommand('Delete style', STYLE, deleteStyle),
  MOVE_STYLE: defineCommand('Move style', MOVE, moveStyles),
  GROUP_STYLES: defineCommand(
    'New group with selection',
    { ...STYLES, name: text() },
    (it, { styles, name }) => {
      const chosen = requireEditableStyles(it, styles)
      // The new group is placed in the group of the first style, and the others move there.
      // Grouping `Brand/Red` and `Other/Blue` as `Warm` gives `Brand/Warm/Red` and
      // `Brand/Warm/Blue`.
      const path = joinGroupName(splitName(nameOf(chosen[0]!)).group, requireValidGroupName(it, name))
      for (const node of chosen)
        it.steps.write!.set(node, { name: joinGroupName(path, splitName(nameOf(node)).leaf) })
    },
  ),
  RENAME_STYLE_GROUP: defineCommand('Rename group', { ...GROUP, name: text() }, (it, args) => {
    const { inside, path } = requireStylesInGroup(it, args)
    // Only the last part of the path changes. Renaming `Brand/Dark` to `Night` turns
    // `Brand/Dark/Red` into `Brand/Night/Red`.
    const to = joinGroupName(splitName(path).group, requireValidGroupName(it, args.name))
    for (const node of inside)
      it.steps.write!.set(node, { name: nameAfterGroupRename(nameOf(node), path, to)! })
  }),
  UNGROUP_STYLES: defineCommand('Ungroup', GROUP, (it, args) => {
    const { inside, path } = requireStylesInGroup(it, args)
    // Ungrouping is a rename to the parent path, so `Brand/Dark/Red` becomes `Brand/Red` when
    // `Brand/Dark` is dissolved.
    const parent = splitName(path).group
    for (const node of inside)
      it.steps.write!.set(node, { name: nameAfterGroupRename(nameOf(node), path, parent)! })
  }),
}
