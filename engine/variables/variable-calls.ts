/*
 * Answers queries about variable collections, variables, modes, bindings and styles without
 * changing the document's content. Each call first updates the derived state, since the registry
 * and mode scopes are read right after it, and then turns internal records into plain objects for
 * callers. Extended collections shape much of the code: they have their own modes and overrides,
 * but their variables belong to the root collection, which is the last entry of a lineage.
 */
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import { chosenModes, isHiddenName, variableIdOfBinding } from '../../src/shared/variables/records.ts'
import { type Literal, type VariableValue, valueInMode } from '../../src/shared/variables/values.ts'
import type { CallTable } from '../calls/run-call.ts'
import { contentOf } from '../components/property-values.ts'
import { variableModesOf, visibleRecordOf } from '../components/visible-values.ts'
import type { DocNode } from '../doc/node.ts'
import type { StyleInfo, VariableCollectionInfo, VariableInfo } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { bySortPosition, collectionsOf, internalPageOf, isNotDeleted, variablesOf } from './asset-lists.ts'
import { assetRegistryOf, type Collection, type Variable } from './asset-registry.ts'
import { type ModeChoice, modeScopeOf } from './mode-scope.ts'
import { variablesUsedElsewhere } from './unused-variables.ts'

/**
 * Converts a variable's value to the form that callers receive. A reference to another variable contains its ID twice,
 * as `id` and `alias`, because some callers read one and some the other.
 */
const valueForCallers = (value: VariableValue | undefined): unknown =>
  value?.kind === 'alias' ? { type: 'VARIABLE_ALIAS', id: value.id, alias: value.id } : (value?.value ?? null)

/**
 * The node must be a collection that the registry knows, as the lookup isn't checked. An extension
 * reports the variables of its root, and adds its overrides as a map from variable to mode to
 * value.
 */
function collectionInfo(engine: EngineInstance, node: DocNode): VariableCollectionInfo {
  const registry = assetRegistryOf(engine.doc)
  const collection = registry.collection(node.key)!
  const lineage = registry.collectionWithParents(node.key)
  const { rec } = node
  return {
    id: node.key,
    name: collection.name,
    modes: collection.modes.map(({ id, name, parentMode }) => ({
      modeId: id,
      name,
      ...(parentMode && { parentModeId: parentMode }),
    })),
    defaultModeId: collection.defaultMode,
    variableIds: variablesOf(registry, lineage.at(-1)!.id).map(({ key }) => key),
    hiddenFromPublishing: collection.hidden,
    remote: !!rec.sourceLibraryKey,
    ...(rec.sourceLibraryKey && { libraryKey: rec.sourceLibraryKey }),
    key: rec.key ?? '',
    isExtension: !!collection.parent,
    ...(collection.parent && { parentCollectionId: collection.parent, rootCollectionId: lineage.at(-1)!.id }),
    ...(collection.parent && {
      variableOverrides: Object.fromEntries(
        [...collection.overrides].map(([variable, values]) => [
          variable,
          Object.fromEntries([...values].map(([mode, value]) => [mode, valueForCallers(value)])),
        ]),
      ),
    }),
  }
}

/**
 * With an extended collection, modes and values are those seen through the extension, while the ID
 * stays that of the variable. The result then names both collections: collectionId is the
 * extension, variableCollectionId the one that the variable belongs to.
 */
