/*
 * Runs CONVERT_COLORS on whole documents and compares the stored records before and after. One
 * test follows colours through conversion, conversion back and undo; the other checks that
 * instances keep their number of overrides. Values are compared only after rounding, because
 * converted channels are stored in single precision.
 */
import { expect, test } from 'vitest'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import { createTestCards, requireLayerByName, runCommandOrThrow, solidFill } from '../components/fixture.ts'
import { OK } from '../engine.ts'
import { documentOf, layer, page, type TestEngine, testEngine } from '../fixture.ts'

/**
 * The half alpha shows that conversion changes only the red, green and blue channels.
 */
const RED = { r: 1, g: 0, b: 0, a: 0.5 }
/** `RED` converted to Display P3. */
const RED_P3 = { r: 0.9175, g: 0.2003, b: 0.1386, a: 0.5 }

/**
 * Rounds to steps of 0.0005, so 0.2003 becomes 0.2005. Expected and actual values must both pass
 * through this to match.
 */
const near = (value: unknown): unknown =>
  typeof value === 'number' ? Math.round(value * 2000) / 2000 : value
/**
 * The JSON round trip also drops fields that are undefined, so a field cleared by undo equals one
 * that was never set.
 */
const rounded = (value: unknown) => JSON.parse(JSON.stringify(value ?? null, (_key, part) => near(part)))

/**
 * Setting `editInfo` to undefined keeps it out of the comparison.
 */
const recordsOf = (engine: TestEngine) =>
  new Map([...engine.it.doc.all()].map((node) => [node.key, rounded({ ...node.rec, editInfo: undefined })]))

test('converting the colour profile keeps the look of all colours, in one undo step', () => {
  const stops = [
    { color: RED, position: 0 },
    { color: { r: 1, g: 1, b: 1, a: 1 }, position: 1 },
  ]
  // Colours sit at different depths here, from a page background to a text style table, since
  // conversion finds them by type within each record.
  const engine = testEngine(
    documentOf(
      { ...page('0:5', 'Red', '"'), backgroundColor: { ...RED } } as never,
      layer('1:1', '0:1', '!', {
        fillPaints: [{ type: 'GRADIENT_LINEAR', stops }],
        effects: [{ type: 'DROP_SHADOW', color: RED, radius: 4, offset: { x: 0, y: 1 }, visible: true }],
        layoutGrids: [{ type: 'STRETCH', color: RED }],
      }),
      layer('1:2', '0:1', '"', {
        type: 'TEXT',
        fillPaints: solidFill(0, 0, 0),
        textData: {
          characters: 'ab',
          characterStyleIDs: [0, 3],
          styleOverrideTable: [{ styleID: 3, fillPaints: solidFill(1, 0, 0) }],
        },
      }),
      layer('1:3', '0:2', '!', {
        styleType: 'FILL',
        fillPaints: solidFill(1, 0, 0),
        key: 'k',
        isPublishable: true,
      }),
    ),
  )
  engine.setSelection(['1:1'])
  const before = recordsOf(engine)
  expect(engine.command('CONVERT_COLORS', { to: 'DISPLAY_P3' })).toBe(OK)
  const rec = (id: string) => rounded(engine.it.doc.node(id)!.rec) as NodeChange
  const p3 = rounded(RED_P3)
  expect(rec('1:1').fillPaints![0]!.stops![0]!.color).toEqual(p3)
  expect(rec('1:1').fillPaints![0]!.stops![1]!.color).toEqual({ r: 1, g: 1, b: 1, a: 1 })
  expect(rec('1:1').effects![0]!.color).toEqual(p3)
  expect(rec('1:1').layoutGrids![0]!.color).toEqual(p3)
  expect(rec('0:5').backgroundColor).toEqual(p3)
  expect(rec('1:2').textData!.styleOverrideTable![0]!.fillPaints![0]!.color).toEqual({ ...p3, a: 1 })
  expect(rec('1:3').fillPaints![0]!.color).toEqual({ ...p3, a: 1 })
  expect(rec('0:0').documentColorProfile).toBe('DISPLAY_P3')

  // converting again to the same profile changes nothing and adds no undo step
  expect(engine.command('CONVERT_COLORS', { to: 'DISPLAY_P3' })).toBe(OK)
  expect(engine.command('CONVERT_COLORS', { to: 'SRGB' })).toBe(OK)
  expect(recordsOf(engine).get('1:1')).toEqual(before.get('1:1'))
  engine.undo()
  expect(rec('1:1').effects![0]!.color).toEqual(p3)
  // This second undo must reach the initial state. If the repeated conversion had added a step,
  // the document would still be in Display P3 here.
  engine.undo()
  expect(recordsOf(engine)).toEqual(before)
})

test('converting colours adds no overrides to instances, and converts existing ones', () => {
  const engine = testEngine()
  const { cards } = createTestCards(engine)
  const inner = requireLayerByName(engine, cards[0]!, 'Title').guid
  engine.setProps([inner], { fillPaints: solidFill(1, 0, 0) })
  // Counts the overrides stored on each card, not the colours shown.
  const changes = () =>
    cards.map((card) => engine.it.doc.node(card)!.rec.symbolData?.symbolOverrides?.length ?? 0)
  const before = changes()
  runCommandOrThrow(engine, 'CONVERT_COLORS', { to: 'DISPLAY_P3' })
  expect(changes()).toEqual(before)
  const shown = (card: string) => rounded(requireLayerByName(engine, card, 'Title').fillPaints?.[0]?.color)
  expect(shown(cards[0]!)).toEqual(rounded({ ...RED_P3, a: 1 }))
  // The second card shows a grey, whose equal channels stay as they are.
  expect(shown(cards[1]!)).toEqual(rounded({ r: 30 / 255, g: 30 / 255, b: 30 / 255, a: 1 }))
})
