/*
 * Runs sixteen cases, four orders by four kinds of instance, with two simulated users who start
 * from the same encoded document. Both make their changes before either hears of the other's, then
 * save in the order under test, and after the exchange both engines have to show the same values.
 * An undo by the one who detached ends each case.
 */
import { expect, test } from 'vitest'
import { runCommandOrThrow } from '../../../engine/components/fixture.ts'
import { documentOf, layer, testEngine } from '../../../engine/fixture.ts'
import { SimulatedRoom, SimulatedUser } from './people/fixture.ts'

// One person detaches an instance while another, who hasn't received that change yet, still edits the instance's
// layers.

const TEXT = { type: 'TEXT', textData: { characters: 'a day' } } as const
/**
 * Ties the text of 1:5 to the property 1:90 of its component, while 1:4 has the same text without
 * a binding. The test edits both kinds.
 */
const BOUND = {
  variableField: 'TEXT_DATA' as const,
  variableData: {
    dataType: 'PROP_REF' as const,
    resolvedDataType: 'TEXT_DATA' as const,
    value: { propRefValue: { defId: '1:90' } },
  },
}
/**
 * 1:20 shows the component 1:11, which itself holds the instance 1:12 of 1:1. So the dot 1:3 is
 * `I1:20;1:12;1:3` there, and `I1:10;1:3` in the direct instance.
 */
const START = testEngine(
  documentOf(
    layer('1:1', '0:1', '!', {
      type: 'SYMBOL',
      componentPropDefs: [
        { id: '1:90', name: 'Text', type: 'TEXT', initialValue: { textValue: TEXT.textData } },
      ],
    }),
    layer('1:2', '1:1', '!', { type: 'FRAME' }),
    layer('1:3', '1:2', '!', { name: 'Dot' }),
    layer('1:4', '1:1', '"', { ...TEXT, name: 'Plain', autoRename: false }),
    layer('1:5', '1:1', '#', {
      ...TEXT,
      name: 'Bound',
      autoRename: false,
      parameterConsumptionMap: { entries: [BOUND] },
    }),
    layer('1:11', '0:1', '"', { type: 'SYMBOL' }),
    layer('1:12', '1:11', '!', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    layer('1:10', '0:1', '#', {
      type: 'INSTANCE',
      symbolData: { symbolID: '1:1', uniformScaleFactor: 2 },
    }),
    layer('1:20', '0:1', '$', { type: 'INSTANCE', symbolData: { symbolID: '1:11' } }),
  ),
).encodeDocumentKiwi()

/**
 * Whose change reaches the service first, and what the other person lacks when making their own change. 'copy': the
 * first change hasn't reached their device. 'page': it has, but their open page doesn't show it yet.
 */
const ORDERS = [
  ['detaching', 'copy'],
  ['the change', 'copy'],
  ['detaching', 'page'],
  ['the change', 'page'],
] as const
/**
 * Title, what is detached, the prefix of the edited layers, and the node to read in the end. In
 * the last row 1:12 is detached within the component, while the edits are in 1:20, an instance of
 * that component.
 */
const WAYS = [
  ['an instance', '1:10', 'I1:10', '1:10'],
  ['one with another in it', '1:20', 'I1:20;1:12', '1:20'],
  ['one in another', 'I1:20;1:12', 'I1:20;1:12', '1:20'],
  ['one in a component', '1:12', 'I1:20;1:12', '1:20'],
] as const

test.each(ORDERS.flatMap((order) => WAYS.map((way) => [...order, ...way] as const)))(
  '%s comes first, the other %s lacks it: changes in %s are kept when it is detached',
  async (first, late, _, detached, inside, top) => {
    const [ada, ben] = [50, 60].map((session) => new SimulatedUser(session, START)) as [
      SimulatedUser,
      SimulatedUser,
    ]
    // Whoever stands first here saves first, and in the 'page' cases also sends first.
    const people = first === 'detaching' ? [ada, ben] : [ben, ada]
    const meeting = new SimulatedRoom(people)
    runCommandOrThrow(ada.engine, 'DETACH_INSTANCE', { refs: [detached] })
    ben.engine.setProps([`${inside};1:3`], { opacity: 0.5, strokeWeight: 6 })
    for (const characters of ['a day!', 'a day!?'])
      for (const text of ['1:4', '1:5'])
        ben.engine.setProps([`${inside};${text}`], { textData: { characters } })
    // In the 'page' cases the second person gets the first one's change after making their own,
    // but before saving it. In the 'copy' cases both save without the other's change.
    for (const person of people) {
      if (late === 'page') await meeting.deliverTo(person)
      await person.saveEngineChanges()
      if (late === 'page') meeting.sendChangesOf(person)
    }
    await meeting.exchangeAllChanges()
    // Goes by name because the ids differ between detached layers and those inside an instance,
    // and the same check serves before and after the undo.
    const shown = ({ engine }: SimulatedUser) => {
      const layers = engine.readNodes([top], { subtree: true })
      const named = (name: string) => layers.find((each) => each.name === name)
      return [
        named('Dot')?.opacity,
        named('Dot')?.strokeWeight,
        ...['Plain', 'Bound'].map((name) => named(name)?.textData?.characters),
      ]
    }
    for (const person of people) person.showNewChanges()
    // The stroke stays 6 even in 1:10, whose scale factor is 2. Of the two texts typed one after
    // the other, the later one counts.
    const all = [0.5, 6, 'a day!?', 'a day!?']
    expect([ada, ben].map(shown)).toEqual([all, all])
    // after undo, the instance has the changes as overrides, and the detached layers are gone
    ada.engine.undo()
    expect(shown(ada)).toEqual(all)
    expect(ada.engine.it.doc.node(top)!.nodes).toEqual([])
    await ada.saveEngineChanges()
    await meeting.exchangeAllChanges()
  },
)
