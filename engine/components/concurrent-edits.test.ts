/*
 * Simulates two users who edit one document at the same time and checks that both end up with the
 * same result. Each test makes changes in two engines without exchanging them, then calls `meet`,
 * which passes the changes through a table that stands for the server. What happens between two
 * calls of `meet` therefore counts as simultaneous. Besides the equality check in `meet`, the
 * tests look at what was kept: overrides, slot content, interactions, typed text and the effect of
 * undo.
 */
import { expect, test } from 'vitest'
import {
  collectChangedFields,
  diffTables,
  NodeTable,
  PendingTexts,
  reapplyPendingToRecreatedLayers,
  removePendingFields,
} from '../../src/shared/document/index.ts'
import { decodeMessage } from '../../src/shared/schema/index.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { requireLayerByName, runCommandOrThrow } from './fixture.ts'

/** The binding of a text layer to the card's property "Text". */
const BOUND = {
  parameterConsumptionMap: {
    entries: [
      {
        variableField: 'TEXT_DATA' as const,
        variableData: {
          dataType: 'PROP_REF' as const,
          resolvedDataType: 'TEXT_DATA' as const,
          value: { propRefValue: { defId: '1:90' } },
        },
      },
    ],
  },
}

/**
 * Creates two engines that edit the same document. It has a card component with texts and a slot, an instance of it,
 * and a separate layer for each user.
 */
function createTwoEngines() {
  // The card has two texts with equal characters: 1:5 stores its own, and 1:6 is bound to the
  // property 1:90. Frame 1:3 with its child 1:4 becomes the slot. Layers 1:20 and 1:21 lie outside
  // the card, ready to be moved into it.
  const first = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', {
        type: 'SYMBOL',
        name: 'Card',
        componentPropDefs: [
          { id: '1:90', name: 'Text', type: 'TEXT', initialValue: { textValue: { characters: 'a day' } } },
        ],
      }),
      layer('1:5', '1:1', '#', { type: 'TEXT', name: 'Plain', textData: { characters: 'a day' } }),
      layer('1:6', '1:1', '$', { type: 'TEXT', name: 'Bound', textData: { characters: 'a day' }, ...BOUND }),
      layer('1:2', '1:1', '!', { name: 'Title' }),
      layer('1:3', '1:1', '"', { type: 'FRAME', name: 'More' }),
      layer('1:4', '1:3', '!', { name: 'Dot' }),
      layer('1:10', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      layer('1:20', '0:1', '#', { name: 'Mine' }),
      layer('1:21', '0:1', '$', { name: 'Theirs' }),
    ),
  )
  // The slot must exist before the document is encoded, so that the server table and both engines
  // start from identical bytes.
  runCommandOrThrow(first, 'CONVERT_TO_SLOT', { refs: ['1:3'] })
  const bytes = first.encodeDocumentKiwi()
  const store = NodeTable.fromMessage(decodeMessage(bytes))
  // Both engines load the same bytes but get different session numbers, 50 and 60.
  const [me, colleague] = [50, 60].map((session) => {
    const engine = testEngine(undefined, session)
    engine.loadKiwi(bytes)
    return engine
  }) as [TestEngine, TestEngine]
  // Relies on `events` handing out each event once. If old changes were returned again, `meet`
  // would find something to send every time and never end.
  const sent = (engine: TestEngine) =>
    engine.events().flatMap((event) => (event.type === 'DOCUMENT_CHANGED' ? [event.bytes] : []))
  /**
   * Exchanges the changes of both engines as the server would, with mine first, until neither has any left. Then checks
   * that both documents are equal.
   */
  const meet = () => {
    const [mine, theirs] = [sent(me), sent(colleague)]
    // The server order is set here: all of mine first, then all of theirs. The two directions
    // below follow from it.
    for (const bytes of [...mine, ...theirs]) store.apply(decodeMessage(bytes))
    // From the colleague's view, their own changes are still on the way to the server while mine
    // arrive. These are the fields that they have changed in that time.
    const waiting = theirs.reduce((all, bytes) => collectChangedFields(decodeMessage(bytes), all), new Map())
    const texts = new PendingTexts()
    const typed = theirs.map((bytes) => decodeMessage(bytes))
    for (const bytes of mine) {
      const message = decodeMessage(bytes)
      // Fields that the colleague has also changed are taken out of my message, because their
      // value comes later in the server order and would replace mine anyway. If nothing is left,
      // there is nothing to apply.
      const left = removePendingFields(bytes, waiting)
      // Text is merged by characters instead of being replaced, which needs the server's text as a
      // starting point. Where that isn't known yet, the base of the typed change is used. It has
      // to be set before my text changes are applied to it.
      for (const place of texts.findUnknownTexts(message, typed)) texts.setServiceText(place, place.base)
      texts.applyTextChanges(message)
      if (!left) continue
      const together = texts.mergeWithPending(left, message, typed)
      colleague.applyChangesKiwi(
        reapplyPendingToRecreatedLayers(together, waiting, () => theirs),
        'peer',
      )
    }
    // In my direction nothing is filtered, since their changes come after mine in the server order
    // and can be applied as they are.
    for (const bytes of theirs) me.applyChangesKiwi(bytes, 'peer')
    // Applying a change can make an engine write a correction of its own, for example when slot
    // contents are merged. So the exchange repeats, and the documents are compared once neither
    // side has sent anything.
    if (mine.length + theirs.length) return meet()
    for (const engine of [me, colleague])
      expect(
        diffTables(store, NodeTable.fromMessage(decodeMessage(engine.encodeDocumentKiwi()))).nodeChanges,
      ).toEqual([])
  }
  return { me, colleague, meet }
}

