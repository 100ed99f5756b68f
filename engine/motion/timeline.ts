import { isComponentSet, isInstance } from '../../src/shared/document/layer-kinds.ts'
import { timelineFrameIdOf } from '../../src/shared/motion/timeline-frame.ts'
import { readTimeline, type Timeline } from '../../src/shared/motion/timeline-records.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { variableIdOfBinding } from '../../src/shared/variables/records.ts'
import { findComponentOrDefaultVariant } from '../components/main-components.ts'
import type { DocNode } from '../doc/node.ts'
import { modeScopeOf } from '../variables/mode-scope.ts'

/** Returns the design (a top-level frame) whose timeline animates the layer. That can be the layer itself. */
export function timelineFrameOf({ doc, key }: DocNode): DocNode | null {
  const read = (id: string) => {
    const node = doc.node(id)
    return node && { type: node.type, parent: node.parent?.key }
  }
  const root = timelineFrameIdOf(read, key)
  return root === null ? null : doc.node(root)
}

export function shownComponentOf({ doc, rec }: DocNode): DocNode | null {
  const id = isInstance(rec) ? (rec.overriddenSymbolID ?? rec.symbolData?.symbolID) : undefined
  return id ? findComponentOrDefaultVariant(doc, guidKey(id)) : null
}

/**
 * Returns the layer whose timeline a design or a component plays. A top-level instance plays its component's timeline,
 * unless the instance itself has a timeline. A component set plays the timeline of the first variant that has a
 * timeline.
 */
export function timelineOwnerOf(layer: DocNode): DocNode {
  const design = timelineFrameOf(layer) ?? layer
  const own = [design, layer].find(hasTimeline)
  if (own) return own
  const main = shownComponentOf(design)
  if (main) return timelineOwnerOf(main)
  return (isComponentSet(design.rec) && design.nodes.find(hasTimeline)) || design
}
const hasTimeline = ({ rec }: DocNode) => rec.timelineDefinitions !== undefined

/** Returns the layer whose sounds a design plays: the design itself, or else the layer whose timeline it uses. */
export const audioOwnerOf = (design: DocNode): DocNode =>
  design.rec.audioFills ? design : timelineOwnerOf(design)

/**
 * Returns the timeline that a design or a component plays. If its duration is bound to a variable, the variable's
 * current value is used.
 */
export function currentTimelineOf(layer: DocNode): Timeline {
  const source = timelineOwnerOf(layer)
  const timeline = readTimeline(source.rec)
  const variable = variableIdOfBinding(source.rec.timelineDefinitions?.entries?.[0]?.data?.durationUsVar)
  const ms = variable === null ? null : modeScopeOf(source, layer.doc).value(variable)
  return typeof ms === 'number' && ms > 0 ? { ...timeline, durationUs: Math.round(ms * 1000) } : timeline
}
