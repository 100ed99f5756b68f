/*
 * Checks that people who edit one design system document at the same time end up with the same
 * values, and that undo takes back the changes of the person who calls it. `atButtons` opens the
 * editors, `does` changes one person's engine, and `settled` exchanges what is outstanding and
 * returns the engines to compare. The last test replaces the fixed order of steps with a seeded
 * random one.
 */
import { afterEach, expect, test } from 'vitest'
import { random, type TestEngine } from '../../../../engine/fixture.ts'
import { createDesignSystemDocument } from '../samples/design-system.ts'
import { createTestEditors, type SendingEditor } from './fixture.ts'

/**
 * Both refs point into the same instance, 3:1, so the two people edit different layers of one
 * instance.
 */
const [ICON, LABEL] = ['I3:1;8:2', 'I3:1;8:3']
const gray = (r: number) => [
  { type: 'SOLID' as const, color: { r, g: r, b: r, a: 1 }, opacity: 1, visible: true },
]

let close: () => void
afterEach(() => close())

async function atButtons(count: number) {
  const room = await createTestEditors(count, createDesignSystemDocument())
  close = room.close
  return room
}

test('two people can change one instance at the same time, and each can undo their own changes', async () => {
  const { sessions, settled } = await atButtons(2)
  const [ada, ben] = sessions as [SendingEditor, SendingEditor]
  const everybodySees = async (expected: unknown[]) => {
    for (const engine of await settled()) {
      const [icon, label] = [engine.readNode(ICON)!, engine.readNode(LABEL)!]
      const fills = [icon, label].map(({ fillPaints }) => fillPaints![0]!.color!.r)
      expect([...fills, icon.opacity ?? 1, icon.visible, label.textData!.characters]).toEqual(expected)
    }
  }
  ada.does((engine) => engine.setProps([ICON], { fillPaints: gray(0.25), opacity: 0.5 }))
  ben.does((engine) => engine.setProps([LABEL], { fillPaints: gray(0.5), textData: { characters: 'Buy' } }))
  // both have changed the same field of the same layer, so the later value applies
  ben.does((engine) => engine.setProps([ICON], { opacity: 0.75 }))
  await everybodySees([0.25, 0.5, 0.75, true, 'Buy'])

  // Ada's single undo covers both fields she set: the fill returns to 1, but opacity stays at 0.75
  // because Ben's later value holds.
  ada.does((engine) => engine.undo())
  await everybodySees([1, 0.5, 0.75, true, 'Buy'])

  // undo removes all of one user's overrides, while the other user adds a new one
  ada.does((engine) => engine.redo())
  ada.does((engine) => engine.setProps([ICON], { visible: false }))
  // Ben goes back two steps, first over his opacity, then over the label's fill and text. Opacity
  // then reads as 1, not as Ada's 0.5.
  ben.does((engine) => engine.undo() && engine.undo())
  await everybodySees([0.25, 1, 1, false, 'Button'])
})

test('undoes a variable’s value in one mode while another person sets it in another mode', async () => {
  const { sessions, settled } = await atButtons(2)
  const [ada, ben] = sessions as [SendingEditor, SendingEditor]
  const everybodySees = async (light: string, dark: string) => {
    for (const engine of await settled())
      expect(engine.variable('5:24')!.valuesByMode).toEqual({ '5:200': light, '5:201': dark })
  }
  const set = (mode: string, value: string) => (engine: TestEngine) =>
    engine.runCommand('SET_VARIABLE_VALUE', { variable: '5:24', mode, value })
  ada.does(set('5:200', 'Mine'))
  ben.does(set('5:201', 'Theirs'))
  await everybodySees('Mine', 'Theirs')
  ada.does((engine) => engine.undo())
  await everybodySees('Sign up', 'Theirs')
})

test.each([1, 2, 3])('keeps the last change of each of three people in any order (%i)', async (seed) => {
  const { sessions, settled } = await atButtons(3)
  const next = random(seed)
  // Each person has a pair of layer and field that nobody else writes, so their last own value
  // must survive whatever order changes arrive in. The first and third share a layer, the first
  // two a field.
  const own = [
    [ICON, 'opacity'],
    [LABEL, 'opacity'],
    [ICON, 'cornerSmoothing'],
  ] as const
  const last: unknown[] = []
  for (let turn = 0; turn < 150; turn++) {
    const who = Math.floor(next() * 3)
    const [session, [ref, field], luck] = [sessions[who]!, own[who]!, next()]
    if (luck < 0.3) await session.send()
    else if (luck < 0.7) session.receiveChange()
    else {
      session.does((engine) => (luck < 0.8 ? engine.undo() : engine.setProps([ref], { [field]: next() })))
      // The value is read back from the engine, since an undo leads to one that this turn didn't
      // choose.
      last[who] = session.engine.readNode(ref)![field]
    }
  }
  const engines = await settled()
  for (const engine of engines) {
    expect(own.map(([ref, field]) => engine.readNode(ref)![field])).toEqual(last)
    expect(engine.readNodes(['3:1'], { subtree: true }).slice(1)).toEqual(
      engines[0]!.readNodes(['3:1'], { subtree: true }).slice(1),
    )
  }
})
