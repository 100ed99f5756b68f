/*
 * Checks how custom styles are read, found and matched to layers, and how a layer's clips are
 * listed. The `style` built here from records is shared by the tests, so its offsets also decide
 * the expected times in the list.
 */
import { expect, test } from 'vitest'
import {
  assertStyleAllowed,
  findCustomStyleOrThrow,
  listLayerAnimations,
  readCustomStyle,
} from './custom-animation-styles.ts'
import { presetPropsToAssignments } from './presets.ts'
import type { AnimationClip } from './timeline-model.ts'

const entry = (guid: string, key: string, timelineOffset: number) => ({
  guid,
  backingAnimationPresetId: { assetRef: { key } },
  componentPropAssignments: presetPropsToAssignments({ type: 'fadeOut' }),
  timelineOffset,
})
/**
 * The unknown preset is dropped while reading. No entry stores a duration, so the default of
 * 500,000 µs applies.
 */
const style = readCustomStyle({ guid: '5:1', name: 'Ours' }, [
  entry('5:2', 'opacity', 500_000),
  entry('5:3', 'path', 200_000),
  entry('5:4', 'unheard-of', 0),
])
/**
 * With a `binding`, the clip points to the shared style through the key 5:1; the binding's id
 * tells which clips belong together.
 */
const clip = (id: string, startUs: number, binding?: string): AnimationClip => ({
  id,
  preset: 'opacity',
  name: 'Opacity',
  props: {},
  disabled: false,
  startUs,
  durationUs: 500_000,
  easing: { type: 'LINEAR' },
  ...(binding && { style: { id: binding, key: '5:1' } }),
})

test('reads the entries of a custom style', () => {
  expect(
    style.templates.map(({ id, name, offsetUs, durationUs }) => [id, name, offsetUs, durationUs]),
  ).toEqual([
    ['5:2', 'Opacity', 500_000, 500_000],
    ['5:3', 'Path', 200_000, 500_000],
  ])
  expect(style.templates[0]!.props).toEqual({ type: 'fadeOut' })
  expect(() => assertStyleAllowed(style, { type: 'TEXT', strokes: false })).toThrow(
    'Ours has Path, which needs a layer with strokes',
  )
  // The check for entries comes first, so this throws even though the layer has strokes.
  expect(() => assertStyleAllowed({ ...style, templates: [] }, { type: 'TEXT', strokes: true })).toThrow(
    'no entries',
  )
})

test('finds styles by id, or by a unique name', () => {
  const named = (id: string, name: string) => ({ id, name, templates: [] })
  // The third style is named like the first one's id, which shows that ids are compared before
  // names.
  const styles = [named('1:1', 'Pop'), named('1:2', 'Pop'), named('1:3', '1:1'), named('1:4', 'Drop')]
  expect(['1:1', 'Drop'].map((id) => findCustomStyleOrThrow(styles, id).id)).toEqual(['1:1', '1:4'])
  expect(() => findCustomStyleOrThrow(styles, 'Pop')).toThrow(
    '2 custom animation styles are named "Pop": pass one\'s id (1:1, 1:2)',
  )
  expect(() => findCustomStyleOrThrow(styles, 'Hop')).toThrow('No custom animation style "Hop"')
})

test('lists the clips of one style as a single entry', () => {
  // The earliest clip of b1 starts at 1.2 s and the style's earliest entry at 0.2 s, so the style
  // itself starts at 1 s. Its entry takes the place of the first clip, a.
  const clips = [clip('a', 1_500_000, 'b1'), clip('b', 0), clip('c', 1_200_000, 'b1')]
  expect(listLayerAnimations(clips, [style])).toMatchObject([
    { id: 'b1', type: 'CUSTOM', styleId: '5:1', timelineOffset: 1 },
    { id: 'b', styleId: 'Opacity', timelineOffset: 0, duration: 0.5, visible: true },
  ])
  // If the style isn't found, its clips are listed one by one.
  expect(listLayerAnimations(clips, [])).toHaveLength(3)
})
