/*
 * Checks, by the colours of painted pixels, what a player shows at the start, in the middle and at
 * the end of a change of screen or overlay. A test builds a small document of screens, starts a
 * player on it, triggers an action by click or key, moves the clock with `wait` and reads colours
 * with `frame`. Transitions run linearly for 320 ms, so 160 ms after the start is exactly half
 * way, and a further 200 ms is past the end. A transition's time counts from its first drawn
 * frame, which is why a frame is often drawn right after the click. Patterns such as `(7|8).`
 * accept a colour channel near one half, whichever way it was rounded.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, test } from 'vitest'
import type { PrototypeAction } from '../../src/shared/schema/index.ts'
import { type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { createInteraction, createNavigationAction, guid, startTestPlayer } from './fixture.ts'

let kit: CanvasKit
// Loading CanvasKit is asynchronous, so it happens once before the tests, which then share the
// instance.
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const [white, red, blue] = [solidPaint(1, 1, 1), solidPaint(1, 0, 0), solidPaint(0, 0, 1)]
/**
 * 0.32 seconds become 320 ms in the player. With linear easing the progress equals the elapsed
 * share of that time, so expected positions can be worked out by hand: 160 ms gives 0.5.
 */
const linear = (transitionType: PrototypeAction['transitionType']): PrototypeAction => ({
  transitionType,
  transitionDuration: 0.32,
  easingType: 'LINEAR',
})
/**
 * Screens are 200 wide and start 300 apart, so they don't overlap on the page. `more` is spread
 * last and can therefore replace the defaults, such as the size, as well as add interactions or
 * overlay settings.
 */
const screen = (id: number, fill = white, children: Drawn[] = [], more: Drawn = {}): Drawn => ({
  type: 'FRAME',
  guid: guid(id),
  x: id * 300,
  w: 200,
  h: 200,
  fillPaints: [fill],
  children,
  ...more,
})
const going = (action: PrototypeAction) => [createInteraction('ON_CLICK', action)]

