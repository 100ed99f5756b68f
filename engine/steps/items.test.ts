/*
 * Runs two engines on the same document and passes each change on to the other, to check that undo
 * takes back one person's items in a shared list field and leaves the other's. One case edits
 * layers inside an instance, the other edits the values of a variable by mode. Both read the
 * result from the two engines, so they also show that the undo itself reaches the peer.
 */
import { expect, test } from 'vitest'
import { COMPONENTS_DOCUMENT } from '../../src/renderer/editor/samples/components.ts'
import { VARIABLES_DOCUMENT } from '../../src/renderer/editor/samples/variables.ts'
import type { EngineMessage } from '../../src/shared/schema/index.ts'
import { type TestEngine, testEngine } from '../fixture.ts'

const gray = (r: number) => [{ type: 'SOLID', color: { r, g: r, b: r, a: 1 }, opacity: 1, visible: true }]

/** Two people with the same file open: each call is told to the other. */
function together(document: EngineMessage) {
  const people = [testEngine(document, 1), testEngine(document, 2)] as const
  // Changes are delivered before the next call, so an undo here runs on a document that already
  // holds the peer's edits.
  const does = (i: 0 | 1, act: (engine: TestEngine) => void) => {
    act(people[i])
    for (const event of people[i].events())
      if (event.type === 'DOCUMENT_CHANGED') people[1 - i]!.applyChangesKiwi(event.bytes, 'peer')
  }
  return { people, does }
}

test('two people change layers of one instance, and each takes back the own change', () => {
  const { people, does } = together(COMPONENTS_DOCUMENT)
  const [icon, label] = ['I3:1;2:2', 'I3:1;2:3']
  const shown = () =>
    people.map((engine) => [icon, label].map((id) => engine.readNode(id!)!.fillPaints![0]!.color!.r))
  does(0, (engine) => engine.setProps([icon!], { fillPaints: gray(0.25), opacity: 0.5 }))
  does(1, (engine) => engine.setProps([label!], { fillPaints: gray(0.5) }))
  // another field of the same layer is no reason either
  does(1, (engine) => engine.setProps([icon!], { opacity: 0.75 }))
  // The icon's fill still equals what this step wrote, so it goes back to 1; its opacity is 0.75
  // by now, not the 0.5 of the step, so it stays.
  does(0, (engine) => engine.undo())
  expect(shown()).toEqual([
    [1, 0.5],
    [1, 0.5],
  ])
  expect(people[0].readNode(icon!)!.opacity).toBe(0.75)
  does(0, (engine) => engine.redo())
  expect(shown()[1]).toEqual([0.25, 0.5])
})

test('a value in one mode is taken back while somebody else sets another mode', () => {
  const { people, does } = together(VARIABLES_DOCUMENT)
  const set = (mode: string, value: string) => (engine: TestEngine) =>
    engine.runCommand('SET_VARIABLE_VALUE', { variable: '5:24', mode, value })
  does(0, set('5:200', 'Mine'))
  does(1, set('5:201', 'Theirs'))
  does(0, (engine) => engine.undo())
  for (const engine of people)
    expect(engine.variable('5:24')!.valuesByMode).toEqual({ '5:200': 'Sign up', '5:201': 'Theirs' })
})
