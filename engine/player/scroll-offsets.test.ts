/*
 * Drives a test player with wheel, click and drag input, then checks sampled pixel colours and
 * scroll positions. One drawing kit is loaded before the tests and shared by them, while the
 * players are started from small trees of boxes built inside the tests. Wheel distances add to the
 * current position, so successive calls accumulate. An ordinary layer at document y shows at y
 * minus the scroll, and the expected colours follow from where fixed and sticky layers depart from
 * that.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, test } from 'vitest'
import { type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { hooks } from '../parts.ts'
import { createInteraction, createNavigationAction, guid, startTestPlayer } from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const [white, red, green, blue] = [
  solidPaint(1, 1, 1),
  solidPaint(1, 0, 0),
  solidPaint(0, 1, 0),
  solidPaint(0, 0, 1),
]
const box = (y: number, fill = red, more: Drawn = {}): Drawn => ({
  x: 0,
  y,
  w: 200,
  h: 20,
  fillPaints: [fill],
  ...more,
})
/**
 * The frame has no scroll direction of its own, so it scrolls as a page: 1000 units in a window of
 * 200 leave a range of 0 to 800.
 */
const long = (children: Drawn[], more: Drawn = {}): Drawn => ({
  type: 'FRAME',
  guid: guid(1),
  w: 200,
  h: 1000,
  fillPaints: [white],
  children,
  ...more,
})

