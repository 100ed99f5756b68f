/*
 * Drives a test player through drags on 200 by 200 pixel screens under a simulated clock, then
 * checks the shown screen, the history or the pixels. Releasing past half of the drag's length
 * keeps the navigation, and releasing earlier reverts it. Pauses before a release leave no recent
 * movement, so position alone decides.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, test } from 'vitest'
import { type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { createInteraction, createNavigationAction, guid, startTestPlayer } from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const screen = (id: number, color: readonly [number, number, number], more: Drawn = {}): Drawn => ({
  type: 'FRAME',
  guid: guid(id),
  x: id * 300,
  w: 200,
  h: 200,
  fillPaints: [solidPaint(...color)],
  ...more,
})

describe('a screen that is dragged in from the right', () => {
  const start = () => {
    const push = {
      transitionType: 'PUSH_FROM_RIGHT' as const,
      transitionDuration: 0.2,
      easingType: 'LINEAR' as const,
    }
    const play = startTestPlayer(kit, [
      screen(1, [1, 0, 0], {
        prototypeInteractions: [createInteraction('DRAG', createNavigationAction(2, 'NAVIGATE', push))],
      }),
      screen(2, [0, 0, 1]),
    ])
    play.player.start({})
    play.frame()
    play.down(180, 100)
    // The 5 pixels to 175 are below the slop, so the transition starts at 150, and 100 then sets
    // its progress to 80 / 200 = 0.4.
    for (const x of [175, 150, 100]) {
      play.wait(16)
      play.move(x, 100)
    }
    return play
  }

  test('follows the pointer, and continues when it is released beyond the middle', () => {
    const play = start()
    // At 0.4 the incoming screen covers the right 80 pixels, so the edge is at x = 120, between
    // both points.
    expect(play.frame([110, 100], [130, 100])).toEqual(['#ff0000', '#0000ff'])
    expect(play.state.scrubbing).toBe(true)
    play.wait(200)
    // 110 of 200 pixels is 0.55, just past the middle.
    play.move(70, 100)
    play.wait(200)
    play.up(70, 100)
    play.wait(400)
    expect(play.state).toMatchObject({ screen: '1:2', scrubbing: false })
    expect(play.frame([10, 100])).toEqual(['#0000ff'])
  })

  test('returns when it is released before the middle', () => {
    const play = start()
    play.wait(200)
    play.move(140, 100)
    play.wait(200)
    play.up(140, 100)
    play.wait(400)
    expect(play.state).toMatchObject({ screen: '1:1', scrubbing: false })
    expect(play.frame([190, 100])).toEqual(['#ff0000'])
    // The navigation ran when the drag began, so an empty history shows that it was undone.
    expect(play.run.state.history).toEqual([])
  })
})

test('an action without a movement takes effect if the drag goes beyond the middle', () => {
  const play = startTestPlayer(kit, [
    screen(1, [1, 0, 0], { prototypeInteractions: [createInteraction('DRAG', createNavigationAction(2))] }),
    screen(2, [0, 0, 1]),
  ])
  const drag = (x: number) => {
    // Without a direction, the full length is half the smaller side, 100 pixels: 120 gives 0.2 and
    // 195 gives 0.95.
    play.down(100, 100)
    for (const at of [110, x]) play.move(at, 100)
    play.wait(200)
    play.up(x, 100)
    play.wait(400)
    return play.state.screen
  }
  play.player.start({})
  play.frame()
  expect(drag(120)).toBe('1:1')
  expect(drag(195)).toBe('1:2')
})

test('a drag that starts while the last transition still returns starts from the original screen', () => {
  const push = { transitionType: 'PUSH_FROM_RIGHT' as const, transitionDuration: 0.2 }
  const next = (id: number) => ({
    prototypeInteractions: [createInteraction('DRAG', createNavigationAction(id, 'NAVIGATE', push))],
  })
  const play = startTestPlayer(kit, [
    screen(1, [1, 0, 0], next(2)),
    screen(2, [0, 0, 1], next(3)),
    screen(3, [0, 1, 0]),
  ])
  const drag = (x: number) => {
    play.down(180, 100)
    for (const at of [160, x]) play.move(at, 100)
    play.wait(200)
    play.up(x, 100)
    // Much shorter than the 200 ms transition, so the next press comes during the return.
    play.wait(32)
  }
  play.player.start({})
  play.frame()
  drag(140)
  drag(20)
  play.wait(400)
  // Starting from screen 2 would have led to 1:3.
  expect(play.state.screen).toBe('1:2')
})
