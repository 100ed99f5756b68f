import type { NodeRecord } from '../../../../../engine/index.ts'
import type { CustomAnimationStyle } from '../../../../shared/motion/custom-styles.ts'
import { MotionInputError, refuse as refuseInput } from '../../../../shared/motion/input.ts'
import { interfaceTrackSet } from '../../../../shared/motion/manual.ts'
import { entryTemplate, STYLE_IDS, vuzirAnimationStyles } from '../../../../shared/motion/style-input.ts'
import type { StyleTemplate } from '../../../../shared/motion/styles.ts'
import { keysBetween } from '../../../../shared/schema/index.ts'
import {
  applyTrack,
  lineOf,
  modelOf,
  removeTrack,
  setTimeline,
  setTracks,
  variablesIn,
} from '../../timeline/layer-motion.ts'
import { customStyles, entryRecord, styleRecord } from '../../timeline/styles.ts'
import { isObject, type PluginContext, refuse } from './context.ts'
import { checkWrite, mustNode } from './nodes.ts'

/**
 * Runs an operation on behalf of a plugin. If the plugin passed invalid motion data, the error names the method that it
 * called.
 */
export function within<Answer>(method: string, run: () => Answer): Answer {
  try {
    return run()
  } catch (error) {
    if (error instanceof MotionInputError) refuse(`in ${method}: ${error.message}`)
    throw error
  }
}

// ---------------------------------------------------------------- keyframes and timelines

export const keyframesOf = (it: PluginContext, { guid }: NodeRecord) =>
  interfaceTrackSet(lineOf(it, guid)?.tracks ?? [])

export const setKeyframes = (it: PluginContext, { guid }: NodeRecord, value: unknown) =>
  within('set_manualKeyframeTracks', () => setTracks(it, guid, value))

export function timelinesOf(it: PluginContext, { guid }: NodeRecord) {
  const model = modelOf(it, guid)
  return model ? [{ id: model.timelineId, duration: model.durationUs / 1_000_000 }] : []
}

function setDuration(it: PluginContext, id: string, timeline: unknown, seconds: unknown) {
  within('setTimelineDuration', () => {
    if (!Number.isFinite(seconds)) refuseInput('Expected a number of seconds')
    const { timelineId } = modelOf(it, id) ?? refuseInput(`${id} has no timeline`)
    if (timeline !== timelineId)
      refuseInput(`Timeline ${String(timeline)} isn't this node's (${timelineId}): use node.timelines`)
    setTimeline(it, id, { duration: seconds })
  })
}

// ---------------------------------------------------------------- custom animation styles

const own = (it: PluginContext) => customStyles(it.ed)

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
    const template = entryTemplate(variablesIn(it), isOwn, styleId, props)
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
  // layers keep the animations that this style added to them
  apply(it, { guid: id, isSoftDeleted: true })
}

export const motionOperations = {
  'motion.applyTrack': (it: PluginContext, id: string, field: unknown, track: unknown) =>
    within('applyManualKeyframeTrack', () =>
      applyTrack(it, id, field, isObject(track) ? track.keyframes : undefined),
    ),
  'motion.removeTrack': (it: PluginContext, id: string, field: unknown) =>
    within('removeManualKeyframeTrack', () => removeTrack(it, id, field)),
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