const SLOT = 'I1:10;1:3'
const inSlot = (engine: TestEngine) =>
  engine.readNodes(requireLayerByName(engine, '1:10', 'More').childIds!).map(({ name }) => name)

test('undoing several changes of an instance keeps changes that another user has made in the meantime', () => {
  const { me, colleague, meet } = createTwoEngines()
  // The colleague's edit falls between the first and the second rename. The three renames are
  // committed as one run, so a single undo goes from "Tip" back to "Title", across an edit that
  // came in after the run had started.
  for (const name of ['T', 'Ti', 'Tip']) {
    me.txnBeginRun('Rename', true)
    me.setProps(['I1:10;1:2'], { name })
    me.txnCommit()
    if (name === 'T') colleague.setProps(['I1:10;1:4'], { opacity: 0.5 })
    meet()
  }
  me.undo()
  meet()
  expect(me.readNodes(['I1:10;1:2', 'I1:10;1:4'])).toMatchObject([{ name: 'Title' }, { opacity: 0.5 }])
})

test('layers that two users add to an empty slot at the same time are both shown', () => {
  const { me, colleague, meet } = createTwoEngines()
  me.moveNodes(['1:20'], SLOT, 1)
  colleague.moveNodes(['1:21'], SLOT, 1)
  meet()
  // The colleague's slot content is the one shown, as it comes second. My engine moves its layer
  // to the end of that frame and removes its own frame, so the instance has one child left. "Dot"
  // isn't doubled, because an unchanged copy isn't moved.
  expect(inSlot(colleague)).toEqual(['Dot', 'Theirs', 'Mine'])
  expect(me.it.doc.node('1:10')!.nodes).toHaveLength(1)
})

test('undoing the first layer in a slot keeps layers that another user has added since', () => {
  const { me, colleague, meet } = createTwoEngines()
  me.moveNodes(['1:20'], SLOT, 1)
  meet()
  colleague.moveNodes(['1:21'], SLOT, 2)
  meet()
  // My move also created the slot's content, so undoing it takes back the copy of "Dot" along with
  // 1:20, which returns to the page. The colleague's layer has to stay although the content it was
  // added to was mine.
  me.undo()
  meet()
  expect(inSlot(colleague)).toEqual(['Theirs'])
  expect(colleague.readNode('1:20')!.parentIndex!.guid).toBe('0:1')
})

