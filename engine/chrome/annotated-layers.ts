import { type GUID, guidKey } from '../../src/shared/schema/index.ts'
import { closestComponent } from '../components/main-components.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import type { Layer } from '../layer.ts'

/**
 * Finds the layers with annotations without searching the whole document each time, as usually only a few of thousands
 * have any.
 */

const NONE: readonly DocNode[] = []

/**
 * Returns a function that lists the layers below a node for which `matches` is true, in paint order. It only searches
 * layers that have changed since the last call, and skips layers that certainly lack `requiredTrait`.
 */
function createCachedLayerFinder(matches: (node: DocNode) => boolean, requiredTrait = 0) {
  const known = new WeakMap<DocNode, { rev: number; found: readonly DocNode[] }>()
  return function find(node: DocNode): readonly DocNode[] {
    const own = (!requiredTrait || node.mayHaveTraits(requiredTrait)) && matches(node) ? [node] : NONE
    if ((requiredTrait && node.isUnopened && !node.mayHideTraits(requiredTrait)) || node.nodes.length === 0)
      return own
    const before = known.get(node)
    if (before?.rev === node.rev) return before.found
    const found = [...own]
    for (const child of node.nodes) for (const each of find(child)) found.push(each)
    known.set(node, { rev: node.rev, found })
    return found
  }
}

const findAnnotatedLayers = createCachedLayerFinder(({ rec }) => !!rec.annotations?.length, Trait.NOTED)
const findInstances = createCachedLayerFinder(({ type }) => type === 'INSTANCE')
/** Finds instances that add annotations of their own to the layers inside them. */
const findInstancesWithOwnAnnotations = createCachedLayerFinder(
  ({ rec }) => !!rec.symbolData?.symbolOverrides?.some(({ annotations }) => annotations?.length),
  Trait.NOTED,
)

/**
 * Returns a function that tells whether instances of a component show annotations, either the component's own or those
 * of nested instances. Null if there are no annotations at all.
 */
function createAnnotatedComponentCheck(doc: Doc): ((main: GUID | undefined) => boolean) | null {
  const known = new Map<string, boolean>()
  const add = (node: DocNode) => {
    const main = closestComponent(node)
    if (main) known.set(main.key, true)
  }
  for (const page of [...doc.pages, ...(doc.internalPage ? [doc.internalPage] : [])]) {
    findAnnotatedLayers(page).forEach(add)
    findInstancesWithOwnAnnotations(page).forEach(add)
  }
  if (!known.size) return null
  return function shows(id: GUID | undefined): boolean {
    if (!id) return false
    const key = guidKey(id)
    const before = known.get(key)
    if (before !== undefined) return before
    // prevents endless recursion, as components contain each other in damaged files
    known.set(key, false)
    const main = doc.node(key)
    const found = !!main && findInstances(main).some(({ rec }) => shows(rec.symbolData?.symbolID))
    known.set(key, found)
    return found
  }
}

const pages = new WeakMap<DocNode, { rev: number; found: readonly Layer[] }>()

/** Returns all layers of a page that have annotations, including layers inside instances. */
export function annotatedLayersOf(page: DocNode): readonly Layer[] {
  const { doc } = page
  const rev = doc.root?.rev ?? 0
  const before = pages.get(page)
  if (before?.rev === rev) return before.found
  const found: Layer[] = [...findAnnotatedLayers(page)]
  const shows = createAnnotatedComponentCheck(doc)
  const noting = new Set(findInstancesWithOwnAnnotations(page))
  const inside = (layer: Layer) => {
    if (layer.get('annotations')?.length) found.push(layer)
    for (const child of layer.children) if (child.containingInstance) inside(child)
  }
  if (shows || noting.size)
    for (const instance of shows ? findInstances(page) : noting)
      if (noting.has(instance) || shows?.(instance.rec.symbolData?.symbolID))
        for (const child of instance.children) if (child.containingInstance) inside(child)
  pages.set(page, { rev, found })
  return found
}
