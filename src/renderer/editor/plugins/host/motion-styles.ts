import type { NodeRecord } from '../../../../../engine/index.ts'
import { checkCustomStyle, customStyleOf, layerStyles } from '../../../../shared/motion/custom-styles.ts'
import { refuse as refuseInput } from '../../../../shared/motion/input.ts'
import type { AnimationClip } from '../../../../shared/motion/model.ts'
import {
  PRESET_EASING,
  type PresetDef,
  presetAllowed,
  presetDurationUs,
  presetOutput,
  presetProps,
  storedProps,
} from '../../../../shared/motion/presets.ts'
import {
  presetOf,
  propsFromVuzir,
  STYLE_IDS,
  type StyleConfig,
  timing,
} from '../../../../shared/motion/style-input.ts'
import { templateRuns } from '../../../../shared/motion/styles.ts'
import { presetEdit, targetOf } from '../../timeline/styles.ts'
import { isObject, type PluginContext } from './context.ts'
import { create, layerOf, lineOf, own, variables, within } from './motion.ts'
import { mustNode } from './nodes.ts'

/** Animation styles on layers: those of the application one by one, a file's own as a whole. */

interface Config extends StyleConfig {
  type?: unknown
  visible?: unknown
  styleId?: unknown
}
const configOf = (value: unknown): Config => (isObject(value) ? value : {})

const clipsOf = (it: PluginContext, id: string): readonly AnimationClip[] => lineOf(it, id)?.clips ?? []

export const stylesOn = (it: PluginContext, { guid }: NodeRecord) => layerStyles(clipsOf(it, guid), own(it))

const idOf = ({ key }: PresetDef) => STYLE_IDS[key] ?? key

function checkFits(it: PluginContext, id: string, definition: PresetDef) {
  if (presetAllowed(definition, [targetOf(mustNode(it, id))])) return
  const what = definition.needs === 'text' ? 'animates text layers only' : 'needs a layer with strokes'
  refuseInput(`${idOf(definition)} ${what}`)
}

/** Answers what the layer then lists it under. */
function apply(it: PluginContext, id: string, styleId: unknown, config: Config): string {
  if (config.type === 'CUSTOM') return applyOwn(it, id, styleId, config)
  if (config.type !== undefined && config.type !== 'VUZIR') refuseInput('type: "VUZIR" or "CUSTOM"')
  if (own(it).some((style) => style.id === styleId))
    refuseInput(
      `${String(styleId)} is a custom animation style: apply it with {type: "CUSTOM", timelineOffset}`,
    )
  const definition = presetOf(styleId)
  layerOf(it, id)
  checkFits(it, id, definition)
  const props = presetProps(definition.key, propsFromVuzir(definition, config.props))
  const when = timing(variables(it), config)
  const { startUs = 0, durationUs = presetDurationUs(definition), easing = PRESET_EASING } = when
  it.write()
  const literal = 'variable' in easing ? PRESET_EASING : easing
  const output = presetOutput(definition.key, props, durationUs, literal)
  const [made] = create(it, 'MOTION_ADD_ANIMATION', {
    ...{ nodes: [id], preset: definition.key, name: definition.name, props: storedProps(props) },
    ...{ startUs, durationUs, easing, output },
  })
  if (config.visible === false) create(it, 'MOTION_SET_ANIMATION', { id: made, disabled: true })
  return made!
}

/** `binding`: an earlier use of a style on the layer, which this one replaces. */
function applyOwn(it: PluginContext, id: string, styleId: unknown, config: Config, binding?: string): string {
  if (config.duration !== undefined || config.props !== undefined)
    refuseInput('{type: "CUSTOM"} takes only timelineOffset: a custom style carries its own timing and props')
  const style = customStyleOf(own(it), String(styleId))
  layerOf(it, id)
  const { startUs = 0 } = timing(variables(it), { timelineOffset: config.timelineOffset })
  checkCustomStyle(style, targetOf(mustNode(it, id)))
  it.write()
  const [first] = create(it, 'MOTION_APPLY_STYLE', {
    ...{ nodes: [id], style: style.id, startUs, presets: templateRuns(style.templates) },
    ...(binding && { binding }),
  })
  return clipsOf(it, id).find((each) => each.id === first)?.style?.id ?? first!
}

