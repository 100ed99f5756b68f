import { tx } from '../../../../shared/i18n/index.ts'
import { type Effect, missingEffectDefaults } from '../../../../shared/look/effects.ts'
import type { ShaderPreset } from '../../../../shared/look/shader-presets.ts'
import { findShaderPreset } from '../../../../shared/look/shader-presets.ts'
import type { Paint } from '../../images/paints.ts'

/** The fields of an effect or a fill that store its shader and the shader's settings. */
export type ShaderTarget = Pick<Paint, 'customEffectId' | 'componentPropAssignments'>

/** Translates the name of a shader or of one of its settings. */
export const translateShaderName = (name: string): string => tx('shader', name)

const shaderReferenceOf = (preset: ShaderPreset) =>
  ({ assetRef: { key: preset.key, version: '' } }) as Paint['customEffectId']

export const shaderPresetOf = (target: ShaderTarget): ShaderPreset | undefined =>
  findShaderPreset((target.customEffectId as { assetRef?: { key?: string } } | undefined)?.assetRef?.key)

/**
 * Converts an effect to a shader effect. The settings of the old type are kept, in case the user switches back to it.
 */
export function toShaderEffect(preset: ShaderPreset, effect: Effect = { visible: true }): Effect {
  const { componentPropAssignments: _, ...rest } = effect
  const next = { ...rest, type: 'CUSTOM', customEffectId: shaderReferenceOf(preset) } as Effect
  return { ...next, ...missingEffectDefaults(next, 'CUSTOM') }
}

export const toShaderPaint = (preset: ShaderPreset, paint: Paint): Paint => ({
  type: 'CUSTOM',
  opacity: paint.opacity ?? 1,
  visible: paint.visible ?? true,
  ...(paint.blendMode && { blendMode: paint.blendMode }),
  customEffectId: shaderReferenceOf(preset),
})