describe('half way between two screens', () => {
  // Returns the colours in the left and right half of the window at half time. On the way it also
  // checks that the new screen covers both places in the end and that the transition has stopped.
  const halfway = (type: PrototypeAction['transitionType']) => {
    const play = startTestPlayer(kit, [
      screen(1, red, [], {
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', linear(type))),
      }),
      screen(2, blue),
    ])
    play.player.start({})
    play.frame()
    play.click(100, 100)
    play.frame()
    play.wait(160)
    const half = play.frame([50, 100], [150, 100])
    // 160 + 200 = 360 ms, which is past the 320 ms of the transition.
    play.wait(200)
    expect(play.frame([50, 100], [150, 100])).toEqual(['#0000ff', '#0000ff'])
    expect(play.run.sceneTransition.isMoving).toBe(false)
    return half
  }
  // At progress 0.5 a push puts the new screen at x 100 and the old one at -100, so x 50 is still
  // red and x 150 is blue. Moving in from the left covers x 0 to 100 with blue. Moving out to the
  // right leaves the red screen in front, from x 100 on. In a slide the old screen shifts by just
  // 0.3 × 0.5 = 0.15 of the width, to -30, and still shows at x 50.
  test.each([
    ['PUSH_FROM_RIGHT', ['#ff0000', '#0000ff']],
    ['MOVE_FROM_LEFT', ['#0000ff', '#ff0000']],
    ['MOVE_OUT_TO_RIGHT', ['#0000ff', '#ff0000']],
    ['SLIDE_FROM_RIGHT', ['#ff0000', '#0000ff']],
  ] as const)('%s', (type, colors) => expect(halfway(type)).toEqual(colors))

  // Both screens are 100 wide and centred, so they take up x 50 to 150. Half way, the new one has
  // covered x 100 to 150, and the places at 25 and 175 must keep the colour of the surroundings
  // instead of showing a screen that slides through them.
  test('screens smaller than the window change only within their edges', () => {
    const small = { w: 100 }
    const play = startTestPlayer(kit, [
      screen(1, red, [], {
        ...small,
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', linear('MOVE_FROM_RIGHT'))),
      }),
      screen(2, blue, [], small),
    ])
    play.player.start({})
    // The colour beside the screen is read before the click, so the test doesn't depend on which
    // colour the player uses there.
    const [around] = play.frame([25, 100])
    play.click(100, 100)
    play.frame()
    play.wait(160)
    const places = [25, 75, 125, 175].map((x): [number, number] => [x, 100])
    expect(play.frame(...places)).toEqual([around, '#ff0000', '#0000ff', around])
  })

  // The new screen is painted at opacity 0.5 over the old one, so red and blue mix to about
  // #800080. One place is enough, because neither screen moves.
  test('both show in a dissolve', () => {
    const [color] = halfway('DISSOLVE')
    expect(color).toMatch(/^#(7|8).00(7|8).$/)
  })
})

// The overlay is 100 high and rests at y 100 to 200. Half way its upper edge should be at y 150,
// between the two sampled places: it travels its own height, not that of the whole window.
test('an overlay moves in from beyond the edge, and leaves the same way', () => {
  const play = startTestPlayer(kit, [
    screen(1, white, [], {
      prototypeInteractions: going(createNavigationAction(5, 'OVERLAY', linear('MOVE_FROM_BOTTOM'))),
    }),
    screen(5, blue, [], {
      h: 100,
      overlayPositionType: 'BOTTOM_CENTER',
      overlayBackgroundInteraction: 'CLOSE_ON_CLICK_OUTSIDE',
    }),
  ])
  play.player.start({})
  play.click(100, 20)
  play.frame()
  play.wait(160)
  expect(play.frame([100, 140], [100, 160])).toEqual(['#ffffff', '#0000ff'])
  play.wait(200)
  expect(play.frame([100, 99], [100, 101])).toEqual(['#ffffff', '#0000ff'])
  // This click is above the overlay and closes it through `CLOSE_ON_CLICK_OUTSIDE`. The screen
  // below has a click action that opens the same overlay, so the last check would also fail if the
  // click opened it again.
  play.click(100, 20)
  play.frame()
  play.wait(160)
  expect(play.frame([100, 140], [100, 160])).toEqual(['#ffffff', '#0000ff'])
  play.wait(200)
  expect(play.frame([100, 190])).toEqual(['#ffffff'])
})

// Guards against jumps at both ends of a transition. Its first frame must equal the scene before
// it, and its last frame must equal the scene after it, although animated layers may be painted in
// a different way than resting ones.
describe('a transition starts with the old scene and ends with the new one', () => {
  // Key A brings up the overlays that a case needs, and key B starts the transition under test.
  const [A, B] = [65, 66]
  const dark = { backgroundType: 'SOLID_COLOR', backgroundColor: { r: 0, g: 0, b: 0, a: 0.4 } } as const
  const bar = (fill: typeof red): Drawn => ({ name: 'Bar', w: 200, h: 20, fillPaints: [fill] })
  const menu = screen(5, red, [], { w: 120, h: 150, overlayBackgroundAppearance: dark })
  const keyed = (code: number, ...actions: PrototypeAction[]) =>
    createInteraction({ interactionType: 'ON_KEY_DOWN', keyTrigger: { keyCodes: [code] } }, ...actions)
  // An overlay that closes itself on key B. The cases that use it give screen 1 an empty action
  // for that key, so the transition comes from the overlay's own interaction, even with a hint in
  // front of it.
  const closing = (nth: number, way: 'MOVE_FROM_BOTTOM' | 'SMART_ANIMATE') =>
    screen(nth, red, [], {
      w: 120,
      h: 150,
      prototypeInteractions: [keyed(B, { connectionType: 'CLOSE', ...linear(way) })],
    })
  const hint = screen(6, blue, [], { w: 60, h: 40 })
  /** Creates an auto-layout frame of overlapping boxes. The first one is in front. */
  const faces = (...fills: (typeof red)[]): Drawn => ({
    type: 'FRAME',
    name: 'Faces',
    y: 30,
    w: 60,
    h: 40,
    stackMode: 'HORIZONTAL',
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: 'FIXED',
    stackSpacing: -20,
    stackReverseZIndex: true,
    children: fills.map((fill, i) => ({ name: `Face ${i}`, w: 40, h: 40, fillPaints: [fill] })),
  })
  // With `cuts`, a child of 60 × 60 shows just within the card's 20 × 20. Screen 3 has a card that
  // doesn't clip, so the first frame shows whether the old child is still cut off while its card
  // turns into that one.
  const card = (cuts: boolean, ...children: Drawn[]): Drawn => ({
    type: 'FRAME',
    name: 'Card',
    y: 90,
    w: 20,
    h: 20,
    frameMaskDisabled: !cuts,
    children,
  })
  // Part number i starts at x = i × 60. `badge(30, 40)` thus adds a second part from x 60 to 100,
  // which the sampled places at x 75 and 95, y 170 can see.
  const badge = (...widths: number[]): Drawn => ({
    type: 'BOOLEAN_OPERATION',
    name: 'Badge',
    y: 155,
    fillPaints: [blue],
    children: widths.map((w, i) => ({ name: `Part ${i}`, x: i * 60, w, h: 30 })),
  })
  // Both messages have the same position and stack settings, so they share a stack with a gap of
  // 10 instead of covering each other.
  const message: Drawn = { w: 120, h: 40, overlayPositionType: 'TOP_LEFT', overlayStack: { gap: 10 } }
  const film: Drawn = {
    fillPaints: [{ type: 'VIDEO', video: { hash: Uint8Array.of(1) } }],
    videoPlayback: { autoplay: true },
  }
  const opening = createNavigationAction(5, 'OVERLAY')
  // The smart animate flag has an effect on directional types such as this push: layers found on
  // both screens, like the bar, then move on their own while the rest moves with its screen.
  const matching = { ...linear('PUSH_FROM_RIGHT'), transitionShouldSmartAnimate: true }

  // A row holds the name, the actions for key A, the action of screen 1 for key B and, optionally,
  // the width of screen 2. An empty action leaves the transition to an overlay's own key
  // interaction.
  test.each<[string, PrototypeAction[], PrototypeAction, number?]>([
    ['a hint in place of a menu', [opening], createNavigationAction(6, 'SWAP', linear('DISSOLVE'))],
    [
      'a hint that comes over a menu',
      [opening],
      createNavigationAction(6, 'SWAP', linear('MOVE_FROM_BOTTOM')),
    ],
    [
      'a menu that darkens all in place of a hint',
      [createNavigationAction(6, 'OVERLAY')],
      createNavigationAction(5, 'SWAP', linear('SMART_ANIMATE')),
    ],
    [
      'another screen under a menu, where a bar stays',
      [opening],
      createNavigationAction(2, 'NAVIGATE', matching),
    ],
    [
      'a menu that closes under a hint',
      [createNavigationAction(8, 'OVERLAY'), createNavigationAction(6, 'OVERLAY')],
      {},
    ],
    [
      'a menu that fades under a hint',
      [createNavigationAction(4, 'OVERLAY'), createNavigationAction(6, 'OVERLAY')],
      {},
    ],
    [
      'a message that goes from below another',
      [createNavigationAction(9, 'OVERLAY'), createNavigationAction(100, 'OVERLAY')],
      { connectionType: 'CLOSE', ...linear('DISSOLVE') },
    ],
    ['a screen with a film', [], createNavigationAction(7, 'NAVIGATE', linear('DISSOLVE'))],
    [
      'a card that no longer cuts off what is in it',
      [],
      createNavigationAction(3, 'NAVIGATE', linear('SMART_ANIMATE')),
    ],
    ['a joined shape with another part', [], createNavigationAction(12, 'NAVIGATE', linear('SMART_ANIMATE'))],
    [
      'a bar that stays on a narrower screen and sticks out there',
      [],
      createNavigationAction(3, 'NAVIGATE', matching),
    ],
    [
      'a narrower screen on a device',
      [],
      createNavigationAction(2, 'NAVIGATE', linear('SMART_ANIMATE')),
      150,
    ],
    [
      'a bar that stays on a narrower screen on a device',
      [],
      createNavigationAction(2, 'NAVIGATE', matching),
      150,
    ],
  ])('%s', (_, before, action, width = 200) => {
    // Screens reuse the names Bar, Faces, Card and Badge so that their layers can be matched. The
    // second screen has an empty Faces frame, so the overlapping boxes have to fade out without
    // changing which of them is in front.
    const play = startTestPlayer(kit, [
      screen(
        1,
        white,
        [bar(blue), faces(red, blue), card(true, { w: 60, h: 60, fillPaints: [red] }), badge(30)],
        { prototypeInteractions: [keyed(A, ...before), keyed(B, action)] },
      ),
      screen(12, white, [badge(30, 40)]),
      screen(2, white, [bar(blue), faces()], { w: width }),
      menu,
      closing(8, 'MOVE_FROM_BOTTOM'),
      closing(4, 'SMART_ANIMATE'),
      hint,
      screen(9, red, [], message),
      screen(100, blue, [], message),
      screen(7, blue, [film]),
      screen(3, white, [bar(blue), card(false)], { w: 150 }),
    ])
    const page = play.it.doc.pages[0]!
    // In the rows that pass 150, a device of 200 × 200 is set, so the second screen is narrower
    // than the area it is shown in. Otherwise no device is set.
    play.it.steps.run('', (write) =>
      write.set(page, {
        prototypeDevice: width < 200 ? { type: 'CUSTOM', size: { x: 200, y: 200 } } : undefined,
      }),
    )
    // A grid of 8 × 7 = 56 places. The rows hit the bar (y 5), the space just below it (23), the
    // faces (40), the card (95), the area into which its child would stick out (130) and the badge
    // (170).
    const places = [5, 25, 45, 75, 95, 115, 155, 185].flatMap((x) =>
      [5, 23, 40, 70, 95, 130, 170].map((y): [number, number] => [x, y]),
    )
    play.player.start({ node: '1:1' })
    play.key(A)
    // Taken after key A, so the overlays that the case needs are already part of the old scene.
    const old = play.frame(...places)
    play.key(B)
    expect(play.frame(...places)).toEqual(old)
    // 319.9 of 320 ms is a progress of about 0.9997. That is close enough to the end for equal
    // colours, but the transition is still running, as the check below confirms. Waiting for the
    // full 320 ms would compare the finished scene with itself.
    play.wait(319.9)
    const last = play.frame(...places)
    expect(play.run.sceneTransition.isMoving).toBe(true)
    play.wait(50)
    expect(last).toEqual(play.frame(...places))
  })
})

// Overlay 2 covers 50 to 150 in both directions and overlay 3, in front of it, 90 to 110. Both
// swap to overlay 2, which is already open.
test('an open overlay stays unchanged when it is to replace itself or an overlay in front of it', () => {
  const opening = [createNavigationAction(2, 'OVERLAY'), createNavigationAction(3, 'OVERLAY')]
  const again = createNavigationAction(2, 'SWAP', linear('MOVE_FROM_BOTTOM'))
  const play = startTestPlayer(kit, [
    screen(1, white, [], { prototypeInteractions: [createInteraction('ON_CLICK', ...opening)] }),
    screen(2, red, [], { w: 100, h: 100, prototypeInteractions: going(again) }),
    screen(3, blue, [], { w: 20, h: 20, prototypeInteractions: going(again) }),
  ])
  play.player.start({})
  play.frame()
  play.click(5, 5)
  expect(play.frame([100, 100], [70, 70])).toEqual(['#0000ff', '#ff0000'])
  // Hits the small blue overlay. The red one behind must stay where it is while the blue one goes:
  // if it moved in from the bottom again, the place at 70, 70 would be uncovered half way.
  play.click(100, 100)
  play.wait(160)
  expect(play.frame([70, 70])).toEqual(['#ff0000'])
  play.wait(200)
  expect(play.frame([100, 100])).toEqual(['#ff0000'])
  // The blue overlay is gone, so this click hits the red one, which asks to be replaced by itself.
  // No transition may start.
  play.click(100, 100)
  expect(play.run.sceneTransition.isMoving).toBe(false)
  expect(play.frame([100, 100])).toEqual(['#ff0000'])
})

describe('smart animation', () => {
  const smart = linear('SMART_ANIMATE')

  // Half way, the ball has moved from x 0 to 50 and grown from 20 to 40 wide, so it spans 50 to
  // 90. The places at 47 and 93 lie just outside, and 70 shows the mix of red and blue. The layers
  // without a counterpart are at half opacity over white.
  test('moves, resizes and recolours layers with the same name, and fades others', () => {
    const play = startTestPlayer(kit, [
      screen(
        1,
        white,
        [
          { name: 'Ball', x: 0, y: 0, w: 20, h: 20, fillPaints: [red] },
          { name: 'Old', x: 0, y: 160, w: 20, h: 20, fillPaints: [red] },
        ],
        { prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)) },
      ),
      screen(2, white, [
        { name: 'Ball', x: 100, y: 0, w: 60, h: 20, fillPaints: [blue] },
        { name: 'New', x: 160, y: 160, w: 20, h: 20, fillPaints: [blue] },
      ]),
    ])
    play.player.start({})
    play.frame()
    play.click(100, 100)
    expect(play.frame([10, 10], [10, 170], [170, 170])).toEqual(['#ff0000', '#ff0000', '#ffffff'])
    play.wait(160)
    const [left, ball, right, old, fresh] = play.frame([47, 10], [70, 10], [93, 10], [10, 170], [170, 170])
    expect([left, right]).toEqual(['#ffffff', '#ffffff'])
    expect(ball).toMatch(/^#(7|8).00(7|8).$/)
    expect(old).toMatch(/^#ff(7|8).(7|8).$/)
    expect(fresh).toMatch(/^#(7|8).(7|8).ff$/)
    play.wait(200)
    expect(play.frame([10, 10], [130, 10], [10, 170])).toEqual(['#ffffff', '#0000ff', '#ffffff'])
  })

  // Photo exists on the old screen alone, and must fade out behind Logo, not in front of it. Other
  // fades inside a card of opacity 0.6, which turns blue over white into about #6565ff. The first
  // frame after the click would show either mistake: blue at y 10, or pure blue at y 120.
  test('a layer that was behind all others fades behind them, with the opacity of its frame', () => {
    const logo: Drawn = { name: 'Logo', w: 20, h: 20, fillPaints: [red] }
    const card = (...children: Drawn[]): Drawn => ({
      type: 'FRAME',
      name: 'Card',
      y: 100,
      w: 100,
      h: 50,
      opacity: 0.6,
      children,
    })
    const photo: Drawn = { name: 'Photo', w: 100, h: 50, fillPaints: [blue] }
    const play = startTestPlayer(kit, [
      screen(1, white, [photo, logo, card({ ...photo, name: 'Other' })], {
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)),
      }),
      screen(2, white, [logo, card()]),
    ])
    play.player.start({})
    const places = [10, 40, 120].map((y): [number, number] => [10, y])
    const before = play.frame(...places)
    expect(before).toEqual(['#ff0000', '#0000ff', '#6565ff'])
    play.click(150, 180)
    expect(play.frame(...places)).toEqual(before)
  })

  // The title changes from red to blue inside a card whose look is otherwise the same on both
  // screens. If the card were shown as a still picture because of its shadow, the sampled place
  // would keep a pure colour.
  test('also animates layers of a card with a shadow', () => {
    const card = (fill: typeof red): Drawn => ({
      type: 'FRAME',
      name: 'Card',
      w: 100,
      h: 100,
      frameMaskDisabled: true,
      fillPaints: [white],
      effects: [
        { type: 'DROP_SHADOW', color: { r: 0, g: 0, b: 0, a: 1 }, offset: { x: 0, y: 4 }, radius: 4 },
      ],
      children: [{ name: 'Title', x: 20, y: 20, w: 40, h: 40, fillPaints: [fill] }],
    })
    const play = startTestPlayer(kit, [
      screen(1, white, [card(red)], {
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)),
      }),
      screen(2, white, [card(blue)]),
    ])
    play.player.start({})
    play.frame()
    play.click(100, 100)
    play.frame()
    play.wait(160)
    expect(play.frame([40, 40])[0]).toMatch(/^#(7|8).00(7|8).$/)
  })

  // The shadow is shifted by 40 and has no blur, so x 120 shows it without the card, which ends at
  // x 100. The new card has no fill. In the second case the shadow of the dot spans x 40 to 60 and
  // can't be mistaken for that of the card.
  test.each([
    ['empty', []],
    [
      'see-through, with something in it',
      [{ type: 'FRAME', name: 'Dot', w: 20, h: 20, fillPaints: [white] }],
    ],
  ] as [string, Drawn[]][])('the shadow of a card that becomes %s fades with its fill', (_name, children) => {
    const black = { r: 0, g: 0, b: 0, a: 1 }
    const card = (...fillPaints: (typeof red)[]): Drawn => ({
      type: 'FRAME',
      name: 'Card',
      w: 100,
      h: 100,
      fillPaints,
      effects: [{ type: 'DROP_SHADOW', color: black, offset: { x: 40, y: 0 } }],
      children,
    })
    const play = startTestPlayer(kit, [
      screen(1, white, [card(red)], {
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)),
      }),
      screen(2, white, [card()]),
    ])
    play.player.start({})
    expect(play.frame([120, 50])).toEqual(['#000000'])
    play.click(50, 150)
    play.frame()
    play.wait(160)
    expect(play.frame([120, 50])[0]).toMatch(/^#(7|8).(7|8).(7|8).$/)
    play.wait(200)
    expect(play.frame([120, 50])).toEqual(['#ffffff'])
  })

  // The two layers share a name but not their characters. Half way, the row at y 80 must hold no
  // pure red, only paler shades: the old text has to fade instead of staying solid until the end.
  test('fades texts that are replaced by others', () => {
    const words = (characters: string): Drawn => ({
      type: 'TEXT',
      name: 'Words',
      w: 200,
      h: 200,
      fontName: { family: 'Inter', style: 'Bold', postscript: '' },
      fontSize: 150,
      textData: { characters },
      fillPaints: [red],
    })
    const play = startTestPlayer(kit, [
      screen(1, white, [words('I')], {
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)),
      }),
      screen(2, white, [words('.')]),
    ])
    const across = () => play.frame(...Array.from({ length: 100 }, (_, x): [number, number] => [x, 80]))
    play.player.start({})
    expect(across()).toContain('#ff0000')
    play.click(100, 100)
    play.frame()
    play.wait(160)
    const colors = across()
    expect(colors).not.toContain('#ff0000')
    expect(colors.some((color) => /^#ff(7|8).(7|8).$/.test(color))).toBe(true)
  })

  // After 30 of 320 ms the box has grown from 20 to about 37 wide. An old text stretched along
  // with it would colour almost twice as many pixels in the row.
  test('doesn’t stretch an old text to the width of a longer new one', () => {
    const words = (characters: string, w: number): Drawn => ({
      type: 'TEXT',
      name: 'Words',
      w,
      h: 60,
      fontName: { family: 'Inter', style: 'Bold', postscript: '' },
      fontSize: 50,
      textData: { characters },
      fillPaints: [red],
    })
    const play = startTestPlayer(kit, [
      screen(1, white, [words('I', 20)], {
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)),
      }),
      screen(2, white, [words('.', 200)]),
    ])
    // Counts what isn't white, so a letter that has begun to fade still counts in full width.
    const ink = () => {
      const row = play.frame(...Array.from({ length: 200 }, (_, x): [number, number] => [x, 25]))
      return row.filter((color) => color !== '#ffffff').length
    }
    play.player.start({})
    const wide = ink()
    play.click(100, 100)
    play.frame()
    play.wait(30)
    expect(ink()).toBe(wide)
  })

  // The screen is centred at 50 to 150, and the old layer reaches 50 below its lower edge. The
  // place at 52, 148 is inside the screen's square but about 25 from the centre of the corner's
  // arc, whose radius is 20.
  test('clips fading layers at the edges of their screen', () => {
    const size = { w: 100, h: 100, cornerRadius: 20 }
    const old = { name: 'Old', x: 0, y: 60, w: 100, h: 90, fillPaints: [red] }
    const play = startTestPlayer(kit, [
      screen(1, white, [old], {
        ...size,
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)),
      }),
      screen(2, white, [], size),
    ])
    play.player.start({})
    play.frame()
    play.click(100, 100)
    play.wait(160)
    // inside, beyond the lower edge, and outside of a rounded corner
    const [inside, ...outside] = play.frame([100, 130], [100, 170], [52, 148])
    expect(inside).toMatch(/^#ff(7|8).(7|8).$/)
    expect(outside).toEqual(['#1e1e1e', '#1e1e1e'])
  })

  // At 16 ms a frame falls exactly on the end of the transition, as 320 = 20 × 16. At 60 ms the
  // last step goes from 300 to 360 and jumps over it. Both must leave a clean picture.
  test.each([16, 60])('leaves nothing behind with a frame each %i ms', (frame) => {
    const card = (x: number): Drawn => ({
      name: 'Card',
      x,
      y: 40,
      w: 60,
      h: 60,
      fillPaints: [red],
      children: [{ name: 'Mark', x: 30, y: 30, w: 40, h: 20, fillPaints: [blue] }],
    })
    const play = startTestPlayer(kit, [
      screen(1, white, [card(0)], {
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)),
      }),
      screen(2, white, [card(120)], {
        prototypeInteractions: going(createNavigationAction(1, 'NAVIGATE', smart)),
      }),
    ])
    play.player.start({})
    play.frame()
    // The two screens lead to each other, so six visits go back and forth three times and would
    // also reveal leftovers that add up.
    for (let visit = 0; visit < 6; visit++) {
      play.click(100, 150)
      play.wait(500, frame)
      expect(play.run.sceneTransition.isMoving).toBe(false)
      // Once the transition is over, the shown pixels must equal the painted reference byte for
      // byte, without a tolerance.
      expect(Buffer.from(play.pixels()).equals(Buffer.from(play.painted()))).toBe(true)
    }
  })

  // The main component and its instance are different kinds of layer with different ids. Their
  // contents are in the same place, so when they are matched nothing in Tabs needs an animation,
  // and the ball is the one layer left. The instance's blend mode must not count as a change
  // either.
  test('matches layers of a component with those of its instance', () => {
    const label: Drawn = {
      type: 'TEXT',
      name: 'Label',
      x: 0,
      y: 0,
      w: 60,
      h: 20,
      textData: { characters: 'Home' },
    }
    const play = startTestPlayer(kit, [
      screen(
        1,
        white,
        [
          {
            type: 'SYMBOL',
            guid: guid(100),
            name: 'Tabs',
            w: 200,
            h: 40,
            children: [label, { name: 'Dot', x: 80, w: 20, h: 20, fillPaints: [red] }],
          },
          { name: 'Ball', x: 0, y: 100, w: 20, h: 20, fillPaints: [red] },
        ],
        { prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)) },
      ),
      screen(2, white, [
        {
          type: 'INSTANCE',
          guid: guid(101),
          name: 'Tabs',
          w: 200,
          h: 40,
          blendMode: 'PASS_THROUGH',
          symbolData: { symbolID: guid(100) },
        },
        { name: 'Ball', x: 100, y: 100, w: 20, h: 20, fillPaints: [red] },
      ]),
    ])
    play.player.start({})
    play.frame()
    play.click(100, 150)
    play.frame()
    expect([...play.run.layerAnimations.layersWithAnimations()].map((layer) => layer.get('name'))).toEqual([
      'Ball',
    ])
  })

  // The way back starts at x 80, where the ball was when the click came, and takes the full 320
  // ms. After 160 ms the ball is therefore at x 40 to 60. Starting from the end position 160
  // instead would put it at 80 to 100, and the place at 90 would still be red.
  test('continues from the current state when it is interrupted', () => {
    const ball = (x: number): Drawn => ({ name: 'Ball', x, y: 0, w: 20, h: 20, fillPaints: [red] })
    const play = startTestPlayer(kit, [
      screen(1, white, [ball(0)], {
        prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)),
      }),
      screen(2, white, [ball(160)], { prototypeInteractions: going({ connectionType: 'BACK', ...smart }) }),
    ])
    play.player.start({})
    play.frame()
    play.click(100, 100)
    play.frame()
    play.wait(160)
    expect(play.frame([90, 10])).toEqual(['#ff0000'])
    play.click(100, 100)
    expect(play.frame([90, 10])).toEqual(['#ff0000'])
    play.wait(160)
    expect(play.frame([50, 10], [90, 10])).toEqual(['#ff0000', '#ffffff'])
  })
})

