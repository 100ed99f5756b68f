/*
 * Carries out the commands that create, rename, delete, duplicate, reorder and extend variable
 * collections, and those that add, rename, delete and move their modes. A command first looks up
 * its target and refuses bad input, then writes through `engine.steps.write`. Modes are stored as
 * one list on the collection's node, while their values sit on the variables and on the
 * collection's child nodes, so adding or deleting a mode changes the values first and the list
 * last. Changes to the mode list of an existing collection go through `setAndPropagateModes`,
 * which carries them on to extensions. Commands that create something return the new ids as text.
 */
import { type ArgumentValues, number, optional, text } from '../../src/shared/calls/arguments.ts'
import type { GUID, NodeChange, VariableSetMode } from '../../src/shared/schema/index.ts'
import { nextFreeName, withoutTrailingNumber } from '../../src/shared/variables/names.ts'
import { sortModes } from '../../src/shared/variables/records.ts'
import {
  createAliasData,
  idText,
  MAX_EXTENSIONS,
  VARIABLE_LIMITS,
  valueInMode,
  withValueInMode,
} from '../../src/shared/variables/values.ts'
import { newAssetTime } from '../assets/keys.ts'
import { defineCommand } from '../commands/command.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import {
  allocateSortPositions,
  collectionsOf,
  ensureInternalPage,
  requireEditable,
  requireEditableCollection,
  setUndoLabel,
  variablesOf,
} from './asset-lists.ts'
import { assetRegistryOf, type Collection } from './asset-registry.ts'
import { collectionsExtending, sameId, updateInheritedModes } from './extended-collections.ts'
import { deleteOrSoftDeleteVariables } from './unused-variables.ts'

const COLLECTION = { collection: text('its id') }
const MODE = { ...COLLECTION, mode: text('its id') }
/**
 * A missing or blank name is accepted here, and the create, extend and add functions then generate
 * one. The rename commands replace this with a required text.
 */
const NAME = { name: optional(text()) }

/**
 * Writes an id as text, so session 3 and local 12 become "3:12".
 */
const textOf = ({ sessionID, localID }: GUID) => `${sessionID}:${localID}`

/**
 * Counting starts after the number of modes, so gaps are not filled: with "Mode 1" and "Mode 3" it
 * tries "Mode 3", finds it taken and returns "Mode 4".
 */
function nextModeName(collection: Collection): string {
  const names = new Set(collection.modes.map(({ name }) => name))
  let n = collection.modes.length + 1
  while (names.has(`Mode ${n}`)) n++
  return `Mode ${n}`
}

/**
 * Whether a mode of an extended collection is inherited from the parent collection. Once the parent's mode is deleted,
 * the mode belongs to the extension itself.
 */
function isInheritedMode(collection: Collection, mode: string): boolean {
  // The stored link to the parent's mode is not enough, because it remains after the parent's mode
  // is gone. The parent's current list decides.
  const from = collection.modes.find(({ id }) => id === mode)?.parentMode
  return !!from && !!collection.parentCollection?.modes.some(({ id }) => id === from)
}

/**
 * Callers use the result without checking it, which relies on `refuse` not returning.
 */
function requireMode(engine: EngineInstance, collection: Collection, modeId: string) {
  const found = collection.modes.find(({ id }) => id === modeId)
  if (!found) engine.refuse({ code: 'not-found', name: 'The mode' })
  return found
}

/** Sets a collection's modes and updates all collections that extend it. */
function setAndPropagateModes(engine: EngineInstance, collectionNode: DocNode, modes: VariableSetMode[]) {
  // The parent's new list must be written before the loop, because `updateInheritedModes` reads
  // names and order from the parent's record.
  engine.steps.write!.set(collectionNode, { variableSetModes: modes })
  engine.updateDerivedState()
  // Only direct extensions are visited here. `updateInheritedModes` goes on to the extensions of
  // each extension itself.
  for (const extension of collectionsExtending(engine.doc, collectionNode))
    updateInheritedModes(engine, extension, collectionNode)
}

