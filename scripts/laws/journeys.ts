/*
 * Generates random prototypes with random input steps, runs each one in the player and in a
 * `PrototypeModel` side by side, and throws a `Fault` when they differ. A case is plain data:
 * `openInPlayer` turns its prototype into document bytes and starts a test player, while the model
 * reads the same data directly. After a step both clocks advance by the same time, then the ids of
 * the visible screens are compared, and after them a grid of pixels. The generator and the
 * conversion share fixed ids: plain screens are 1:1 to 3:1, overlays 4:1 to 6:1, and the component
 * with states uses the prefix 9.
 */
import { layer, testEngine } from '../../engine/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { startTestPlayer } from '../../engine/player/fixture.ts'
import type { EngineNodeChange, PrototypeAction, PrototypeEvent } from '../../src/shared/schema/index.ts'
import { Fault, type PropertyTest } from './law.ts'
import {
  CANVAS,
  DELAY_MS,
  type Link,
  type LinkAction,
  OVERLAY_POSITION_NAMES,
  type Part,
  type Prototype,
  PrototypeModel,
  type Screen,
  type ScrollDirection,
  TONE_BY_MODE,
  toneOf,
} from './prototype-model.ts'
import { type Action, createPrototypeDocument, VARIABLES } from './random-prototypes.ts'

type Key = Parameters<PrototypeModel['pressKey']>[0]
/**
 * `wait` sends no input of its own. It only adds another rest period, because `checkCase` lets
 * time pass after every kind of step.
 */
type Step =
  | { does: 'click' | 'move'; x: number; y: number }
  | { does: 'wheel'; x: number; y: number; dx: number; dy: number }
  | { does: 'key'; key: Key }
  | { does: 'wait' }

/**
 * The prototype's fields lie beside `steps` at the top level because `playSeed` shortens only
 * arrays found there. So screens, parts, links and steps can each lose entries, while `device` and
 * `zoom` stay as generated.
 */
interface Case extends Prototype {
  steps: Step[]
}

/**
 * Links that listen to a key use only A, see `EVENTS`. The other keys test what the player does by
 * itself.
 */
const KEYS: Record<Key, number> = { A: 65, R: 82, Escape: 27, Right: 39, Left: 37 }
/**
 * Must stay well below `REST_MS`, so that a transition has ended before pixels are compared; a
 * half-finished dissolve would show blended colours.
 */
const MOVE_MS = 200
const REST_MS = 1000

// ---------------------------------------------------------------- random prototypes

const CELL = 60
const randomScrollDirection = (d: Dice) =>
  d.of<ScrollDirection>(['VERTICAL', 'VERTICAL', 'HORIZONTAL', 'BOTH'])

/**
 * Makes six screens, then their parts, then links between them. The first three screens are plain
 * and the last three are overlays; `randomAction` relies on this split when it picks targets.
 */
function randomPrototype(d: Dice): Prototype {
  const device = d.is(0.3) ? { w: 360, h: d.of([240, 300]) } : null
  const screens = Array.from({ length: 6 }, (_, i): Screen => {
    const id = `${i + 1}:1`
    const scrolls = d.is(0.3) ? randomScrollDirection(d) : undefined
    // On a device, plain screens take its width of 360. Otherwise a third of them are 720 wide.
    if (i < 3) return { id, w: device ? 360 : d.of([360, 360, 720]), h: d.of([240, 300, 600, 900]), scrolls }
    const place = d.is(0.3) ? 'MANUAL' : d.of(OVERLAY_POSITION_NAMES)
    const overlay = { place, closes: d.is(0.5), dims: d.is(0.3) }
    return { id, w: d.of([120, 180, 240]), h: d.of([60, 180, 240, 480]), scrolls, overlay }
  })
  const parts = screens.flatMap((screen, i) => randomScreenParts(d, screen, i + 1))
  // Only boxes, lists and screens may carry a link. Switches and buttons are left out, since their
  // component has interactions of its own.
  const places = [...parts.filter(({ kind }) => kind === 'box' || kind === 'list'), ...screens].map(
    ({ id }) => id,
  )
  // The length is an upper limit: links drawn for a switch or a button are filtered out at the
  // end.
  const links = Array.from({ length: d.int(6, 24) }, (): Link => {
    const on = d.of<Link['on']>(['click', 'click', 'click', 'click', 'key', 'time'])
    const deeds = Array.from({ length: d.of([1, 1, 1, 2, 3]) }, () => randomAction(d, parts))
    // Timers sit only on screens. For other events, boxes and lists occur twice in the choice,
    // once in `parts` and once in `places`, so they are picked more often than screens.
    return { of: d.of(on === 'time' ? screens : [...parts, ...places.map((id) => ({ id }))]).id, on, deeds }
  }).filter(({ of }) => places.includes(of))
  return { screens, parts, links, device, zoom: d.of(['ACTUAL', 'ACTUAL', 'FIT_WIDTH', 'FIT']) }
}

