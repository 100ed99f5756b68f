/**
 * When two users fill the same empty slot at the same time, each engine creates a frame with slot content, but the slot
 * can only show one of them. The engine whose frame isn't shown then moves its layers into the other frame. The other
 * engine does nothing, so that the two corrections can't conflict.
 */
import { deepEqual } from '../../src/shared/document/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { NodeChange } from '../layer.ts'
import { InnerLayer, slotReplacedBy } from './inner-layer.ts'

interface CreatedSlotContent {
  slot: string
  /** Copies of the component's layers that the frame contained when it was created, by id. */
  copies: ReadonlyMap<string, NodeChange>
  /** The instance's record when this frame was last checked. If it's unchanged, there is nothing to do. */
  instance?: NodeChange
}

/**
 * The slot content frames that this engine has created, by id, separately for each document. A document is identified
 * by its `blobs` object, which is replaced when another file is loaded.
 */
const createdByDocument = new WeakMap<object, Map<string, CreatedSlotContent>>()

export function rememberSlotContent(content: DocNode, slot: InnerLayer, copies: Iterable<DocNode>) {
  const { blobs } = content.doc
  const own = createdByDocument.get(blobs) ?? new Map<string, CreatedSlotContent>()
  createdByDocument.set(blobs, own)
  own.set(content.key, { slot: slot.id, copies: new Map([...copies].map(({ key, rec }) => [key, rec])) })
}

/**
 * Merges slot content that two users have created at the same time. Moves this user's layers out of frames that aren't
 * shown, into the frames that are. Called after a change by another user.
 */
export function mergeConcurrentSlotContents(engine: EngineInstance) {
  for (const [key, noted] of createdByDocument.get(engine.doc.blobs) ?? []) {
    const content = engine.doc.node(key)
    if (!content?.parent || content.parent.rec === noted.instance) continue
    noted.instance = content.parent.rec
    engine.updateDerivedState()
    const slot = engine.doc.layer(noted.slot)
    const rival = slot instanceof InnerLayer && slot.sharedLayer.instanceSlotContent
    if (!rival || slotReplacedBy(content)) continue
    engine.writeSystem((write) => {
      // the shown frame already contains copies of the component's layers, so only move layers that the user added or
      // edited
      for (const node of content.nodes.filter((node) => !isUnchangedCopy(node, noted)))
        write.move(node, rival, Number.POSITIVE_INFINITY, { keepLocal: true })
      write.remove(content)
    })
  }
}

function isUnchangedCopy(node: DocNode, createdContent: CreatedSlotContent): boolean {
  const made = createdContent.copies.get(node.key)
  const unplaced = ({ transform, size, parentIndex, ...fields }: NodeChange) => fields
  return (
    !!made &&
    deepEqual(unplaced(made), unplaced(node.rec)) &&
    node.nodes.every((child) => isUnchangedCopy(child, createdContent))
  )
}
