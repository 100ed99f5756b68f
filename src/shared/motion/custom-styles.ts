import type { EngineNodeChange } from '../schema/index.ts'
import { easingFromData } from './easing.ts'
import { refuse } from './input.ts'
import type { AnimationClip } from './model.ts'
import {
  PRESET_DURATION_US,
  PRESET_EASING,
  type PresetTarget,
  presetAllowed,
  presetDef,
  templateProps,
} from './presets.ts'
import { STYLE_IDS } from './style-input.ts'
import type { StyleTemplate } from './styles.ts'

/** The animation styles that people make in a file, and what lies on a layer as plugins and agents list it. */

export interface CustomAnimationStyle {
  id: string
  name: string
  templates: StyleTemplate[]
}

/** Styles that were deleted stay in documents for those who still use them. */
export const isAnimationStyle = ({ styleType, isSoftDeleted }: EngineNodeChange): boolean =>
  styleType === 'ANIMATION' && !isSoftDeleted

/** A style's record with what lies in it. */
export const customStyleFrom = (
  { guid = '', name = '' }: EngineNodeChange,
  children: readonly EngineNodeChange[],
): CustomAnimationStyle => ({
  id: guid,
  name,
  templates: children.flatMap((entry) => {
    const definition = presetDef(entry.backingAnimationPresetId?.assetRef?.key ?? '')
    if (!definition) return []
    return {
      id: entry.guid,
      preset: definition.key,
      name: entry.name ?? definition.name,
      props: templateProps(definition.key, entry.componentPropAssignments),
      offsetUs: Number(entry.timelineOffset ?? 0),
      durationUs: Number(entry.timelineDuration ?? PRESET_DURATION_US),
      easing: entry.easingData ? easingFromData(entry.easingData) : PRESET_EASING,
    }
  }),
})

/** A style by its id, or by a name that no other one has. */
export function customStyleOf(
  styles: readonly CustomAnimationStyle[],
  styleId: string,
): CustomAnimationStyle {
  const byId = styles.find(({ id }) => id === styleId)
  if (byId) return byId
  const named = styles.filter(({ name }) => name === styleId)
  const text = JSON.stringify(styleId)
  if (named.length > 1) {
    const ids = named.map(({ id }) => id).join(', ')
    refuse(`${named.length} custom animation styles are named ${text}: pass one's id (${ids})`)
  }
  return (
    named[0] ??
    refuse(`No custom animation style ${text}: vuzir.getLocalCustomAnimationStylesAsync() lists them`)
  )
}

/** Refuses a style that a layer can't take whole. */
export function checkCustomStyle({ name, templates }: CustomAnimationStyle, target: PresetTarget): void {
  if (!templates.length)
    refuse(`The custom animation style ${name} has no entries: add some with style.addAnimationEntryAsync()`)
  for (const entry of templates) {
    const definition = presetDef(entry.preset)
    if (!definition || presetAllowed(definition, [target])) continue
    const what = definition.needs === 'text' ? 'animates text layers only' : 'needs a layer with strokes'
    refuse(`${name} has ${entry.name}, which ${what}`)
  }
}

/** Times in seconds. */
export type LayerStyle =
  | {
      id: string
      styleId: string
      name: string
      duration: number
      timelineOffset: number
      props: AnimationClip['props']
      visible: boolean
    }
  | { id: string; type: 'CUSTOM'; styleId: string; name: string; timelineOffset: number }

/** One entry for each clip; those that a file's own style brought together are one. */
export function layerStyles(
  clips: readonly AnimationClip[],
  styles: readonly CustomAnimationStyle[],
): LayerStyle[] {
  const listed = new Set<string>()
  return clips.flatMap((clip): LayerStyle | [] => {
    const { id, preset, name, props, style: binding, disabled } = clip
    const style = binding && styles.find((one) => one.id === binding.key)
    if (!style)
      return {
        id,
        styleId: STYLE_IDS[preset] ?? preset,
        name,
        duration: clip.durationUs / 1_000_000,
        timelineOffset: clip.startUs / 1_000_000,
        props,
        visible: !disabled,
      }
    if (listed.has(binding.id)) return []
    listed.add(binding.id)
    const earliest = (times: number[]) => (times.length ? times.reduce((a, b) => Math.min(a, b)) : 0)
    const start = earliest(clips.filter((one) => one.style?.id === binding.id).map(({ startUs }) => startUs))
    const offset = Math.max(0, start - earliest(style.templates.map(({ offsetUs }) => offsetUs)))
    return {
      id: binding.id,
      type: 'CUSTOM',
      styleId: style.id,
      name: style.name,
      timelineOffset: offset / 1_000_000,
    }
  })
}