/**
 * Places parts on a grid of 60 px cells so that those directly on the screen don't overlap, apart
 * from the fixed bar. `sessionId` is the number before the colon in the part ids and equals that
 * of the screen.
 */
function randomScreenParts(d: Dice, screen: Screen, sessionId: number): Part[] {
  const parts: Part[] = []
  // Counts the cells along one side. A scrolling screen gets three more, so that parts can lie
  // beyond its edge: a height of 240 gives 4 cells, or 7 if it scrolls.
  const reach = (length: number) => Math.ceil(length / CELL) + (screen.scrolls ? 3 : 0)
  const cells = new Set<string>()
  // Reserves a block of cells and returns its position in pixels, or null if the block is partly
  // taken or has a negative coordinate. Nothing is reserved on failure.
  const place = (most: [number, number], size: [number, number]) => {
    const [x, y] = [d.int(0, most[0] - size[0]), d.int(0, most[1] - size[1])]
    // Lists the cells of the block row by row. A block of 2 by 2 at column 3, row 1 gives "3 1",
    // "4 1", "3 2" and "4 2".
    const taken = Array.from(
      { length: size[0] * size[1] },
      (_, i) => `${x + (i % size[0])} ${y + Math.floor(i / size[0])}`,
    )
    if (x < 0 || y < 0 || taken.some((cell) => cells.has(cell))) return null
    for (const cell of taken) cells.add(cell)
    return { x: x * CELL, y: y * CELL }
  }
  // Numbers start at 2 because the screen itself has 1. The id comes from the current length of
  // `parts`, so each part must be pushed before the next id is made.
  const id = () => `${sessionId}:${parts.length + 2}`
  for (let i = d.int(2, 9); i > 0; i--) {
    const kind = d.of<Part['kind']>(['box', 'box', 'box', 'list', 'switch', 'button'])
    const size = kind === 'list' ? 2 : 1
    const at = place([reach(screen.w), reach(screen.h)], [size, size])
    // A part that finds no room is dropped, not tried again, so a screen may have fewer parts than
    // were drawn.
    if (!at) continue
    const own = { id: id(), in: screen.id, kind, ...at, w: size * CELL, h: size * CELL }
    parts.push(
      kind === 'list'
        ? { ...own, scrolls: randomScrollDirection(d) }
        : { ...own, ...maybeBoundProperty(d, kind) },
    )
    if (kind !== 'list') continue
    // Each child has its own row, so children can't overlap. They can reach 240 px across and
    // down, while the list measures 120 px, which gives it something to scroll. Their positions
    // are relative to the list and take no cells of the screen.
    for (let each = d.int(1, 4), row = 0; each > 0; each--, row++)
      parts.push({
        id: id(),
        in: own.id,
        kind: d.of(['box', 'box', 'switch', 'button']),
        x: d.int(0, 3) * CELL,
        y: row * CELL,
        w: CELL,
        h: CELL,
      })
  }
  // A fixed bar at an edge of the screen, above all other parts.
  if (d.is(0.4)) {
    const fixed = d.of(['start', 'end'] as const)
    // The bar sits in the top left or the bottom right corner. It ignores the reserved cells and
    // may cover other parts, so it must be pushed last to get the highest position.
    const at = fixed === 'end' ? { x: screen.w - CELL, y: screen.h - 30 } : { x: 0, y: 0 }
    parts.push({ id: id(), in: screen.id, kind: 'box', ...at, w: CELL, h: 30, fixed })
  }
  return parts
}