function variableInfo(
  engine: EngineInstance,
  node: DocNode,
  variable: Variable,
  extendedCollection?: Collection,
): VariableInfo {
  const registry = assetRegistryOf(engine.doc)
  const collection = extendedCollection ?? registry.collection(variable.collection)
  const { rec } = node
  // No layer is given, so no layer's mode choices affect the resolved values. valuesByMode keeps
  // references as references, whereas resolvedValuesByMode holds the literal that each mode leads
  // to, or null.
  const resolved = modeScopeOf(null, engine.doc)
  // If the collection can't be found, there are no modes and both value maps are empty.
  const modes = collection?.modes ?? []
  const overrides = extendedCollection?.overrides.get(variable.id)
  return {
    id: node.key,
    name: variable.name,
    description: variable.description,
    key: rec.key ?? '',
    remote: !!rec.sourceLibraryKey,
    ...(rec.sourceLibraryKey && { libraryKey: rec.sourceLibraryKey }),
    collectionId: collection?.id ?? variable.collection,
    variableCollectionId: variable.collection,
    resolvedType: variable.type,
    valuesByMode: Object.fromEntries(
      modes.map(({ id }) => [id, valueForCallers(valueInMode(variable, id, collection))]),
    ),
    resolvedValuesByMode: Object.fromEntries(
      modes.map(({ id }): [string, Literal | null] => [id, resolved.value(variable.id, id, collection?.id)]),
    ),
    ...(extendedCollection && { overriddenModes: [...(overrides?.keys() ?? [])] }),
    scopes: variable.scopes ?? ['ALL_SCOPES'],
    codeSyntax: Object.fromEntries(variable.codeSyntax.map(({ platform, value }) => [platform, value])),
    hiddenFromPublishing: variable.hidden || isHiddenName(variable.name),
    ...(rec.isSoftDeleted && { deletedButReferenced: true }),
  }
}

/**
 * Returns the mode of this collection that applies. If the chosen mode belongs to an extended collection, returns the
 * mode that it inherits from.
 */
function effectiveModeOf({ id, defaultMode }: Collection, choice: ModeChoice | null): string {
  if (!choice) return defaultMode
  let { mode, through }: { mode: string; through: Collection | undefined } = choice
  // Climbs from the collection that the choice was made in towards the one asked for, translating
  // the mode at each step. If mode "b" of an extension has parent mode "a", asking for its direct
  // parent takes one step and gives "a". A mode without a parent mode falls back to the default of
  // the collection asked for. A choice made in that collection itself takes no step.
  for (; through && through.id !== id; through = through.parentCollection)
    mode = through.modes.find((each) => each.id === mode)?.parentMode ?? defaultMode
  return mode
}

