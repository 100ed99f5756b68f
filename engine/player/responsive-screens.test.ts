/*
 * Checks where screens and overlays end up when the canvas differs in size from the design. The
 * tests build small frames in plain colours, start a run and read the colours at chosen points, so
 * each expected colour stands for a layer's position. They cover screens fitted to the canvas,
 * scrolling by the web page, stacked messages and overlays as wide as the window. Several also
 * check that fitting leaves the document's own sizes intact after the run.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, test } from 'vitest'
import { encodeMessage } from '../../src/shared/schema/index.ts'
import { type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import {
  bindEngineCalls,
  createInteraction,
  createNavigationAction,
  guid,
  startTestPlayer,
} from './fixture.ts'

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
const frame = (id: number, more: Drawn): Drawn => ({
  type: 'FRAME',
  guid: guid(id),
  w: 100,
  h: 100,
  fillPaints: [white],
  ...more,
})

describe('a screen that adapts', () => {
  const start = () => {
    const play = startTestPlayer(kit, [
      frame(1, {
        children: [
          { guid: guid(10), x: 80, y: 0, w: 20, h: 20, fillPaints: [red], horizontalConstraint: 'MAX' },
          { guid: guid(11), x: 0, y: 0, w: 20, h: 20, fillPaints: [green] },
        ],
      }),
    ])
    const before = play.it.doc.node('1:10')!.rec
    const engine = bindEngineCalls(play.it)
    engine.presentSetOptions({ scale: 'RESPONSIVE' })
    play.player.start({})
    return { play, engine, before }
  }

  test('is laid out in the canvas’s size as if the user had resized it', () => {
    const { play, before } = start()
    // At a width of 200, the red layer keeps its distance of 0 to the right edge and covers 180 to
    // 200, while the green one stays at 0 to 20. White at y = 190 shows that the height grew too.
    expect(play.frame([190, 10], [10, 10], [90, 190])).toEqual(['#ff0000', '#00ff00', '#ffffff'])
    // The run notices the new size in its next tick and fits the screen again, so red moves to 130
    // to 150, and 190 lies outside the screen.
    play.it.viewport = { ...play.it.viewport, width: 150 }
    expect(play.frame([140, 10], [190, 10])).toEqual(['#ff0000', '#1e1e1e'])
    play.player.stop()
    // Fitting writes to the document during the run, so the record and the size must be back after
    // the stop.
    expect(play.it.doc.node('1:10')!.rec).toEqual(before)
    expect(play.it.doc.node('1:1')!.size).toEqual({ x: 100, y: 100 })
  })

  test('returns to its original size when another scale is chosen', () => {
    const { play, engine } = start()
    engine.presentSetOptions({ scale: 'ACTUAL' })
    // The frame keeps its size and is centred: (200 - 100) / 2 = 50, so red covers 130 to 150
    // across and 50 to 70 down.
    expect(play.frame([140, 60], [190, 10])).toEqual(['#ff0000', '#1e1e1e'])
  })
})

test('an instance that is a screen adapts as a frame does', () => {
  const mark: Drawn = { x: 80, w: 20, h: 20, fillPaints: [red], horizontalConstraint: 'MAX' }
  // The instance lists no children of its own. The red layer comes from the main component, so the
  // new size has to reach derived layers too.
  const play = startTestPlayer(kit, [
    { ...frame(1, {}), type: 'INSTANCE', symbolData: { symbolID: guid(2) } },
    { ...frame(2, { x: 500, children: [mark] }), type: 'SYMBOL' },
  ])
  bindEngineCalls(play.it).presentSetOptions({ scale: 'RESPONSIVE' })
  play.player.start({})
  expect(play.frame([190, 10], [90, 190])).toEqual(['#ff0000', '#ffffff'])
  play.player.stop()
  expect(play.it.doc.node('1:1')!.get('size')).toEqual({ x: 100, y: 100 })
})

test('a resized screen includes changes that a designer makes meanwhile', () => {
  const play = startTestPlayer(kit, [
    frame(1, {
      children: [
        { guid: guid(10), x: 80, y: 0, w: 20, h: 20, fillPaints: [red], horizontalConstraint: 'MAX' },
      ],
    }),
  ])
  const engine = bindEngineCalls(play.it)
  engine.presentSetOptions({ scale: 'RESPONSIVE' })
  play.player.start({})
  play.frame()
  // another user moves the layer 10 to the left in the editor, where the screen is still 100 wide
  const transform = { m00: 1, m01: 0, m02: 70, m10: 0, m11: 1, m12: 0 }
  const change = { guid: guid(10), transform }
  engine.applyChangesKiwi(
    encodeMessage({ type: 'NODE_CHANGES', sessionID: 2, ackID: 0, nodeChanges: [change] }),
    'remote',
  )
  // At 70, the layer ends 10 before the right edge of the original screen. That distance is kept
  // at a width of 200, so it covers 170 to 190.
  expect(play.frame([175, 10], [195, 10])).toEqual(['#ff0000', '#ffffff'])
})

test('the web page can scroll the screen, and fixed layers stay in the visible window', () => {
  const play = startTestPlayer(kit, [
    frame(1, {
      w: 200,
      h: 1000,
      children: [
        { y: 500, w: 200, h: 20, fillPaints: [blue] },
        { y: 0, w: 200, h: 20, fillPaints: [red], scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME' },
      ],
    }),
    frame(2, { x: 300, w: 200, h: 30, overlayPositionType: 'BOTTOM_CENTER', fillPaints: [green] }),
  ])
  const engine = bindEngineCalls(play.it)
  play.player.start({})
  engine.presentSetOptions({ baseScroll: [0, 400], windowTop: 50 })
  // Scrolling by 400 moves the blue layer from 500 to 100, while the fixed red one sits at the
  // window's top, 50.
  expect(play.frame([100, 55], [100, 105], [100, 10])).toEqual(['#ff0000', '#0000ff', '#ffffff'])
  // scrolling beyond the ends, as browsers do when the page bounces
  engine.presentSetOptions({ baseScroll: [0, -60] })
  // A scroll of -60 puts the screen's top at 60, so y = 40 shows the page's background.
  expect(play.frame([100, 40], [100, 70])).toEqual(['#1e1e1e', '#ffffff'])
  expect(engine.presentState({ peek: true })!.content).toEqual([200, 1000])
})

describe('messages that stack', () => {
  const message = (id: number, fill: typeof red): Drawn =>
    frame(id, {
      x: id * 300,
      w: 80,
      h: 20,
      fillPaints: [fill],
      overlayPositionType: 'BOTTOM_LEFT',
      overlayStack: { gap: 10, max: 2 },
    })
  test('line up away from their edge, and the oldest closes when there are too many', () => {
    // Messages cover the left 80 of the screen, so buttons at 150 can still be clicked while
    // messages are open.
    const button = (y: number, id: number): Drawn => ({
      x: 150,
      y,
      w: 40,
      h: 20,
      prototypeInteractions: [createInteraction('ON_CLICK', createNavigationAction(id, 'OVERLAY'))],
    })
    const play = startTestPlayer(kit, [
      frame(1, { w: 200, h: 200, children: [button(0, 2), button(30, 3), button(60, 4)] }),
      message(2, red),
      message(3, green),
      message(4, blue),
    ])
    play.player.start({})
    play.click(160, 5)
    play.click(160, 35)
    // The first message covers 180 to 200, the gap 170 to 180 and the second message 150 to 170.
    expect(play.frame([10, 190], [10, 175], [10, 160])).toEqual(['#ff0000', '#ffffff', '#00ff00'])
    play.click(160, 65)
    // The third message exceeds the maximum of 2, so red closes, green moves down into its place
    // and blue takes 150 to 170.
    expect(play.frame([10, 190], [10, 160])).toEqual(['#00ff00', '#0000ff'])
  })
})

test('an overlay that fits the window has the window’s width', () => {
  const play = startTestPlayer(kit, [
    frame(1, {
      w: 200,
      h: 200,
      prototypeInteractions: [createInteraction('ON_CLICK', createNavigationAction(2, 'OVERLAY'))],
    }),
    frame(2, {
      x: 300,
      w: 50,
      h: 40,
      fillPaints: [red],
      overlayFitWindow: 'WIDTH',
      overlayPositionType: 'TOP_LEFT',
    }),
  ])
  play.player.start({})
  play.click(100, 100)
  // Only the width is fitted, from 50 to 200. The height stays 40, so y = 50 shows the screen
  // behind the overlay.
  expect(play.frame([5, 20], [195, 20], [195, 50])).toEqual(['#ff0000', '#ff0000', '#ffffff'])
})
