import type { ComponentInfo, NodeRecord } from '../../../../engine/index.ts'
import { VARIANT_ERRORS, type VariantError } from '../../../shared/components/variants.ts'
import { isComponent, isComponentSet, isLayer } from '../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../controller/controller.ts'
import { componentIndexOf } from './component-index.ts'
import { nameWithoutFolders } from './labels.ts'

/** Reads components, component sets and instances from the document. */

export const readLayerRecord = (ed: EditorController, id: string): NodeRecord | null => ed.engine.readNode(id)

export const componentInfoOf = (ed: EditorController, id: string): ComponentInfo | null | undefined =>
  componentIndexOf(ed).componentInfo(id)

/** Returns a component's name without its folders, or null if there is no such component. */
export function componentName(ed: EditorController, id: string): string | null {
  const name = componentInfoOf(ed, id)?.main?.name ?? readLayerRecord(ed, id)?.name
  return name ? nameWithoutFolders(name) : null
}

/** Returns the main component of an instance, or null if it can't be found. */
export function mainComponentOf(ed: EditorController, instance: NodeRecord): NodeRecord | null {
  const id = componentInfoOf(ed, instance.guid)?.main?.ref
  return id ? readLayerRecord(ed, id) : null
}

const parentOf = (ed: EditorController, node: NodeRecord): NodeRecord | null =>
  node.parentIndex?.guid ? readLayerRecord(ed, node.parentIndex.guid) : null

export function componentSetOf(ed: EditorController, component: NodeRecord | null): NodeRecord | null {
  const parent = component && parentOf(ed, component)
  return parent && isComponentSet(parent) ? parent : null
}

export const variantsOf = (ed: EditorController, set: NodeRecord): NodeRecord[] =>
  ed.engine
    .readNodes(ed.engine.readNode(set.guid, { fields: [], childIds: true })?.childIds ?? [])
    .filter(isComponent)

const MAX_ANCESTORS = 512

/** Returns the layers that contain a layer, from its parent outwards, without the page. */
export function layerAncestors(ed: EditorController, id: string): NodeRecord[] {
  const found: NodeRecord[] = []
  const node = readLayerRecord(ed, id)
  let up = node && parentOf(ed, node)
  while (up && isLayer(up.type) && found.length < MAX_ANCESTORS) {
    found.push(up)
    up = parentOf(ed, up)
  }
  return found
}

export function pageOf(ed: EditorController, id: string): NodeRecord | null {
  let node = readLayerRecord(ed, id)
  for (let i = 0; node && node.type !== 'CANVAS' && i < MAX_ANCESTORS; i++) node = parentOf(ed, node)
  return node?.type === 'CANVAS' ? node : null
}

/**
 * Returns where a main component is: on a page of this file, in another file, or deleted. If it is in another file,
 * this file contains only a hidden copy.
 */
export function locateMainComponent(ed: EditorController, mainId: string): 'here' | 'elsewhere' | 'deleted' {
  const page = pageOf(ed, mainId)
  const isDeleted =
    !page || [readLayerRecord(ed, mainId), ...layerAncestors(ed, mainId)].some((node) => node?.isSoftDeleted)
  return isDeleted ? 'deleted' : page.internalOnly ? 'elsewhere' : 'here'
}

/**
 * Returns the component or component set whose properties a layer can be bound to, or null if the layer isn't inside a
 * component.
 */
export function propertyOwnerAround(ed: EditorController, layer: NodeRecord): { definer: NodeRecord } | null {
  const main = isComponent(layer) ? layer : layerAncestors(ed, layer.guid).find(isComponent)
  return main ? { definer: propertyOwnerOf(ed, main) } : null
}

export const propertyOwnerOf = (ed: EditorController, component: NodeRecord): NodeRecord =>
  componentSetOf(ed, component) ?? component

/**
 * Returns the error about variants that the panel shows, such as two variants with the same values. Returns null if
 * there is none.
 */
export function findVariantError(
  ed: EditorController,
  selection: { kind: 'set' | 'variant'; ref: string },
): { error: VariantError; variants: string[]; count: number } | null {
  const errorOf = (id: string) => componentInfoOf(ed, id)?.variantError as VariantError | undefined
  if (selection.kind === 'set') {
    const error = errorOf(selection.ref)
    const variants = componentInfoOf(ed, selection.ref)?.errorVariants ?? []
    return error ? { error, variants, count: variants.length } : null
  }
  const selected = ed.selection.filter((id) => componentInfoOf(ed, id)?.kind === 'VARIANT')
  const variants = selected.includes(selection.ref) ? selected : [selection.ref, ...selected]
  const found = new Set(variants.map(errorOf))
  const error = VARIANT_ERRORS.find((each) => found.has(each))
  return error ? { error, variants, count: variants.length } : null
}