test('simultaneous changes of interactions without ids are merged', () => {
  const { me, colleague, meet } = createTwoEngines()
  // Builds a list of interactions in the given order. Just the one for DRAG gets an id, so the
  // others have to be matched without one.
  const on = (...types: ('ON_CLICK' | 'ON_HOVER' | 'ON_PRESS' | 'DRAG')[]) => ({
    prototypeInteractions: types.map((interactionType) => ({
      ...(interactionType === 'DRAG' && { id: '60:1' }),
      event: { interactionType },
    })),
  })
  me.setProps(['1:20'], on('ON_CLICK', 'ON_HOVER'))
  meet()
  me.setProps(['1:20'], on('ON_PRESS', 'ON_HOVER'))
  colleague.setProps(['1:20'], on('ON_CLICK', 'ON_HOVER', 'DRAG'))
  meet()
  expect(me.readNode('1:20')).toMatchObject(on('ON_PRESS', 'ON_HOVER', 'DRAG'))
})

test('interactions removed from an instance stay removed when another user changes the instance', () => {
  const { me, colleague, meet } = createTwoEngines()
  me.setProps(['1:2'], { prototypeInteractions: [{ id: '50:90', event: { interactionType: 'ON_CLICK' } }] })
  meet()
  me.setProps(['I1:10;1:2'], { prototypeInteractions: [] })
  colleague.setProps(['I1:10;1:4'], { opacity: 0.5 })
  meet()
  // The removal is kept as an entry marked as deleted, so the instance doesn't show the
  // component's interaction again.
  expect(colleague.readNode('I1:10;1:2')!.prototypeInteractions).toMatchObject([{ isDeleted: true }])
})

test('a change isn’t lost if another user deletes and restores the layer at the same time', () => {
  const { me, colleague, meet } = createTwoEngines()
  runCommandOrThrow(me, 'DELETE', { refs: ['1:10'] })
  // The undo runs before the exchange, so the colleague receives a deletion and a new creation of
  // 1:10 while their own opacity change is pending. That change must be applied again to the
  // recreated layer.
  me.undo()
  colleague.setProps(['I1:10;1:2', '1:10'], { opacity: 0.5 })
  meet()
  expect(colleague.readNodes(['I1:10;1:2', '1:10'])).toMatchObject([{ opacity: 0.5 }, { opacity: 0.5 }])
})

test('engines still work after two users have moved a component into itself', () => {
  const { me, colleague, meet } = createTwoEngines()
  runCommandOrThrow(me, 'FRAME_SELECTION', { refs: ['1:20'] })
  const frame = me.readNode('1:20')!.parentIndex!.guid
  meet()
  // Each move is valid by itself: the component goes into the frame, and the frame into the
  // component's slot. Together they would make a cycle.
  me.moveNodes(['1:1'], frame, 0)
  colleague.moveNodes([frame], '1:3', 0)
  meet()
  for (const engine of [me, colleague]) {
    engine.setProps(['1:2'], { opacity: 0.5 })
    expect(engine.readNode('1:10')!.type).toBe('INSTANCE')
    const again = testEngine(undefined, 70)
    again.loadKiwi(engine.encodeDocumentKiwi())
    // A fresh engine must also be able to load the result. The instance is returned without any
    // layers inside it.
    expect(again.readNodes(['1:10'], { subtree: true })).toHaveLength(1)
  }
})

test('two users can type in the same text of an instance, and undo only removes their own characters', () => {
  // Covers a text with its own characters, a text bound to a property, and the bound text in the
  // component itself, where typing changes the property's default.
  for (const ref of ['I1:10;1:5', 'I1:10;1:6', '1:6']) {
    const { me, colleague, meet } = createTwoEngines()
    const type = (engine: TestEngine, characters: string) =>
      engine.setProps([ref], { textData: { characters } })
    const shown = () => [me, colleague].map((engine) => engine.readNode(ref)!.textData!.characters)
    type(me, 'such a day')
    type(colleague, 'a day out')
    meet()
    expect(shown(), ref).toEqual(Array(2).fill('such a day out'))
    type(me, 'such a fine day out')
    type(colleague, 'such a day out there')
    meet()
    expect(shown(), ref).toEqual(Array(2).fill('such a fine day out there'))
    // Takes out "fine " from my last typing and leaves " there", which the colleague typed in the
    // same round.
    me.undo()
    meet()
    expect(shown(), ref).toEqual(Array(2).fill('such a day out there'))
  }
})
