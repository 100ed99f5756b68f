import { tx } from '../../../../shared/i18n/index.ts'
import { type Effect, fillIns } from '../../../../shared/look/effects.ts'
import type { ShaderPreset } from '../../../../shared/look/shaders.ts'
import { shaderPreset } from '../../../../shared/look/shaders.ts'
import type { Paint } from '../../images/paints.ts'

/** What a shader sits in: an effect or a fill. */
export type ShaderTarget = Pick<Paint, 'customEffectId' | 'componentPropAssignments'>

/** A shader's name, or that of one of its values, as shown. */
export const shaderText = (name: string): string => tx('shader', name)

const idOf = (preset: ShaderPreset) =>
  ({ assetRef: { key: preset.key, version: '' } }) as Paint['customEffectId']

export const shaderPresetOf = (target: ShaderTarget): ShaderPreset | undefined =>
  shaderPreset((target.customEffectId as { assetRef?: { key?: string } } | undefined)?.assetRef?.key)

/** The effect as a shader; its other members stay for when it becomes something else again. */
export function shaderEffect(preset: ShaderPreset, effect: Effect = { visible: true }): Effect {
  const { componentPropAssignments: _, ...rest } = effect
  const next = { ...rest, type: 'CUSTOM', customEffectId: idOf(preset) } as Effect
  return { ...next, ...fillIns(next, 'CUSTOM') }
}

export const shaderPaint = (preset: ShaderPreset, paint: Paint): Paint => ({
  type: 'CUSTOM',
  opacity: paint.opacity ?? 1,
  visible: paint.visible ?? true,
  ...(paint.blendMode && { blendMode: paint.blendMode }),
  customEffectId: idOf(preset),
})
