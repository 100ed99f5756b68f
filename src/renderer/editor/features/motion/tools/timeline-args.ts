import type { TimelineModel } from '../../../../../shared/motion/timeline-model.ts'
import {
  normalizeLayerId,
  rejectCall,
  requireLayers,
  requireNamedLayerIds,
  type ToolEnv,
} from '../../../agents/calls/tool-env.ts'
import { type MotionWriter, timelineOf, updateTimelineSettings } from '../../../timeline/layer-motion.ts'

/**
 * Functions that the agents' animation tools share. Agents specify times in seconds, but documents store microseconds.
 */

export type Args = Readonly<Record<string, unknown>>

export const toSeconds = (us: number): number => us / 1_000_000
export const toMicroseconds = (seconds: number): number => Math.round(seconds * 1_000_000)

/**
 * Creates the `MotionWriter` that the functions in `layer-motion.ts` need. Its `write` does nothing, because agents'
 * tools call these functions within `env.write`.
 */
export const motionWriterOf = ({ ed }: ToolEnv): MotionWriter => ({ ed, write() {} })

export function optionalNumberArg(value: unknown, name: string): number | undefined {
  if (value === undefined || value === null) return undefined
  return typeof value === 'number' && Number.isFinite(value) ? value : rejectCall(`${name}: a number`)
}

/** Reads an argument that is a time in seconds from the start of the timeline. The default is 0. */
export function offsetArg(value: unknown, name: string): number {
  const seconds = optionalNumberArg(value, name) ?? 0
  return seconds >= 0 ? seconds : rejectCall(`${name}: seconds, 0 or more`)
}

export const targetLayersFor = (env: ToolEnv, args: Args, tool: string): string[] => [
  ...new Set(requireNamedLayerIds(env, args, tool)),
]

const timelineOfLayer = (env: ToolEnv, id: string, tool: string): TimelineModel =>
  timelineOf(env, id) ??
  rejectCall(`${tool}: ${id} isn't in a top-level frame (a page's direct child holds the timeline).`)

/** Returns the timeline of the top-level frame that contains the layer named in a tool's arguments. */
export function requestedTimeline(env: ToolEnv, { nodeId, nodeIds }: Args, toolName: string): TimelineModel {
  const id = normalizeLayerId(nodeId ?? (Array.isArray(nodeIds) ? nodeIds[0] : undefined))
  if (!id)
    return rejectCall(
      `${toolName}: nodeId — the top-level frame (or any layer in it) whose timeline this is.`,
    )
  requireLayers(env, [id], [])
  return timelineOfLayer(env, id, toolName)
}

/** Like `requestedTimeline`, but for tools that only read. If the arguments name no layer, the selected one is used. */
export const requestedOrSelectedTimeline = (env: ToolEnv, args: Args, tool: string): TimelineModel =>
  requestedTimeline(env, args.nodeId == null ? { nodeId: env.ed.selection[0] } : args, tool)

export function timelineSummary(env: ToolEnv, layerId: string) {
  const model = timelineOf(env, layerId)
  if (!model) return null
  const { timelineId: id, rootName: frame, durationUs, playback } = model
  return { id, frame, duration: toSeconds(durationUs), playback }
}

export const MAX_DURATION_S = 600

/** Makes the timeline longer if it ends before `endSeconds`. Must be called within `env.write`. */
export function extendTimelineTo(env: ToolEnv, layerId: string, endSeconds: number): void {
  const model = timelineOf(env, layerId)
  if (!model || toMicroseconds(endSeconds) <= model.durationUs) return
  if (endSeconds > MAX_DURATION_S)
    rejectCall(`A timeline lasts at most ${MAX_DURATION_S} s, and this would end at ${endSeconds} s.`)
  updateTimelineSettings(motionWriterOf(env), layerId, { duration: endSeconds })
}