/** Adds a mode to a collection. Its values are copied from the mode `sourceModeId`, or from the first mode. */
function addMode(
  engine: EngineInstance,
  collectionId: string,
  name: string | undefined,
  sourceModeId?: string,
): string[] {
  const { node, collection } = requireEditableCollection(engine, collectionId)
  // The modes of an extension follow its parent's, so a new one has to be added to the parent.
  if (collection.parent) engine.refuse({ code: 'inherited', name: collection.name })
  if (collection.modes.length >= VARIABLE_LIMITS.modes)
    engine.refuse({ code: 'limit', n: VARIABLE_LIMITS.modes })
  // This stays undefined if the collection has no modes, hence the fallback to an empty id below.
  const source =
    sourceModeId === undefined ? collection.modes[0] : requireMode(engine, collection, sourceModeId)
  // The index below is a place in the displayed order, so the stored list has to be sorted first.
  const modes = sortModes(node.rec.variableSetModes)
  // A duplicate goes right after its source: copying the second of three modes gives 1 + 1 = 2,
  // between the second and third. A plain new mode goes to the end.
  const at =
    sourceModeId === undefined ? modes.length : modes.findIndex((mode) => sameId(mode.id, sourceModeId)) + 1
  const guid = engine.doc.newGuid()
  const label = (name?.trim() || nextModeName(collection)).slice(0, VARIABLE_LIMITS.modeName)
  const registry = assetRegistryOf(engine.doc)
  // Soft-deleted variables get a value too, because layers may still use them.
  for (const each of variablesOf(registry, node.key, true)) {
    const variable = registry.variable(each.key)!
    // A reference to another variable is copied as a reference, not as the value it leads to.
    const value = valueInMode(variable, source?.id ?? '', collection)
    engine.steps.write!.set(each, {
      variableDataValues: withValueInMode(each.rec.variableDataValues, variable.type, textOf(guid), value),
    })
  }
  // The new mode has no sort position yet. Numbering the whole list again gives it one and fixes
  // the order: the first mode gets "!" (code 33), and each following mode the next character.
  setAndPropagateModes(
    engine,
    node,
    withSortPositions([...modes.slice(0, at), { id: guid, name: label }, ...modes.slice(at)]),
  )
  return [textOf(guid)]
}

/** Assigns new sort positions to all modes, which is simpler than inserting one and just as good for short lists. */
const withSortPositions = (modes: readonly VariableSetMode[]): VariableSetMode[] =>
  modes.map((mode, i) => ({ ...mode, sortPosition: String.fromCharCode(33 + i) }))

function createCollection(engine: EngineInstance, { name }: ArgumentValues<typeof NAME>): string[] {
  const own = collectionsOf(engine.doc)
  // The id of the first mode is allocated up front, because it goes both into the new node and
  // into the result.
  const id = engine.doc.newGuid()
  const node = engine.steps.write!.create(ensureInternalPage(engine), {
    type: 'VARIABLE_SET',
    name:
      name?.trim() ||
      nextFreeName(
        'Collection',
        own.map(({ rec }) => rec.name ?? ''),
      ),
    sortPosition: allocateSortPositions(engine, own, own.length)[0]!,
    variableSetModes: [{ id, name: 'Mode 1', sortPosition: '!' }],
    editInfo: newAssetTime(),
    visible: false,
  })
  return [node.key, textOf(id)]
}

function deleteCollection(engine: EngineInstance, { collection: id }: ArgumentValues<typeof COLLECTION>) {
  const { node } = requireEditableCollection(engine, id)
  const registry = assetRegistryOf(engine.doc)
  // The variables go first, because what remains of them decides whether the collection itself can
  // be removed.
  const left = deleteOrSoftDeleteVariables(engine, variablesOf(registry, node.key, true))
  deleteCollectionAndExtensions(engine, node, left.length > 0)
}

/**
 * Deletes a collection and all collections that extend it. A collection is only marked as deleted, and keeps providing
 * its values, if its variables are still in use. The same applies to an extension if layers use one of its modes.
 */
