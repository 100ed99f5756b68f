/*
 * Plays one scripted prototype through a film's life without a browser: the test itself sends the
 * playback reports that a web page would send, then checks which overlay or screen is open and
 * what the engine asks the page to play. The order of the reports matters, since each is compared
 * with the one before.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { startLookInNode } from '../look/fixture.ts'
import { callsOn, guid, on, playing, to } from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startLookInNode()
})

test('a film opens a caption each time it comes to its moment, and leads on at its end', () => {
  const skip = { connectionType: 'UPDATE_MEDIA_RUNTIME' as const, transitionNodeID: guid(10) }
  const play = playing(kit, [
    {
      type: 'FRAME',
      guid: guid(1),
      w: 200,
      h: 200,
      children: [
        {
          guid: guid(10),
          w: 200,
          h: 100,
          fillPaints: [{ type: 'VIDEO', video: { hash: Uint8Array.of(1, 2) } }],
          videoPlayback: { autoplay: true },
          prototypeInteractions: [
            on({ interactionType: 'ON_MEDIA_HIT', mediaHitTime: 1 }, to(3, 'OVERLAY')),
            on('ON_MEDIA_END', to(2)),
          ],
        },
        {
          guid: guid(11),
          y: 150,
          w: 50,
          h: 50,
          prototypeInteractions: [
            on('ON_CLICK', { ...skip, mediaAction: 'SKIP_BACKWARD', mediaSkipByAmount: 5 }),
          ],
        },
      ],
    },
    {
      type: 'FRAME',
      guid: guid(2),
      x: 400,
      w: 200,
      h: 200,
      prototypeInteractions: [on('ON_CLICK', { connectionType: 'BACK' })],
    },
    { type: 'FRAME', guid: guid(3), x: 800, w: 20, h: 20 },
  ])
  const engine = callsOn(play.it)
  // The serial tells how many jumps the page has carried out; a report with a lower one than the
  // engine's count is outdated.
  const report = (time: number, seekSerial = 0, ended = false) =>
    play.player.mediaPlayed('1:10', { time, duration: 3, ended, seekSerial })
  play.player.start({})
  expect(engine.presentMedia()).toMatchObject([{ id: '1:10', hash: '0102', playing: true, seek: null }])
  report(0.5)
  report(0.9)
  expect(play.state.overlays).toEqual([])
  // The moment at 1 s lies after 0.9 and not after 1.1, so this step crosses it.
  report(1.1)
  expect(play.state.overlays).toEqual(['1:3'])
  play.key(27)
  // Skipping back gives 1.1 - 5 = -3.9, which is clamped to 0.
  play.click(10, 160)
  expect(engine.presentMedia()).toMatchObject([{ seek: 0, seekSerial: 1 }])
  // a report from before the jump says nothing
  report(1.2)
  expect(play.state.overlays).toEqual([])
  // Serial 1 confirms the jump, which clears the pending seek and makes 0.1 the new starting
  // point, so 1.3 crosses 1 s again.
  report(0.1, 1)
  expect(engine.presentMedia()).toMatchObject([{ seek: null }])
  report(1.3, 1)
  expect(play.state.overlays).toEqual(['1:3'])
  report(3, 1, true)
  expect(play.state.screen).toBe('1:2')
  expect(engine.presentMedia()).toEqual([])
  play.click(10, 10)
  // Going back doesn't rewind the film: it is still at its end.
  expect(engine.presentMedia()).toMatchObject([{ ended: true }])
})
