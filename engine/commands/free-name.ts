import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'

/** "Rectangle 3": one more than the highest number on the page. */
export const freeName = (it: EngineInstance, kind: string): string => freeNames(it, kind)()

/** Such a name for each of many new layers, which get them one after another. */
export function freeNames(it: EngineInstance, kind: string): () => string {
  let last: number | null = null
  return () => {
    last = (last ?? highest(it, kind)) + 1
    return `${kind} ${last}`
  }
}

/** The highest number on the page, 0 without any. It decodes next to nothing of a large file. */
function highest({ doc, page }: EngineInstance, kind: string): number {
  const prefix = `${kind} `
  let most = 0
  const ask = (node: DocNode | null) => {
    const name = node?.page === page ? node?.rec.name : undefined
    const number = name?.startsWith(prefix) ? Number(name.slice(prefix.length)) : 0
    if (number > most && Number.isSafeInteger(number)) most = number
  }
  doc.numbered.forEach(ask)
  const unread = page?.unread
  if (unread) {
    // what the file had on another page can only have come here once it was unpacked
    const mayLieHere = (index: number) =>
      (index > page.index && index < unread.endOf(page.index)) || unread.unpacked[index] === 1
    const stored = unread.nodes.numbered(prefix).filter(({ index }) => mayLieHere(index))
    // since the file was opened they may have been renamed, moved or removed
    for (const { index, number } of stored.sort((a, b) => b.number - a.number))
      if (number > most) ask(doc.node(unread.nodes.guid(index)))
  }
  return most
}
