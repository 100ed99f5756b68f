import { isComponentSet, isInstance } from '../../src/shared/document/kinds.ts'
import { type Timeline, timelineOf } from '../../src/shared/motion/records.ts'
import { timelineRootOf } from '../../src/shared/motion/root.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { boundVariable } from '../../src/shared/variables/records.ts'
import { mainOf } from '../components/mains.ts'
import type { DocNode } from '../doc/node.ts'
import { scopeAt } from '../variables/scope.ts'

/** The design whose timeline a layer plays on, itself included. */
export function timelineRoot({ doc, key }: DocNode): DocNode | null {
  const read = (id: string) => {
    const node = doc.node(id)
    return node && { type: node.type, parent: node.parent?.key }
  }
  const root = timelineRootOf(read, key)
  return root === null ? null : doc.node(root)
}

export function shownMain({ doc, rec }: DocNode): DocNode | null {
  const id = isInstance(rec) ? (rec.overriddenSymbolID ?? rec.symbolData?.symbolID) : undefined
  return id ? mainOf(doc, guidKey(id)) : null
}

/**
 * Whose timeline a design or a component plays, until it gets one of its own: a component shown by itself plays as it was
 * made, and variants as they did before they came into their set.
 */
export function timelineSource(layer: DocNode): DocNode {
  const design = timelineRoot(layer) ?? layer
  const own = [design, layer].find(hasTimeline)
  if (own) return own
  const main = shownMain(design)
  if (main) return timelineSource(main)
  return (isComponentSet(design.rec) && design.nodes.find(hasTimeline)) || design
}
const hasTimeline = ({ rec }: DocNode) => rec.timelineDefinitions !== undefined

/** Whose sounds it plays with that. */
export const soundSource = (design: DocNode): DocNode =>
  design.rec.audioFills ? design : timelineSource(design)

/** A design's or a component's timeline as it plays now: its length may follow a variable. */
export function liveTimeline(layer: DocNode): Timeline {
  const source = timelineSource(layer)
  const timeline = timelineOf(source.rec)
  const variable = boundVariable(source.rec.timelineDefinitions?.entries?.[0]?.data?.durationUsVar)
  const ms = variable === null ? null : scopeAt(source, layer.doc).value(variable)
  return typeof ms === 'number' && ms > 0 ? { ...timeline, durationUs: Math.round(ms * 1000) } : timeline
}
