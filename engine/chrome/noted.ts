import { type GUID, guidKey } from '../../src/shared/schema/index.ts'
import { mainAround } from '../components/mains.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import type { Layer } from '../layer.ts'

/** Finds the layers with notes for developers: a few in a document of thousands. */

const NONE: readonly DocNode[] = []

/**
 * Finds stored layers of a kind in a node, in paint order. Only what changed since the last time is looked through, and
 * nothing that surely lacks the trait.
 */
function finder(is: (node: DocNode) => boolean, trait = 0) {
  const known = new WeakMap<DocNode, { rev: number; found: readonly DocNode[] }>()
  return function find(node: DocNode): readonly DocNode[] {
    const own = (!trait || node.mayHave(trait)) && is(node) ? [node] : NONE
    if ((trait && node.packed && !node.hides(trait)) || node.nodes.length === 0) return own
    const before = known.get(node)
    if (before?.rev === node.rev) return before.found
    const found = [...own]
    for (const child of node.nodes) for (const each of find(child)) found.push(each)
    known.set(node, { rev: node.rev, found })
    return found
  }
}

const notedIn = finder(({ rec }) => !!rec.annotations?.length, Trait.NOTED)
const instancesIn = finder(({ type }) => type === 'INSTANCE')
/** Instances that have notes of their own on what they show. */
const notingIn = finder(
  ({ rec }) => !!rec.symbolData?.symbolOverrides?.some(({ annotations }) => annotations?.length),
  Trait.NOTED,
)

/** Whether instances of a component show notes: its own, or those of an instance inside it. Null when none do. */
function showsNotes(doc: Doc): ((main: GUID | undefined) => boolean) | null {
  const known = new Map<string, boolean>()
  const add = (node: DocNode) => {
    const main = mainAround(node)
    if (main) known.set(main.key, true)
  }
  for (const page of [...doc.pages, ...(doc.internal ? [doc.internal] : [])]) {
    notedIn(page).forEach(add)
    notingIn(page).forEach(add)
  }
  if (!known.size) return null
  return function shows(id: GUID | undefined): boolean {
    if (!id) return false
    const key = guidKey(id)
    const before = known.get(key)
    if (before !== undefined) return before
    // until it is found out: components may hold each other in damaged files
    known.set(key, false)
    const main = doc.node(key)
    const found = !!main && instancesIn(main).some(({ rec }) => shows(rec.symbolData?.symbolID))
    known.set(key, found)
    return found
  }
}

const pages = new WeakMap<DocNode, { rev: number; found: readonly Layer[] }>()

/** All of a page, those inside instances too. */
export function notedLayers(page: DocNode): readonly Layer[] {
  const { doc } = page
  const rev = doc.root?.rev ?? 0
  const before = pages.get(page)
  if (before?.rev === rev) return before.found
  const found: Layer[] = [...notedIn(page)]
  const shows = showsNotes(doc)
  const noting = new Set(notingIn(page))
  const inside = (layer: Layer) => {
    if (layer.get('annotations')?.length) found.push(layer)
    for (const child of layer.children) if (child.holder) inside(child)
  }
  if (shows || noting.size)
    for (const instance of shows ? instancesIn(page) : noting)
      if (noting.has(instance) || shows?.(instance.rec.symbolData?.symbolID))
        for (const child of instance.children) if (child.holder) inside(child)
  pages.set(page, { rev, found })
  return found
}
