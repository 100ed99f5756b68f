import { documentByChance, stepsByChance } from '../../engine/paint/chance/actions.ts'
import type { Dice } from '../../engine/paint/chance/layers.ts'
import { act, type Call, compare, open, type Play } from '../../engine/paint/chance/play.ts'
import { clock, Stage } from '../../engine/paint/chance/stage.ts'
import { Fault, type Law } from './law.ts'

/**
 * Builds the document, saves it and opens it in a new engine. Its nodes are then decoded only when needed, as in a file
 * from disk.
 */
function openSavedDocument(play: Play): Stage {
  const written = open(play)
  const bytes = written.call('encodeDocumentKiwi')
  written.end()
  clock.now = 1000
  const stage = new Stage()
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
export const canvas: Law<Play> = {
  caseOf(d) {
    const play: Play = { layers: documentByChance(d), steps: [], pace: d.of([0.01, 0.01, 0.3, 4]) }
    const scout = openSavedDocument(play)
    const count = d.of([4, 8, 16])
    try {
      while (play.steps.length < count)
        for (const calls of stepsByChance(d, scout)) {
          const step: Call[] = [['ids', 1000 + play.steps.length], ...calls, ...randomPause(d)]
          act(scout, step)
          play.steps.push(step)
        }
    } finally {
      scout.end()
    }
    return play
  },
  play(each) {
    const stage = openSavedDocument(each)
    try {
      for (const step of each.steps) act(stage, step)
      stage.paint()
      const fault = compare(stage, each.steps.length - 1)
      if (fault) throw new Fault(fault.what)
    } finally {
      stage.end()
    }
  },
}