function deleteCollectionAndExtensions(engine: EngineInstance, node: DocNode, hasUsedVariables: boolean) {
  // Extensions are handled before their parent, deepest first, while the links that
  // `collectionsExtending` relies on are still there.
  for (const extension of collectionsExtending(engine.doc, node))
    deleteCollectionAndExtensions(engine, extension, hasUsedVariables)
  const registry = assetRegistryOf(engine.doc)
  // Extensions refer to their parent as well, so collections don't count as layers that chose a
  // mode. A collection's own variables also refer to it, which is why the result is only used for
  // extensions.
  const isChosen = registry.nodesUsing(node.key).some(({ type }) => type !== 'VARIABLE_SET')
  if (hasUsedVariables || (registry.collection(node.key)?.parent && isChosen))
    engine.steps.write!.set(node, { isSoftDeleted: true })
  else engine.steps.write!.remove(node)
}

function duplicateCollection(
  engine: EngineInstance,
  { collection: id }: ArgumentValues<typeof COLLECTION>,
): string[] {
  const { node, collection } = requireEditableCollection(engine, id)
  const write = engine.steps.write!
  const registry = assetRegistryOf(engine.doc)
  const own = collectionsOf(engine.doc)
  // Maps the text id of each old mode to the id of its copy. The mode list, the variables and the
  // child nodes must all use the same new ids.
  const modes = new Map(collection.modes.map((mode) => [mode.id, engine.doc.newGuid()]))
  const copy = write.create(ensureInternalPage(engine), {
    ...fieldsForAssetCopy(node.rec),
    name: nextFreeName(
      withoutTrailingNumber(collection.name),
      own.map(({ rec }) => rec.name ?? ''),
    ),
    sortPosition: allocateSortPositions(engine, own, own.indexOf(node) + 1)[0]!,
    variableSetModes: node.rec.variableSetModes?.map((mode) => ({
      ...mode,
      id: modes.get(idText(mode.id)!),
    })),
  })
  // Rewrites stored values for the copy: mode ids become the new ones, and references between
  // variables of this collection point to their copies. A mode id that isn't in the map is kept.
  const moved = (values: NodeChange['variableDataValues'], copies: ReadonlyMap<string, GUID>) => ({
    entries: (values?.entries ?? []).map(({ modeID, variableData }) => {
      // If "1:5" was copied to "1:20", a reference to "1:5" now leads to "1:20". A reference to a
      // variable outside the collection stays as it is.
      const alias = idText(variableData?.value?.alias?.guid)
      const inside = alias && copies.get(alias)
      return {
        modeID: modes.get(idText(modeID)!) ?? modeID,
        variableData: inside
          ? createAliasData(variableData!.resolvedDataType ?? 'FLOAT', textOf(inside))
          : variableData,
      }
    }),
  })
  // Soft-deleted variables are left out, so copied values that refer to one still refer to the
  // original.
  const variables = variablesOf(registry, node.key)
  // All ids are allocated before the first variable is created, because a variable may refer to
  // one that comes later in the list.
  const copies = new Map(variables.map((variable) => [variable.key, engine.doc.newGuid()]))
  for (const variable of variables)
    write.create(ensureInternalPage(engine), {
      ...fieldsForAssetCopy(variable.rec),
      guid: copies.get(variable.key),
      variableSetID: { guid: copy.guid },
      variableDataValues: moved(variable.rec.variableDataValues, copies),
    })
  // Child nodes hold values by mode as well, so they need the same replacement of ids.
  for (const override of node.nodes)
    write.create(copy, {
      ...fieldsForAssetCopy(override.rec),
      variableDataValues: moved(override.rec.variableDataValues, copies),
    })
  return [copy.key]
}

/**
 * Returns the fields for a copy of an asset: all except its identity, its position and its link to a published version.
 */
