import { type DocNode, MAX_NESTING } from '../doc/node.ts'
import type { IndexedChangeLog } from '../doc/trace.ts'
import { ancestorCountOf, ancestorIdsBeforeWrite } from './node-edits.ts'

/**
 * Whether a write nests layers deeper than `MAX_NESTING` allows. Layers that were nested too deeply before may move,
 * but not even deeper.
 */
export function nestsTooDeeply(changeLog: IndexedChangeLog): boolean {
  let deeper = false
  // siblings usually follow each other in the log, so the depth of the last parent is kept
  let parent: DocNode | null = null
  let depth = 0
  changeLog.forEach(({ created, removed, before }, node) => {
    // the parents of a node that is on no page can form a cycle
    if (deeper || removed || !node.page || !(created || 'parentIndex' in before)) return
    if (node.parent !== parent || !parent) {
      parent = node.parent
      depth = nestingLevelOf(ancestorCountOf(node))
    }
    // the layers inside a created layer are in the log themselves, and checked on their own
    if (created) deeper = depth > MAX_NESTING
    else if (depth + countNestedLevels(node, MAX_NESTING - depth) > MAX_NESTING)
      deeper = depth > nestingLevelOf(ancestorIdsBeforeWrite(node, changeLog).length)
  })
  return deeper
}

/**
 * Converts a number of ancestors into a nesting level. The document and the page are among the ancestors, and a layer
 * directly on the page has level 1.
 */
const nestingLevelOf = (ancestorCount: number) => ancestorCount - 1

/**
 * Returns the number of levels that are nested in a node, but counts only until it exceeds `maxLevels`. If the contents
 * aren't decoded yet and have at most `maxLevels` levels, returns 0.
 */
function countNestedLevels(node: DocNode, maxLevels: number): number {
  if (node.isUnopened && node.openedFile!.subtreeHeight(node.index) <= maxLevels) return 0
  let height = 0
  for (let level = node.nodes; level.length && height <= maxLevels; height++) {
    const next: DocNode[] = []
    for (const { nodes } of level) for (const child of nodes) next.push(child)
    level = next
  }
  return height
}