const maybeBoundProperty = (d: Dice, kind: Part['kind']): Partial<Part> =>
  kind === 'box' && d.is(0.3) ? { takes: d.of(['width', 'visible', 'color']) } : {}

/**
 * Draws one action, which for `if` contains two more. Screen and overlay ids are drawn from fixed
 * ranges that match `randomPrototype`.
 */
function randomAction(d: Dice, parts: readonly Part[]): LinkAction {
  const ms = d.of([0, 0, MOVE_MS])
  const screen = `${d.int(1, 3)}:1`
  const overlay = `${d.int(4, 6)}:1`
  const go = (): LinkAction => ({
    does: 'go',
    to: screen,
    ms,
    preserves: d.is(0.15),
    resets: d.is(0.15),
    renews: d.is(0.15),
  })
  const open = (): LinkAction => ({
    does: d.of(['open', 'open', 'swap']),
    to: overlay,
    ms,
    x: d.int(-2, 4) * 30,
    y: d.int(-2, 4) * 30,
  })
  // The choices are functions, and only the drawn one is called. With plain values, building the
  // list would call `randomAction` without end. `if` is one of 14 entries and adds two actions, so
  // the nesting soon stops.
  return d.of<() => LinkAction>([
    ...[go, go, go, open, open, open],
    () => ({ does: d.of(['back', 'back', 'close']), ms }),
    () => ({ does: 'scroll', to: d.of(parts)?.id ?? '' }),
    () => ({ does: 'width', value: d.of([10, 50]) }),
    () => ({ does: 'widen', value: d.of([10, -10]) }),
    () => ({ does: 'visible', value: d.is(0.5) }),
    () => ({ does: 'color', value: d.int(0, 1) }),
    () => ({ does: 'mode', second: d.is(0.6) }),
    () => ({
      does: 'if',
      above: d.of([15, 30, 45]),
      then: randomAction(d, parts),
      otherwise: randomAction(d, parts),
    }),
  ])()
}

// ---------------------------------------------------------------- converting the model to a document

const colorOf = (tone: number) =>
  VARIABLES.Tone.values[TONE_BY_MODE.indexOf(tone)] ?? {
    r: ((tone * 7) % 16) / 15,
    g: (Math.floor(tone / 16) % 16) / 15,
    b: ((tone * 3) % 5) / 8 + 0.25,
    a: 1,
  }
const solidFill = (tone: number) => ({
  fillPaints: [{ type: 'SOLID', color: colorOf(tone), opacity: 1, visible: true }],
})
const transformAt = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })

/**
 * Turns screens, the component and parts into layers. The character code of the position grows
 * with the index, so later parts lie above earlier ones, as in the order of `parts`. Screens stand
 * 900 apart, more than the widest of 720.
 */
