/*
 * Answers questions about components from two sources: the node's record in the engine and the
 * info that the component index has for its id. Walks upwards go through `parentOf`, one record at
 * a time, and finding the set, the page or the owner of properties builds on them. Nothing is kept
 * between calls, so a result is only as current as the moment of the call.
 */
import type { ComponentInfo, NodeRecord } from '../../../../engine/index.ts'
import { VARIANT_ERRORS, type VariantError } from '../../../shared/components/variants.ts'
import { isComponent, isComponentSet, isLayer } from '../../../shared/document/kinds.ts'
import type { EditorController } from '../controller/controller.ts'
import { componentsOf } from './component-index.ts'
import { assetLabel } from './labels.ts'

/** How component operations read the document. */

export const readC = (ed: EditorController, id: string): NodeRecord | null => ed.engine.readNode(id)

export const engineInfo = (ed: EditorController, id: string): ComponentInfo | null | undefined =>
  componentsOf(ed).info(id)

/** What people call a component by its id; null for one that isn't there. */
export function componentName(ed: EditorController, id: string): string | null {
  // The index goes first, so the id of an instance gives the name of its main component, not that
  // of the layer. An empty name counts as none.
  const name = engineInfo(ed, id)?.main?.name ?? readC(ed, id)?.name
  return name ? assetLabel(name) : null
}

/** The component an instance shows. */
export function mainOf(ed: EditorController, instance: NodeRecord): NodeRecord | null {
  const id = engineInfo(ed, instance.guid)?.main?.ref
  return id ? readC(ed, id) : null
}

const parentOf = (ed: EditorController, node: NodeRecord): NodeRecord | null =>
  node.parentIndex?.guid ? readC(ed, node.parentIndex.guid) : null

/**
 * Accepts null so that the result of another lookup can be passed on unchecked.
 */
export function setOf(ed: EditorController, component: NodeRecord | null): NodeRecord | null {
  const parent = component && parentOf(ed, component)
  return parent && isComponentSet(parent) ? parent : null
}

export const variantsOf = (ed: EditorController, set: NodeRecord): NodeRecord[] =>
  ed.engine
    .readNodes(ed.engine.readNode(set.guid, { fields: [], childIds: true })?.childIds ?? [])
    .filter(isComponent)

/**
 * Limits both walks upwards, so that they end even if parent links form a loop.
 */
const HIGHEST = 512

/** Nearest first, without the page. */
export function ancestors(ed: EditorController, id: string): NodeRecord[] {
  const found: NodeRecord[] = []
  const node = readC(ed, id)
  let up = node && parentOf(ed, node)
  while (up && isLayer(up.type) && found.length < HIGHEST) {
    found.push(up)
    up = parentOf(ed, up)
  }
  return found
}

export function pageOf(ed: EditorController, id: string): NodeRecord | null {
  let node = readC(ed, id)
  // The walk starts at the node itself, so the id of a page returns that page.
  for (let i = 0; node && node.type !== 'CANVAS' && i < HIGHEST; i++) node = parentOf(ed, node)
  return node?.type === 'CANVAS' ? node : null
}

/** Whether people find a component in this file, or only instances of it. */
export function whereaboutsOf(ed: EditorController, main: string): 'here' | 'elsewhere' | 'deleted' {
  const page = pageOf(ed, main)
  // `ancestors` starts at the parent, so the component is read separately. A soft-deleted frame
  // around it is enough to make it count as deleted.
  const isDeleted = !page || [readC(ed, main), ...ancestors(ed, main)].some((node) => node?.isSoftDeleted)
  return isDeleted ? 'deleted' : page.internalOnly ? 'elsewhere' : 'here'
}

/** The component or set whose properties a layer can be bound to. */
export function owningComponent(ed: EditorController, layer: NodeRecord): { definer: NodeRecord } | null {
  // Ancestors come nearest first, so the innermost component wins.
  const main = isComponent(layer) ? layer : ancestors(ed, layer.guid).find(isComponent)
  return main ? { definer: definer(ed, main) } : null
}

/**
 * A variant's properties are looked up on its set, and a component without a set is its own
 * definer.
 */
export const definer = (ed: EditorController, component: NodeRecord): NodeRecord =>
  setOf(ed, component) ?? component

/** What the panel says about a set's or a variant's names; null when they are fine. */
export function variantErrorOf(
  ed: EditorController,
  selection: { kind: 'set' | 'variant'; ref: string },
): { error: VariantError; variants: string[]; count: number } | null {
  const errorOf = (id: string) => engineInfo(ed, id)?.variantError as VariantError | undefined
  if (selection.kind === 'set') {
    const error = errorOf(selection.ref)
    const variants = engineInfo(ed, selection.ref)?.errorVariants ?? []
    return error ? { error, variants, count: variants.length } : null
  }
  const selected = ed.selection.filter((id) => engineInfo(ed, id)?.kind === 'VARIANT')
  // The variant asked about is always included: with ref `a` and `b` and `c` selected, the list is
  // `a`, `b`, `c` and the count is 3.
  const variants = selected.includes(selection.ref) ? selected : [selection.ref, ...selected]
  const found = new Set(variants.map(errorOf))
  // If the variants have different errors, the order of `VARIANT_ERRORS` decides which one is
  // reported.
  const error = VARIANT_ERRORS.find((each) => found.has(each))
  return error ? { error, variants, count: variants.length } : null
}