test('a long screen scrolls below its fixed header, and keeps its scroll position when the user returns', () => {
  const play = startTestPlayer(kit, [
    long([
      box(300, blue, { prototypeInteractions: [createInteraction('ON_CLICK', createNavigationAction(2))] }),
      box(0, red, { scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME' }),
    ]),
    {
      type: 'FRAME',
      guid: guid(2),
      x: 400,
      w: 200,
      h: 200,
      prototypeInteractions: [createInteraction('ON_CLICK', { connectionType: 'BACK' })],
    },
  ])
  play.player.start({})
  expect(play.wheel(100, 100, 250)).toBe(true)
  // Scrolled by 250, the blue box at 300 shows from 50 to 70, while the red header still covers 0
  // to 20.
  expect(play.frame([100, 10], [100, 60])).toEqual(['#ff0000', '#0000ff'])
  play.click(100, 60)
  expect(play.state.screen).toBe('1:2')
  play.click(100, 60)
  expect(play.state).toMatchObject({ screen: '1:1', baseScroll: [0, 250], content: [200, 1000] })
  expect(play.frame([100, 60])).toEqual(['#0000ff'])
  play.wheel(100, 100, 5000)
  expect(play.state.baseScroll).toEqual([0, 800])
  // nothing is animated any more, so no frames are requested
  play.wait(500)
  // The flag is cleared by hand, so that it shows whether painting the next frame asks for yet
  // another one.
  play.it.dirty = false
  play.frame()
  expect([play.it.dirty, play.player.nextFrame()]).toEqual([false, null])
})

test('fixed layers stay below the layers that are in front of them in auto layout', () => {
  const fixed = { scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME' } as const
  const column = {
    stackMode: 'VERTICAL',
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: 'FIXED',
    stackSpacing: -20,
    stackReverseZIndex: true,
  } as const
  const play = startTestPlayer(kit, [
    long([box(0, red, { h: 60 }), box(40, blue, { h: 40, ...fixed })], column),
  ])
  play.player.start({})
  play.frame()
  play.wheel(100, 100, 10)
  // After 10 units, red covers -10 to 50 and the fixed blue layer stays at 40 to 80. They overlap
  // at 45, where red must win because the reversed order puts the first layer in front.
  expect(play.frame([100, 45], [100, 55])).toEqual(['#ff0000', '#0000ff'])
})

test('a fixed layer leaves no traces at its old position after the first scroll', () => {
  // with so many layers, the screen is painted from a recording while it rests
  const rows = Array.from({ length: 60 }, (_, i) => box(i * 16, blue, { h: 8 }))
  const play = startTestPlayer(kit, [
    long([...rows, box(180, red, { scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME' })]),
  ])
  play.player.start({})
  play.frame()
  play.wait(500)
  play.wheel(100, 100, 100)
  // Pixels copied along with the scroll would put the red bar at 80 to 100, so 90 reveals a
  // leftover, while 190 is inside the bar's real place.
  expect(play.frame([100, 90], [100, 190])).toEqual([expect.not.stringMatching('#ff0000'), '#ff0000'])
})

// With a fixed layer present, a border or reduced opacity makes fixedLayersIfCacheable return
// null, whereas the plain screen can use cached pixels. The cases therefore cover both ways of
// painting.
test.each<[string, Drawn]>([
  ['round corners', { cornerRadius: 60 }],
  ['a border', { strokePaints: [blue], strokeWeight: 12, strokeAlign: 'INSIDE' }],
  ['opacity', { opacity: 0.5 }],
  ['nothing else', {}],
])('a fixed header shows as the canvas has it in a screen with %s', (_, more) => {
  const fixed = box(0, red, { scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME' })
  const play = startTestPlayer(kit, [long([box(300, green), fixed], more)])
  play.player.start({})
  // The distances add up to positions 0, 15 and 215. At the last one the green box has come into
  // view, at 85 to 105.
  for (const scroll of [0, 15, 200]) {
    play.wheel(100, 100, scroll)
    const [shown, painted] = [play.pixels(), play.painted()]
    // A few values may differ by more than 24, which leaves room for slightly different edge
    // smoothing but not for a misplaced header.
    const differ = shown.filter((value, i) => Math.abs(value - painted[i]!) > 24).length
    expect(differ, `scrolled by ${scroll}`).toBeLessThan(30)
  }
})

test('a fixed bar at the end of a long screen stays at the end of the window, and needs no scroll to be seen', () => {
  const scrollBehavior = 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME'
  const jump = {
    prototypeInteractions: [createInteraction('ON_CLICK', createNavigationAction(9, 'SCROLL_TO'))],
  }
  const play = startTestPlayer(kit, [
    long([box(0, green, jump), box(970, red, { guid: guid(9), verticalConstraint: 'MAX', scrollBehavior })]),
  ])
  play.player.start({})
  const seen = () => play.frame([100, 165], [100, 175], [100, 195])
  // The bar at 970 would be out of view, so it is moved by 200 - 1000 = -800 and covers 170 to
  // 190. Its distance of 10 from the end is kept.
  expect(seen()).toEqual(['#ffffff', '#ff0000', '#ffffff'])
  play.click(100, 10)
  expect(play.state.baseScroll).toEqual([0, 0])
  play.wheel(100, 100, 300)
  expect(seen()).toEqual(['#ffffff', '#ff0000', '#ffffff'])
})

test('changes in a part that was scrolled into view are painted', () => {
  const play = startTestPlayer(kit, [
    long([box(300, red, { guid: guid(9) })], { h: 200, scrollDirection: 'VERTICAL' }),
  ])
  play.player.start({})
  play.wheel(100, 100, 300)
  play.wait(100)
  // Here the frame scrolls its own contents: they end at 320, so the wheel is limited to 320 - 200
  // = 120 and the box shows at 180 to 200.
  expect(play.frame([100, 190])).toEqual(['#ff0000'])
  play.it.doc.setFields(play.it.doc.node('1:9')!, { fillPaints: [blue] })
  expect(play.frame([100, 190])).toEqual(['#0000ff'])
})

test('a page continues beyond its end in its own colour, as far as a browser’s bar covers it', () => {
  const play = startTestPlayer(kit, [long([], { h: 300, fillPaints: [green] })], 240)
  const prototypeDevice = { type: 'CUSTOM', size: { x: 200, y: 200 } }
  hooks.calls.setProps!(play.it, [play.it.shownPage!.key], { prototypeDevice } as never)
  hooks.calls.presentSetOptions!(play.it, { bars: { top: 0, bottom: 50, under: true } })
  play.player.start({})
  play.wheel(100, 100, 5000)
  // The page is 100 longer than the window, and the 50 covered by the lower bar are added so that
  // its end can be scrolled clear of the bar.
  expect(play.state.baseScroll).toEqual([0, 150])
  // The page ends at 150, so 160 tests the continued colour. The canvas is 40 wider than the page,
  // which puts x = 10 in the margin beside it.
  expect(play.frame([100, 140], [100, 160], [10, 160])).toEqual(['#00ff00', '#00ff00', '#1e1e1e'])
})

test('a sticky title stays at the edge until the end of its section pushes it out', () => {
  const part = (y: number, fill: typeof red): Drawn => ({
    type: 'FRAME',
    y,
    w: 200,
    h: 300,
    fillPaints: [],
    children: [box(100, fill, { scrollBehavior: 'STICKY' })],
  })
  const play = startTestPlayer(kit, [long([part(0, red), part(300, blue)])])
  play.player.start({})
  // Returning to the top first makes each distance an absolute position, and the pause keeps the
  // two wheel movements apart.
  const at = (scroll: number, y: number) => {
    play.wheel(100, 100, -5000)
    play.wait(200)
    play.wheel(100, 100, scroll)
    return play.frame([100, y])[0]
  }
  expect(at(50, 60)).toBe('#ff0000')
  expect(at(200, 10)).toBe('#ff0000')
  // The title starts at 100 in a section of 300, so it can move by at most 300 - 100 - 20 = 180.
  // At 290 it would need 190, and therefore shows at -10 to 10.
  expect(at(290, 5)).toBe('#ff0000')
  expect(at(290, 15)).toBe('#ffffff')
  expect(at(450, 10)).toBe('#0000ff')
})

test('a sticky layer that extends beyond the edge isn’t moved inside', () => {
  const play = startTestPlayer(kit, [long([box(-10, red, { x: -50, w: 150, scrollBehavior: 'STICKY' })])])
  play.player.start({})
  const at = () => play.frame([95, 5], [105, 5], [50, 15])
  expect(at()).toEqual(['#ff0000', '#ffffff', '#ffffff'])
  play.wheel(100, 100, 300)
  // The offset is counted from 0 rather than from the layer's negative position. Counting from -10
  // and -50 would pull it fully inside and turn the other two points red.
  expect(at()).toEqual(['#ff0000', '#ffffff', '#ffffff'])
})

test('a jump to a layer stops below the bars that stay above it, unless it has an offset of its own', () => {
  const scrollBehavior = 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME'
  const tabs: Drawn = { type: 'FRAME', y: 60, w: 200, h: 900, fillPaints: [], children: [] }
  tabs.children = [box(440, green, { guid: guid(9) }), box(0, blue, { scrollBehavior: 'STICKY' })]
  const jump = (extraScrollOffset?: { x: number; y: number }) => {
    const press = {
      prototypeInteractions: [
        createInteraction('ON_CLICK', createNavigationAction(9, 'SCROLL_TO', { extraScrollOffset })),
      ],
    }
    const play = startTestPlayer(kit, [
      long([
        tabs,
        box(100, red, press),
        box(180, red, { scrollBehavior }),
        box(0, red, { scrollBehavior, w: 30 }),
      ]),
    ])
    play.player.start({})
    play.click(100, 110)
    return play.frame([100, 10], [100, 30])
  }
  // The target lies at 60 + 440 = 500 and the stuck title covers 20, so the jump ends at 480 and
  // green shows at 20 to 40. The fixed layers don't count: one is too narrow, the other too low.
  expect(jump()).toEqual(['#0000ff', '#00ff00'])
  // If the title's 20 were still included, an offset of 5 either way would leave green at 30.
  expect(jump({ x: 0, y: 5 })).toEqual(['#0000ff', '#ffffff'])
})

describe('a list in a long screen', () => {
  const list: Drawn = {
    type: 'FRAME',
    y: 50,
    w: 200,
    h: 100,
    fillPaints: [green],
    scrollDirection: 'VERTICAL',
    children: [box(0), box(180, blue)],
  }

  test('keeps the wheel that began on it', () => {
    const play = startTestPlayer(kit, [long([list])])
    play.player.start({})
    play.wheel(100, 100, 60)
    play.wheel(100, 100, 60)
    play.wheel(100, 100, 60)
    // The list can move by only 100 of the 180 units, and the rest must not pass to the page while
    // the same wheel movement continues.
    expect(play.state.baseScroll).toEqual([0, 0])
    expect(play.frame([100, 140])).toEqual(['#0000ff'])
    // The pause ends that movement. The next one finds the list at its end and scrolls the page
    // instead.
    play.wait(200)
    play.wheel(100, 100, 60)
    expect(play.state.baseScroll).toEqual([0, 60])
  })

  test('continues to scroll after a flick, which isn’t a click', () => {
    const play = startTestPlayer(kit, [
      long([{ ...list, prototypeInteractions: [createInteraction('ON_CLICK', createNavigationAction(2))] }]),
      { type: 'FRAME', guid: guid(2), x: 400 },
    ])
    play.player.start({})
    play.down(100, 140)
    for (let y = 135; y >= 100; y -= 5) {
      play.wait(16)
      play.move(100, y)
    }
    play.up(100, 100)
    expect(play.state.screen).toBe('1:1')
    // The same record is read again after the wait, so the comparison relies on scroll positions
    // being updated in place.
    const here = play.run.state.designs['1:1']!.scrolls
    const [[, before]] = Object.values(here) as [[number, number]]
    play.wait(300)
    expect(Object.values(here)[0]![1]).toBeGreaterThan(before + 5)
  })
})