export function fieldsForAssetCopy(rec: Readonly<NodeChange>): Partial<NodeChange> {
  // `sortPosition` is not removed, so copied variables keep their order within the new collection.
  // A copy that stays in the same list, such as a collection, needs a new one from the caller.
  const { guid, phase, parentIndex, key, version, publishedVersion, publishID, libraryMoveInfo, ...rest } =
    rec
  return rest
}

const EXTEND = { ...COLLECTION, ...NAME }

function extendCollection(
  engine: EngineInstance,
  { collection: id, name }: ArgumentValues<typeof EXTEND>,
): string[] {
  // The parent is only read, so this looks it up directly instead of requiring an editable
  // collection.
  const node = engine.doc.node(id)
  const collection = node && assetRegistryOf(engine.doc).collection(node.key)
  if (!node || !collection) engine.refuse({ code: 'not-found', name: 'The collection' })
  // The chain includes the collection itself, so its length is the number of levels that exist
  // before the new one is added.
  if (assetRegistryOf(engine.doc).collectionWithParents(node.key).length >= MAX_EXTENSIONS)
    engine.refuse({ code: 'limit', n: MAX_EXTENSIONS })
  const own = collectionsOf(engine.doc)
  // Each mode gets an id of its own and remembers the parent's mode in `parentModeId`, by which
  // `updateInheritedModes` finds it again later. No variables or values are copied.
  const modes = sortModes(node.rec.variableSetModes).map(
    ({ id: parentModeId, name: label, sortPosition }): VariableSetMode => ({
      id: engine.doc.newGuid(),
      name: label,
      sortPosition,
      parentVariableSetId: { guid: node.guid },
      parentModeId,
    }),
  )
  const extension = engine.steps.write!.create(ensureInternalPage(engine), {
    type: 'VARIABLE_SET',
    name:
      name?.trim() ||
      nextFreeName(
        withoutTrailingNumber(collection.name),
        own.map(({ rec }) => rec.name ?? ''),
      ),
    sortPosition: allocateSortPositions(engine, own, own.indexOf(node) + 1 || own.length)[0]!,
    variableSetModes: modes,
    visible: false,
  })
  // The mode ids follow the sorted order of the parent's modes, so a caller can match them by
  // index.
  return [extension.key, ...modes.map((mode) => textOf(mode.id!))]
}

const RENAME_MODE = { ...MODE, name: text() }

function renameMode(
  engine: EngineInstance,
  { collection: id, mode, name }: ArgumentValues<typeof RENAME_MODE>,
) {
  const { node, collection } = requireEditableCollection(engine, id)
  requireMode(engine, collection, mode)
  if (isInheritedMode(collection, mode)) engine.refuse({ code: 'inherited', name: 'The mode' })
  // Trimming comes before cutting, so leading spaces don't use up the permitted length.
  const label = name.trim().slice(0, VARIABLE_LIMITS.modeName)
  if (!label) engine.refuse({ code: 'name-invalid', name: 'An empty text' })
  setAndPropagateModes(
    engine,
    node,
    (node.rec.variableSetModes ?? []).map((each) =>
      sameId(each.id, mode) ? { ...each, name: label } : each,
    ),
  )
}

function deleteMode(engine: EngineInstance, { collection: id, mode }: ArgumentValues<typeof MODE>) {
  const { node, collection } = requireEditableCollection(engine, id)
  requireMode(engine, collection, mode)
  // A collection must keep at least one mode.
  if (collection.modes.length < 2) engine.refuse({ code: 'last-mode' })
  if (isInheritedMode(collection, mode)) engine.refuse({ code: 'inherited', name: 'The mode' })
  const without = (values: NodeChange['variableDataValues']) => ({
    entries: (values?.entries ?? []).filter(({ modeID }) => !sameId(modeID, mode)),
  })
  // Covers soft-deleted variables and the collection's child nodes too. Nodes without a value for
  // this mode are skipped to avoid needless writes. Extensions have mode ids of their own, so
  // their values are not affected.
  for (const each of [...variablesOf(assetRegistryOf(engine.doc), node.key, true), ...node.nodes])
    if (each.rec.variableDataValues?.entries?.some(({ modeID }) => sameId(modeID, mode)))
      engine.steps.write!.set(each, { variableDataValues: without(each.rec.variableDataValues) })
  // Extensions keep their counterpart of the deleted mode, which from then on counts as their own
  // and can be renamed, moved or deleted there.
  setAndPropagateModes(
    engine,
    node,
    (node.rec.variableSetModes ?? []).filter((each) => !sameId(each.id, mode)),
  )
}

