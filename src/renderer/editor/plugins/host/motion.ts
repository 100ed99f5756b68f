import { type CommandName, type NodeRecord, OK } from '../../../../../engine/index.ts'
import type { CustomAnimationStyle } from '../../../../shared/motion/custom-styles.ts'
import {
  type FindVariable,
  fieldFrom,
  MotionInputError,
  refuse as refuseInput,
} from '../../../../shared/motion/input.ts'
import {
  interfaceTrackSet,
  keyframesFrom,
  type MotionCommand,
  type TrackLayer,
  timelineChange,
  trackCommands,
  trackSetCommands,
  trackSetFrom,
} from '../../../../shared/motion/manual.ts'
import type { TimelineModel } from '../../../../shared/motion/model.ts'
import { animatable } from '../../../../shared/motion/root.ts'
import { entryTemplate, STYLE_IDS, vuzirAnimationStyles } from '../../../../shared/motion/style-input.ts'
import type { StyleTemplate } from '../../../../shared/motion/styles.ts'
import { keysBetween } from '../../../../shared/schema/index.ts'
import { customStyles, entryRecord, styleRecord } from '../../timeline/styles.ts'
import { isObject, type PluginContext, refuse } from './context.ts'
import { checkWrite, mustNode, parentIdOf, readNode } from './nodes.ts'

/** What is wrong with a plugin's motion is told as the fault of the call that it made. */
export function within<Answer>(method: string, run: () => Answer): Answer {
  try {
    return run()
  } catch (error) {
    if (error instanceof MotionInputError) refuse(`in ${method}: ${error.message}`)
    throw error
  }
}

const modelOf = ({ ed }: PluginContext, id: string) =>
  ed.engine.motionTimeline(id) as unknown as TimelineModel | null

export const variables =
  ({ ed }: PluginContext): FindVariable =>
  (id) => {
    const found = ed.engine.variables(null, { includeRemote: true }).find((each) => each.id === id)
    return found ? { name: found.name, type: String(found.type) } : null
  }

export const lineOf = (it: PluginContext, id: string) =>
  modelOf(it, id)?.layers.find(({ node }) => node === id)

/** Refuses what no timeline animates. */
export function layerOf(it: PluginContext, id: string): TrackLayer {
  animatable((each) => {
    const node = readNode(it, each, ['parentIndex'])
    return node && { ...node, parent: parentIdOf(node) }
  }, id)
  return { node: id, kind: mustNode(it, id), tracks: lineOf(it, id)?.tracks ?? [] }
}

export function create(it: PluginContext, name: CommandName, args: Record<string, unknown>): string[] {
  const { status, created, error } = it.ed.engine.runMotionCommandCreating(name, args)
  if (status !== OK) refuse(error ?? `The layer can't be animated so (status ${status})`)
  return created
}

/** Nothing changes when one of them is refused beforehand. */
function runAll(it: PluginContext, commands: readonly MotionCommand[]) {
  if (commands.length > 0) it.write()
  for (const { name, args } of commands) create(it, name as CommandName, args)
}

// ---------------------------------------------------------------- keyframes and timelines

export const keyframesOf = (it: PluginContext, { guid }: NodeRecord) =>
  interfaceTrackSet(lineOf(it, guid)?.tracks ?? [])

export const setKeyframes = (it: PluginContext, { guid }: NodeRecord, value: unknown) =>
  within('set_manualKeyframeTracks', () =>
    runAll(it, trackSetCommands(layerOf(it, guid), trackSetFrom(variables(it), value))),
  )

export function timelinesOf(it: PluginContext, { guid }: NodeRecord) {
  const model = modelOf(it, guid)
  return model ? [{ id: model.timelineId, duration: model.durationUs / 1_000_000 }] : []
}

function applyTrack(it: PluginContext, id: string, field: unknown, track: unknown) {
  within('applyManualKeyframeTrack', () => {
    const layer = layerOf(it, id)
    const of = fieldFrom(field)
    const keyframes = isObject(track) ? track.keyframes : undefined
    runAll(it, trackCommands(layer, of, keyframesFrom(variables(it), of, keyframes, 'track')))
  })
}

const removeTrack = (it: PluginContext, id: string, field: unknown) =>
  within('removeManualKeyframeTrack', () => runAll(it, trackCommands(layerOf(it, id), fieldFrom(field), [])))

