/*
 * Drives a simulated stage through zooms, scrolls and page switches, then checks the canvas pixels
 * or the tile counters. Documents are built as node changes, the camera is set through calls to
 * the stage, and frames are run before anything is measured. Tests either let the page come to
 * rest or step single frames on a simulated clock, because some errors show only while tiles are
 * half painted. Counters grow over a stage's life, so tests compare them with a value read
 * earlier. Each stage must be ended, in most tests even when an expectation fails.
 */
import { beforeAll, expect, test } from 'vitest'
import { encodeNetwork } from '../../src/shared/look/network.ts'
import { documentOf, layer, page } from '../fixture.ts'
import { openStage } from './random-tests/play.ts'
import { clock, startStage, TestStage, WIDTH } from './random-tests/stage.ts'

beforeAll(startStage)

const tilesOf = (stage: TestStage) => (stage.call('stats') as { tiles: number }).tiles

test('a view at a new zoom is painted on as few tiles as possible, wherever it is on the page', () => {
  const fillPaints = [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }]
  const box = layer('1:1', '0:1', '!', { size: { x: 5000, y: 5000 }, fillPaints })
  const stage = openStage({ layers: documentOf(box).nodeChanges, steps: [] })
  try {
    stage.pixelsAtRest()
    for (const [i, zoom] of [0.5, 0.7, 1.3, 2].entries()) {
      // Tiles of earlier zooms stay cached, so only the difference from this value tells how many
      // the new zoom added.
      const before = tilesOf(stage)
      const camera = { x: -300 * i - 70, y: -450 * i - 111, zoom }
      stage.call('setCamera', camera)
      // the first frame at a new zoom isn't cached
      stage.pixelsAtRest()
      stage.pixelsAtRest()
      expect(tilesOf(stage) - before, `zoom ${zoom}`).toBe(1)
      // the view is in the middle of the tile, so short scrolls to any side need no other tile
      for (const [x, y] of [
        [-9, -9],
        [9, 9],
      ] as const) {
        // Both steps start from the same camera, so the second moves 18 to the other side of the
        // first. The tile must therefore have room on opposite sides of the view.
        stage.call('setCamera', { x: camera.x + x, y: camera.y + y, zoom })
        stage.pixelsAtRest()
      }
      expect(tilesOf(stage) - before, `steps at ${zoom}`).toBe(1)
    }
  } finally {
    stage.end()
  }
})

test('icons with narrow bends look the same after zooming in as in a document that was opened there', () => {
  const style = 0
  const icon = encodeNetwork({
    vertices: [
      { x: 12, y: 17, style },
      { x: 4, y: 17, style },
      { x: 4, y: 5, style },
    ],
    segments: [
      { a: 0, b: 1, ax: 10, ay: 13, bx: -2, by: 0, style },
      { a: 1, b: 2, ax: 11, ay: -8, bx: -4, by: 2, style },
    ],
    regions: [],
  })
  // Icons are 30 wide and placed 32 apart, so they don't overlap. The last one ends at 7 × 32 + 30
  // = 254, inside the frame's width of 300.
  const icons = Array.from({ length: 8 }, (_, i) =>
    layer(`2:${i}`, '1:1', `${i}`, {
      type: 'VECTOR',
      size: { x: 30, y: 30 },
      transform: { m00: 1, m01: 0, m02: i * 32, m10: 0, m11: 1, m12: 0 },
      vectorData: { vectorNetworkBlob: 0, normalizedSize: { x: 30, y: 30 } },
      strokePaints: [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }],
      strokeWeight: 1,
      strokeJoin: 'ROUND',
    }),
  )
  const frame = layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 300, y: 100 } })
  const stage = new TestStage()
  // All eight icons refer to this one blob by its index 0.
  const blobs = [btoa(String.fromCharCode(...icon))]
  stage.call('load', { ...documentOf(frame, ...icons), blobs })
  stage.call('setCamera', { x: 0, y: 0, zoom: 0.7 })
  stage.pixelsAtRest()
  // layers are recorded once they haven't changed for a while
  clock.now += 1000
  stage.anew()
  stage.call('setCamera', { x: 0, y: 0, zoom: 1 })
  const opened = stage.openCopy()
  expect(stage.pixelsAtRest()).toEqual(opened.pixelsAtRest())
  opened.end()
  stage.end()
})

test('scrolling right after a zoom shows the page, not old contents of reused tiles', () => {
  const filled = (guid: string, parent: string, r: number) =>
    layer(guid, parent, '!', {
      size: { x: 9000, y: 9000 },
      fillPaints: [{ type: 'SOLID', color: { r, g: 0, b: 1 - r, a: 1 } }],
    })
  const layers = documentOf(page('0:3', 'Blue', '"'), filled('1:1', '0:1', 1), filled('1:2', '0:3', 0))
  // simulate a slow computer, which paints one strip of a tile per frame
  const stage = openStage({ layers: layers.nodeChanges, steps: [], pace: 4 })
  // Counts pixels with more blue than red. Grey pixels have equal channels and don't count, so
  // only remains of the blue page do.
  const blue = () => {
    const { pixels } = stage.canvas
    let count = 0
    for (let i = 0; i < pixels.length; i += 4) if (pixels[i + 2]! > pixels[i]!) count++
    return count
  }
  const goTo = (x: number, y: number, zoom: number) => stage.call('setCamera', { x, y, zoom })
  try {
    // fill tiles with blue and leave them, so that their surfaces are reused
    stage.call('setCurrentPage', '0:3')
    // Each stop is 1000 pixels further, almost two tiles of 512, so it needs new tiles and more
    // surfaces get blue contents.
    for (const x of [-500, -1500, -2500]) {
      goTo(x, -500, 1)
      stage.pixelsAtRest()
    }
    stage.call('setCurrentPage', '0:1')
    for (const zoom of [0.5, 1, 1.5, 2]) {
      goTo(-900, -900, zoom)
      stage.frames(1)
      clock.now += 200
      stage.it.redraw()
      stage.frames(1)
      for (const [x, y] of [
        [-930, -930],
        [-870, -880],
        [-700, -1100],
      ] as const) {
        goTo(x, y, zoom)
        // Check each frame, not just the last: old contents would disappear once the strip that
        // covers them is painted.
        for (let frame = 0; frame < 3; frame++) {
          stage.frames(1)
          expect(blue(), `${zoom} at ${x}, ${y}, frame ${frame}`).toBe(0)
        }
      }
    }
  } finally {
    stage.end()
  }
})

