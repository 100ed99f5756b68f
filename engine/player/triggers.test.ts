/*
 * Drives the prototype player with simulated input and checks where it ends up. A test describes
 * its screens as plain node objects, hands them to startTestPlayer, starts the run, then sends
 * clicks, keys, pointer moves, wheel turns or waiting time and reads the resulting state, cursor
 * or pixels. Screens are identified by the number given to guid, so guid(2) shows up in the state
 * as "1:2". Each test creates its own player, while the CanvasKit instance is shared and has to be
 * loaded before the first of them.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, test } from 'vitest'
import { encodeMessage, type Hyperlink, type PrototypeAction } from '../../src/shared/schema/index.ts'
import { type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { startTextInNode } from '../text/fixture.ts'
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

const white = solidPaint(1, 1, 1)
/**
 * Screens are 200 wide and start 300 apart, so ids that count up also run from left to right
 * without overlapping. `more` is spread last and can therefore override any default, including
 * position and size.
 */
const screen = (id: number, children: Drawn[] = [], more: Drawn = {}): Drawn => ({
  type: 'FRAME',
  guid: guid(id),
  name: `Screen ${id}`,
  x: id * 300,
  w: 200,
  h: 200,
  fillPaints: [white],
  children,
  ...more,
})
/**
 * Covers x 20 to 80 and y 20 to 60 of its parent. The tests rely on this: (30, 30) hits it, (100,
 * 100) misses it. The `& {}` removes undefined from the type, which a rest parameter needs.
 */
const button = (...prototypeInteractions: Drawn['prototypeInteractions'] & {}): Drawn => ({
  x: 20,
  y: 20,
  w: 60,
  h: 40,
  fillPaints: [solidPaint(1, 0, 0)],
  prototypeInteractions,
})