const MOVE_MODE = { ...MODE, index: number('0 makes it the default') }

function moveMode(engine: EngineInstance, { collection: id, mode, index }: ArgumentValues<typeof MOVE_MODE>) {
  const { node, collection } = requireEditableCollection(engine, id)
  requireMode(engine, collection, mode)
  if (isInheritedMode(collection, mode)) engine.refuse({ code: 'inherited', name: 'The mode' })
  const modes = sortModes(node.rec.variableSetModes)
  const from = modes.findIndex((each) => sameId(each.id, mode))
  // Fractions are cut off and the index is limited to the list: with three modes, 9 becomes 2, 1.7
  // becomes 1 and -4 becomes 0.
  const to = Math.max(0, Math.min(modes.length - 1, Math.trunc(index)))
  // Returns before anything is written or labelled, so a move to the same place changes nothing.
  if (from === to) return
  setUndoLabel(engine, to === 0 ? 'Set as default' : to < from ? 'Move mode left' : 'Move mode right')
  // `to` is the index in the finished list. Moving A in A, B, C to 2 first leaves B, C and then
  // gives B, C, A.
  const [moved] = modes.splice(from, 1)
  modes.splice(to, 0, moved!)
  setAndPropagateModes(engine, node, withSortPositions(modes))
}

export const collectionCommands: Record<string, Command> = {
  CREATE_VARIABLE_COLLECTION: defineCommand('Create collection', NAME, createCollection),
  RENAME_VARIABLE_COLLECTION: defineCommand(
    'Rename',
    { ...COLLECTION, name: text() },
    (it, { collection, name }) => {
      // Unlike creation, renaming refuses a blank name instead of generating one.
      const label = name.trim()
      if (!label) it.refuse({ code: 'name-invalid', name: 'An empty text' })
      it.steps.write!.set(requireEditable(it, collection, 'VARIABLE_SET', 'The collection'), { name: label })
    },
  ),
  DELETE_VARIABLE_COLLECTION: defineCommand('Delete', COLLECTION, deleteCollection),
  DUPLICATE_VARIABLE_COLLECTION: defineCommand('Duplicate collection', COLLECTION, duplicateCollection),
  MOVE_VARIABLE_COLLECTION: defineCommand(
    'Reorder collections',
    { ...COLLECTION, index: number() },
    (it, args) => {
      const { node } = requireEditableCollection(it, args.collection)
      // The index counts places among the other collections. For A, B, C, moving A to 2 means the
      // end of B, C, so the result is B, C, A.
      const others = collectionsOf(it.doc).filter((each) => each !== node)
      it.steps.write!.set(node, { sortPosition: allocateSortPositions(it, others, args.index)[0]! })
    },
  ),
  EXTEND_VARIABLE_COLLECTION: defineCommand('Extend collection', EXTEND, extendCollection),
  ADD_VARIABLE_MODE: defineCommand('New variable mode', { ...COLLECTION, ...NAME }, (it, args) =>
    addMode(it, args.collection, args.name),
  ),
  DUPLICATE_VARIABLE_MODE: defineCommand('Duplicate mode', { ...MODE, ...NAME }, (it, args) =>
    addMode(it, args.collection, args.name, args.mode),
  ),
  RENAME_VARIABLE_MODE: defineCommand('Rename mode', RENAME_MODE, renameMode),
  DELETE_VARIABLE_MODE: defineCommand('Delete mode', MODE, deleteMode),
  MOVE_VARIABLE_MODE: defineCommand('Set as default', MOVE_MODE, moveMode),
}
