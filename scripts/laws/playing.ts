/*
 * Tests that jumping around in an animation gives the same layout as seeking directly. A random
 * design gets keyframes on random layers, and one engine then visits the drawn times in order,
 * carrying its state from jump to jump. At each stop its boxes are compared with those of a new
 * engine that loads the encoded document and seeks only once.
 */
import { type TestEngine, testEngine } from '../../engine/fixture.ts'
import type { PropertyTest } from './law.ts'
import {
  type Design,
  expectSameBoxes,
  type LayerBox,
  layerBoxesIn,
  openDesign,
  randomDesign,
} from './random-designs.ts'

const SECOND = 1_000_000
const FIELDS = {
  TRANSLATION_X: [0, 200],
  TRANSLATION_Y: [0, 200],
  WIDTH: [10, 300],
  HEIGHT: [10, 300],
  ROTATION: [-90, 90],
  SCALE_X: [0, 2],
  OPACITY: [0, 1],
  STACK_SPACING: [0, 60],
  STACK_PADDING_LEFT: [0, 60],
  FONT_SIZE: [8, 40],
} as const

interface Case extends Design {
  root: string
  keys: { ref: string; field: string; timeUs: number; value: number }[]
  /** Times to which the playhead jumps, one after the other. */
  times: number[]
}

/**
 * Jumps through an animation. Each time must look the same as in a newly opened document, and the design must be
 * unchanged after the animation is switched off.
 */
export const animationSeeking: PropertyTest<Case> = {
  generateCase(d) {
    const design = randomDesign(d)
    const refs = design.layers.map(({ guid }) => guid as unknown as string)
    // Two rounds may draw the same layer and field, so their keys then share the same three times.
    const keys = Array.from({ length: d.int(1, 4) }, () => {
      const ref = d.of(refs)
      const field = d.of(Object.keys(FIELDS) as (keyof typeof FIELDS)[])
      const [from, to] = FIELDS[field]
      // A draw of 0.25 for ROTATION gives -90 + 0.25 * 180 = -45.
      return [0, 1, 2].map((at) => ({
        ref,
        field,
        timeUs: at * SECOND,
        value: from + d.next() * (to - from),
      }))
    }).flat()
    // Times are unsorted and may repeat, so the playhead also jumps backwards. A draw of 7 gives
    // 700,000, between the first two keys.
    const times = Array.from({ length: d.int(1, 5) }, () => (d.int(0, 20) * SECOND) / 10)
    return { ...design, root: d.of(['1:1', refs.at(-1)!]), keys, times }
  },
  checkCase({ root, keys, times, ...design }) {
    const { engine } = openDesign(design)
    // Taken before any keyframe exists, as the baseline for both checks at rest.
    const rest = layerBoxesIn(engine, '0:1')
    for (const { ref, ...key } of keys)
      engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: [ref], ...key })
    expectSameBoxes('keyframes set', rest, layerBoxesIn(engine, '0:1'))
    for (const timeUs of times) {
      const here = boxesAtTime(engine, root, timeUs)
      const fresh = testEngine()
      // Encoded while the animation is still on at this time.
      fresh.loadKiwi(engine.encodeDocumentKiwi()!)
      expectSameBoxes(`at ${timeUs / SECOND} s`, boxesAtTime(fresh, root, timeUs), here)
    }
    engine.setMotion({ on: false })
    expectSameBoxes('at rest again', rest, layerBoxesIn(engine, '0:1'))
  },
}

function boxesAtTime(engine: TestEngine, root: string, timeUs: number): LayerBox[] {
  engine.setMotion({ on: true, root, timeUs })
  return layerBoxesIn(engine, '0:1')
}