// Without a blur, tiles grow by strips that can be as narrow as 32 pixels, so scrolling 980 pixels
// takes about 30 of them per row of tiles. Tiles with a background blur are painted whole, which
// takes about two new columns of 512 pixels.
test('scrolling a page with a background blur repaints little', () => {
  const painted = (effects?: object[]) => {
    const box = layer('1:1', '0:1', '!', { size: { x: 9000, y: 9000 }, effects } as never)
    // simulate a slow computer, which makes the strips as narrow as possible
    const stage = openStage({ layers: documentOf(box).nodeChanges, steps: [], pace: 4 })
    const count = () => (stage.call('stats') as { tilesPainted: number }).tilesPainted
    try {
      stage.pixelsAtRest()
      stage.pixelsAtRest()
      // Read after the page has come to rest, so that painting the opening view doesn't count.
      const before = count()
      for (let x = 0; x > -1000; x -= 20) {
        stage.call('setCamera', { x, y: -500, zoom: 1 })
        stage.frames(1)
      }
      return count() - before
    } finally {
      stage.end()
    }
  }
  const blur = { type: 'BACKGROUND_BLUR', radius: 40, visible: true }
  // Compares with the same scroll without the effect, so the test doesn't depend on an exact
  // number of paints.
  expect(painted([blur])).toBeLessThan(painted() / 2)
})

test('a background blur at the canvas’s edge includes layers beyond the edge once a zoom ends', () => {
  const box = (guid: string, x: number, fields: object) =>
    layer(guid, '0:1', guid, {
      size: { x: 300, y: 600 },
      transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: 0 },
      ...fields,
    } as never)
  const black = { fillPaints: [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }] }
  const glass = { effects: [{ type: 'BACKGROUND_BLUR', radius: 60, visible: true }] }
  // At zoom 0.5 the black box starts at canvas x = WIDTH, just out of sight, and the glass starts
  // 75 pixels before the edge. Only the blur can bring black into view.
  const layers = documentOf(box('1:1', 2 * WIDTH, black), box('1:2', 2 * WIDTH - 150, glass))
  const stage = openStage({ layers: layers.nodeChanges, steps: [] })
  // Red channel of the last pixel in row 100, which lies under the glass.
  const last = () => stage.canvas.pixels[(100 * WIDTH + WIDTH - 1) * 4]!
  try {
    stage.pixelsAtRest()
    stage.call('setCamera', { x: 0, y: 0, zoom: 0.5 })
    stage.paintUntilDone()
    expect(last()).toBeLessThan(150)
  } finally {
    stage.end()
  }
})

test('brick patterns have no seams, also after zooming out', () => {
  const filled = (r: number) => [{ type: 'SOLID', color: { r, g: 0, b: 1 - r, a: 1 } }]
  const box = (guid: string, parent: string, side: number, fields: object) =>
    layer(guid, parent, guid.replace('1:', '!'), { size: { x: side, y: side }, ...fields } as never)
  // The brick lies far outside the view and is seen only through the pattern. Its side of 100.3 is
  // 40.12 pixels at zoom 0.4, so the edges of repeated bricks fall between whole pixels.
  const brick = box('1:1', '0:1', 100.3, {
    transform: { m00: 1, m01: 0, m02: 90_000, m10: 0, m11: 1, m12: 0 },
    fillPaints: filled(0),
  })
  const bricks = {
    type: 'PATTERN',
    sourceNodeId: { sessionID: 1, localID: 1 },
    patternTileType: 'HORIZONTAL_HEXAGONAL',
  }
  // a frame with a few layers is painted from a recording
  const wall = box('1:2', '0:1', 9000, { type: 'FRAME', fillPaints: filled(1) })
  // Only the first layer has the pattern. The others have no fills and just add to the number of
  // layers.
  const inside = [3, 4, 5, 6].map((i) => box(`1:${i}`, '1:2', 9000, { fillPaints: i === 3 ? [bricks] : [] }))
  const stage = openStage({ layers: documentOf(brick, wall, ...inside).nodeChanges, steps: [] })
  try {
    for (const zoom of [1, 0.4]) {
      // Scaling the offset with the zoom keeps page position 2000 at the same canvas position:
      // −2000 at zoom 1, −800 at 0.4.
      stage.call('setCamera', { x: -2000 * zoom, y: -2000 * zoom, zoom })
      // the recording is made once the view rests
      for (let i = 0; i < 2; i++) stage.pixelsAtRest()
      // Bricks have no red and the wall behind them is pure red, so even a faint seam leaves a red
      // value above 0.
      const red = stage.canvas.pixels.filter((channel, i) => i % 4 === 0 && channel > 0)
      expect(red.length, `zoom ${zoom}`).toBe(0)
    }
  } finally {
    stage.end()
  }
})
