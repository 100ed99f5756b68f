import type { PaintOrders } from '../core-interfaces.ts'
import { compareSiblings, type DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import { PageScene } from './page-scene.ts'

/**
 * Returns the layers of a page in paint order, with up-to-date boxes. On a large page that was just opened, the boxes
 * are those stored in the file until layout has run.
 */
export function pageSceneOf(it: EngineInstance, page: DocNode): PageScene {
  const scenes = it.scenes instanceof PageScenes ? it.scenes : new PageScenes(it)
  return scenes.sceneOf(page)
}

/** Sorts layers of one page by paint order, back to front. */
export function sortByPaintOrder(engine: EngineInstance, nodes: readonly DocNode[]): DocNode[] {
  const page = nodes[0]?.page
  if (!page || nodes.length < 2) return [...nodes]
  if (arePaintedInListOrder(nodes)) {
    engine.preparePageLayout(page)
    engine.updateDerivedState()
    return [...nodes].sort(compareSiblings)
  }
  const scene = pageSceneOf(engine, page)
  return [...nodes].sort((a, b) => scene.indexOf(a) - scene.indexOf(b))
}

/**
 * Whether nodes are siblings that are painted in the order in which their parent lists them. Then they can be sorted
 * without the paint order of the whole page.
 */
function arePaintedInListOrder([{ parent, doc }, ...others]: readonly DocNode[]): boolean {
  if (!parent || doc.draggedLayoutPositions || others.some((node) => node.parent !== parent)) return false
  return childrenInPaintOrder(parent, parent.nodes) === parent.nodes
}

/** The paint orders of an engine's pages. Each is built when it is first needed. */
class PageScenes implements PaintOrders {
  readonly #pages = new Map<DocNode, PageScene>()

  constructor(readonly it: EngineInstance) {
    it.scenes = this
    it.doc.onChildrenCreated = (node) => {
      for (const scene of this.#pages.values()) scene.addDecodedChildren(node)
    }
  }

  sceneOf(page: DocNode): PageScene {
    const { it } = this
    it.preparePageLayout(page)
    it.updateDerivedState()
    let scene = this.#pages.get(page)
    if (!scene) this.#pages.set(page, (scene = new PageScene(page, it.view)))
    this.applyPendingChanges()
    return scene.upToDate
  }

  applyPendingChanges() {
    const { boxes, colors, listed, pages } = this.it.doc.stalePaintOrder
    if (!boxes.size && !colors.size && !pages.size) return
    const changed = boxes.take().nodes
    for (const page of pages) this.#pages.get(page)?.markOutdated(listed, changed)
    const moved = new Map<DocNode, DocNode[]>()
    let [last, list]: [DocNode | null, DocNode[] | undefined] = [null, undefined]
    const note = (node: DocNode) => {
      const { page } = node
      // most changes concern a single page, so the last result is reused
      if (page !== last) {
        last = page
        list = page && this.#pages.has(page) ? (moved.get(page) ?? []) : undefined
        if (list) moved.set(page!, list)
      }
      list?.push(node)
    }
    changed.forEach(note)
    listed.forEach(note)
    for (const [page, nodes] of moved) {
      const scene = this.#pages.get(page)!
      if (pages.has(page)) scene.markForRepainting(nodes)
      else scene.update(nodes)
    }
    if (colors.size) for (const scene of this.#pages.values()) scene.markForRepainting(colors)
    colors.clear()
    listed.clear()
    pages.clear()
  }

  discardAll() {
    this.#pages.clear()
  }

  postponeDamage(on: boolean) {
    for (const scene of this.#pages.values()) scene.repaintAreas.setPostponing(on)
  }

  releaseDamage() {
    for (const scene of this.#pages.values()) scene.repaintAreas.releasePostponed()
  }
}
