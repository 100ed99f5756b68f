import { testEngine } from '../../engine/fixture.ts'
import type { Layer } from '../../engine/layer.ts'
import { kit } from '../../engine/look/kit.ts'
import { performActions } from '../../engine/player/actions.ts'
import { bindEngineCalls, startTestPlayer } from '../../engine/player/fixture.ts'
import type { RunState } from '../../engine/player/run-state.ts'
import { PROTOTYPE_SESSION } from '../../engine/player/screens.ts'
import type { PresentOptions } from '../../engine/player/types.ts'
import { Fault, type PropertyTest } from './law.ts'
import {
  type Action,
  createPrototypeDocument,
  OVERLAYS,
  type Prototype,
  type PrototypeDocument,
  randomAction,
  randomPrototype,
  SCREENS,
  TRANSITION_MS,
  toPrototypeAction,
} from './random-prototypes.ts'

/** Width and height of the canvas in pixels. The viewport may be smaller. */
const SIDE = 400

type TestPlayer = ReturnType<typeof startTestPlayer>

type Step =
  /**
   * Runs an action on one of the visible layers. `at` is the layer's index, modulo their number. "hold" reverts the
   * action afterwards, as if it only lasted while the pointer was over the layer.
   */
  | { does: 'act' | 'hold'; at: number; action: Action }
  | { does: 'click'; x: number; y: number }
  | { does: 'wheel'; x: number; y: number; dx: number; dy: number }
  | { does: 'key'; code: number }
  | { does: 'size'; width: number; height: number }
  | { does: 'option'; options: Partial<PresentOptions> }

interface Case extends Prototype {
  steps: Step[]
}

/**
 * Runs random input and actions in the prototype player. The player must then show the same as a document in which the
 * variables, modes and variants have been set directly. Every transition must begin with the previous image and end
 * with the new one.
 */
export const playerRendering: PropertyTest<Case> = {
  generateCase(d) {
    const prototype = randomPrototype(d)
    const place = () => ({ x: d.int(0, 360), y: d.int(0, 300) })
    const act = (): Step => ({ does: 'act', at: d.int(0, 99), action: randomAction(d) })
    const steps = Array.from({ length: d.int(2, 16) }, () =>
      d.of<() => Step>([
        ...[act, act, act],
        () => ({ does: 'hold', at: d.int(0, 99), action: randomAction(d) }),
        () => ({ does: 'click', ...place() }),
        () => ({ does: 'wheel', ...place(), dx: d.of([0, 0, 60]), dy: d.of([-80, 30, 120, 900]) }),
        // Escape, Page down, End, Home, right, left and R.
        () => ({ does: 'key', code: d.of([27, 34, 35, 36, 39, 37, 82]) }),
        () => ({ does: 'size', width: d.int(200, 400), height: d.int(150, 400) }),
        () => ({
          does: 'option',
          options: d.of<Partial<PresentOptions>>([
            { scale: d.of(['ACTUAL', 'FIT', 'FIT_WIDTH', 'FILL', 'RESPONSIVE']) },
            { responsive: d.is(0.5) },
            { bars: { top: d.of([0, 44]), bottom: d.of([0, 34, 80]), under: d.is(0.5) } },
            { ignoreDevice: d.is(0.5) },
          ]),
        }),
      ])(),
    )
    return { ...prototype, steps }
  },
  checkCase({ steps, ...prototype }) {
    const opened = createPrototypeDocument(prototype)
    const play = openInPlayer(opened.bytes)
    let drawn: TestPlayer | null = null
    try {
      if (play.player.start({ node: SCREENS[0] })) return
      for (const step of steps) runAndCheckStep(play, step, opened)
      play.wait(1000)
      const picture = play.painted()
      expectSameImage('kept pixels', play.pixels(), picture)
      drawn = recreateStateInNewPlayer(play, opened)
      if (drawn) expectSameImage('drawn by hand', drawn.painted(), picture)
    } finally {
      play.end()
      drawn?.end()
    }
  },
}

function openInPlayer(documentBytes: Uint8Array): TestPlayer {
  const { it, loadKiwi } = testEngine(undefined, 1, kit())
  loadKiwi(documentBytes)
  const play = startTestPlayer(kit(), it, SIDE, SIDE)
  resize(play, 360, 300)
  return play
}

function resize({ it }: TestPlayer, width: number, height: number) {
  it.viewport = { width, height, ratio: 1, pixelWidth: width, pixelHeight: height }
}

const withDescendants = (layer: Layer): Layer[] => [layer, ...layer.children.flatMap(withDescendants)]

