/*
 * Checks where placeholders for generated images go and how they live until they are removed. The
 * position tests run on a small fixed set of layers, read through a stand-alone context instead of
 * an editor, so the expected boxes can be worked out by hand. The last test drives
 * ImagePlaceholders through a whole response and uses fake timers to finish the fades.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ImagePlaceholders } from './placeholders.ts'
import {
  addPlaceholderToArgs,
  changeTargetAspect,
  findPlaceholderTarget,
  fitImageInBox,
  type PlacementContext,
  type PlacementLayer,
  placeholderSize,
} from './position.ts'

const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
const LAYERS: Record<string, PlacementLayer> = {
  page: { type: 'CANVAS', size: { x: 0, y: 0 }, parent: null },
  round: { type: 'ELLIPSE', size: { x: 200, y: 100 }, transform: at(50, 60), parent: 'page' },
  section: { type: 'SECTION', size: { x: 1000, y: 400 }, transform: at(2000, 0), parent: 'page' },
  words: { type: 'TEXT', size: { x: 100, y: 20 }, parent: 'page' },
}
/**
 * At zoom 2, the viewport of 1600 by 1000 pixels shows 800 by 500 canvas units, with its centre at
 * (400, 250).
 */
const reader = (selection: string[], more: Partial<PlacementContext> = {}): PlacementContext => ({
  page: 'page',
  selection,
  read: (id) => LAYERS[id] ?? null,
  camera: { x: 0, y: 0, zoom: 2 },
  viewport: { width: 1600, height: 1000 },
  view: null,
  ...more,
})
const place = (selection: string[], aspect = 1, more = {}) =>
  findPlaceholderTarget(reader(selection, more), aspect)!

test('puts an image into the selected shape or section, or else in the centre of the view', () => {
  const round = place(['round'])
  expect(round).toMatchObject({ nodeId: 'round', world: { x: 50, y: 60, width: 200, height: 100 } })
  expect(round.shape.ellipse).toBe(true)
  // A square in the 1000 by 400 section is limited by the height to 400, so it starts at (1000 -
  // 400) / 2 = 300. `box` is relative to the section, `world` adds its offset of 2000.
  expect(place(['section'])).toMatchObject({
    parentId: 'section',
    box: { x: 300, y: 0, width: 400, height: 400 },
    world: { x: 2300, y: 0 },
  })
  // Centred in the view: 400 - 150 = 250 and 250 - 150 = 100.
  const middle = { parentId: 'page', box: { x: 250, y: 100, width: 300, height: 300 } }
  // No selection, a text layer, several layers and an unknown id all fall back to the view.
  for (const selection of [[], ['words'], ['round', 'section'], ['gone']])
    expect(place(selection)).toMatchObject(middle)
  expect(findPlaceholderTarget(reader([], { page: null }))).toBeNull()
})

test('puts a second image next to the first', () => {
  const first = place([])
  const second = place([], 1, { taken: [first.world] })
  // The shift of 324 is the width of 300 plus a gap of 24.
  expect(second.box).toEqual({ ...first.box, x: first.box.x + 324 })
  // A shape can wait for only one image.
  expect(place(['round'], 1, { taken: [place(['round']).world] }).nodeId).toBeUndefined()
})

test.each([
  [2, {}, { width: 512, height: 256 }],
  [0.5, {}, { width: 256, height: 512 }],
  [1, { width: 100 }, { width: 100, height: 100 }],
])(
  'an image with aspect ratio %s and limits %o gets the expected size',
  (aspect, { width }: { width?: number }, size) => expect(placeholderSize(aspect, width)).toEqual(size),
)

test('gives a placeholder the image’s aspect ratio, and centres the image in it', () => {
  const free = place([], 1, { camera: { x: 0, y: 0, zoom: 0.5 } })
  expect(free.box).toMatchObject({ width: 512, height: 512 })
  const wide = changeTargetAspect(free, 2, (id) => LAYERS[id] ?? null)
  // The width stays 512 and the height halves, so the top moves down by (512 - 256) / 2 = 128 to
  // keep the centre.
  expect(wide.box).toEqual({ x: free.box.x, y: free.box.y + 128, width: 512, height: 256 })
  const box = { x: 0, y: 0, width: 300, height: 300 }
  const picture = { width: 1000, height: 500 }
  // The scale is 300 / 1000, which gives a height of 150 and leaves 75 above and below.
  expect(fitImageInBox(box, picture)).toEqual({ x: 0, y: 75, width: 300, height: 150 })
  expect(fitImageInBox(box, picture, { width: 100 })).toEqual({ x: 100, y: 125, width: 100, height: 50 })
})

test('uses the position that an agent names itself', () => {
  const [round, free] = [place(['round']), place([])]
  expect(addPlaceholderToArgs({ data: 'a' }, round)).toEqual({ args: { data: 'a', nodeId: 'round' } })
  // A position in the call's own arguments wins. `box` is returned only when the placeholder
  // supplies the position.
  expect(addPlaceholderToArgs({ nodeId: '1:1' }, round)).toEqual({ args: { nodeId: '1:1' } })
  expect(addPlaceholderToArgs({ x: 5, y: 5 }, free)).toEqual({ args: { x: 5, y: 5 } })
  expect(addPlaceholderToArgs({}, free)).toEqual({ args: { parentId: 'page' }, box: free.box })
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('releases the placeholder of a failed call, unless the response has ended', () => {
  const places = new ImagePlaceholders()
  const states = () => places.list().map(({ state }) => state)
  for (const tool of ['a', 'b', 'c']) places.addPlaceholder('turn', place([]), tool)
  const [first, second] = [places.reserveOldest('turn')!, places.reserveOldest('turn')!]
  expect(second.id).not.toBe(first.id)
  // The first placeholder becomes active again, so it can be reserved a second time below.
  places.release(first.id)
  places.placed(second.id)
  places.removeFailed('turn', 'c')
  expect(states()).toEqual(['active', 'revealing', 'leaving'])
  places.reserveOldest('turn')
  // Ending the response removes only active placeholders. The first is being placed at this
  // moment, so it stays until its release, which then fades it out instead of making it active.
  places.end('turn')
  places.release(first.id)
  expect(states()).toEqual(['leaving', 'revealing', 'leaving'])
  vi.runAllTimers()
  expect(states()).toEqual([])
})
