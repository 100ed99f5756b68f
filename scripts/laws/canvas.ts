import { createRandomDocument, createRandomSteps } from '../../engine/paint/random-tests/actions.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import {
  type Call,
  findFault,
  openStage,
  type Play,
  performCalls,
} from '../../engine/paint/random-tests/play.ts'
import { clock, TestStage } from '../../engine/paint/random-tests/stage.ts'
import { Fault, type PropertyTest } from './law.ts'

/**
 * Builds the document of a test case, saves it and opens it in a new engine. There, its nodes are decoded only when
 * they are needed, as in a file from disk.
 */
function saveAndReopenDocument(testCase: Play): TestStage {
  const written = openStage(testCase)
  const bytes = written.call('encodeDocumentKiwi')
  written.end()
  clock.now = 1000
  const stage = new TestStage()
  stage.call('loadKiwi', bytes, { page: '0:1' })
  return stage
}

/**
 * Returns a random pause between two steps, from none to more than half a second. Users don't wait until the canvas has
 * repainted.
 */
export const randomPause = (d: Dice): Call[] =>
  d.of<Call[]>([
    [],
    [['frames', 1]],
    [['frames', d.int(1, 3)]],
    [
      ['wait', 16],
      ['frames', 2],
    ],
    [['paint']],
    [['paint'], ['wait', 600], ['paint']],
    [['paint'], ['idle']],
  ])

/**
 * Runs random edits with random pauses. The canvas must then show the same as a new engine that paints the document
 * from scratch.
 */
export const incrementalPainting: PropertyTest<Play> = {
  generateCase(d) {
    const play: Play = { layers: createRandomDocument(d), steps: [], pace: d.of([0.01, 0.01, 0.3, 4]) }
    const scout = saveAndReopenDocument(play)
    const count = d.of([4, 8, 16])
    try {
      while (play.steps.length < count)
        for (const calls of createRandomSteps(d, scout)) {
          const step: Call[] = [['ids', 1000 + play.steps.length], ...calls, ...randomPause(d)]
          performCalls(scout, step)
          play.steps.push(step)
        }
    } finally {
      scout.end()
    }
    return play
  },
  checkCase(each) {
    const stage = saveAndReopenDocument(each)
    try {
      for (const step of each.steps) performCalls(stage, step)
      stage.paintUntilDone()
      const fault = findFault(stage, each.steps.length - 1)
      if (fault) throw new Fault(fault.what)
    } finally {
      stage.end()
    }
  },
}
