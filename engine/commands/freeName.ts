import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'

/** Reading every name of a large page would hold up the hand. Its newest layers lie in front or just changed. */
const MOST_ASKED = 2000

/** "Rectangle 3": one more than the highest number on the page. */
export function freeName(it: EngineInstance, kind: string): string {
  const { page } = it
  let most = 0
  const ask = (nodes: Iterable<DocNode | undefined>) => {
    for (const node of nodes) {
      const name = node?.rec.name
      if (node?.page !== page || !name?.startsWith(kind)) continue
      const number = Number(name.slice(kind.length))
      if (number > most) most = number
    }
  }
  const layers = page ? it.scene(page).layers : []
  ask(layers.slice(-MOST_ASKED))
  if (layers.length > MOST_ASKED) {
    ask(it.layerLog.latest(MOST_ASKED))
    ask(it.doc.changes.groups.keys())
  }
  return `${kind} ${most + 1}`
}