function runAndCheckStep(testPlayer: TestPlayer, step: Step, opened: PrototypeDocument) {
  const { it, run } = testPlayer
  switch (step.does) {
    case 'act':
    case 'hold': {
      const { action } = step
      const lead = action.type === 'lead' ? action : null
      const all = run.visibleScreens.flatMap(({ node }) => withDescendants(node))
      const instances = all.filter(({ node }) => node.type === 'INSTANCE')
      const layers = lead?.kind === 'SWAP_STATE' && instances.length ? instances : all
      const source = layers[step.at % layers.length]!
      const does = (undo: (() => void)[] | null) =>
        performActions(run, source, [toPrototypeAction(action, opened)], undo)
      const what = JSON.stringify(lead ? [lead.kind, lead.more.transitionType] : action.type).replace(
        /\W/g,
        ' ',
      )
      if (step.does === 'act') return runAndCheckTransition(testPlayer, what, () => does(null))
      // Skip navigation to the current screen: it may reset scrolling or components, which isn't reverted.
      if (lead?.to === run.state.screen) return
      const undo: (() => void)[] = []
      const before = runAndCheckTransition(testPlayer, `held ${what}`, () => does(undo))
      runAndCheckTransition(testPlayer, `let go ${what}`, () => {
        for (const each of undo.reverse()) each()
      })
      testPlayer.wait(1000)
      return expectSameImage(`held and let go ${what}`, testPlayer.painted(), before)
    }
    case 'click':
      return runAndCheckTransition(testPlayer, 'click', () => testPlayer.click(step.x, step.y))
    case 'wheel':
      return testPlayer.wheel(step.x, step.y, step.dy, step.dx)
    case 'key':
      return runAndCheckTransition(testPlayer, 'key', () => testPlayer.key(step.code))
    case 'size':
      return resize(testPlayer, step.width, step.height)
    case 'option':
      return bindEngineCalls(it).presentSetOptions(step.options)
  }
}

/**
 * Runs an action and checks that its transition starts with the previous image and ends with the final one. Returns the
 * previous image.
 */
function runAndCheckTransition(
  testPlayer: TestPlayer,
  actionName: string,
  runAction: () => void,
): Uint8Array {
  testPlayer.wait(1000)
  const before = testPlayer.painted()
  runAction()
  if (!testPlayer.run.sceneTransition.isMoving) return before
  expectSameImage(`start of ${actionName}`, testPlayer.pixels(), before)
  testPlayer.wait(TRANSITION_MS - 1, TRANSITION_MS)
  const late = testPlayer.pixels()
  testPlayer.wait(100)
  expectSameImage(`end of ${actionName}`, late, testPlayer.pixels())
  return before
}

/**
 * Creates the player to compare with. Opens the same screen, but with the variables, modes and variants set in the
 * document itself. Returns null if a main component itself is shown.
 */
function recreateStateInNewPlayer(
  { it, player }: TestPlayer,
  { bytes, modes }: PrototypeDocument,
): TestPlayer | null {
  const kept = bindEngineCalls(it).presentSave()!
  const state = JSON.parse(kept) as RunState
  const variants = Object.values(state.designs).flatMap(({ states }) => Object.entries(states))
  if (kept.includes(`${PROTOTYPE_SESSION}`)) return null
  const hand = testEngine(undefined, 1, kit())
  hand.loadKiwi(bytes)
  for (const [variable, value] of Object.entries(state.variables))
    for (const mode of modes) hand.runCommand('SET_VARIABLE_VALUE', { variable, mode, value })
  for (const [collection, mode] of Object.entries(state.modes))
    for (const ref of [...SCREENS, ...OVERLAYS])
      hand.runCommand('SET_VARIABLE_MODE', { refs: [ref], collection, mode })
  for (const [ref, main] of variants) hand.runCommand('SWAP_INSTANCE', { refs: [ref], main })
  for (const design of Object.values(state.designs)) design.states = {}
  const play = openInPlayer(hand.encodeDocumentKiwi()!)
  play.it.viewport = it.viewport
  Object.assign(play.player.options, player.options)
  play.player.deviceViewOffset = player.deviceViewOffset
  play.player.start({ node: SCREENS[0] })
  bindEngineCalls(play.it).presentRestore(JSON.stringify({ ...state, variables: {}, modes: {} }))
  return play
}

/**
 * Throws if two images differ. Compares the average colours of 5 × 5 pixel squares, because edges are smoothed
 * differently from frame to frame.
 */
function expectSameImage(faultPrefix: string, a: Uint8Array, b: Uint8Array) {
  const side = 5
  const found: string[] = []
  for (let x = 0; x < SIDE; x += side)
    for (let y = 0; y < SIDE; y += side) {
      const sum = [0, 0, 0]
      for (let i = 0; i < side * side; i++) {
        const at = ((y + Math.floor(i / side)) * SIDE + x + (i % side)) * 4
        for (const channel of [0, 1, 2]) sum[channel]! += a[at + channel]! - b[at + channel]!
      }
      if (sum.some((each) => Math.abs(each) > 60 * side * side)) found.push(`${x} ${y}`)
    }
  if (found.length > 4)
    throw new Fault(`${faultPrefix}: ${found.length} squares from ${found[0]} to ${found.at(-1)}`)
}
