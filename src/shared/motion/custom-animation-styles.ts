import type { EngineNodeChange } from '../schema/index.ts'
import type { StylePreset } from './animation-styles.ts'
import { easingFromData } from './easing.ts'
import { throwMotionInputError } from './parse-input.ts'
import { STYLE_IDS_BY_PRESET } from './parse-style-input.ts'
import {
  DEFAULT_PRESET_DURATION_US,
  DEFAULT_PRESET_EASING,
  findPreset,
  isPresetAllowed,
  type PresetTarget,
  readPresetProps,
} from './presets.ts'
import type { AnimationClip } from './timeline-model.ts'

/** Animation styles that users create in a file, and the list of a layer's animations for plugins and agents. */

export interface CustomAnimationStyle {
  id: string
  name: string
  templates: StylePreset[]
}

/**
 * Whether a record is an animation style that isn't deleted. Deleted styles stay in the document while layers use them.
 */
export const isAnimationStyle = ({ styleType, isSoftDeleted }: EngineNodeChange): boolean =>
  styleType === 'ANIMATION' && !isSoftDeleted

/** Reads a custom style from its record and those of its entries. */
export const readCustomStyle = (
  { guid = '', name = '' }: EngineNodeChange,
  children: readonly EngineNodeChange[],
): CustomAnimationStyle => ({
  id: guid,
  name,
  templates: children.flatMap((entry) => {
    const definition = findPreset(entry.backingAnimationPresetId?.assetRef?.key ?? '')
    if (!definition) return []
    return {
      id: entry.guid,
      preset: definition.key,
      name: entry.name ?? definition.name,
      props: readPresetProps(definition.key, entry.componentPropAssignments),
      offsetUs: Number(entry.timelineOffset ?? 0),
      durationUs: Number(entry.timelineDuration ?? DEFAULT_PRESET_DURATION_US),
      easing: entry.easingData ? easingFromData(entry.easingData) : DEFAULT_PRESET_EASING,
    }
  }),
})

/**
 * Returns the style with this id or, if there is none, the only one with this name. Throws if there is no such style or
 * several.
 */
export function findCustomStyleOrThrow(
  styles: readonly CustomAnimationStyle[],
  idOrName: string,
): CustomAnimationStyle {
  const byId = styles.find(({ id }) => id === idOrName)
  if (byId) return byId
  const named = styles.filter(({ name }) => name === idOrName)
  const text = JSON.stringify(idOrName)
  if (named.length > 1) {
    const ids = named.map(({ id }) => id).join(', ')
    throwMotionInputError(`${named.length} custom animation styles are named ${text}: pass one's id (${ids})`)
  }
  return (
    named[0] ??
    throwMotionInputError(
      `No custom animation style ${text}: vuzir.getLocalCustomAnimationStylesAsync() lists them`,
    )
  )
}

/** Throws if the layer can't have all animations of the style. */
export function assertStyleAllowed({ name, templates }: CustomAnimationStyle, target: PresetTarget): void {
  if (!templates.length)
    throwMotionInputError(
      `The custom animation style ${name} has no entries: add some with style.addAnimationEntryAsync()`,
    )
  for (const entry of templates) {
    const definition = findPreset(entry.preset)
    if (!definition || isPresetAllowed(definition, [target])) continue
    const what = definition.needs === 'text' ? 'animates text layers only' : 'needs a layer with strokes'
    throwMotionInputError(`${name} has ${entry.name}, which ${what}`)
  }
}

/** An animation of a layer, for plugins and agents. Times are in seconds. */
export type LayerAnimation =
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

/** Lists a layer's animations. Clips that were added together by a custom style are a single entry. */
export function listLayerAnimations(
  clips: readonly AnimationClip[],
  styles: readonly CustomAnimationStyle[],
): LayerAnimation[] {
  const listed = new Set<string>()
  return clips.flatMap((clip): LayerAnimation | [] => {
    const { id, preset, name, props, style: binding, disabled } = clip
    const style = binding && styles.find((one) => one.id === binding.key)
    if (!style)
      return {
        id,
        styleId: STYLE_IDS_BY_PRESET[preset] ?? preset,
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