function edit(it: PluginContext, id: string, entry: unknown, change: Config) {
  const clip = clipsOf(it, id).find((each) => each.id === entry)
  if (!clip)
    return refuseInput(`${id} has no animation style ${String(entry)} (node.animationStyles lists them)`)
  const definition = presetOf(change.styleId ?? clip.preset)
  if (definition.key !== clip.preset) checkFits(it, id, definition)
  const props = change.props === undefined ? {} : propsFromVuzir(definition, change.props)
  const { startUs, durationUs, easing } = timing(variables(it), change)
  const bound = easing && 'variable' in easing ? easing.variable : null
  const args = presetEdit(clip, {
    preset: definition.key,
    ...(Object.keys(props).length > 0 && { props }),
    ...(startUs !== undefined && { startUs }),
    ...(durationUs !== undefined && { durationUs }),
    ...(easing && !('variable' in easing) && { easing }),
    ...(typeof change.visible === 'boolean' && { disabled: !change.visible }),
    ...(easing && (bound || clip.variables?.easing) && { variables: { easing: bound } }),
  })
  if (Object.keys(args).length > 1) {
    it.write()
    create(it, 'MOTION_SET_ANIMATION', args)
  }
  return layerStyles(clipsOf(it, id), own(it)).find((each) => each.id === entry)
}

function removeAll(it: PluginContext, id: string, entries: readonly unknown[]) {
  const belongs = ({ id: clip, style }: AnimationClip) =>
    entries.includes(clip) || entries.includes(style?.id)
  const ids = clipsOf(it, id)
    .filter(belongs)
    .map((clip) => clip.id)
  if (ids.length === 0)
    refuseInput(`${id} has no animation style ${entries.join(', ')} (node.animationStyles lists them)`)
  it.write()
  create(it, 'MOTION_REMOVE_ANIMATIONS', { ids })
}

/** Makes a layer's styles those of a list, which keeps some by their ids. */
export const setStyles = (it: PluginContext, { guid: id }: NodeRecord, value: unknown) =>
  within('set_animationStyles', () => {
    if (!Array.isArray(value))
      return refuseInput(
        'animationStyles: an array of {styleId, name, duration, timelineOffset, props} or {type: "CUSTOM", styleId, timelineOffset}',
      )
    if (!value.every(isObject)) refuseInput('animationStyles: each entry an object')
    const wanted = value as (Config & { id?: unknown })[]
    layerOf(it, id)
    const current = new Map(layerStyles(clipsOf(it, id), own(it)).map((entry) => [entry.id, entry]))
    const keptBy = (entry: (typeof wanted)[number]) => current.get(String(entry.id))
    for (const entry of wanted) {
      const kept = keptBy(entry)
      if (kept && 'type' in kept && entry.type !== 'CUSTOM')
        refuseInput(
          `animationStyles: ${kept.id} is a custom style's binding — write it as {type: "CUSTOM", id, styleId, timelineOffset}`,
        )
    }
    const kept = new Set(wanted.map(keptBy))
    const gone = [...current.values()].filter((entry) => !kept.has(entry)).map((entry) => entry.id)
    if (gone.length > 0) removeAll(it, id, gone)
    for (const entry of wanted) {
      const old = keptBy(entry)
      const { type, duration, timelineOffset, props, visible, styleId } = entry
      if (type === 'CUSTOM') {
        const style = styleId ?? old?.styleId
        const offset = timelineOffset ?? old?.timelineOffset ?? 0
        const binding = old && 'type' in old ? old : null
        if (binding && binding.styleId === style && binding.timelineOffset === offset) continue
        applyOwn(it, id, style, { timelineOffset: offset }, binding?.id)
      } else if (old) edit(it, id, old.id, { duration, timelineOffset, props, visible, styleId })
      else apply(it, id, styleId, { type, duration, timelineOffset, props, visible })
    }
  })

export const styleOperations = {
  'motion.applyStyle': (it: PluginContext, id: string, styleId: unknown, config: unknown) =>
    within('applyAnimationStyle', () => apply(it, id, styleId, configOf(config))),
  'motion.editStyle': (it: PluginContext, id: string, entry: unknown, change: unknown) =>
    within('editAnimationStyle', () => edit(it, id, entry, configOf(change))),
  'motion.removeStyle': (it: PluginContext, id: string, entry: unknown) =>
    within('removeAnimationStyle', () => removeAll(it, id, [entry])),
}
