import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'

/** Returns a name for a new layer, such as "Rectangle 3", with a number higher than all others on the page. */
export const nextLayerName = (it: EngineInstance, prefix: string): string =>
  createLayerNameGenerator(it, prefix)()

/**
 * Returns a function that gives the next free name at each call, for creating many layers. The page is searched only
 * once.
 */
export function createLayerNameGenerator(engine: EngineInstance, prefix: string): () => string {
  let last: number | null = null
  return () => {
    last = (last ?? highestNumberInNames(engine, prefix)) + 1
    return `${prefix} ${last}`
  }
}

/**
 * Returns the highest number that follows `baseName` in the names on the page, such as 3 for "Rectangle 3", or 0.
 * Avoids decoding all nodes of a large file.
 */
function highestNumberInNames({ doc, page }: EngineInstance, baseName: string): number {
  const prefix = `${baseName} `
  let most = 0
  const ask = (node: DocNode | null) => {
    const name = node?.page === page ? node?.rec.name : undefined
    const number = name?.startsWith(prefix) ? Number(name.slice(prefix.length)) : 0
    if (number > most && Number.isSafeInteger(number)) most = number
  }
  doc.nodesWithNumberedNames.forEach(ask)
  const unread = page?.openedFile
  if (unread) {
    // layers that the file stores on another page can only be on this page if they were moved, which requires that they
    // were decoded
    const mayLieHere = (index: number) =>
      (index > page.index && index < unread.subtreeEnd(page.index)) || unread.createdNodes[index] === 1
    const stored = unread.nodes.findNumberedNames(prefix).filter(({ index }) => mayLieHere(index))
    // names in the file may be outdated, as layers can have been renamed, moved or deleted since it was opened
    for (const { index, number } of stored.sort((a, b) => b.number - a.number))
      if (number > most) ask(doc.node(unread.nodes.guid(index)))
  }
  return most
}
