/*
 * Saves the animation styles that belong to the open file, taking their content either from a
 * layer's animations or from a list of entries. One tool covers creating, updating, renaming and
 * deleting: `styleId` selects an existing style, and its absence means a new one. Sources are read
 * and parsed before `env.write` starts, so a malformed entry is refused with the file unchanged.
 */
import { OK } from '../../../../../../engine/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { isObject } from '../../../../../shared/json.ts'
import { parseStyleEntry } from '../../../../../shared/motion/parse-style-input.ts'
import { normalizeLayerId, rejectCall, requireLayer, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import {
  createCustomStyle,
  listCustomStyles,
  removeCustomStyle,
  replaceStyleAnimations,
  updateCustomStyle,
} from '../../../timeline/animation-styles.ts'
import { variableFinder } from '../../../timeline/layer-motion.ts'
import { animationsOf } from '../../../timeline/layer-styles.ts'
import { type Args, motionWriterOf } from './timeline-args.ts'

/**
 * Gives undefined for an id that isn't among the custom styles, so it also serves as the existence
 * check before and after a write.
 */
const describeStyle = (env: ToolEnv, id: string) => {
  const style = listCustomStyles(env.ed).find((each) => each.id === id)
  return (
    style && { id, name: style.name, entries: style.templates.map(({ name, props }) => ({ name, props })) }
  )
}

/** Creates, updates or deletes one of the file's own animation styles. */
export function saveAnimationStyleTool(env: ToolEnv, args: Args): ToolResult {
  const { ed } = env
  const { entries, fromNodeId } = args
  const name = typeof args.name === 'string' ? args.name.trim() : ''
  const styleId = args.styleId == null ? null : normalizeLayerId(args.styleId)
  if (fromNodeId != null && entries != null)
    rejectCall('save_animation_style: fromNodeId or entries, not both.')
  // Runs before the delete branch, so deleting an unknown style is refused as well.
  if (styleId && !describeStyle(env, styleId))
    rejectCall(`No custom animation style ${styleId} (get_motion lists customAnimationStyles).`)
  if (args.delete === true) {
    if (!styleId) return rejectCall('save_animation_style: delete needs styleId.')
    env.write('Delete style', () => removeCustomStyle(ed, styleId))
    return createTextResult({ deleted: styleId })
  }
  // A name alone is enough only with a `styleId`, where it means a rename.
  if (!styleId && fromNodeId == null && entries == null)
    rejectCall(
      'save_animation_style: give fromNodeId (a layer whose animations become the style) or entries [{style: "Opacity", props: {duration, delay, easing, …}}], with a name.',
    )
  const layer = fromNodeId == null ? null : requireLayer(env, fromNodeId, []).guid
  const clips = layer ? animationsOf(motionWriterOf(env), layer) : []
  if (layer && clips.length === 0) rejectCall(`fromNodeId: ${layer} has no animations (add_animation first).`)
  if (entries != null && !Array.isArray(entries)) rejectCall('entries: a list of {style, props}')
  const isOwn = (id: string) => listCustomStyles(ed).some((style) => style.id === id)
  // Without `entries` this is an empty list, which is never written because the replacement below
  // tests `entries` itself. An explicit empty list does reach it.
  const templates = ((entries ?? []) as unknown[]).map((entry, i) => {
    if (!isObject(entry)) return rejectCall(`entries[${i}]: {style, props}`)
    return parseStyleEntry(variableFinder(env), isOwn, entry.style ?? entry.styleId, entry.props ?? {})
  })
  const id = env.write(styleId ? 'Update animation style' : 'Create animation style', () => {
    // For a new style built from entries, `clips` is empty here and the replacement below fills
    // the style in. A new style built from a layer gets its clips right away, so only an existing
    // one needs `updateCustomStyle`.
    const style = styleId ?? createCustomStyle(ed, clips)
    if (styleId && layer) updateCustomStyle(ed, styleId, clips)
    if (entries != null) replaceStyleAnimations(ed, style, templates)
    if (!describeStyle(env, style)) rejectCall("The style couldn't be made.")
    if (name && ed.engine.setProps([style], { name }) !== OK) rejectCall("The style couldn't be renamed.")
    return style
  })
  return createTextResult({ style: describeStyle(env, id) })
}