function createPrototypeLayers({ screens, parts }: Prototype): EngineNodeChange[] {
  // Reducing a case can remove a screen or list but leave its parts. Parts whose parent isn't in
  // this list get no layer.
  const places = [
    ...screens.map(({ id }) => id),
    ...parts.filter(({ kind }) => kind === 'list').map(({ id }) => id),
  ]
  return [
    ...screens.map(({ id, w, h, scrolls, overlay }, i) =>
      layer(id, '0:1', String.fromCharCode(33 + i), {
        type: 'FRAME',
        name: id,
        transform: transformAt(i * 900, 0),
        size: { x: w, y: h },
        ...solidFill(toneOf(id)),
        ...(scrolls && { scrollDirection: scrolls }),
        ...(overlay && {
          overlayPositionType: overlay.place,
          overlayBackgroundInteraction: overlay.closes ? 'CLOSE_ON_CLICK_OUTSIDE' : 'NONE',
          ...(overlay.dims && {
            overlayBackgroundAppearance: {
              backgroundType: 'SOLID_COLOR',
              backgroundColor: { r: 0, g: 0, b: 0, a: 0.4 },
            },
          }),
        }),
      } as never),
    ),
    ...createSwitchComponent(),
    ...parts
      .filter((part) => places.includes(part.in))
      .map(({ id, in: parent, kind, x, y, w, h, scrolls, fixed }, i) =>
        layer(id, parent, String.fromCharCode(33 + i), {
          name: id,
          transform: transformAt(x, y),
          ...(kind === 'switch' || kind === 'button'
            ? { type: 'INSTANCE', symbolData: { symbolID: kind === 'switch' ? '9:1' : '9:4' } }
            : {
                type: kind === 'list' ? 'FRAME' : 'ROUNDED_RECTANGLE',
                size: { x: w, y: h },
                ...solidFill(toneOf(id)),
              }),
          ...(scrolls && { scrollDirection: scrolls }),
          ...(fixed && { scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME' }),
          ...(fixed === 'end' && { horizontalConstraint: 'MAX', verticalConstraint: 'MAX' }),
        } as never),
      ),
  ]
}

/**
 * Builds a state group with five states in different tones. `openInPlayer` links 1, 2 and 3 in a
 * ring for switches, and 4 to 5 on hover for buttons. The group lies above the row of screens.
 */
const createSwitchComponent = () => [
  layer('9:9', '0:1', '~', {
    type: 'FRAME',
    isStateGroup: true,
    name: 'Switch',
    size: { x: 300, y: 100 },
    transform: transformAt(0, -900),
  } as never),
  ...[1, 2, 3, 4, 5].map((state) =>
    layer(`9:${state}`, '9:9', `${state}`, {
      type: 'SYMBOL',
      name: `State=${state}`,
      size: { x: CELL, y: CELL },
      transform: transformAt(state * 80, 0),
      ...solidFill(239 + state),
    } as never),
  ),
]

/** Converts an action of the model to the form that `createPrototypeDocument` takes. */
function toDocumentAction(linkAction: LinkAction): Action {
  // The model counts in milliseconds and the document in seconds, so 200 becomes 0.2. Zero becomes
  // an instant transition.
  const more = (ms: number): PrototypeAction =>
    ms
      ? { transitionType: 'DISSOLVE', transitionDuration: ms / 1000 }
      : { transitionType: 'INSTANT_TRANSITION' }
  switch (linkAction.does) {
    case 'go':
      return {
        type: 'lead',
        kind: 'NAVIGATE',
        to: linkAction.to,
        more: {
          ...more(linkAction.ms),
          transitionPreserveScroll: linkAction.preserves,
          transitionResetScrollPosition: linkAction.resets,
          transitionResetInteractiveComponents: linkAction.renews,
        },
      }
    case 'open':
    case 'swap':
      return {
        type: 'lead',
        kind: linkAction.does === 'open' ? 'OVERLAY' : 'SWAP',
        to: linkAction.to,
        more: { ...more(linkAction.ms), overlayRelativePosition: { x: linkAction.x, y: linkAction.y } },
      }
    case 'back':
    case 'close':
      return { type: linkAction.does === 'back' ? 'BACK' : 'CLOSE', more: more(linkAction.ms) }
    case 'scroll':
      return { type: 'lead', kind: 'SCROLL_TO', to: linkAction.to, more: more(0) }
    case 'width':
      return { type: 'set', name: 'Count', value: linkAction.value }
    case 'widen':
      return { type: 'add', value: linkAction.value }
    case 'visible':
      return { type: 'set', name: 'Open', value: linkAction.value }
    case 'color':
      // The value 0 or 1 is an index into `TONE_BY_MODE`. `colorOf` turns the tone into a colour,
      // so the player and the pixel check use the same one.
      return { type: 'set', name: 'Tone', value: colorOf(TONE_BY_MODE[linkAction.value]!) }
    case 'mode':
      return { type: 'mode', second: linkAction.second }
    // Both branches are converted recursively, because an `if` may contain another.
    case 'if':
      return {
        type: 'if',
        above: linkAction.above,
        then: toDocumentAction(linkAction.then),
        otherwise: toDocumentAction(linkAction.otherwise),
      }
  }
}

const EVENTS: Record<Link['on'], PrototypeEvent> = {
  click: { interactionType: 'ON_CLICK' },
  key: { interactionType: 'ON_KEY_DOWN', keyTrigger: { keyCodes: [KEYS.A] } },
  time: { interactionType: 'AFTER_TIMEOUT', transitionTimeout: DELAY_MS / 1000 },
}
const TAKEN = {
  width: { name: 'Count', target: 'WIDTH' },
  visible: { name: 'Open', target: 'VISIBLE' },
  color: { name: 'Tone', target: 'fillPaints[0].color' },
} as const

/**
 * Writes the prototype to a document, loads it into a test engine and returns a player that hasn't
 * started yet. The caller starts it and must call `end`.
 */
function openInPlayer(prototype: Prototype) {
  const { parts, links, device, zoom } = prototype
  const change = [1, 2, 3].map((state) => ({
    ref: `9:${state}`,
    actions: [{ type: 'lead', kind: 'SWAP_STATE', to: `9:${(state % 3) + 1}`, more: {} } as const],
  }))
  const { bytes } = createPrototypeDocument({
    layers: createPrototypeLayers(prototype),
    bound: parts.flatMap(({ id, takes }) => (takes ? [{ ref: id, ...TAKEN[takes] }] : [])),
    links: [
      {
        ref: '9:4',
        event: { interactionType: 'ON_HOVER' },
        actions: [{ type: 'lead', kind: 'SWAP_STATE', to: '9:5', more: {} }],
      },
      ...change,
      ...links.map(({ of, on, deeds }) => ({
        ref: of,
        event: EVENTS[on],
        actions: deeds.map(toDocumentAction),
      })),
    ],
    device: device && { type: 'CUSTOM', size: { x: device.w, y: device.h } },
  })
  const { it, loadKiwi } = testEngine(undefined, 1, kit())
  loadKiwi(bytes)
  const play = startTestPlayer(kit(), it, CANVAS.w, CANVAS.h)
  // The random zoom applies only without a device; with one, the scale is null.
  play.player.options.scale = device ? null : zoom
  return play
}

// ---------------------------------------------------------------- comparing the player with the model

/**
 * Clicks, scrolls and types at random in a prototype. The player must show the same screens and colours as a simple
 * model.
 */
export const prototypeNavigation: PropertyTest<Case> = {
  generateCase(d) {
    const place = () => ({ x: d.int(10, CANVAS.w - 10), y: d.int(10, CANVAS.h - 10) })
    // Half of the 12 choices are clicks, because clicks follow most links.
    const steps = Array.from({ length: d.int(3, 14) }, () =>
      d.of<() => Step>([
        ...Array.from({ length: 6 }, () => (): Step => ({ does: 'click', ...place() })),
        () => ({ does: 'wheel', ...place(), dx: 0, dy: d.of([-90, 60, 150, 900]) }),
        () => ({ does: 'wheel', ...place(), dx: 0, dy: d.of([-90, 60, 150, 900]) }),
        () => ({ does: 'wheel', ...place(), dx: d.of([-90, 60, 150]), dy: 0 }),
        () => ({ does: 'key', key: d.of(Object.keys(KEYS) as Key[]) }),
        () => ({ does: 'move', ...place() }),
        () => ({ does: 'wait' }),
      ])(),
    )
    return { ...randomPrototype(d), steps }
  },
  checkCase({ steps, ...prototype }) {
    // Reducing may remove every screen. Such a case counts as passed, so `playSeed` keeps at least
    // one.
    if (!prototype.screens.length) return
    const play = openInPlayer(prototype)
    const model = new PrototypeModel(prototype)
    try {
      play.player.start({ node: prototype.screens[0]!.id })
      expectSameAsModel('The start', play, model)
      for (const step of steps) {
        // The label becomes part of the message and survives `kindOf`, so a fault after a click
        // and one after a wheel step count as different kinds.
        const what = step.does === 'key' ? `${step.key}` : step.does
        if (step.does === 'click') {
          play.click(step.x, step.y)
          model.click(step)
        } else if (step.does === 'move') {
          play.move(step.x, step.y)
          model.move(step)
        } else if (step.does === 'wheel') {
          // The player takes the vertical distance first, but the model takes a point with x and
          // y.
          play.wheel(step.x, step.y, step.dy, step.dx)
          model.wheel(step, { x: step.dx, y: step.dy })
        } else if (step.does === 'key') {
          play.key(KEYS[step.key])
          model.pressKey(step.key)
        }
        // Both sides must get the same amount of time, or timers would fire on one side only.
        play.wait(REST_MS, 100)
        model.advanceTime(REST_MS)
        // When the model can't tell what should show, the case ends without a fault and the
        // remaining steps are skipped.
        if (model.isUnsure) return
        expectSameAsModel(`After ${what}`, play, model)
      }
    } finally {
      // Runs after a fault too. Reducing repeats a case many times, and each run starts its own
      // player.
      play.end()
    }
  },
}

/**
 * Compares the ids first, because a wrong screen would also make many pixels wrong and hide the
 * simpler cause. The details in both messages follow a brace, where `kindOf` cuts them off, so
 * they don't affect whether two faults are equal.
 */
function expectSameAsModel(
  stepLabel: string,
  testPlayer: ReturnType<typeof startTestPlayer>,
  model: PrototypeModel,
) {
  const { screen, overlays } = testPlayer.run.state
  // The order of the overlays counts too, not just which ones are open.
  const shown = [screen, ...overlays.map(({ id }) => id)].join(' ')
  const wanted = [model.scene.screen, ...model.scene.overlays.map(({ id }) => id)].join(' ')
  if (shown !== wanted) throw new Fault(`${stepLabel} other screens show { ${shown}, not ${wanted}`)
  const pixels = testPlayer.pixels()
  const toneAt = model.createColorLookup()
  const wrong: string[] = []
  // Samples every 15th pixel in both directions, which is enough to notice a misplaced part of 60
  // by 30.
  for (let x = 7; x < CANVAS.w; x += 15)
    for (let y = 7; y < CANVAS.h; y += 15) {
      // Asks the model at the centre of the pixel and 2 px before and after it on the diagonal.
      // All three must agree on tone and dimming.
      const [first, ...others] = [-1.5, 0.5, 2.5].map((by) => toneAt({ x: x + by, y: y + by }))
      // Skip points outside all screens and points near an edge, where colours are blended.
      if (!first || others.some((each) => each?.tone !== first.tone || each.dims !== first.dims)) continue
      const { r, g, b } = colorOf(first.tone)
      const start = (y * CANVAS.w + x) * 4
      // Each dimmed backdrop is black at 0.4 and leaves 0.6 of the colour. A full channel of 255
      // becomes 153 under one and about 92 under two. A difference below 6 is allowed for rounding
      // and blending.
      const isSame = [r, g, b].every(
        (channel, i) => Math.abs(channel * 255 * 0.6 ** first.dims - pixels[start + i]!) < 6,
      )
      if (!isSame) wrong.push(`${x} ${y}`)
    }
  if (wrong.length)
    throw new Fault(
      `${stepLabel} another picture shows { ${wrong.length} places from ${wrong[0]} to ${wrong.at(-1)} on ${wanted}`,
    )
}
