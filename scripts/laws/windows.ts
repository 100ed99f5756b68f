import type { Box } from '../../engine/layer.ts'
import { createRandomDocument, createRandomSteps } from '../../engine/paint/random-tests/actions.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import {
  type Call,
  describePixelDifference,
  openStage,
  type Play,
  performCalls,
} from '../../engine/paint/random-tests/play.ts'
import { clock, HEIGHT, TestStage, WIDTH } from '../../engine/paint/random-tests/stage.ts'
import { randomPause } from './canvas.ts'
import { Fault, type PropertyTest } from './law.ts'
import { randomCommand } from './random-command.ts'

interface Case extends Play {
  /** What the other window does after each step: camera moves and pauses. */
  glances: Call[][]
  /** Further camera positions at which the two windows are compared in the end. */
  places: Camera[]
}

type Camera = Record<'x' | 'y' | 'zoom', number>

/** Calls that aren't part of the document, so the test has to make them in both windows. */
const UNSYNCED_CALLS = new Set(['blurComes', 'pictureFails'])

const randomZoom = (d: Dice) => d.of([0.1, 0.5, 1, 1, 1.25, 2, 6])
const randomCameraCall = (d: Dice): Call => [
  'setCamera',
  { x: d.int(-200, 300), y: d.int(-200, 200), zoom: randomZoom(d) },
]

/**
 * Returns a camera position with a random layer in the middle of the canvas. Returns an empty list if the page has no
 * layers.
 */
function cameraAtRandomLayer(d: Dice, stage: TestStage): Camera[] {
  const { shownPage } = stage.it
  const box = stage.call('pageBox', [d.of(shownPage?.nodes ?? [])?.key ?? '']) as Box | null
  if (!box) return []
  const zoom = randomZoom(d)
  const x = Math.round(WIDTH / 2 - (box.x + box.width / 2) * zoom)
  const y = Math.round(HEIGHT / 2 - (box.y + box.height / 2) * zoom)
  return [{ x, y, zoom }]
}

/** Returns a list that collects the engine's document changes, in the order in which the other window receives them. */
function recordDocumentChanges({ it }: TestStage): Uint8Array[] {
  const heard: Uint8Array[] = []
  const take = it.takeEvents.bind(it)
  it.takeEvents = () => {
    const events = take()
    for (const event of events)
      if (event.type === 'DOCUMENT_CHANGED' || event.type === 'PEER_CHANGED') heard.push(event.bytes)
    return events
  }
  return heard
}

function openInTwoWindows(testCase: Play): TestStage[] {
  const written = openStage(testCase)
  const bytes = written.call('encodeDocumentKiwi')
  written.end()
  clock.now = 1000
  return [0, 1].map(() => {
    const stage = new TestStage()
    stage.call('loadKiwi', bytes, { page: '0:1' })
    return stage
  })
}

/**
 * Edits a file in one window while another window shows it. In the end, both windows must draw the same pixels, no
 * matter how their cameras moved during the edits.
 */
export const windowSync: PropertyTest<Case> = {
  generateCase(d) {
    const pace = d.of([0.01, 0.01, 0.3])
    const play: Case = { layers: createRandomDocument(d, [6, 14]), steps: [], glances: [], places: [], pace }
    const [scout, other] = openInTwoWindows(play) as [TestStage, TestStage]
    other.end()
    const count = d.of([2, 4, 8])
    try {
      while (play.steps.length < count) {
        const steps = d.is(0.3) ? [[randomCommand(d, scout)]] : createRandomSteps(d, scout)
        for (const calls of steps) {
          const step: Call[] = [['ids', 1000 + play.steps.length], ...calls]
          performCalls(scout, step)
          play.steps.push([...step, ...randomPause(d)])
          play.glances.push([...(d.is(0.4) ? [randomCameraCall(d)] : []), ...randomPause(d)])
        }
      }
      play.places.push(...cameraAtRandomLayer(d, scout), ...cameraAtRandomLayer(d, scout))
    } finally {
      scout.end()
    }
    return play
  },
  checkCase(testCase) {
    const [own, other] = openInTwoWindows(testCase) as [TestStage, TestStage]
    try {
      const heard = recordDocumentChanges(own)
      for (const [at, step] of testCase.steps.entries()) {
        performCalls(own, step)
        performCalls(
          other,
          step.filter(([name]) => UNSYNCED_CALLS.has(name)),
        )
        for (const bytes of heard.splice(0)) other.call('applyChangesKiwi', bytes, 'peer')
        performCalls(other, testCase.glances[at] ?? [])
      }
      // Skip the comparison during a drag or while a text is being edited. Some of the changes are only written to the
      // document at the end.
      if (own.it.busy || own.it.focus) return
      const { theme, view, insets, shownPage, camera } = own.it
      if (shownPage && shownPage !== other.it.shownPage) other.call('setCurrentPage', shownPage.key)
      other.call('setTheme', theme)
      other.call('setViewOptions', view)
      other.call('setViewportInsets', ...insets)
      for (const place of [camera, other.it.camera, ...testCase.places]) {
        for (const stage of [own, other]) stage.call('setCamera', place)
        const where = describePixelDifference(
          own.pixelsAtRest(),
          other.pixelsAtRest(),
          own.it.visibleCanvasArea,
        )
        if (where) throw new Fault(`Two windows differ: ${where} at ${JSON.stringify(place)}`)
      }
    } finally {
      own.end()
      other.end()
    }
  },
}
