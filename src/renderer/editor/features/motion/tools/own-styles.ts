import { OK } from '../../../../../../engine/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { isObject } from '../../../../../shared/json.ts'
import { parseStyleEntry } from '../../../../../shared/motion/style-input.ts'
import { must, normId, refuse, type ToolEnv } from '../../../agents/calls/env.ts'
import { variablesIn } from '../../../timeline/layer-motion.ts'
import { clipsOf } from '../../../timeline/layer-styles.ts'
import {
  createCustomStyle,
  customStyles,
  removeCustomStyle,
  setStyleEntries,
  updateCustomStyle,
} from '../../../timeline/styles.ts'
import { type Args, writerOf } from './timeline.ts'

const describeStyle = (env: ToolEnv, id: string) => {
  const style = customStyles(env.ed).find((each) => each.id === id)
  return (
    style && { id, name: style.name, entries: style.templates.map(({ name, props }) => ({ name, props })) }
  )
}

/** Creates, updates or deletes one of the file's own animation styles. */
export function saveAnimationStyleTool(env: ToolEnv, args: Args): ToolResult {
  const { ed } = env
  const { entries, fromNodeId } = args
  const name = typeof args.name === 'string' ? args.name.trim() : ''
  const styleId = args.styleId == null ? null : normId(args.styleId)
  if (fromNodeId != null && entries != null) refuse('save_animation_style: fromNodeId or entries, not both.')
  if (styleId && !describeStyle(env, styleId))
    refuse(`No custom animation style ${styleId} (get_motion lists customAnimationStyles).`)
  if (args.delete === true) {
    if (!styleId) return refuse('save_animation_style: delete needs styleId.')
    env.write('Delete style', () => removeCustomStyle(ed, styleId))
    return createTextResult({ deleted: styleId })
  }
  if (!styleId && fromNodeId == null && entries == null)
    refuse(
      'save_animation_style: give fromNodeId (a layer whose animations become the style) or entries [{style: "Opacity", props: {duration, delay, easing, …}}], with a name.',
    )
  const layer = fromNodeId == null ? null : must(env, fromNodeId, []).guid
  const clips = layer ? clipsOf(writerOf(env), layer) : []
  if (layer && clips.length === 0) refuse(`fromNodeId: ${layer} has no animations (add_animation first).`)
  if (entries != null && !Array.isArray(entries)) refuse('entries: a list of {style, props}')
  const isOwn = (id: string) => customStyles(ed).some((style) => style.id === id)
  const templates = ((entries ?? []) as unknown[]).map((entry, i) => {
    if (!isObject(entry)) return refuse(`entries[${i}]: {style, props}`)
    return parseStyleEntry(variablesIn(env), isOwn, entry.style ?? entry.styleId, entry.props ?? {})
  })
  const id = env.write(styleId ? 'Update animation style' : 'Create animation style', () => {
    const style = styleId ?? createCustomStyle(ed, clips)
    if (styleId && layer) updateCustomStyle(ed, styleId, clips)
    if (entries != null) setStyleEntries(ed, style, templates)
    if (!describeStyle(env, style)) refuse("The style couldn't be made.")
    if (name && ed.engine.setProps([style], { name }) !== OK) refuse("The style couldn't be renamed.")
    return style
  })
  return createTextResult({ style: describeStyle(env, id) })
}