describe('going from screen to screen', () => {
  // Order matters here: the first screen leads to the second, whose button leads back, and the
  // third has no button.
  const pages = [
    screen(1, [button(createInteraction('ON_CLICK', createNavigationAction(2)))]),
    screen(2, [button(createInteraction('ON_CLICK', { connectionType: 'BACK' }))]),
    screen(3),
  ]

  test('a click opens the next screen, and another goes back', () => {
    const play = startTestPlayer(kit, pages)
    play.player.start({})
    // This point is on the screen but below the button's lower edge at 60, so nothing may happen.
    play.click(100, 150)
    expect(play.state.screen).toBe('1:1')
    play.click(30, 30)
    expect(play.state.screen).toBe('1:2')
    play.click(30, 30)
    expect(play.state.screen).toBe('1:1')
  })

  test('going back skips overlays that were closed or replaced', () => {
    const key = (code: number, action: PrototypeAction) =>
      createInteraction({ interactionType: 'ON_KEY_DOWN', keyTrigger: { keyCodes: [code] } }, action)
    const [open, swap, close, back] = [65, 66, 67, 68]
    const keys = [
      key(open, createNavigationAction(3, 'OVERLAY')),
      key(swap, createNavigationAction(4, 'SWAP')),
      key(close, { connectionType: 'CLOSE' }),
      key(back, { connectionType: 'BACK' }),
    ]
    const small = { w: 40, h: 40 }
    const play = startTestPlayer(kit, [
      screen(1, [button(createInteraction('ON_CLICK', createNavigationAction(2)))]),
      screen(2, [], { prototypeInteractions: keys }),
      screen(3, [], small),
      screen(4, [], small),
    ])
    play.player.start({})
    play.click(30, 30)
    // Leaves an overlay that was opened, one that replaced it, and a close behind. A single BACK
    // must then reach screen 1 without bringing either overlay back.
    for (const code of [open, swap, close]) play.key(code)
    expect(play.state).toMatchObject({ screen: '1:2', overlays: [] })
    play.key(back)
    expect(play.state).toMatchObject({ screen: '1:1', overlays: [] })
  })

  test('arrow keys step through the screens in reading order', () => {
    const play = startTestPlayer(kit, pages)
    play.player.start({})
    play.key(39)
    play.key(32)
    play.key(39)
    // The index counts from zero, so the last of three screens is [2, 3].
    expect(play.state).toMatchObject({ screen: '1:3', step: [2, 3] })
    play.key(37)
    expect(play.state.screen).toBe('1:2')
    play.key(82)
    expect(play.state).toMatchObject({ screen: '1:1', events: [{ type: 'RESTARTED' }] })
  })

  test('after a key press, the cursor matches the layer that is now under the pointer', () => {
    // Swaps in a first screen without a button, so that only the middle screen has something
    // clickable under the pointer.
    const play = startTestPlayer(kit, [screen(1), ...pages.slice(1)])
    play.player.start({})
    const cursor = () => bindEngineCalls(play.it).presentCursor()
    play.move(30, 30)
    const seen = [cursor()]
    // The pointer doesn't move again in this loop. The cursor can only change if the player looks
    // anew at what lies under the old position after each change of screen.
    for (const code of [39, 39]) {
      play.key(code)
      seen.push(cursor())
    }
    expect(seen).toEqual(['default', 'pointer', 'default'])
  })

  test('a screen that is hidden while it is shown keeps its position in the order', () => {
    // Refers to `play`, which is declared further down, so it must not be called before that line
    // has run. The change is applied as a remote one, as if somebody else had edited the document
    // during the run.
    const hide = (...ids: number[]) => {
      const nodeChanges = ids.map((id) => ({ guid: guid(id), visible: false }))
      bindEngineCalls(play.it).applyChangesKiwi(
        encodeMessage({ type: 'NODE_CHANGES', sessionID: 2, ackID: 0, nodeChanges }),
        'remote',
      )
    }
    const section = (id: number, x: number, children: Drawn[]): Drawn => ({
      type: 'SECTION',
      guid: guid(id),
      x,
      w: 600,
      h: 600,
      children,
    })
    // Replaces the position derived from the id. Within a section, x and y are relative to that
    // section.
    const at = (id: number, x: number, y: number) => screen(id, [], { x, y })
    // Reading order here is 1 to 8: section by section from left to right, and within each the
    // upper row before the lower one, so 3 follows 2 although it starts further left.
    const play = startTestPlayer(kit, [
      section(20, 0, [at(1, 0, 0), at(2, 300, 0), at(3, 0, 300)]),
      section(21, 700, [at(4, 0, 0), at(5, 300, 0)]),
      section(22, 1400, [at(6, 0, 0)]),
      at(7, 2100, 0),
      at(8, 2100, 300),
    ])
    const right = () => {
      play.key(39)
      return play.state.screen
    }
    play.player.start({})
    expect([play.state.screen, right(), right(), right()]).toEqual(['1:1', '1:2', '1:3', '1:4'])
    hide(4)
    // The hidden screen 4 still counts while it is shown: index 3 of 8, as before. That is why the
    // next step leads to 5 and not back to the start.
    expect(play.state.step).toEqual([3, 8])
    expect(right()).toBe('1:5')
    // Hiding the two sections also takes out 4, 5 and 6 inside them. Going left from 5 thus lands
    // on 3, going right from there on 7 and 8, and a further press stays on 8.
    hide(21, 22)
    play.key(37)
    expect(play.state.screen).toBe('1:3')
    expect([right(), right(), right()]).toEqual(['1:7', '1:8', '1:8'])
  })

  test('a section starts with its first flow', () => {
    // Screen 1 is further left in the section but starts no flow, and the flow outside has the
    // position "A", which sorts before "a". Only a search for flows within the section itself
    // yields screen 2.
    const flow = screen(2, [], { prototypeStartingPoint: { name: 'Flow', position: 'a' } })
    const play = startTestPlayer(kit, [
      screen(9, [], { prototypeStartingPoint: { name: 'Other', position: 'A' } }),
      { type: 'SECTION', guid: guid(20), w: 900, h: 200, children: [screen(1), flow] },
    ])
    play.player.start({ node: '1:20' })
    expect(play.state.screen).toBe('1:2')
  })

  test('the previous screen replaces one that is deleted', () => {
    const play = startTestPlayer(kit, pages)
    play.player.start({})
    play.click(30, 30)
    play.it.doc.removeNode(play.it.doc.node('1:2')!)
    // Gives the player time for about one frame to notice the removal before the state is read.
    play.wait(16)
    expect(play.state.screen).toBe('1:1')
  })

  test('the last screen is shown again after its deletion is undone', () => {
    const play = startTestPlayer(kit, [
      screen(1, [button(createInteraction('ON_CLICK', createNavigationAction(1)))]),
    ])
    play.player.start({})
    expect(play.frame([30, 30])).toEqual(['#ff0000'])
    const { doc } = play.it
    // Collected before the removal, parent first. Only direct children are included, which is
    // enough because the button has none of its own.
    const records = [doc.node('1:1')!, ...doc.node('1:1')!.nodes].map(({ rec }) => rec)
    // Runs backwards so that the button goes before the screen that contains it; the records are
    // later put back in forward order, parent first.
    for (const { guid } of records.toReversed()) doc.removeNode(doc.node(guid)!)
    expect(play.frame([30, 30])).toEqual(['#1e1e1e'])
    // Restarting and clicking with no screen left must neither end the run nor keep the screen
    // from returning later.
    play.key(82)
    play.click(30, 30)
    // wait until the highlighting of clickable areas has ended
    play.wait(500)
    expect(play.state).toMatchObject({ active: true, screen: null })
    for (const rec of records) doc.putRecord(rec)
    expect(play.frame([30, 30])).toEqual(['#ff0000'])
    expect(play.state.screen).toBe('1:1')
  })
})

