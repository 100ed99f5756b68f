/*
 * Checks how the engine treats deep layer nesting and steps that fail midway. The tests build
 * chains of nested frames on an in-memory document, run commands or whole transactions, and then
 * compare statuses, document size, layer sizes and events with the state before. Refused or failed
 * steps must leave nothing behind, neither in the document nor in what the next step reports.
 */
import { expect, test, vi } from 'vitest'
import { MAX_NESTING } from '../doc/node.ts'
import { E_INVALID, OK } from '../engine.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { hooks } from '../hooks.ts'

/** Creates frames that are nested in each other. The outermost one has the id "1:1". */
const nested = (levels: number, more: object = {}) =>
  Array.from({ length: levels }, (_, i) =>
    layer(`1:${i + 1}`, i ? `1:${i}` : '0:1', '!', { type: 'FRAME', ...more }),
  )
const refused = { status: E_INVALID, error: { code: 'too-deep', n: MAX_NESTING } }

test('a command that would nest layers too deeply is refused', () => {
  // The frames fill levels 1 to MAX_NESTING - 1, so one more level still fits. The first group
  // pushes the innermost frame to exactly MAX_NESTING, and the second would push it past that.
  const engine = testEngine(
    documentOf(...nested(MAX_NESTING - 1), layer('2:1', '0:1', '"', { type: 'FRAME' })),
  )
  const group = () => engine.runCommand('GROUP')
  engine.setSelection(['1:1'])
  expect(group()).toMatchObject({ status: OK })
  const before = engine.it.doc.size
  expect(group()).toMatchObject(refused)
  // An equal node count shows that the group layer of the refused command is gone again.
  expect(engine.it.doc.size).toBe(before)
  // the next command isn't affected by the refused one
  engine.events()
  expect(engine.runCommand('GROUP', { refs: ['2:1'] }).status).toBe(OK)
  expect(engine.events().some(({ type }) => type === 'DOCUMENT_CHANGED')).toBe(true)
})

test('a step that nests thousands of layers is reverted completely', () => {
  const engine = testEngine(documentOf(layer('2:1', '0:1', '"')))
  const before = engine.it.doc.size
  engine.txnBegin('Nest')
  // Each call adds one layer, but the open transaction makes all 3000 a single step, which must be
  // reverted as a whole.
  for (const node of nested(3000))
    engine.applyChanges(
      { type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [{ ...node, phase: 'CREATED' }] },
      'user',
    )
  engine.txnCommit()
  expect(engine.it.doc.size).toBe(before)
})

test.each([
  ['frames', {}],
  ['groups', { resizeToFit: true }],
  ['auto layouts', { stackMode: 'VERTICAL', stackPrimarySizing: 'RESIZE_TO_FIT', stackPaddingBottom: 0 }],
])('a document with thousands of nested %s can be opened and edited', (_, more) => {
  const engine = testEngine(documentOf(...nested(3000, more), layer('2:1', '1:3000', '!')))
  expect(engine.hitTest(5, 5).length).toBeGreaterThan(0)
  expect(engine.readNodes(['2:1'])[0]?.size).toEqual({ x: 100, y: 100 })
  expect(engine.setProps(['2:1'], { size: { x: 60, y: 60 } })).toBe(OK)
  // Ungrouping lifts 1:2991 from level 2991 to 2990. Layers that are already too deep may move as
  // long as they don't get deeper.
  expect(engine.runCommand('UNGROUP', { refs: ['1:2990'] }).status).toBe(OK)
})

test('a step that fails during layout is reverted, and the next one is reported as usual', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!')))
  const layout = vi.spyOn(hooks, 'layout').mockImplementation(() => {
    throw new RangeError('Maximum call stack size exceeded')
  })
  expect(() => engine.setProps(['1:1'], { size: { x: 7, y: 7 } })).toThrow('call stack')
  layout.mockRestore()
  expect(engine.readNodes(['1:1'])[0]?.size).toEqual({ x: 100, y: 100 })
  // Takes the events so far, so that the refs below belong to the next step alone.
  engine.events()
  engine.setProps(['1:1'], { size: { x: 8, y: 8 } })
  const refs = engine.events().flatMap((event) => (event.type === 'DOCUMENT_CHANGED' ? event.refs : []))
  expect(refs).toEqual(['1:1'])
  // after an undo that fails, the step can still be undone
  const again = vi.spyOn(hooks, 'layout').mockImplementation(() => {
    throw new RangeError('Maximum call stack size exceeded')
  })
  expect(() => engine.undo()).toThrow('call stack')
  again.mockRestore()
  // Layout works again here, so the same step is undone and the size goes from 8 back to 100.
  engine.undo()
  expect(engine.readNodes(['1:1'])[0]?.size).toEqual({ x: 100, y: 100 })
})
