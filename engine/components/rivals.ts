/**
 * Two people who fill one empty slot at the same moment make a content each, and the slot shows the later one. Whoever
 * made the other brings its layers over: only one editor does, so the mending starts no further round.
 */
import { sameValue } from '../../src/shared/document/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { NodeChange } from '../layer.ts'
import { InnerLayer, slotOfFilling } from './inner.ts'

interface Filled {
  slot: string
  /** The copies of the component's layers that it began with. */
  copies: ReadonlyMap<string, NodeChange>
  /** The instance's record when it was last looked at. */
  instance?: NodeChange
}

/** By its blobs, which a load replaces: the contents that this editor made in a document. */
const filled = new WeakMap<object, Map<string, Filled>>()

export function noteFilled(content: DocNode, slot: InnerLayer, copies: Iterable<DocNode>) {
  const { blobs } = content.doc
  const own = filled.get(blobs) ?? new Map<string, Filled>()
  filled.set(blobs, own)
  own.set(content.key, { slot: slot.id, copies: new Map([...copies].map(({ key, rec }) => [key, rec])) })
}

/** After a colleague's change. */
export function joinRivalContents(it: EngineInstance) {
  for (const [key, noted] of filled.get(it.doc.blobs) ?? []) {
    const content = it.doc.node(key)
    if (!content?.parent || content.parent.rec === noted.instance) continue
    noted.instance = content.parent.rec
    it.settle()
    const slot = it.doc.layer(noted.slot)
    const rival = slot instanceof InnerLayer && slot.sub.filling
    if (!rival || slotOfFilling(content)) continue
    it.writeSystem((write) => {
      // the rival has the component's layers too
      for (const node of content.nodes.filter((node) => !isMereCopy(node, noted)))
        write.move(node, rival, Number.POSITIVE_INFINITY, { keepLocal: true })
      write.remove(content)
    })
  }
}

function isMereCopy(node: DocNode, noted: Filled): boolean {
  const made = noted.copies.get(node.key)
  const unplaced = ({ transform, size, parentIndex, ...fields }: NodeChange) => fields
  return (
    !!made &&
    sameValue(unplaced(made), unplaced(node.rec)) &&
    node.nodes.every((child) => isMereCopy(child, noted))
  )
}