export const variableCalls = {
  variableCollections(engine, { includeRemote = false } = {}) {
    engine.updateDerivedState()
    return collectionsOf(engine.doc, includeRemote).map((node) => collectionInfo(engine, node))
  },

  // Asking for a collection by ID also works for extended and soft-deleted ones. Without an ID
  // both are left out; the variables of an extension would otherwise be listed a second time next
  // to those of its root.
  variables(engine, collectionId, { includeRemote = false } = {}) {
    engine.updateDerivedState()
    const registry = assetRegistryOf(engine.doc)
    // An unknown ID puts an empty entry into this list, which the first check below turns into an
    // empty result.
    const asked = collectionId ? [engine.doc.node(collectionId)] : collectionsOf(engine.doc, includeRemote)
    return asked.flatMap((node) => {
      const own = node && registry.collection(node.key)
      if (!node || !own || (node.rec.isSoftDeleted && !collectionId)) return []
      if (own.parent && !collectionId) return []
      // The variables come from the root, and the extension is passed along so that its modes and
      // overrides are applied to them.
      const base = registry.collectionWithParents(node.key).at(-1)!
      return variablesOf(registry, base.id).map((each) =>
        variableInfo(engine, each, registry.variable(each.key)!, own.parent ? own : undefined),
      )
    })
  },

  variable(engine, id) {
    engine.updateDerivedState()
    const node = engine.doc.node(id)
    const variable = node && assetRegistryOf(engine.doc).variable(node.key)
    if (!node || !variable) return null
    const info = variableInfo(engine, node, variable)
    // A soft-deleted variable is still returned while something uses it, and counts as missing
    // once nothing does. The search for users runs only for soft-deleted variables.
    return node.rec.isSoftDeleted && !variablesUsedElsewhere(engine.doc, [node]).size ? null : info
  },

  variableModes(engine, ref) {
    engine.updateDerivedState()
    const layer = engine.doc.layer(ref)
    if (!layer) return []
    // A layer that shows a main component's content answers with the scope of that content, other
    // layers with their own.
    const scope = contentOf(layer)?.valueContext.scope ?? variableModesOf(layer)
    // These are the choices recorded on the layer itself. They are kept apart from the scope so
    // that callers can tell an explicit mode from one that merely applies.
    const own = chosenModes(visibleRecordOf(layer))
    const registry = assetRegistryOf(engine.doc)
    return collectionsOf(engine.doc, true).map((node) => {
      const collection = registry.collection(node.key)!
      // A recorded choice counts as explicit only if the collection still has that mode; otherwise
      // null is reported, while the resolved mode comes from the scope regardless.
      const chosen = own.get(node.key)
      return {
        collectionId: node.key,
        resolvedModeId: effectiveModeOf(collection, scope.chosenMode(node.key)),
        explicitModeId: chosen && collection.modes.some(({ id }) => id === chosen) ? chosen : null,
      }
    })
  },

  // Lists the bindings in the order fields, paints and effects, component properties. Each entry
  // has the path of its target, the variable's ID and the value that the variable has for this
  // layer.
  boundVariables(engine, ref) {
    engine.updateDerivedState()
    const layer = engine.doc.layer(ref)
    if (!layer) return []
    const rec = visibleRecordOf(layer)
    const scope = variableModesOf(layer)
    const found: { target: string; variable: string; resolved: unknown }[] = []
    const add = (target: string, data: unknown) => {
      // Data that leads to no variable ID is skipped, so the loops below can pass on whatever they
      // find.
      const variable = variableIdOfBinding(data as Parameters<typeof variableIdOfBinding>[0])
      if (variable) found.push({ target, variable, resolved: scope.value(variable) })
    }
    for (const { variableField, variableData } of rec.parameterConsumptionMap?.entries ?? [])
      add(variableField!, variableData)
    for (const list of ['fillPaints', 'strokePaints', 'effects', 'layoutGrids'] as const)
      for (const [i, item] of (rec[list] ?? []).entries()) {
        // Bindings are recognised by their name: colorVar on the first fill becomes
        // "fillPaints[0].color". The stopsVar list holds one binding per stop instead of being
        // one, so it is gone through separately.
        for (const name in item)
          if (name.endsWith('Var') && name !== 'stopsVar')
            add(`${list}[${i}].${name.slice(0, -3)}`, item[name as keyof typeof item])
        const stops = 'stopsVar' in item ? item.stopsVar : undefined
        for (const [j, stop] of (stops ?? []).entries()) add(`${list}[${i}].stops[${j}].color`, stop.colorVar)
      }
    for (const { defID, varValue } of rec.componentPropAssignments ?? []) {
      // Definitions are keyed by both parts of the ID, so 1 and 23 look up "1:23". An assignment
      // whose definition or name isn't found is left out, as there would be no path to report.
      const name =
        defID && contentOf(layer)?.main.propertyDefs.get(`${defID.sessionID}:${defID.localID}`)?.name
      if (name) add(`componentProperties.${name}`, varValue)
    }
    return found
  },

  resolveVariable(engine, variableId, ref) {
    engine.updateDerivedState()
    // Without a layer, or with a reference that finds none, the variable is resolved without any
    // layer's mode choices.
    const layer = ref === undefined ? null : engine.doc.layer(ref)
    return (layer ? variableModesOf(layer) : modeScopeOf(null, engine.doc)).value(variableId)
  },

  // Styles live on the internal page, so a document without one has none. Filtering makes a new
  // array, which is why sorting doesn't reorder the page's own nodes. A style counts as hidden if
  // it is explicitly not publishable or has a hidden name; a missing isPublishable doesn't hide
  // it.
  styles(engine, kind, { includeRemote = false } = {}) {
    engine.updateDerivedState()
    return (internalPageOf(engine.doc)?.nodes ?? [])
      .filter(
        (node) =>
          isStyleNode(node.rec) &&
          isNotDeleted(node) &&
          (!kind || node.rec.styleType === kind) &&
          (includeRemote || !node.rec.sourceLibraryKey),
      )
      .sort(bySortPosition)
      .map(
        ({ key, rec }): StyleInfo => ({
          id: key,
          name: rec.name ?? '',
          styleType: rec.styleType,
          description: rec.description ?? '',
          key: rec.key ?? '',
          remote: !!rec.sourceLibraryKey,
          ...(rec.sourceLibraryKey && { libraryKey: rec.sourceLibraryKey }),
          hiddenFromPublishing: rec.isPublishable === false || isHiddenName(rec.name ?? ''),
        }),
      )
  },
} satisfies CallTable
