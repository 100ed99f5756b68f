/*
 * Renders small documents to pixels and compares the pictures, so what is drawn around layers
 * (names, layout guides, outlines) is checked without knowing its exact look. Most tests render
 * two documents or states that differ in one respect and expect equal or different pixels. The
 * stage must be started once before any picture is made.
 */
import { beforeAll, expect, test } from 'vitest'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { documentOf, layer } from '../fixture.ts'
import { startStage, TestStage, WIDTH } from '../paint/random-tests/stage.ts'
import { hooks } from '../parts.ts'

beforeAll(async () => {
  // Read before startStage and put back after it, so the tests draw with the chrome registered on
  // import, whatever startStage leaves in that entry.
  const { chrome } = hooks
  await startStage()
  hooks.chrome = chrome
})

/** Renders a page with these layers. `panel` is the width covered by a panel on the left. */
function shown(layers: EngineNodeChange[], panel = 0, hovered: string[] = []): Int32Array {
  const stage = new TestStage()
  stage.call('setViewportInsets', panel, 0, 0, 0)
  stage.call('load', documentOf(...layers))
  stage.call('setHover', hovered)
  const pixels = stage.pixelsAtRest()
  stage.end()
  // One element per pixel instead of four bytes, so that a row starts at `y * WIDTH`.
  return new Int32Array(pixels.buffer)
}

const frame = (guid: string, parent: string, x: number, y: number, more = {}) =>
  layer(guid, parent, '!', {
    type: 'FRAME',
    size: { x: 300, y: 60 },
    transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
    ...more,
  })

test('a frame’s name that starts under a panel is drawn where the panel ends', () => {
  const layers = [
    frame('1:1', '0:1', 20, 40, { name: 'Short' }),
    frame('1:2', '0:1', 20, 140, { name: 'As long as it takes to look out' }),
  ]
  const [whole, beside] = [shown(layers), shown(layers, 96)]
  // Compares 14 rows from x = 96, where the panel ends, up to 300. Both renderings must match
  // there, so the panel may not shift a name. More than one pixel value then means that text is
  // present.
  const namesIn = (y: number) => {
    const row = (at: number) => [whole, beside].map((all) => all.subarray(at * WIDTH + 96, at * WIDTH + 300))
    const rows = Array.from({ length: 14 }, (_, i) => row(y + i))
    for (const [one, other] of rows) expect(other).toEqual(one)
    return new Set(rows.flatMap(([one]) => [...one!])).size > 1
  }
  // The name box of a frame at y = 40 covers 20 to 38, so rows 24 to 37 lie inside it. "Short"
  // starts at x = 20 and ends before 96, so nothing of it remains.
  expect(namesIn(24)).toBe(false)
  expect(namesIn(124)).toBe(true)
})

test('a hidden section also hides the names of its screens', () => {
  const section = frame('1:1', '0:1', 20, 40, { type: 'SECTION', visible: false })
  expect(shown([section, frame('1:2', '1:1', 10, 30, { name: 'Screen' })])).toEqual(shown([section]))
})

const columns = {
  layoutGrids: [{ type: 'STRETCH', axis: 'X', visible: true, numSections: 3, gutterSize: 10 }],
}

test.each<[string, EngineNodeChange]>([
  ['a frame', frame('1:3', '1:2', 10, 10, columns)],
  ['a slice', frame('1:3', '1:2', 10, 10, { type: 'SLICE' })],
])('%s shows its lines wherever it lies', (_, inner) => {
  // The tested layer is two frames deep, so it isn't a top-level layer.
  const around = [frame('1:1', '0:1', 20, 40), frame('1:2', '1:1', 0, 0)]
  const plain = frame('1:3', '1:2', 10, 10)
  expect(shown([...around, inner])).not.toEqual(shown([...around, plain]))
})

/**
 * The guid '1:9' as an object, for fields that refer to another layer.
 */
const GUIDED = { sessionID: 1, localID: 9 }

// In each case 1:9 has another role: the nested frame itself, its grid style, or the component of
// the nested instance. The same change to 1:9 must therefore reach the drawing by three routes.
test.each<[string, EngineNodeChange, EngineNodeChange[]]>([
  ['its own', frame('1:9', '1:2', 10, 10), []],
  [
    'those of its style',
    frame('1:3', '1:2', 10, 10, { styleIdForGrid: { guid: GUIDED } }),
    [layer('1:9', '0:2', '!', { styleType: 'GRID', layoutGrids: [] })],
  ],
  [
    'those of its component',
    layer('1:3', '1:2', '!', { type: 'INSTANCE', symbolData: { symbolID: GUIDED } }),
    [frame('1:9', '0:2', 0, 0, { type: 'SYMBOL' })],
  ],
])('layout guides that are added later show in nested frames: %s', (_, inner, more) => {
  const stage = new TestStage()
  const around = [frame('1:1', '0:1', 20, 40), frame('1:2', '1:1', 0, 0)]
  stage.call('load', documentOf(...around, inner, ...more))
  const before = stage.pixelsAtRest()
  stage.call(
    'applyChanges',
    {
      type: 'NODE_CHANGES',
      sessionID: 0,
      nodeChanges: [{ guid: '1:9', ...columns }],
    },
    'user',
  )
  const after = stage.pixelsAtRest()
  expect(after).not.toEqual(before)
  // A picture updated after a change must equal that of the copy, so no outdated drawing may
  // remain.
  expect(after).toEqual(stage.openCopy().pixelsAtRest())
  expect(stage.failures).toEqual([])
  stage.end()
})

test('all layers that a panel highlights are outlined, not only the first', () => {
  const layers = [frame('1:1', '0:1', 20, 40), frame('1:2', '0:1', 20, 140)]
  const [none, one, both] = [[], ['1:1'], ['1:1', '1:2']].map((refs) => shown(layers, 0, refs))
  // Compares a band of 70 rows. The frames cover y = 40 to 100 and 140 to 200, so bands from 35
  // and 135 include five rows around each for its outline.
  const changed = (from: Int32Array, to: Int32Array, top: number) =>
    from.subarray(top * WIDTH, (top + 70) * WIDTH).some((pixel, i) => pixel !== to[top * WIDTH + i])
  expect([changed(none!, one!, 35), changed(none!, one!, 135)]).toEqual([true, false])
  expect([changed(one!, both!, 35), changed(one!, both!, 135)]).toEqual([false, true])
})
