import { type CommandName, type NodeRecord, OK } from '../../../../engine/index.ts'
import {
  type FindVariable,
  parseKeyframeField,
  throwMotionInputError,
} from '../../../shared/motion/parse-input.ts'
import { requireTimelineFrameId } from '../../../shared/motion/timeline-frame.ts'
import {
  type AnimatedLayer,
  createReplaceTracksCommands,
  createTrackCommands,
  type MotionCommand,
  parseKeyframes,
  parseTimelineChange,
  parseTracks,
} from '../../../shared/motion/track-commands.ts'
import type { EditorController } from '../controller/controller.ts'

/**
 * Changes the animations of layers for plugins and agents. Invalid input throws an error before anything changes. The
 * error message describes the valid input.
 */

/** The editor for which a plugin or agent makes changes. */
export interface MotionWriter {
  ed: Pick<EditorController, 'engine'>
  /** Called before the document is changed. A plugin's undo step starts here, for example. */
  write(): void
}
type MotionReader = Pick<MotionWriter, 'ed'>

export const timelineOf = ({ ed }: MotionReader, id: string) => ed.engine.motionTimeline(id)

export const variableFinder =
  ({ ed }: MotionReader): FindVariable =>
  (id) => {
    const found = ed.engine.variables(null, { includeRemote: true }).find((each) => each.id === id)
    return found ? { name: found.name, type: String(found.type) } : null
  }

export const timelineLayerOf = (context: MotionReader, id: string) =>
  timelineOf(context, id)?.layers.find(({ node }) => node === id)

const KIND = ['resizeToFit', 'isStateGroup', 'parentIndex']
export const requireLayer = ({ ed }: MotionReader, id: string, fields: readonly string[] = []): NodeRecord =>
  ed.engine.readNode(id, { fields: [...KIND, ...fields] }) ??
  throwMotionInputError(`No layer ${id} in this file`)

/** Returns a layer with its tracks. Throws an error if the layer can't be animated. */
export function requireAnimatableLayer(context: MotionReader, id: string): AnimatedLayer {
  requireTimelineFrameId((each) => {
    const node = context.ed.engine.readNode(each, { fields: KIND })
    return node && { ...node, parent: node.parentIndex?.guid ?? null }
  }, id)
  return { node: id, kind: requireLayer(context, id), tracks: timelineLayerOf(context, id)?.tracks ?? [] }
}

export function runMotionCommand(
  { ed }: MotionReader,
  name: CommandName,
  args: Record<string, unknown>,
): string[] {
  const { status, created, error } = ed.engine.runMotionCommandCreating(name, args)
  if (status !== OK) throwMotionInputError(error ?? `The layer can't be animated so (status ${status})`)
  return created
}

/**
 * Runs the commands for one change. Invalid input has already thrown an error while they were created, so a change is
 * never applied in part.
 */
function runMotionCommands(context: MotionWriter, commands: readonly MotionCommand[]) {
  if (commands.length > 0) context.write()
  for (const { name, args } of commands) runMotionCommand(context, name as CommandName, args)
}

export const replaceTracks = (context: MotionWriter, layerId: string, tracks: unknown) =>
  runMotionCommands(
    context,
    createReplaceTracksCommands(
      requireAnimatableLayer(context, layerId),
      parseTracks(variableFinder(context), tracks),
    ),
  )

/** Sets the keyframes of a track. With `merge`, the track keeps its other keyframes. */
export function setTrackKeyframes(
  context: MotionWriter,
  layerId: string,
  field: unknown,
  keyframes: unknown,
  merge = false,
) {
  const layer = requireAnimatableLayer(context, layerId)
  const of = parseKeyframeField(field)
  runMotionCommands(
    context,
    createTrackCommands(layer, of, parseKeyframes(variableFinder(context), of, keyframes, 'track'), merge),
  )
}

export const removeTrack = (context: MotionWriter, layerId: string, field: unknown) =>
  runMotionCommands(
    context,
    createTrackCommands(requireAnimatableLayer(context, layerId), parseKeyframeField(field), []),
  )

/** Changes the settings of a timeline. `nodeId` is the design or a layer in it, and `duration` is in seconds. */
export function updateTimelineSettings(
  context: MotionWriter,
  nodeId: string,
  change: Parameters<typeof parseTimelineChange>[0],
) {
  const { root } = timelineOf(context, nodeId) ?? throwMotionInputError(`${nodeId} has no timeline`)
  const args = parseTimelineChange(change)
  context.write()
  runMotionCommand(context, 'MOTION_SET_TIMELINE', { root, ...args })
}
