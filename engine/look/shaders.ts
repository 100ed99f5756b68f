/*
 * Builds shader source from a preset, compiles it once per preset key, and binds it to the values
 * of one layer for each paint. The compiled effects stay in a map shared by all calls, while the
 * bound shaders belong to the caller's `scratch`.
 */
import type { RuntimeEffect, Shader } from 'canvaskit-wasm'
import {
  findShaderPreset,
  type ShaderPreset,
  shaderParamValues,
} from '../../src/shared/look/shader-presets.ts'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import type { PaintSettings } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { pointerInLayer, registerAnimatedLayer, shaderTime } from './animated-shaders.ts'
import { kit, type TemporaryObjects } from './kit.ts'
import { noiseShader } from './noise.ts'

const compiled = new Map<string, RuntimeEffect | null>()

function compileShaderPreset(preset: ShaderPreset, hasContent: boolean): RuntimeEffect | null {
  let effect = compiled.get(preset.key)
  // Null is a stored result too, so source that failed to compile isn't tried again.
  if (effect === undefined) {
    const uniforms = preset.params.map((p) => `uniform ${p.type === 'color' ? 'float4' : 'float'} p${p.id};`)
    // Values are passed by position, so this order must match `numbers` and `children` in
    // `createCustomShader`. With one colour and one number as parameters, that makes 2 + 1 + 2 + 4
    // + 1 = 10 floats.
    const source = [
      'uniform shader noise;',
      ...(hasContent ? ['uniform shader content;'] : []),
      'uniform float2 size;',
      'uniform float time;',
      'uniform float2 pointer;',
      ...uniforms,
      `half4 main(float2 p) {${preset.code}}`,
    ].join('\n')
    effect = kit().RuntimeEffect.Make(source)
    compiled.set(preset.key, effect)
  }
  return effect
}

/**
 * Creates the custom shader of a paint or an effect. An effect changes the layer's recorded drawing, which is passed as
 * `contentShader`. Returns null if the shader is unknown.
 */
export function createCustomShader(
  scratch: TemporaryObjects,
  paintOrEffect: Paint | Effect,
  contentShader: Shader | null,
  layer: Layer,
  settings: PaintSettings,
): Shader | null {
  const preset = findShaderPreset(paintOrEffect.customEffectId?.assetRef?.key)
  const effect = preset && compileShaderPreset(preset, !!contentShader)
  if (!preset || !effect) return null
  // Only presets that move register the layer and read the time. Others get time 0.
  if (preset.moves) registerAnimatedLayer(settings, layer)
  const { x: w, y: h } = layer.laid.size
  const numbers = [w, h, preset.moves ? shaderTime(settings) : 0, ...pointerInLayer(settings, layer)]
  const children = [noiseShader(scratch, { x: 1, y: 1 }, 0, true), ...(contentShader ? [contentShader] : [])]
  return scratch.deleteLater(
    effect.makeShaderWithChildren(
      [...numbers, ...shaderParamValues(preset, paintOrEffect.componentPropAssignments)],
      children,
    ),
  )
}
