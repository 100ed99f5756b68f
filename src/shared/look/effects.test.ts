/*
 * Checks the effect helpers on plain objects, without an engine or a canvas. Defaults have to fill
 * gaps without touching values that are set, and a change of type or format has to carry existing
 * numbers over. The last two tests cover the rules that depend on a layer's kind, its paints or
 * its other effects.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../schema/index.ts'
import {
  changeEffectType,
  createDefaultEffect,
  type Effect,
  migrateLegacyGlassEffect,
  missingEffectDefaults,
  reasonAgainstShadowSpread,
  unavailableEffectTypes,
} from './effects.ts'

test('adds the properties that an effect’s type needs and keeps existing ones', () => {
  // The 0.25 is set before missing defaults are looked up, so the fallback opacity for noise
  // doesn't replace it.
  expect(createDefaultEffect('NOISE')).toMatchObject({
    opacity: 0.25,
    density: 1,
    noiseSize: { x: 0.5, y: 0.5 },
  })
  expect(createDefaultEffect('GLASS')).toMatchObject({ radius: 4, specularAngle: -45, reflectionDistance: 0 })
  // 0 and false are values, too, and aren't replaced by defaults
  expect(missingEffectDefaults({ seed: 0 }, 'NOISE')).toMatchObject({ density: 1 })
  expect(missingEffectDefaults({ density: 0, seed: 0 }, 'NOISE')).not.toHaveProperty('density')
  expect(missingEffectDefaults({ clipToShape: false }, 'GRAIN')).not.toHaveProperty('clipToShape')
  // Only the fields that tie an effect to its shader are dropped. The radius stays, and a shadow
  // gets no defaults here.
  const shader: Effect = {
    type: 'CUSTOM',
    customEffectId: { assetRef: { key: 'ripple', version: '' } },
    radius: 9,
  }
  expect(changeEffectType(shader, 'DROP_SHADOW')).toEqual({ type: 'DROP_SHADOW', radius: 9 })
})

test('a progressive blur runs along a line, and from top to bottom in other layers', () => {
  // The radius of 500 is capped at 100, so the result holds it although the effect already has
  // one.
  const blur: Effect = { type: 'FOREGROUND_BLUR', blurOpType: 'PROGRESSIVE', radius: 500 }
  expect(missingEffectDefaults(blur, 'FOREGROUND_BLUR', true)).toEqual({
    radius: 100,
    startRadius: 0,
    startOffset: { x: 0, y: -0.5 },
    endOffset: { x: 1, y: -0.5 },
  })
  expect(missingEffectDefaults(blur, 'FOREGROUND_BLUR')).toMatchObject({ endOffset: { x: 0.5, y: 1 } })
})

test('converts glass effects from the older format', () => {
  // A bevel above 1 marks the older format: 12 becomes the refraction radius, and the old radius
  // of 35 becomes a distance of 35 / 100.
  const old: Effect = { type: 'GLASS', bevelSize: 12, refractionRadius: 35 }
  expect(migrateLegacyGlassEffect(old)).toMatchObject({
    refractionRadius: 12,
    reflectionDistance: 0.35,
    bevelSize: 1,
  })
  const present: Effect = { type: 'GLASS', bevelSize: 1, refractionRadius: 35 }
  expect(migrateLegacyGlassEffect(present)).toBe(present)
})

test('finds why a shadow can’t have a spread', () => {
  const white = { type: 'SOLID' as const, color: { r: 1, g: 1, b: 1, a: 1 } }
  const frame = (more: Partial<EngineNodeChange>): EngineNodeChange => ({
    guid: '1:1',
    type: 'FRAME',
    ...more,
  })
  const box: EngineNodeChange = { guid: '1:2', type: 'RECTANGLE' }
  expect(reasonAgainstShadowSpread([box, frame({ fillPaints: [white] })])).toBeNull()
  expect(reasonAgainstShadowSpread([box, frame({ resizeToFit: true })])).toBe('shape')
  // An opacity of 0.005 is below the 0.01 from which a fill counts.
  expect(reasonAgainstShadowSpread([frame({ fillPaints: [{ ...white, opacity: 0.005 }] })])).toBe('fills')
  // Fills are checked before clipping, so this frame needs a visible one to get as far as 'clip'.
  expect(reasonAgainstShadowSpread([frame({ fillPaints: [white], frameMaskDisabled: true })])).toBe('clip')
})

test('a layer has at most one glass effect, but any number of shadows', () => {
  const effects: Effect[] = [{ type: 'GLASS' }, { type: 'DROP_SHADOW' }]
  // Index 2 is past the end, as for an effect about to be added. At index 0 the glass effect
  // doesn't block itself.
  expect([...unavailableEffectTypes(effects, 2)]).toEqual(['GLASS'])
  expect([...unavailableEffectTypes(effects, 0)]).toEqual([])
})