// The mask moves from y 0 to 100 over a photo that stays in place, so half way it reveals y 50 to
// 90. Its own blue fill must not show.
test.each(['ALPHA', 'OUTLINE'] as const)('a mask (%s) is applied at its scrolled position', (maskType) => {
  const photo: Drawn = { name: 'Photo', w: 200, h: 1000, fillPaints: [red] }
  const cut = (y: number): Drawn[] => [
    { name: 'Mask', mask: true, maskType, x: 0, y, w: 200, h: 40, fillPaints: [blue] },
    photo,
  ]
  const smart = linear('SMART_ANIMATE')
  const play = startTestPlayer(kit, [
    screen(1, white, cut(0), { prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)) }),
    screen(2, white, cut(100), { h: 1000 }),
  ])
  play.player.start({})
  play.frame()
  play.click(100, 100)
  play.frame()
  play.wait(160)
  expect(play.frame([100, 40], [100, 60], [100, 80], [100, 110])).toEqual([
    '#ffffff',
    '#ff0000',
    '#ff0000',
    '#ffffff',
  ])
  play.wait(200)
  // Scrolling by 50 moves the mask from y 100 to 50, the same place that it had half way through
  // the animation. The same four colours are therefore expected, now with the mask at rest.
  play.wheel(100, 100, 50)
  expect(play.frame([100, 40], [100, 60], [100, 80], [100, 110])).toEqual([
    '#ffffff',
    '#ff0000',
    '#ff0000',
    '#ffffff',
  ])
})

