/*
 * Lets plugins list, add, edit, remove and replace the animation styles of a layer. The changes
 * themselves are made by the timeline functions; the code here checks the form of the input and
 * runs each change inside withMethodInErrors, so that a refusal names the plugin's method.
 * Replacing the list compares it with the current styles by id, then removes, updates and adds as
 * needed.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { throwMotionInputError as refuseInput } from '../../../../shared/motion/parse-input.ts'
import { requireAnimatableLayer } from '../../timeline/layer-motion.ts'
import {
  addAnimationStyle,
  addCustomAnimationStyle,
  editAnimationStyle,
  type LayerStyleConfig,
  listLayerStyles,
  removeAnimationStyles,
} from '../../timeline/layer-styles.ts'
import { isObject, type PluginContext } from './context.ts'
import { withMethodInErrors } from './motion.ts'

/**
 * A missing or wrong config counts as an empty one, so a style can be applied by its id alone.
 */
const configOf = (value: unknown): LayerStyleConfig => (isObject(value) ? value : {})

export const animationStylesOf = (context: PluginContext, { guid }: NodeRecord) =>
  listLayerStyles(context, guid)

/**
 * Replaces the animation styles of a layer with the given list. An entry that has the id of an existing style changes
 * that style. Existing styles without an entry are removed.
 */
export const setAnimationStyles = (context: PluginContext, { guid: id }: NodeRecord, value: unknown) =>
  withMethodInErrors('set_animationStyles', () => {
    if (!Array.isArray(value))
      return refuseInput(
        'animationStyles: an array of {styleId, name, duration, timelineOffset, props} or {type: "CUSTOM", styleId, timelineOffset}',
      )
    if (!value.every(isObject)) refuseInput('animationStyles: each entry an object')
    const wanted = value as (LayerStyleConfig & { id?: unknown })[]
    requireAnimatableLayer(context, id)
    // Read once, before anything changes. The later steps compare with this state and not with a
    // half-changed layer.
    const current = new Map(listLayerStyles(context, id).map((entry) => [entry.id, entry]))
    const keptBy = (entry: (typeof wanted)[number]) => current.get(String(entry.id))
    // A loop of its own, so that a wrong entry is refused before any style is removed or changed.
    for (const entry of wanted) {
      const kept = keptBy(entry)
      if (kept && 'type' in kept && entry.type !== 'CUSTOM')
        refuseInput(
          `animationStyles: ${kept.id} is a custom style's binding — write it as {type: "CUSTOM", id, styleId, timelineOffset}`,
        )
    }
    // New entries put undefined into the set, which does no harm. The entries can be compared by
    // identity because both sides come from the same map.
    const kept = new Set(wanted.map(keptBy))
    const gone = [...current.values()].filter((entry) => !kept.has(entry)).map((entry) => entry.id)
    if (gone.length > 0) removeAnimationStyles(context, id, gone)
    for (const entry of wanted) {
      const old = keptBy(entry)
      const { type, duration, timelineOffset, props, visible, styleId } = entry
      if (type === 'CUSTOM') {
        // Omitted fields keep their old values: an entry with only a type and the id of a binding
        // at offset 1 stays at 1, while a new one starts at 0.
        const style = styleId ?? old?.styleId
        const offset = timelineOffset ?? old?.timelineOffset ?? 0
        const binding = old && 'type' in old ? old : null
        // A binding that already has this style and offset is left alone, so writing back an
        // unchanged list doesn't touch it.
        if (binding && binding.styleId === style && binding.timelineOffset === offset) continue
        // With the id of a binding, that binding is changed and keeps its id. Without one, a new
        // binding is added.
        addCustomAnimationStyle(context, id, style, { timelineOffset: offset }, binding?.id)
      } else if (old)
        editAnimationStyle(context, id, old.id, { duration, timelineOffset, props, visible, styleId })
      else addAnimationStyle(context, id, styleId, { type, duration, timelineOffset, props, visible })
    }
  })

/**
 * Each operation changes a single style, so removal wraps its entry in a list for the shared
 * function.
 */
export const styleOperations = {
  'motion.applyStyle': (it: PluginContext, id: string, styleId: unknown, config: unknown) =>
    withMethodInErrors('applyAnimationStyle', () => addAnimationStyle(it, id, styleId, configOf(config))),
  'motion.editStyle': (it: PluginContext, id: string, entry: unknown, change: unknown) =>
    withMethodInErrors('editAnimationStyle', () => editAnimationStyle(it, id, entry, configOf(change))),
  'motion.removeStyle': (it: PluginContext, id: string, entry: unknown) =>
    withMethodInErrors('removeAnimationStyle', () => removeAnimationStyles(it, id, [entry])),
}
