/*
 * Checks that a width or height typed by the user is the one a layer ends up with, and that a
 * frame can shrink to its children. The table-driven test builds a small document, resizes layer
 * 1:1 along one axis, then reads the result back from the engine. Rows differ in how 1:1 gets its
 * size: from its children, or from the auto layout around it. The last test calls
 * `resizeFramesToFit` instead.
 */
import { beforeAll, expect, test } from 'vitest'
import { documentOf, layer } from '../../../../../engine/fixture.ts'
import { startTextInNode } from '../../../../../engine/text/fixture.ts'
import { rotation, translateMatrix } from '../../../../shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../../../shared/schema/index.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { resizeLayer } from './resize.ts'
import { resizeFramesToFit } from './spacing.ts'

beforeAll(startTextInNode)

type Fields = Partial<EngineNodeChange>
const at = (x: number, y: number): Fields => ({
  transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
})
const group: Fields = { type: 'FRAME', resizeToFit: true }
const label: Fields = {
  type: 'TEXT',
  textData: { characters: 'Add to basket' },
  textAutoResize: 'WIDTH_AND_HEIGHT',
  fontName: { family: 'Inter', style: 'Regular', postscript: '' },
}
/**
 * Turned by 45°, a 16 by 2 bar has a bounding box (16 + 2) × cos 45° ≈ 12.7 px wide, so the typed
 * widths 24 and 100 both enlarge the icon.
 */
const bar = (side: number) => ({
  size: { x: 16, y: 2 },
  transform: translateMatrix(rotation((side * Math.PI) / 4), side > 0 ? 10 : 8, 0),
})
/**
 * With locked proportions, `resizeGroupOrGetFields` also has to fix the stretched width, otherwise
 * the layout would recompute it and change the typed height.
 */
const fill = { stackChildAlignSelf: 'STRETCH', proportionsConstrained: true } as const

test.each<[what: string, parts: Fields[], axis: 'x' | 'y', value: number, around?: Fields, own?: Fields]>([
  ['a group of an icon and a label', [{ size: { x: 24, y: 24 } }, { ...label, ...at(32, 4) }], 'x', 194],
  ['a close icon of two crossed bars', [bar(1), bar(-1)], 'x', 24],
  ['a close icon of two crossed bars', [bar(1), bar(-1)], 'x', 100],
  [
    'a photo that fills a card',
    [],
    'y',
    100,
    { type: 'FRAME', stackMode: 'VERTICAL', stackPrimarySizing: 'FIXED' },
    fill,
  ],
])('%s gets the size that the user types', async (_, parts, axis, value, around, own = group) => {
  // Parts get the ids 1:2 and 1:3. The string of order keys has two characters, so a row can list
  // at most two parts.
  const ed = await createTestEditor(
    documentOf(
      layer('1:9', '0:1', '!', { size: { x: 400, y: 400 }, ...(around ?? { type: 'FRAME' }) }),
      layer('1:1', '1:9', '!', { size: { x: 300, y: 200 }, ...own }),
      ...parts.map((fields, i) => layer(`1:${i + 2}`, '1:1', '!"'[i]!, fields)),
    ),
  )
  ed.setProps(['1:9'], { opacity: 0.5 }, 'Opacity')
  const words = ed.engine.readNode('1:3')?.size
  resizeLayer(ed, ed.engine.readNode('1:1')!, ed.engine.readNode('1:9')!, axis, value)
  expect(ed.engine.readNode('1:1')!.size![axis]).toBeCloseTo(value, 3)
  // The label sizes itself to its characters, so a wider group must not stretch it.
  if (parts[1]?.type === 'TEXT') expect(ed.engine.readNode('1:3')!.size).toEqual(words)
  // Only the bars have a transform on their first part, so the other rows end here.
  if (!parts[0]?.transform) return
  // both bars are scaled equally, so that the icon doesn't fall apart
  const [one, other] = ['1:2', '1:3'].map((ref) => ed.engine.readNode(ref)!.size!)
  expect(one).toEqual(other)
  expect(one!.x).toBeGreaterThan(parts[0].size!.x)
})

test('a frame that fills its row can be resized to fit its children, which stay in place', async () => {
  const ed = await createTestEditor(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', size: { x: 400, y: 200 } }),
      layer('1:2', '1:1', '!', { type: 'FRAME', stackChildPrimaryGrow: 1, stackChildAlignSelf: 'STRETCH' }),
      layer('1:3', '1:2', '!', { size: { x: 50, y: 30 }, ...at(20, 10) }),
    ),
  )
  resizeFramesToFit(ed, ['1:2'])
  // The child's box starts at (20, 10) and measures 50 by 30. The frame takes that size, and the
  // child moves by (-20, -10) to the origin.
  expect(ed.engine.readNode('1:2')?.size).toEqual({ x: 50, y: 30 })
  expect(ed.engine.readNode('1:3')).toMatchObject({ size: { x: 50, y: 30 }, ...at(0, 0) })
})
