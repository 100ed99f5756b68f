/*
 * Builds the JSON response that describes a document's variables and their collections, remote
 * ones included. It first maps the engine's ids to the API's ids, because everything after that
 * resolves references through this one map: the ids of the entries, the links between variables
 * and collections, and aliases inside values. Each variable and collection is then converted on
 * its own and filed under its API id.
 */
import type { VariableCollectionInfo, VariableInfo } from '../../../../engine/index.ts'
import { isObject } from '../../../shared/json.ts'
import type { RestEngine } from './document.ts'
import { restIdOf } from './ids.ts'

type Out = Record<string, unknown>

const text = (value: unknown) => (typeof value === 'string' ? value : '')

/**
 * Converts a variable's value to the form that the REST API uses. `idOf` returns the API's id of a variable to which
 * the value refers.
 */
function toRestVariableValue(value: unknown, idOf: (variable: string) => string | null): unknown {
  if (!isObject(value)) return value ?? null
  // An alias comes either with an `alias` key or as a typed object with an `id`. This check has to
  // precede the color check, which would turn an alias into null because it has no `r`.
  if ('alias' in value || value.type === 'VARIABLE_ALIAS') {
    const id = idOf(text(value.alias ?? value.id))
    // If the target has no API id, the whole value becomes null instead of an alias that points
    // nowhere.
    return id && { type: 'VARIABLE_ALIAS', id }
  }
  const color = isObject(value.color) ? value.color : value
  if (typeof color.r !== 'number') return null
  const { r, g, b, a = 1 } = color
  const opacity = typeof value.opacity === 'number' ? value.opacity : 1
  // The API's color has a single alpha, so a separate opacity is multiplied into it: `a` 0.5 with
  // opacity 0.5 gives 0.25. Either counts as 1 if absent.
  return { r, g, b, a: (a as number) * opacity }
}

export function createVariablesJson(engine: RestEngine): Out {
  const collections = engine.variableCollections({ includeRemote: true })
  const variables = engine.variables(null, { includeRemote: true })
  const ids = new Map([...collections, ...variables].map((each) => [each.id, restIdOf(each)]))
  // Ids found in neither list give null, and the callers below decide whether that stays null,
  // becomes an empty string or drops the entry.
  const idOf = (id: unknown) => ids.get(text(id)) ?? null
  const known = new Map(collections.map((each) => [each.id, each]))
  const valueOf = (value: unknown) => toRestVariableValue(value, idOf)

  const variableOut = (variable: VariableInfo): Out => {
    const collection = known.get(text(variable.variableCollectionId))
    // Values of modes that the collection doesn't have are left out: with modes A and B, a value
    // stored for C is dropped. If the collection itself is unknown, all values are kept.
    const modes = collection && new Set(collection.modes.map(({ modeId }) => modeId))
    const values = Object.entries(variable.valuesByMode as Out).filter(([mode]) => !modes || modes.has(mode))
    return {
      id: idOf(variable.id),
      name: variable.name,
      key: variable.key,
      variableCollectionId: idOf(variable.variableCollectionId) ?? '',
      resolvedType: variable.resolvedType,
      valuesByMode: Object.fromEntries(values.map(([mode, value]) => [mode, valueOf(value)])),
      remote: variable.remote,
      description: variable.description,
      hiddenFromPublishing: variable.hiddenFromPublishing,
      scopes: variable.scopes,
      codeSyntax: variable.codeSyntax,
      ...(variable.deletedButReferenced === true && { deletedButReferenced: true }),
    }
  }
  // An extension lists the variables of its root collection, or its own if the root isn't known.
  const inherited = (collection: VariableCollectionInfo) =>
    ((known.get(text(collection.rootCollectionId)) ?? collection).variableIds as string[]).map(idOf)
  const collectionOut = (collection: VariableCollectionInfo): Out => {
    const { modes, isExtension, parentCollectionId, variableOverrides } = collection
    const own = new Set(modes.map(({ modeId }) => modeId))
    const overrides = Object.entries((variableOverrides ?? {}) as Record<string, Out>).flatMap(
      ([id, values]): [string, Out][] => {
        const kept = Object.entries(values).filter(([mode]) => own.has(mode))
        const name = idOf(id)
        // An override is dropped if its variable has no API id, or if none of its values belongs
        // to a mode of this collection.
        if (!name || kept.length === 0) return []
        return [[name, Object.fromEntries(kept.map(([mode, value]) => [mode, valueOf(value)]))]]
      },
    )
    return {
      id: idOf(collection.id),
      name: collection.name,
      key: collection.key,
      modes: modes.map(({ modeId, name, parentModeId }) => ({
        modeId,
        name,
        ...(parentModeId !== undefined && { parentModeId }),
      })),
      defaultModeId: collection.defaultModeId ?? modes[0]?.modeId ?? '',
      remote: collection.remote,
      hiddenFromPublishing: collection.hiddenFromPublishing,
      variableIds: isExtension
        ? inherited(collection)
        : ((collection.variableIds ?? []) as string[]).map(idOf),
      ...(isExtension === true && {
        isExtension,
        ...(parentCollectionId !== undefined && {
          parentVariableCollectionId: idOf(parentCollectionId) ?? '',
        }),
        rootVariableCollectionId: idOf(collection.rootCollectionId) ?? '',
        inheritedVariableIds: inherited(collection),
        localVariableIds: [],
        variableOverrides: Object.fromEntries(overrides),
      }),
    }
  }
  const listed = (each: Out): [string, Out] => [String(each.id), each]
  return {
    status: 200,
    error: false,
    meta: {
      variables: Object.fromEntries(variables.map((each) => listed(variableOut(each)))),
      variableCollections: Object.fromEntries(collections.map((each) => listed(collectionOut(each)))),
    },
  }
}