// The logo goes straight from x 0 to 80 and is at 40 to 60 half way. Carried along by the new
// screen it would be at 180 to 200, so blue at x 190 shows that it isn't painted there a second
// time.
test('a layer that exists on both screens moves on its own during a push transition', () => {
  const header = (x: number): Drawn => ({
    name: 'Logo',
    x,
    y: 0,
    w: 20,
    h: 20,
    fillPaints: [solidPaint(0, 1, 0)],
  })
  const push = { ...linear('PUSH_FROM_RIGHT'), transitionShouldSmartAnimate: true }
  const play = startTestPlayer(kit, [
    screen(1, red, [header(0)], {
      prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', push)),
    }),
    screen(2, blue, [header(80)]),
  ])
  play.player.start({})
  play.frame()
  play.click(100, 100)
  play.frame()
  play.wait(160)
  expect(play.frame([10, 10], [50, 10], [90, 10], [110, 10], [190, 10])).toEqual([
    '#ff0000',
    '#00ff00',
    '#ff0000',
    '#0000ff',
    '#0000ff',
  ])
  play.wait(200)
  expect(play.frame([50, 10], [90, 10])).toEqual(['#0000ff', '#00ff00'])
})

// The hero spans the full width and moves down from y 0 to 20, so half way it covers y 10 to 50.
// The old title is then at x 0 to 100 and the new one at 100 to 200, and both have to be painted
// over the hero even though it is lifted out of their screens.
test('layers in front of one that moves on its own stay in front during the transition', () => {
  const green = solidPaint(0, 1, 0)
  const push = { ...linear('PUSH_FROM_RIGHT'), transitionShouldSmartAnimate: true }
  const play = startTestPlayer(kit, [
    screen(
      1,
      red,
      [
        { name: 'Hero', x: 0, y: 0, w: 200, h: 40, fillPaints: [green] },
        { name: 'Old title', x: 100, y: 20, w: 100, h: 20, fillPaints: [blue] },
      ],
      { prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', push)) },
    ),
    screen(2, blue, [
      { name: 'Hero', x: 0, y: 20, w: 200, h: 40, fillPaints: [green] },
      { name: 'Title', x: 0, y: 30, w: 100, h: 10, fillPaints: [solidPaint(0, 0, 0)] },
    ]),
  ])
  play.player.start({})
  play.frame()
  play.click(100, 100)
  play.frame()
  expect(play.frame([50, 30], [150, 30])).toEqual(['#00ff00', '#0000ff'])
  play.wait(160)
  // half way, each title has moved by half of the screen's width
  expect(play.frame([50, 25], [50, 45], [150, 35], [150, 45])).toEqual([
    '#0000ff',
    '#00ff00',
    '#000000',
    '#00ff00',
  ])
})

test.each<[string, Drawn, ...Drawn[]]>([
  ['in a frame with a layer blur', { effects: [{ type: 'FOREGROUND_BLUR', radius: 20 }] }],
  [
    'in a frame with a shadow of its layers',
    {
      fillPaints: [],
      effects: [
        { type: 'DROP_SHADOW', offset: { x: 40, y: 0 }, radius: 4, color: { r: 0, g: 0, b: 0, a: 1 } },
      ],
    },
  ],
  [
    'under glass',
    {},
    {
      name: 'Bar',
      x: 0,
      y: 62,
      w: 200,
      h: 30,
      fillPaints: [solidPaint(1, 1, 1, 0.1)],
      effects: [{ type: 'BACKGROUND_BLUR', radius: 30 }],
    },
  ],
])('a layer on its way leaves no traces %s', (_, more, ...over) => {
  const smart = linear('SMART_ANIMATE')
  // The dot moves from x 20 to 120. `more` is spread last, so the shadow case can replace the
  // white fill with none; the shadow is then cast by the dot instead of the frame.
  const around = (x: number): Drawn => ({
    type: 'FRAME',
    name: 'Around',
    w: 200,
    h: 100,
    fillPaints: [white],
    children: [{ name: 'Dot', x, y: 40, w: 20, h: 20, fillPaints: [red] }],
    ...more,
  })
  const play = startTestPlayer(kit, [
    screen(1, white, [around(20), ...over], {
      prototypeInteractions: going(createNavigationAction(2, 'NAVIGATE', smart)),
    }),
    screen(2, white, [around(120), ...over]),
  ])
  play.player.start({})
  play.frame()
  play.click(100, 150)
  // 24 steps of 16 ms make 384 ms, so the loop covers the whole transition and a few frames after
  // it.
  for (let i = 0; i < 24; i++) {
    const [shown, painted] = [play.pixels(), play.painted()]
    // Compares the colour bytes one by one. Differences of up to 8 are tolerated in blurred areas,
    // while a trace of the dot at an earlier position would differ by more.
    const differ = shown.filter((value, i) => Math.abs(value - painted[i]!) > 8).length
    expect(differ, `frame ${i}`).toBe(0)
    play.wait(16)
  }
})