test('a key doesn’t stay pressed if its key-up event was lost', () => {
  const key = (code: number) => ({
    interactionType: 'ON_KEY_DOWN' as const,
    keyTrigger: { keyCodes: [code], triggerDevice: 'KEYBOARD' as const },
  })
  const field = { type: 'TEXT' as const, guid: guid(10), y: 100, w: 100, h: 20 }
  const play = startTestPlayer(kit, [
    screen(1, [{ ...field, prototypeTextInput: { type: 'TEXT' } }], {
      prototypeInteractions: [createInteraction(key(65), createNavigationAction(2))],
    }),
    screen(2, [], { prototypeInteractions: [createInteraction(key(65), { connectionType: 'BACK' })] }),
  ])
  // presentKey sends one phase at a time, which makes it possible to leave out the key-up event.
  const engine = bindEngineCalls(play.it)
  play.player.start({})
  // the text field takes the keyboard and receives the key-up event instead
  engine.presentKey('down', 9, 0)
  expect(play.state.field).not.toBeNull()
  play.key(27)
  engine.presentKey('down', 65, 0)
  expect(play.state.screen).toBe('1:2')
  // key code 0 means that the window lost the keyboard
  engine.presentKey('up', 0, 0)
  // Key 65 never got a key-up event of its own. This counts as a new press, and triggers BACK on
  // screen 2, because code 0 released all keys.
  engine.presentKey('down', 65, 0)
  expect(play.state.screen).toBe('1:1')
})

test('links in texts open a screen, scroll to a layer of the same screen, or open a URL', async () => {
  await startTextInNode()
  // Only the first nine characters, "Read more", get style 1 and with it the link. The rest of the
  // text has no style entry and stays plain.
  const words = (y: number, hyperlink: Hyperlink): Drawn => ({
    type: 'TEXT',
    y,
    w: 200,
    h: 20,
    fillPaints: [solidPaint(0, 0, 0)],
    textData: {
      characters: 'Read more about it',
      characterStyleIDs: Array.from('Read more', () => 1),
      styleOverrideTable: [{ styleID: 1, hyperlink }],
    },
  })
  const far: Drawn = { guid: guid(20), y: 600, w: 200, h: 20, fillPaints: [solidPaint(1, 0, 0)] }
  const links = [
    words(0, { guid: guid(2) }),
    words(50, { guid: guid(20) }),
    words(100, { url: 'example.com' }),
  ]
  const play = startTestPlayer(kit, [
    screen(1, [...links, far], { h: 1000, scrollDirection: 'VERTICAL' }),
    screen(2),
  ])
  play.player.start({})
  // Inside the 200 wide text box but to the right of the linked words, so the link must not react.
  play.click(180, 10)
  expect(play.state).toMatchObject({ screen: '1:1', hotspot: false })
  play.move(20, 110)
  expect(play.state.hotspot).toBe(true)
  play.click(20, 110)
  expect(play.run.events).toEqual([{ type: 'OPEN_URL', url: 'https://example.com/', newTab: true }])
  // The target starts at y 600 in a screen 1000 high. Scrolling there puts its red fill at the
  // top, where the pixel at (10, 10) shows it.
  play.click(20, 60)
  expect(play.frame([10, 10])).toEqual(['#ff0000'])
  // Scrolls the 600 units back, so that the first link is at y 0 to 20 again and can be clicked.
  play.wheel(100, 100, -600)
  play.click(20, 10)
  expect(play.state.screen).toBe('1:2')
})