function setDuration(it: PluginContext, id: string, timeline: unknown, seconds: unknown) {
  within('setTimelineDuration', () => {
    if (!Number.isFinite(seconds)) refuseInput('Expected a number of seconds')
    const model = modelOf(it, id)
    if (!model) return refuseInput(`${id} has no timeline`)
    const { root, timelineId } = model
    if (timeline !== timelineId)
      refuseInput(`Timeline ${String(timeline)} isn't this node's (${timelineId}): use node.timelines`)
    const change = timelineChange({ duration: seconds })
    it.write()
    create(it, 'MOTION_SET_TIMELINE', { root, ...change })
  })
}

// ---------------------------------------------------------------- the file's own styles

export const own = (it: PluginContext) => customStyles(it.ed)

const styleOf = (it: PluginContext, id: string): CustomAnimationStyle =>
  own(it).find((style) => style.id === id) ?? refuse(`The custom animation style ${id} does not exist`)

const publicEntry = ({ id, preset, name, props, offsetUs, durationUs }: StyleTemplate) => ({
  id,
  styleId: STYLE_IDS[preset] ?? preset,
  name,
  duration: durationUs / 1_000_000,
  timelineOffset: offsetUs / 1_000_000,
  props,
})

function apply(it: PluginContext, ...nodeChanges: object[]) {
  it.write()
  const change = { type: 'NODE_CHANGES', sessionID: it.ed.source.sessionID ?? 1, nodeChanges }
  checkWrite(it.ed.engine.applyChanges(change as never, 'user'), 'animationEntries')
}

function createStyle(it: PluginContext) {
  const record = styleRecord(it.ed)
  apply(it, record)
  return { id: record.guid }
}

function styleGet(it: PluginContext, id: string, name: string) {
  const { templates, ...style } = styleOf(it, id)
  if (name === 'animationEntries') return templates.map(publicEntry)
  return name === 'name' ? style.name : null
}

function styleSet(it: PluginContext, id: string, name: string, value: unknown) {
  if (name !== 'name')
    refuse(
      `in set_${name}: a custom animation style's ${name} is read-only (addAnimationEntryAsync / removeAnimationEntry change its entries)`,
    )
  styleOf(it, id)
  if (typeof value !== 'string' || !value.trim()) refuse('in set_name: name: a non-empty string')
  apply(it, { guid: id, name: value })
}

function addEntry(it: PluginContext, id: string, definition: unknown, props: unknown) {
  return within('addAnimationEntryAsync', () => {
    const { templates } = styleOf(it, id)
    const isOwn = (each: string) => own(it).some((style) => style.id === each)
    const styleId = isObject(definition) ? definition.styleId : definition
    const template = entryTemplate(variables(it), isOwn, styleId, props)
    const last = templates.at(-1)?.id
    const after = (last && mustNode(it, last).parentIndex?.position) || ''
    const record = entryRecord(it.ed, id, keysBetween(after, null, 1)[0]!, template)
    apply(it, record)
    return publicEntry({ ...template, id: record.guid })
  })
}

function removeEntry(it: PluginContext, id: string, entry: unknown) {
  const found = styleOf(it, id).templates.find((each) => each.id === entry)
  if (!found) return refuse(`in removeAnimationEntry: no entry ${String(entry)}`)
  apply(it, { guid: found.id, phase: 'REMOVED' })
}

function removeCustom(it: PluginContext, id: string) {
  styleOf(it, id)
  // layers keep what it made of them
  apply(it, { guid: id, isSoftDeleted: true })
}

export const motionOperations = {
  'motion.applyTrack': applyTrack,
  'motion.removeTrack': removeTrack,
  'motion.setDuration': setDuration,
  'motion.styles': () => vuzirAnimationStyles(),
  'motion.playhead': ({ ed }: PluginContext) => (ed.ui.get().motion?.timeUs ?? 0) / 1_000_000,
  'motion.localStyles': (it: PluginContext) => own(it).map(({ id }) => ({ id })),
  'motion.createStyle': createStyle,
  'motion.style.get': styleGet,
  'motion.style.set': styleSet,
  'motion.style.addEntry': addEntry,
  'motion.style.removeEntry': removeEntry,
  'motion.style.remove': removeCustom,
}
