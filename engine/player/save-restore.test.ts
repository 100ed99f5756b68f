/*
 * Checks that a prototype run can be saved as text and continued from it. `used` brings a player
 * to a known point: a typed name, a scroll of 40, screen 1:2 and overlay 1:3. The tests then
 * restore that text in a second engine with its own copy of the pages, or stop and start the same
 * engine.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, test } from 'vitest'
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

const pages = (): Drawn[] => [
  {
    type: 'FRAME',
    guid: guid(1),
    w: 200,
    h: 600,
    fillPaints: [solidPaint(1, 1, 1)],
    children: [
      {
        type: 'TEXT',
        guid: guid(10),
        w: 100,
        h: 20,
        textData: { characters: 'Name' },
        prototypeTextInput: {},
      },
      {
        guid: guid(11),
        y: 100,
        w: 200,
        h: 100,
        prototypeInteractions: [createInteraction('ON_CLICK', createNavigationAction(2))],
      },
    ],
  },
  {
    type: 'FRAME',
    guid: guid(2),
    x: 400,
    w: 200,
    h: 200,
    prototypeInteractions: [createInteraction('ON_CLICK', createNavigationAction(3, 'OVERLAY'))],
  },
  { type: 'FRAME', guid: guid(3), x: 800, w: 50, h: 50 },
]

/** Starts a prototype, types a name, scrolls, and opens the next screen with an overlay. */
function used() {
  const play = startTestPlayer(kit, pages())
  const engine = bindEngineCalls(play.it)
  play.player.start({})
  play.click(10, 10)
  engine.presentText('Ada', 3, 3, false)
  // Scrolled by 40, the click at y 100 lands at 140 in the frame, inside the layer from 100 to 200
  // that leads to 1:2.
  play.wheel(100, 100, 40)
  play.click(100, 100)
  play.click(10, 10)
  expect(play.state).toMatchObject({ screen: '1:2', overlays: ['1:3'] })
  return { play, engine }
}

describe('a run that is kept', () => {
  test('continues in another engine at the same point', () => {
    const text = used().engine.presentSave()!
    const play = startTestPlayer(kit, pages())
    const engine = bindEngineCalls(play.it)
    play.player.start({})
    expect(engine.presentRestore(text)).toBe(0)
    expect(play.state).toMatchObject({ screen: '1:2', overlays: ['1:3'], start: '1:1' })
    // After Escape (27) and the left arrow (37), 1:1 must show its old scroll and name, so the
    // state of a screen that wasn't current is checked too.
    play.key(27)
    engine.presentSetOptions({ shortcuts: true })
    play.key(37)
    expect(play.state).toMatchObject({ screen: '1:1', baseScroll: [0, 40] })
    expect(engine.readNode('1:10')!.textData!.characters).toBe('Ada')
    // The restored name has to be in the run's state as well as in the document, or a second save
    // would lose it.
    expect(engine.presentSave()).toContain('Ada')
  })

  test('skips deleted layers, and ignores damaged data', () => {
    const text = used().engine.presentSave()!
    const play = startTestPlayer(kit, pages())
    const engine = bindEngineCalls(play.it)
    // The saved text refers to both layers: 1:3 is its open overlay, and 1:10 holds the typed
    // name.
    play.it.doc.removeNode(play.it.doc.node('1:3')!)
    play.it.doc.removeNode(play.it.doc.node('1:10')!)
    play.player.start({})
    // `[]` parses but has no version, `{"v":2}` has another version, and the shortened text isn't
    // valid JSON.
    for (const broken of ['', '[]', '{"v":2}', text.slice(0, 40)])
      expect(engine.presentRestore(broken)).toBe(-3)
    expect(play.state.screen).toBe('1:1')
    expect(engine.presentRestore(text)).toBe(0)
    expect(play.state).toMatchObject({ screen: '1:2', overlays: [] })
  })

  test('is continued only by a start that requests it', () => {
    const { play, engine } = used()
    engine.presentStop()
    // Stopping puts the designed text back in the document, so the typed name has to come from the
    // kept run.
    expect(engine.readNode('1:10')!.textData!.characters).toBe('Name')
    engine.presentStart({ resume: true })
    expect(play.state).toMatchObject({ screen: '1:2', overlays: ['1:3'] })
    engine.presentStart({})
    expect(play.state).toMatchObject({ screen: '1:1', overlays: [] })
  })
})
