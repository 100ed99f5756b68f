import type { Paint, VariableModeBySetMap } from '../../src/shared/schema/index.ts'
import { chosenModes, updatedModeChoices } from '../../src/shared/variables/records.ts'
import {
  type Literal,
  MAX_ALIAS_DEPTH,
  type VariableLike,
  type VariableValue,
  valueInMode,
} from '../../src/shared/variables/values.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { type AssetRegistry, assetRegistryOf, type Collection } from './asset-registry.ts'

/**
 * A variable mode that was chosen for a layer. `through` is the collection that has this mode. This is either the
 * collection that contains the variables, or a collection that extends it.
 */
export interface ModeChoice {
  mode: string
  through: Collection
}

/**
 * The variable modes that apply to a layer, with the resulting values of variables. Only layers that choose a mode have
 * a scope of their own; the layers below share it.
 */
export class ModeScope {
  #choices = new Map<string, ModeChoice | null>()
  #values = new Map<string, Literal | null>()
  #version = -1
  #paints = new WeakMap<readonly Paint[], Paint[]>()

  constructor(
    readonly registry: AssetRegistry,
    readonly parent: ModeScope | null,
    readonly map: VariableModeBySetMap | null,
  ) {}

  /**
   * Returns the mode chosen for a collection. Returns null if none was chosen, so that the collection's default mode
   * applies.
   */
  chosenMode(collectionId: string): ModeChoice | null {
    this.#refresh()
    let choice = this.#choices.get(collectionId)
    if (choice === undefined) {
      choice = this.ownChosenMode(collectionId) ?? this.parent?.chosenMode(collectionId) ?? null
      this.#choices.set(collectionId, choice)
    }
    return choice
  }

  /**
   * Returns the mode that this layer itself chooses for a collection, ignoring the choices of its parents. Choosing a
   * mode of an extended collection counts as well.
   */
  ownChosenMode(collectionId: string): ModeChoice | null {
    if (!this.map) return null
    let best: ModeChoice | null = null
    let reach = -1
    for (const [id, mode] of chosenModes(this.map ? { variableModeBySetMap: this.map } : {})) {
      const lineage = this.registry.collectionWithParents(id)
      const depth = lineage.findIndex((each) => each.id === collectionId)
      if (depth < reach || depth < 0 || !lineage[0]!.modes.some((each) => each.id === mode)) continue
      reach = depth
      best = { mode, through: lineage[0]! }
    }
    return best
  }

  /**
   * Returns a variable's value, following references to other variables. With `modeId`, returns the value as if that
   * mode of the collection were chosen here.
   */
  value(variableId: string, modeId?: string, collectionId?: string): Literal | null {
    this.#refresh()
    if (modeId !== undefined) {
      const id = collectionId ?? this.registry.variable(variableId)?.collection ?? ''
      return new ModeScope(this.registry, this, updatedModeChoices({}, id, modeId)).value(variableId)
    }
    let value = this.#values.get(variableId)
    if (value === undefined) this.#values.set(variableId, (value = this.#resolve(variableId)))
    return value
  }

  /**
   * Cache of paint lists whose variables were replaced by their values. Thousands of layers may share the same list.
   */
  get paints(): WeakMap<readonly Paint[], Paint[]> {
    this.#refresh()
    return this.#paints
  }

  /**
   * Returns a variable's value in the current mode. If this value is a reference to another variable, returns the
   * reference itself.
   */
  unresolvedValue(variable: VariableLike): VariableValue {
    const choice = this.chosenMode(variable.collection)
    const collection = choice?.through ?? this.registry.collection(variable.collection)
    return valueInMode(variable, choice?.mode ?? collection?.defaultMode ?? '', collection)
  }

  #resolve(id: string): Literal | null {
    const seen = new Set<string>()
    let at = id
    for (let depth = 0; depth <= MAX_ALIAS_DEPTH; depth++) {
      const variable = this.registry.variable(at)
      if (!variable || seen.has(at)) return null
      seen.add(at)
      const value = this.unresolvedValue(variable)
      if (value.kind === 'literal') return value.value
      at = value.id
    }
    return null
  }

  #refresh() {
    if (this.#version === this.registry.version) return
    this.#version = this.registry.version
    this.#choices.clear()
    this.#values.clear()
    this.#paints = new WeakMap()
  }
}

interface ModeScopeCache {
  top: ModeScope
  at: WeakMap<DocNode, ModeScope>
}
const scopes = new WeakMap<AssetRegistry, ModeScopeCache>()

function modeScopeCacheOf(doc: Doc): ModeScopeCache {
  const registry = assetRegistryOf(doc)
  let own = scopes.get(registry)
  if (!own) scopes.set(registry, (own = { top: new ModeScope(registry, null, null), at: new WeakMap() }))
  return own
}

/** Returns the variable modes that apply to a stored layer, including those it chooses itself. */
export function modeScopeOf(node: DocNode | null, doc: Doc): ModeScope {
  const { top, at } = modeScopeCacheOf(doc)
  // Ignore nodes outside any page. In damaged files, their chain of parents may never end
  for (let up = node?.page ? node : null; up; up = up.parent) {
    const map = up.rec.variableModeBySetMap
    if (!map?.entries?.length) continue
    const parent = modeScopeOf(up.parent, doc)
    const known = at.get(up)
    if (known?.map === map && known.parent === parent) return known
    const scope = new ModeScope(top.registry, parent, map)
    at.set(up, scope)
    return scope
  }
  return top
}

/**
 * Returns the mode scope for a layer inside an instance. `chosenModeMap` contains the modes that this layer chooses
 * itself.
 */
export function nestedModeScope(
  parentScope: ModeScope,
  chosenModeMap: VariableModeBySetMap | undefined,
): ModeScope {
  if (!chosenModeMap?.entries?.length) return parentScope
  let known = inner.get(parentScope)
  if (!known) inner.set(parentScope, (known = new WeakMap()))
  let own = known.get(chosenModeMap)
  if (!own) known.set(chosenModeMap, (own = new ModeScope(parentScope.registry, parentScope, chosenModeMap)))
  return own
}
const inner = new WeakMap<ModeScope, WeakMap<VariableModeBySetMap, ModeScope>>()
