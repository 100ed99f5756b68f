/*
 * Drives videos in the player without a real media element. The tests send time reports through
 * handleMediaReport, as a host would, and read from presentMedia what the host should play and
 * where it should seek. Both sides share a jump number, seekSerial, which ties a report to the
 * latest jump. Overlays and the current screen show which timed interactions fired.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { type Drawn, startPaintingInNode } from '../look/fixture.ts'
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

test('a video opens a caption each time it reaches a set time, and goes to the next screen at its end', () => {
  const skip = { connectionType: 'UPDATE_MEDIA_RUNTIME' as const, transitionNodeID: guid(10) }
  const play = startTestPlayer(kit, [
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
            createInteraction(
              { interactionType: 'ON_MEDIA_HIT', mediaHitTime: 1 },
              createNavigationAction(3, 'OVERLAY'),
            ),
            createInteraction('ON_MEDIA_END', createNavigationAction(2)),
          ],
        },
        {
          guid: guid(11),
          y: 150,
          w: 50,
          h: 50,
          prototypeInteractions: [
            createInteraction('ON_CLICK', { ...skip, mediaAction: 'SKIP_BACKWARD', mediaSkipByAmount: 5 }),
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
      prototypeInteractions: [createInteraction('ON_CLICK', { connectionType: 'BACK' })],
    },
    { type: 'FRAME', guid: guid(3), x: 800, w: 20, h: 20 },
  ])
  const engine = bindEngineCalls(play.it)
  // Without further arguments, a report belongs to the time before the first jump, whose number is
  // 0.
  const report = (time: number, seekSerial = 0, ended = false) =>
    play.player.handleMediaReport('1:10', { time, duration: 3, ended, seekSerial })
  play.player.start({})
  expect(engine.presentMedia()).toMatchObject([{ id: '1:10', hash: '0102', playing: true, seek: null }])
  report(0.5)
  report(0.9)
  expect(play.state.overlays).toEqual([])
  // The hit time 1 lies between the last two reports, 0.9 and 1.1, so it counts as reached
  // although no report names it exactly.
  report(1.1)
  expect(play.state.overlays).toEqual(['1:3'])
  play.key(27)
  // Going back 5 seconds from 1.1 would give -3.9; the expected seek is limited to 0.
  play.click(10, 160)
  expect(engine.presentMedia()).toMatchObject([{ seek: 0, seekSerial: 1 }])
  // reports from before a jump are ignored
  report(1.2)
  expect(play.state.overlays).toEqual([])
  // The first report with the new number confirms the jump, so the seek request is cleared. Time
  // now runs from 0.1, and the report at 1.3 passes 1 a second time.
  report(0.1, 1)
  expect(engine.presentMedia()).toMatchObject([{ seek: null }])
  report(1.3, 1)
  expect(play.state.overlays).toEqual(['1:3'])
  report(3, 1, true)
  expect(play.state.screen).toBe('1:2')
  expect(engine.presentMedia()).toEqual([])
  // The click goes back to the first screen, where the video is still ended rather than started
  // anew.
  play.click(10, 10)
  expect(engine.presentMedia()).toMatchObject([{ ended: true }])
})

test('a video that has ended restarts with one click, and a looping one triggers its timed actions in each round', () => {
  const film = (id: number, videoPlayback: object): Drawn => ({
    guid: guid(id),
    w: 200,
    h: 100,
    fillPaints: [{ type: 'VIDEO', video: { hash: Uint8Array.of(id) } }],
    videoPlayback: { autoplay: true, ...videoPlayback },
    prototypeInteractions: [0, 2.95].map((mediaHitTime) =>
      createInteraction(
        { interactionType: 'ON_MEDIA_HIT', mediaHitTime },
        createNavigationAction(mediaHitTime ? 3 : 4, 'OVERLAY'),
      ),
    ),
  })
  const toggle = {
    connectionType: 'UPDATE_MEDIA_RUNTIME' as const,
    mediaAction: 'TOGGLE_PLAY_PAUSE' as const,
  }
  const play = startTestPlayer(kit, [
    {
      type: 'FRAME',
      guid: guid(1),
      w: 200,
      h: 200,
      children: [
        film(10, {}),
        film(11, { mediaLoop: true }),
        {
          guid: guid(12),
          y: 150,
          w: 50,
          h: 50,
          prototypeInteractions: [createInteraction('ON_CLICK', { ...toggle, transitionNodeID: guid(10) })],
        },
      ],
    },
    { type: 'FRAME', guid: guid(3), x: 800, w: 20, h: 20 },
    { type: 'FRAME', guid: guid(4), x: 900, w: 20, h: 20 },
  ])
  const engine = bindEngineCalls(play.it)
  const report = (id: string, time: number, ended = false) => {
    play.player.handleMediaReport(id, { time, duration: 3, ended, seekSerial: 0 })
    const { overlays } = play.state
    // Escape closes what this report opened, so each result holds the overlays of one report, and
    // later clicks reach the screen.
    while (play.state.overlays.length) play.key(27)
    return overlays
  }
  play.player.start({})
  expect(report('1:11', 0.1)).toEqual(['1:4'])
  expect(report('1:11', 2.9)).toEqual([])
  // The time falls from 2.9 to 0.1, which means a new round: 2.95 is passed first, then 0, and the
  // overlays open in that order.
  expect(report('1:11', 0.1)).toEqual(['1:3', '1:4'])
  report('1:10', 3, true)
  expect(engine.presentMedia()[0]).toMatchObject({ ended: true })
  play.click(10, 160)
  expect(engine.presentMedia()[0]).toMatchObject({
    playing: true,
    seek: 0,
    ended: false,
  })
})

test('a new run plays a video from its start, and continues to count jumps', () => {
  const skip = { connectionType: 'UPDATE_MEDIA_RUNTIME' as const, mediaAction: 'SKIP_TO' as const }
  const film: Drawn = {
    guid: guid(10),
    w: 200,
    h: 100,
    fillPaints: [{ type: 'VIDEO', video: { hash: Uint8Array.of(1, 2) } }],
    prototypeInteractions: [createInteraction('ON_CLICK', { ...skip, mediaSkipToTime: 2 })],
  }
  const play = startTestPlayer(kit, [{ type: 'FRAME', guid: guid(1), w: 200, h: 200, children: [film] }])
  const engine = bindEngineCalls(play.it)
  const serial = () => engine.presentMedia()[0]!.seekSerial
  play.player.start({})
  engine.presentMedia()
  play.click(50, 50)
  const before = serial()
  play.player.handleMediaReport('1:10', { time: 2, duration: 3, ended: false, seekSerial: before })
  play.player.restart()
  const [fresh] = engine.presentMedia()
  expect(fresh).toMatchObject({ seek: 0 })
  // The number must grow across the restart. If it began again, a late report from the earlier run
  // could pass for one from the new run.
  expect(serial()).toBeGreaterThan(before)
})
