import { type Timeline, timelineOf } from '../../src/shared/motion/records.ts'
import { boundVariable } from '../../src/shared/variables/records.ts'
import type { DocNode } from '../doc/node.ts'
import { scopeAt } from '../variables/scope.ts'
import { shownMain, timelineRoot } from './model.ts'

/** A design's timeline as it plays now: its length may follow a variable. */
export function liveTimeline(design: DocNode): Timeline {
  const { rec, doc } = design
  // a component shown by itself plays as it was made
  const main = rec.timelineDefinitions ? null : shownMain(design)
  const source = (main && timelineRoot(main)) || design
  const timeline = timelineOf(source.rec)
  const variable = boundVariable(source.rec.timelineDefinitions?.entries?.[0]?.data?.durationUsVar)
  const ms = variable === null ? null : scopeAt(source, doc).value(variable)
  return typeof ms === 'number' && ms > 0 ? { ...timeline, durationUs: Math.round(ms * 1000) } : timeline
}
