import { INHERITED_ROOT_FIELDS } from '../../../src/shared/components/overrides.ts'
import { isComponentSet } from '../../../src/shared/document/layer-kinds.ts'
import { type GUID, guidKey, type NodeChange } from '../../../src/shared/schema/index.ts'
import { isLibraryCopy, storedNodeOf } from '../../doc/layer-tree.ts'
import { type DocNode, MAX_NESTING } from '../../doc/node.ts'
import { E_READONLY } from '../../engine.ts'
import { type EngineInstance, FailedWithStatus, Refused } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import {
  closestComponent,
  componentDataOf,
  componentSetOf,
  findComponentOrDefaultVariant,
  propertyOwnerOf,
  variantsIn,
} from '../main-components.ts'
import { isTooDeepToNest } from '../nesting-depth.ts'
import { contentOf } from '../property-values.ts'
import { visibleRecordOf } from '../visible-values.ts'

export const storedLayers = (it: EngineInstance, refs: readonly string[]): DocNode[] =>
  refs.flatMap((ref) => it.doc.node(ref) ?? [])

export const isInstance = (layer: Layer | null): layer is Layer => layer?.get('type') === 'INSTANCE'

export const hasInstance = (it: EngineInstance, refs: readonly string[]) =>
  refs.some((ref) => isInstance(it.doc.layer(ref)))

export function requireInstance(engine: EngineInstance, layerIds: readonly string[]): Layer {
  const layer = layerIds.map((ref) => engine.doc.layer(ref)).find(isInstance)
  if (!layer) engine.refuse({ code: layerIds.length ? 'nothing-to-apply' : 'nothing-selected' })
  return layer
}

/**
 * Runs an action on each layer to which it applies. Layers for which the action is refused are skipped. If it is
 * refused for all layers, the command is refused.
 */
export function runOnApplicableLayers(
  engine: EngineInstance,
  layerIds: readonly string[],
  isApplicable: (layer: Layer) => boolean,
  act: (layer: Layer) => void,
) {
  let refusal = { code: layerIds.length ? 'nothing-to-apply' : 'nothing-selected' }
  let done = false
  for (const ref of layerIds) {
    engine.updateDerivedState()
    const layer = engine.doc.layer(ref)
    if (!layer || !isApplicable(layer) || isLibraryCopy(storedNodeOf(layer))) continue
    try {
      engine.write('', () => act(layer))
      done = true
    } catch (error) {
      if (!(error instanceof Refused)) throw error
      refusal = error.refusal
    }
  }
  if (!done) engine.refuse(refusal)
}

/**
 * Refuses names and values of variant properties that are empty or contain "," or "=". These characters separate the
 * properties in a variant's name.
 */
export function requireVariantNames(it: EngineInstance, ...words: readonly string[]) {
  const name = words.find((each) => !each.trim() || /[,=]/.test(each))
  if (name !== undefined) it.refuse({ code: 'name-invalid', name })
}

/**
 * Returns the component or component set to which the first of the layers belongs. Refuses the command if there is
 * none, or if it comes from a library.
 */
export function requirePropertyOwner(engine: EngineInstance, layerIds: readonly string[]): DocNode {
  const node = storedLayers(engine, layerIds)[0]
  const main = node && closestComponent(node)
  const definer = node && isComponentSet(node) ? node : main && propertyOwnerOf(main)
  if (!definer) engine.refuse({ code: 'not-a-component', name: node?.rec.name ?? 'This' })
  if (isLibraryCopy(definer)) throw new FailedWithStatus(E_READONLY)
  return definer
}

export function requireComponent(engine: EngineInstance, id: unknown): DocNode {
  const main = typeof id === 'string' ? findComponentOrDefaultVariant(engine.doc, id) : null
  if (!main) engine.refuse({ code: 'not-a-component', name: engine.doc.node(String(id))?.rec.name ?? 'This' })
  return main
}

/**
 * Refuses the command if showing `main` inside `targetParent` would make a component contain itself, or would nest
 * instances too deeply.
 */
export function requireValidNesting(engine: EngineInstance, main: DocNode, targetParent: DocNode | null) {
  const around = closestComponent(targetParent)
  if (!around) return
  const shown = componentDataOf(main, engine.doc)
  if (around === main || shown.nestedComponents.has(around))
    engine.refuse({ code: 'circular', name: around.rec.name })
  if (isTooDeepToNest(shown)) engine.refuse({ code: 'too-deep', n: MAX_NESTING })
}

/** Refuses the command if it would show a component inside an instance of the same component, at any depth. */
export function refuseInsideOwnInstance(
  engine: EngineInstance,
  main: DocNode,
  instance: Layer | null | undefined,
) {
  for (let up = instance; up; up = up.containingInstance)
    if (contentOf(up)?.main.node === main) engine.refuse({ code: 'circular', name: main.rec.name })
}

/**
 * Refuses the command if a component can't be the default value of a property, because a variant with this property
 * would then contain itself.
 */
export function refuseCircularDefault(it: EngineInstance, main: DocNode, definer: DocNode) {
  for (const root of isComponentSet(definer) ? variantsIn(definer) : [definer])
    requireValidNesting(it, main, root)
}

/**
 * Returns the fields of a component that are also stored in each of its instances. The copies are only there for other
 * applications that don't support components.
 */
export function fieldsCopiedToInstance(main: DocNode): Partial<NodeChange> {
  const shown = visibleRecordOf(main)
  const copies: Record<string, unknown> = {}
  for (const field of INHERITED_ROOT_FIELDS)
    if (
      field !== 'parameterConsumptionMap' &&
      field !== 'prototypeInteractions' &&
      shown[field] !== undefined
    )
      copies[field] = shown[field]
  copies.name = componentSetOf(main).rec.name
  return copies as Partial<NodeChange>
}

export const guidText = (id: GUID | undefined): string => (id ? guidKey(id) : '')
