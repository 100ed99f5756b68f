/*
 * Serves the motion part of the plugin interface: keyframe tracks, timelines and custom animation
 * styles. Reads turn the editor's model into plugin values, with microseconds converted to
 * seconds. Track and timeline writes go through the timeline helpers, while custom styles and
 * their entries are nodes, so creating, renaming and removing them goes through applyNodeChanges.
 * Where plugin input fails to parse, the helpers throw a MotionInputError, which
 * withMethodInErrors turns into an error that names the called method. motionOperations collects
 * the operations for the table in ops.ts; the keyframe and timeline functions above it back node
 * properties instead.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { StylePreset } from '../../../../shared/motion/animation-styles.ts'
import type { CustomAnimationStyle } from '../../../../shared/motion/custom-animation-styles.ts'
import {
  MotionInputError,
  throwMotionInputError as refuseInput,
} from '../../../../shared/motion/parse-input.ts'
import {
  parseStyleEntry,
  STYLE_IDS_BY_PRESET,
  vuzirAnimationStyles,
} from '../../../../shared/motion/parse-style-input.ts'
import { tracksToPlugin } from '../../../../shared/motion/track-commands.ts'
import { keysBetween } from '../../../../shared/schema/index.ts'
import {
  createEmptyStyleNode,
  createStyleAnimationNode,
  listCustomStyles,
} from '../../timeline/animation-styles.ts'
import {
  removeTrack,
  replaceTracks,
  setTrackKeyframes,
  timelineLayerOf,
  timelineOf,
  updateTimelineSettings,
  variableFinder,
} from '../../timeline/layer-motion.ts'
import { isObject, type PluginContext, refuse } from './context.ts'
import { requireNode, throwIfRefused } from './nodes.ts'

/**
 * Runs an operation for a plugin. If the plugin passed invalid motion data, throws an error that names the method which
 * the plugin called.
 */
export function withMethodInErrors<Answer>(method: string, run: () => Answer): Answer {
  // Only errors thrown while run executes are caught here. If run returned a promise, its
  // rejection would bypass this catch, so run must do its work synchronously.
  try {
    return run()
  } catch (error) {
    // Only invalid input is reworded. Any other error is rethrown as the same object, so it keeps
    // its type and stack.
    if (error instanceof MotionInputError) refuse(`in ${method}: ${error.message}`)
    throw error
  }
}

// ---------------------------------------------------------------- keyframes and timelines

export const keyframesOf = (context: PluginContext, { guid }: NodeRecord) =>
  tracksToPlugin(timelineLayerOf(context, guid)?.tracks ?? [])

export const setKeyframes = (context: PluginContext, { guid }: NodeRecord, value: unknown) =>
  withMethodInErrors('set_manualKeyframeTracks', () => replaceTracks(context, guid, value))

/**
 * A node has no timeline or one, so the list has at most one entry. A durationUs of 2,500,000 is
 * returned as 2.5.
 */
export function timelinesOf(context: PluginContext, { guid }: NodeRecord) {
  const model = timelineOf(context, guid)
  return model ? [{ id: model.timelineId, duration: model.durationUs / 1_000_000 }] : []
}

/**
 * The plugin passes the id of the timeline that it means, and the write only happens if this is
 * still the node's timeline.
 */
function setTimelineDuration(
  context: PluginContext,
  nodeId: string,
  expectedTimelineId: unknown,
  seconds: unknown,
) {
  withMethodInErrors('setTimelineDuration', () => {
    // Number.isFinite doesn't convert its argument, so the string '5' is refused just like NaN and
    // Infinity.
    if (!Number.isFinite(seconds)) refuseInput('Expected a number of seconds')
    const { timelineId } = timelineOf(context, nodeId) ?? refuseInput(`${nodeId} has no timeline`)
    if (expectedTimelineId !== timelineId)
      refuseInput(
        `Timeline ${String(expectedTimelineId)} isn't this node's (${timelineId}): use node.timelines`,
      )
    updateTimelineSettings(context, nodeId, { duration: seconds })
  })
}

// ---------------------------------------------------------------- custom animation styles

const customStylesOf = (context: PluginContext) => listCustomStyles(context.ed)

const requireCustomStyle = (context: PluginContext, id: string): CustomAnimationStyle =>
  customStylesOf(context).find((style) => style.id === id) ??
  refuse(`The custom animation style ${id} does not exist`)

/**
 * Converts a stored entry to the form that plugins see: an offsetUs of 250,000 becomes a
 * timelineOffset of 0.25. A preset that has no id in STYLE_IDS_BY_PRESET is shown under its own
 * preset value.
 */
const publicEntry = ({ id, preset, name, props, offsetUs, durationUs }: StylePreset) => ({
  id,
  styleId: STYLE_IDS_BY_PRESET[preset] ?? preset,
  name,
  duration: durationUs / 1_000_000,
  timelineOffset: offsetUs / 1_000_000,
  props,
})