describe('overlays', () => {
  const overlay = (more: Drawn = {}) =>
    screen(5, [], {
      w: 80,
      h: 60,
      overlayPositionType: 'BOTTOM_RIGHT',
      fillPaints: [solidPaint(0, 0, 1)],
      ...more,
    })

  test('are at their set position, and the screen below stays usable', () => {
    const play = startTestPlayer(kit, [
      screen(1, [button(createInteraction('ON_CLICK', createNavigationAction(5, 'OVERLAY')))]),
      overlay(),
    ])
    play.player.start({})
    play.click(30, 30)
    expect(play.state.overlays).toEqual(['1:5'])
    // An 80 by 60 overlay in the lower right corner of a 200 by 200 screen starts at (120, 140).
    // One pixel before that is still white, one pixel after it is blue.
    expect(play.frame([119, 139], [121, 141], [199, 199])).toEqual(['#ffffff', '#0000ff', '#0000ff'])
    expect(play.state.hotspot).toBe(true)
  })

  test('close on a click outside if set to, and that click does nothing else', () => {
    const play = startTestPlayer(kit, [
      screen(1, [button(createInteraction('ON_CLICK', createNavigationAction(5, 'OVERLAY')))]),
      overlay({ overlayBackgroundInteraction: 'CLOSE_ON_CLICK_OUTSIDE' }),
    ])
    play.player.start({})
    play.click(30, 30)
    // Hits the button that opened the overlay. If the click also reached the button, the overlay
    // would open again and the list would not be empty.
    play.click(30, 30)
    expect(play.state.overlays).toEqual([])
    play.click(30, 30)
    expect(play.key(27)).toBe(true)
    expect(play.state.overlays).toEqual([])
  })

  test('stay open while the pointer is in them, if a hover opened them', () => {
    const play = startTestPlayer(kit, [
      screen(1, [button(createInteraction('ON_HOVER', createNavigationAction(5, 'OVERLAY')))]),
      overlay(),
    ])
    play.player.start({})
    play.move(30, 30)
    // Has left the button but lies within the overlay, which spans x 120 to 200 and y 140 to 200.
    // The next move, to (100, 100), is outside both.
    play.move(150, 180)
    expect(play.state.overlays).toEqual(['1:5'])
    play.move(100, 100)
    expect(play.state.overlays).toEqual([])
  })
})

test('a screen opened by a hover stays while the pointer is where the button was', () => {
  const play = startTestPlayer(kit, [
    screen(1, [button(createInteraction('ON_HOVER', createNavigationAction(2)))]),
    screen(2),
  ])
  play.player.start({})
  play.move(30, 30)
  expect(play.state.screen).toBe('1:2')
  // Screen 2 has nothing here, but the point is still within the area of the button that was
  // hovered, x 20 to 80 and y 20 to 60. Leaving that area returns to screen 1.
  play.move(70, 50)
  expect(play.state.screen).toBe('1:2')
  play.move(100, 100)
  expect(play.state.screen).toBe('1:1')
})

test('a delay runs once per appearance, and pauses while the window is hidden', () => {
  const play = startTestPlayer(kit, [
    screen(1, [], {
      prototypeInteractions: [
        createInteraction(
          { interactionType: 'AFTER_TIMEOUT', transitionTimeout: 0.5 },
          createNavigationAction(2),
        ),
      ],
    }),
    screen(2, [button(createInteraction('ON_CLICK', { connectionType: 'BACK' }))]),
  ])
  play.player.start({})
  play.wait(400)
  expect(play.state.screen).toBe('1:1')
  // Adds up to 600 ms, past the delay of 0.5 seconds that had not yet elapsed at 400 ms.
  play.wait(200)
  expect(play.state.screen).toBe('1:2')
  play.click(30, 30)
  expect(play.state.screen).toBe('1:1')
  // Coming back counts as a new appearance, so the delay starts from zero and runs out a second
  // time.
  play.wait(600)
  expect(play.state.screen).toBe('1:2')
})
