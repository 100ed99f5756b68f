/*
 * Plays twelve seeded sequences of random acts against one small auto-layout scene. The seed fixes
 * each act and its arguments, so a failing case replays identically, and the acts played so far
 * serve as the assertion message. Beyond comparing each step with a freshly loaded engine, a run
 * ends by undoing everything and expecting the very bytes it started from.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'

/**
 * Edits keyframes and layers and moves the playhead at random, with undo. After each step, the layers must look as in a
 * new engine that loads the same records.
 */

const SECOND = 1_000_000
const FRAME = '1:1'
const LAYERS = ['1:2', '1:3', '1:4', '1:5']
const place = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })

/**
 * Returns a repeatable generator of whole numbers from 0 up to, but not including, `most`. The
 * state stays below 2 ** 31, so the fraction stays below 1: a state of 2 ** 30 with `most` 4 gives
 * 2.
 */
function chance(seed: number) {
  let state = seed
  return (most: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31
    return Math.floor((state / 2 ** 31) * most)
  }
}

const scene = () =>
  documentOf(
    layer(FRAME, '0:1', '!', {
      type: 'FRAME',
      size: { x: 400, y: 300 },
      stackMode: 'HORIZONTAL',
      stackSpacing: 10,
      stackPrimarySizing: 'FIXED',
      stackCounterSizing: 'FIXED',
    }),
    ...LAYERS.slice(0, 3).map((id, i) =>
      layer(id, FRAME, String.fromCharCode(33 + i), { size: { x: 50, y: 30 } }),
    ),
    layer('1:5', FRAME, '~', {
      stackPositioning: 'ABSOLUTE',
      transform: place(200, 100),
      size: { x: 40, y: 40 },
    }),
  )

const shown = (engine: TestEngine) =>
  engine.readNodes([FRAME, ...LAYERS], {
    fields: ['transform', 'size', 'opacity', 'fillPaints', 'stackSpacing'],
  })

const bytesOf = (engine: TestEngine) => Buffer.from(engine.encodeDocumentKiwi()).toString('base64')

for (let seed = 1; seed <= 12; seed++)
  test(`chance ${seed}`, () => {
    const next = chance(seed * 7919)
    const engine = testEngine(scene())
    const first = bytesOf(engine)
    let time = 0
    const any = () => LAYERS[next(LAYERS.length)]!
    const log: string[] = []
    const acts: Record<string, () => unknown> = {
      seek() {
        // Only six times are possible, 0 to 2.5 seconds in half-second steps, so keyframes often
        // land on a time that already has one.
        time = next(6) * (SECOND / 2)
        engine.setMotion({ on: true, root: FRAME, timeUs: time, autoKeyframe: next(2) === 1 })
      },
      rest: () => engine.setMotion({ on: next(2) === 1 }),
      key() {
        // The whole list is built before one entry is picked, so this act draws all four values
        // each time. Adding an entry shifts the numbers that every later act gets.
        const [field, value] = [
          ['TRANSLATION_X', next(100)],
          ['OPACITY', next(10) / 10],
          ['WIDTH', 20 + next(60)],
          ['ROTATION', next(90)],
        ][next(4)] as [string, number]
        engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: [any()], field, timeUs: time, value })
      },
      gap: () =>
        engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
          nodes: [FRAME],
          field: 'STACK_SPACING',
          timeUs: time,
          value: next(40),
        }),
      drag: () => engine.setProps(['1:5'], { transform: place(next(300), next(200)) }),
      fade: () => engine.setProps([any()], { opacity: next(10) / 10 }),
      size: () => engine.setProps([any()], { size: { x: 20 + next(60), y: 30 } }),
      undo: () => engine.undo(),
      redo: () => engine.redo(),
    }
    const names = Object.keys(acts)
    // The first act is fixed, because `rest` passes neither a root nor a time.
    acts.seek!()
    for (let i = 0; i < 60; i++) {
      const name = names[next(names.length)]!
      log.push(name)
      acts[name]!()
      const fresh = testEngine()
      fresh.loadKiwi(engine.encodeDocumentKiwi())
      // The view is handed over separately, so that both engines show the same moment.
      const { view } = engine.it.doc.animation as unknown as { view: Parameters<TestEngine['setMotion']>[0] }
      fresh.setMotion(view)
      expect(shown(engine), log.join(' ')).toEqual(shown(fresh))
    }
    engine.setMotion({ on: false })
    while (engine.undoState().canUndo) engine.undo()
    expect(bytesOf(engine), log.join(' ')).toBe(first)
  })