function applyNodeChanges(context: PluginContext, ...nodeChanges: object[]) {
  // This has to come before the engine call. In Dev Mode it throws, and so the change never
  // reaches the document.
  context.write()
  const change = { type: 'NODE_CHANGES', sessionID: context.ed.source.sessionID ?? 1, nodeChanges }
  throwIfRefused(context.ed.engine.applyChanges(change as never, 'user'), 'animationEntries')
}

function createAnimationStyle(context: PluginContext) {
  const record = createEmptyStyleNode(context.ed)
  applyNodeChanges(context, record)
  return { id: record.guid }
}

/**
 * A property other than the name and the entries gives null instead of an error, but a style that
 * doesn't exist still throws.
 */
function getStyleProperty(context: PluginContext, id: string, name: string) {
  const { templates, ...style } = requireCustomStyle(context, id)
  if (name === 'animationEntries') return templates.map(publicEntry)
  return name === 'name' ? style.name : null
}

function setStyleProperty(context: PluginContext, id: string, name: string, value: unknown) {
  if (name !== 'name')
    refuse(
      `in set_${name}: a custom animation style's ${name} is read-only (addAnimationEntryAsync / removeAnimationEntry change its entries)`,
    )
  requireCustomStyle(context, id)
  // trim is only used for the check: a name of spaces is refused, but ' Fade ' is stored with its
  // spaces.
  if (typeof value !== 'string' || !value.trim()) refuse('in set_name: name: a non-empty string')
  applyNodeChanges(context, { guid: id, name: value })
}

function addStyleEntry(context: PluginContext, customStyleId: string, definition: unknown, props: unknown) {
  return withMethodInErrors('addAnimationEntryAsync', () => {
    const { templates } = requireCustomStyle(context, customStyleId)
    // Lets the parser tell whether an id belongs to one of the document's custom styles. The list
    // is read again on each call.
    const isOwn = (each: string) => customStylesOf(context).some((style) => style.id === each)
    const styleId = isObject(definition) ? definition.styleId : definition
    const template = parseStyleEntry(variableFinder(context), isOwn, styleId, props)
    // The new entry goes behind the last one: the last entry's position is the lower bound for
    // keysBetween, and null leaves the upper end open.
    const last = templates.at(-1)?.id
    const after = (last && requireNode(context, last).parentIndex?.position) || ''
    const record = createStyleAnimationNode(
      context.ed,
      customStyleId,
      keysBetween(after, null, 1)[0]!,
      template,
    )
    applyNodeChanges(context, record)
    // The id of the new node replaces the one from the parsed template, because removeStyleEntry
    // finds entries by the id of their node.
    return publicEntry({ ...template, id: record.guid })
  })
}

function removeStyleEntry(context: PluginContext, customStyleId: string, entryId: unknown) {
  // The id is only looked up among the entries of this style. Without this, the REMOVED change
  // below would delete whatever node the plugin named.
  const found = requireCustomStyle(context, customStyleId).templates.find((each) => each.id === entryId)
  if (!found) return refuse(`in removeAnimationEntry: no entry ${String(entryId)}`)
  applyNodeChanges(context, { guid: found.id, phase: 'REMOVED' })
}

function removeCustomStyle(context: PluginContext, id: string) {
  // Called only for its error. Otherwise the id of an ordinary layer would be marked as deleted.
  requireCustomStyle(context, id)
  // only mark the style as deleted: layers keep the animations that it added to them
  applyNodeChanges(context, { guid: id, isSoftDeleted: true })
}

export const motionOperations = {
  'motion.applyTrack': (it: PluginContext, id: string, field: unknown, track: unknown) =>
    withMethodInErrors('applyManualKeyframeTrack', () =>
      setTrackKeyframes(it, id, field, isObject(track) ? track.keyframes : undefined),
    ),
  'motion.removeTrack': (it: PluginContext, id: string, field: unknown) =>
    withMethodInErrors('removeManualKeyframeTrack', () => removeTrack(it, id, field)),
  'motion.setDuration': setTimelineDuration,
  'motion.styles': () => vuzirAnimationStyles(),
  'motion.playhead': ({ ed }: PluginContext) => (ed.ui.get().motion?.timeUs ?? 0) / 1_000_000,
  'motion.localStyles': (it: PluginContext) => customStylesOf(it).map(({ id }) => ({ id })),
  'motion.createStyle': createAnimationStyle,
  'motion.style.get': getStyleProperty,
  'motion.style.set': setStyleProperty,
  'motion.style.addEntry': addStyleEntry,
  'motion.style.removeEntry': removeStyleEntry,
  'motion.style.remove': removeCustomStyle,
}
