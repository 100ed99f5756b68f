/*
 * Drives an engine built from small fixture documents through writes, undo, redo, agent steps,
 * pasting and history export, and compares what can be read back with literal expectations. Many
 * tests end by comparing two tables: the one kept from the engine's change events and one decoded
 * from its encoded document. An empty difference means that someone who follows the events has the
 * same document as the engine. Messages are applied with the kind 'user', 'peer' or 'system',
 * which decides whether a change can be undone or counts as a colleague's. Reading the events also
 * drains them, so a test that inspects events has to do so before it calls the comparison.
 */
import { expect, test, vi } from 'vitest'
import { diffTables, NodeTable } from '../../src/shared/document/index.ts'
import {
  decodeMessage,
  type EngineMessage,
  type EngineNodeChange,
  encodeMessage,
  guidKey,
} from '../../src/shared/schema/index.ts'
import { createMessageFromNodes, nodesInStoredOrder } from '../doc/message.ts'
import { E_BUSY, E_INVALID, OK } from '../engine.ts'
import { blankDocument, documentOf, layer, page, random, type TestEngine, testEngine } from '../fixture.ts'
import { splitMessage } from './split-message.ts'

/**
 * The trip through the encoder and decoder gives the values as a reader of the stored bytes would
 * see them, not as the engine holds them in memory.
 */
const now = (engine: TestEngine) => NodeTable.fromMessage(decodeMessage(encodeMessage(engine.it.encode())))

/**
 * Returns how the document differs from a table that was built only from the engine's change events, as the store does.
 */
function difference(engine: TestEngine) {
  // The returned events aren't needed here. The call has to come first, because the table would
  // otherwise lag behind changes whose events are still waiting.
  engine.events()
  // An empty list means that the tables are equal, so callers compare the result with `[]`.
  return diffTables(engine.table, now(engine)).nodeChanges
}

/**
 * Contains the awkward cases on purpose: 1:2 and 1:3 share the position '!', the parent 5:77 of
 * 1:6 doesn't exist, and 1:7 and 1:8 are each other's parent, so no chain of parents leads from
 * them to a page.
 */
const frames = documentOf(
  page('0:9', 'Page 2', '"'),
  layer('1:1', '0:1', '!', { type: 'FRAME' }),
  layer('1:2', '1:1', '!'),
  layer('1:3', '1:1', '!'),
  layer('1:4', '1:1', '"', { type: 'ELLIPSE' }),
  layer('1:5', '0:1', '"', {
    type: 'FRAME',
    transform: { m00: 1, m01: 0, m02: 50, m10: 0, m11: 1, m12: 20 },
  }),
  layer('1:6', '5:77', '!', { name: 'Orphan' }),
  layer('1:7', '1:8', '!', { name: 'Circle a' }),
  layer('1:8', '1:7', '!', { name: 'Circle b' }),
)

test('a frame that is removed and created again contains each layer once', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { type: 'FRAME' }), layer('1:2', '1:1', '!')))
  const apply = (...nodeChanges: object[]) =>
    engine.applyChanges(
      { type: 'NODE_CHANGES', sessionID: 5, nodeChanges: nodeChanges as EngineNodeChange[] },
      'peer',
    )
  // Builds the shortest removal record. Such a record from a peer removes just the named node, so
  // the test lists the child as well as the frame.
  const gone = (guid: string) => ({ guid, phase: 'REMOVED' })
  apply(gone('1:2'), gone('1:1'))
  apply(layer('1:1', '0:1', '!', { type: 'FRAME' }), layer('1:2', '1:1', '!'))
  // One removal takes out one entry. If the frame had kept 1:2 in its list of children from
  // before, it would now hold the layer a second time and the subtree below would still contain
  // it.
  apply(gone('1:2'))
  expect(engine.readNodes(['1:1'], { subtree: true }).map((node) => node.guid)).toEqual(['1:1'])
})

test('nodes without a valid parent are kept but not shown, until their parent is added', () => {
  const engine = testEngine(frames)
  // The subtree is read in display order, parents before children. 1:6, 1:7 and 1:8 don't appear,
  // since they can't be reached from the page.
  expect(engine.readNodes(['0:1'], { subtree: true }).map((node) => node.guid)).toEqual([
    '0:1',
    '1:1',
    '1:2',
    '1:3',
    '1:4',
    '1:5',
  ])
  expect(engine.hitTest(5, 5)).not.toContain('1:6')
  expect(difference(engine)).toEqual([])
  // One message repairs both cases: 5:77 becomes the parent that 1:6 was waiting for, and moving
  // 1:7 to the page breaks the circle, so that 1:8 follows as its child.
  engine.applyChanges(
    {
      type: 'NODE_CHANGES',
      sessionID: 5,
      nodeChanges: [
        layer('5:77', '0:1', '#', { type: 'FRAME' }),
        { guid: '1:7', parentIndex: { guid: '0:1', position: '$' } } as EngineNodeChange,
      ],
    },
    'peer',
  )
  expect(engine.readNodes(['5:77', '1:7'], { subtree: true }).map((node) => node.guid)).toEqual([
    '5:77',
    '1:6',
    '1:7',
    '1:8',
  ])
  expect(difference(engine)).toEqual([])
})

test('undo moves a layer without a recorded position from a rotated frame back to the origin', () => {
  // A quarter turn: the matrix maps a point (x, y) in the frame to (200 - y, x + 50) on the page.
  const turn = { m00: 0, m01: -1, m02: 200, m10: 1, m11: 0, m12: 50 }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', transform: turn }),
      layer('1:2', '0:1', '"', { transform: undefined }),
    ),
  )
  // The layer has no transform at all, so undo has to bring back an absent value and not an
  // earlier matrix. The box on the page shows whether any of the frame's rotation is left over.
  const start = engine.pageBox(['1:2'])
  engine.moveNodes(['1:2'], '1:1', 0)
  engine.undo()
  expect(engine.pageBox(['1:2'])).toEqual(start)
  expect(difference(engine)).toEqual([])
})

test('undo keeps values that a colleague changed, and restores a layer in the nearest parent that still exists', () => {
  const engine = testEngine(frames)
  // Both fields belong to one step, while the colleague overwrites only one of them. Undo
  // therefore has to decide for each field, not for the whole step.
  engine.setProps(['1:2'], { name: 'Mine', opacity: 0.5 })
  engine.applyChanges(
    {
      type: 'NODE_CHANGES',
      sessionID: 5,
      nodeChanges: [{ guid: '1:2', name: 'Theirs' } as EngineNodeChange],
    },
    'peer',
  )
  expect(engine.undo()).toBe(true)
  // The name no longer holds the value that the step wrote, so undo leaves it alone. The opacity
  // is still the user's, and since it was absent before the step, it is removed and not set to a
  // default.
  expect(engine.readNode('1:2')).toMatchObject({ name: 'Theirs' })
  expect(engine.readNode('1:2')).not.toHaveProperty('opacity')

  engine.applyChanges(
    {
      type: 'NODE_CHANGES',
      sessionID: 1,
      nodeChanges: [{ guid: '1:4', phase: 'REMOVED' } as EngineNodeChange],
    },
    'user',
  )
  // The peer's message takes away the frame that 1:4 was in, after the user's removal of 1:4 was
  // recorded with that frame as its parent.
  engine.applyChanges(
    {
      type: 'NODE_CHANGES',
      sessionID: 5,
      nodeChanges: [{ guid: '1:1', phase: 'REMOVED' } as EngineNodeChange],
    },
    'peer',
  )
  expect(engine.undo()).toBe(true)
  // 1:1 is gone, so the layer is put into the page, which is the next ancestor of its old place.
  expect(engine.readNode('1:4')?.parentIndex?.guid).toBe('0:1')
  expect(difference(engine)).toEqual([])
})

test('undo restores a removed frame with the changes that a colleague made before learning of the removal', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', name: 'Card' }),
      layer('1:2', '1:1', '!', { type: 'TEXT', textData: { characters: 'Sale' } } as object),
    ),
  )
  // Both kinds of message carry the same session number here, so it is the `kind` argument that
  // tells the user's own change from the colleague's.
  const apply = (kind: 'user' | 'peer', message: object) =>
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 5, ...message } as EngineMessage, kind)
  // As a user's removal it also takes 1:2, the text in the frame, although only the frame is
  // named.
  apply('user', { nodeChanges: [{ guid: '1:1', phase: 'REMOVED' }] })
  const textData = { characters: 'Sale!' }
  const texts = [{ key: '', data: { characters: 'Sale' } }]
  // These changes reach nodes that are already removed. They include a move into 1:9, which
  // doesn't exist, and a new text, so undo must merge them into what it restores.
  apply('peer', {
    nodeChanges: [
      { guid: '1:1', opacity: 0.5, parentIndex: { guid: '1:9', position: '!' } },
      { guid: '1:2', textData },
    ],
    itemChanges: [{ guid: '1:2', field: 'textData', keys: [''], texts }],
  })
  // A late change to a removed node doesn't bring it back. Only the undo below does.
  expect(engine.readNode('1:1')).toBeNull()
  // Undo, redo and undo again: the colleague's changes must also survive the second removal that
  // redo makes.
  for (const redo of [false, true, false]) engine[redo ? 'redo' : 'undo']()
  // The opacity comes from the colleague and the name from the removed node. The parent is the
  // page, since the colleague's parent 1:9 can't be used.
  expect(engine.readNode('1:1')).toMatchObject({ name: 'Card', opacity: 0.5, parentIndex: { guid: '0:1' } })
  expect(engine.readNode('1:2')).toMatchObject({ textData })
  expect(difference(engine)).toEqual([])
})

test('removing a frame removes the layers in it, but a colleague’s message removes a single node', () => {
  const engine = testEngine(frames)
  engine.applyChanges(
    {
      type: 'NODE_CHANGES',
      sessionID: 1,
      nodeChanges: [{ guid: '1:1', phase: 'REMOVED' } as EngineNodeChange],
    },
    'user',
  )
  const change = engine.events().find((event) => event.type === 'DOCUMENT_CHANGED')
  // One record was sent, but the event lists four: 1:1 and its children 1:2, 1:3 and 1:4. Those
  // who receive the event remove single nodes, so each has to be named.
  expect(change?.type === 'DOCUMENT_CHANGED' && change.message.nodeChanges?.length).toBe(4)
  expect(engine.readNodes(['1:2', '1:3', '1:4'])).toEqual([])
  engine.undo()
  // The children must return in their old order, although 1:2 and 1:3 have equal positions.
  expect(engine.readNode('1:1', { childIds: true })?.childIds).toEqual(['1:2', '1:3', '1:4'])
  expect(difference(engine)).toEqual([])
})

test('an open step merges writes, blocks other steps, and leaves no undo step if it is cancelled or empty', () => {
  const engine = testEngine(frames)
  // Leaves a step that can be redone. It is used further down to show that neither the cancelled
  // nor the empty step discards the redo history.
  engine.setProps(['1:4'], { name: 'First' })
  engine.undo()
  engine.events()
  engine.setSelection(['1:4'])
  engine.events()
  expect(engine.txnBegin('Rename')).toBe(OK)
  // Steps don't nest: while one is open, a second one is refused, whether the user or an agent
  // begins it.
  expect(engine.txnBegin('Again')).toBe(E_BUSY)
  expect(engine.actorBegin(3, { label: 'x', undoTo: 3 })).toBe(E_BUSY)
  engine.setProps(['1:4'], { name: 'Second' })
  engine.setSelection(['1:1'])
  // Cancelling reverts the selection too, not only the name. The name goes back to '1:4', since
  // the fixture names a layer after its id unless told otherwise.
  engine.txnCancel()
  expect(engine.readNode('1:4')?.name).toBe('1:4')
  expect(engine.getSelection().refs).toEqual(['1:4'])
  engine.txnBegin('Nothing')
  // The two writes cancel each other out. The step is judged by its net effect, so the commit
  // records nothing and sends no change event.
  engine.setProps(['1:4'], { name: 'x' })
  engine.setProps(['1:4'], { name: '1:4' })
  engine.txnCommit()
  // Redo is still possible because nothing was recorded since the undo at the start.
  expect(engine.undoState()).toMatchObject({ canUndo: false, canRedo: true })
  expect(engine.events().some((event) => event.type === 'DOCUMENT_CHANGED')).toBe(false)

  engine.txnBegin('Both')
  engine.setProps(['1:4'], { name: 'A' })
  engine.setProps(['1:3'], { name: 'B' })
  engine.txnCommit()
  // Two writes in one step give a single event and a single undo entry. As a real step, it also
  // clears the redo history.
  expect(engine.events().filter((event) => event.type === 'DOCUMENT_CHANGED')).toHaveLength(1)
  expect(engine.undoState()).toEqual({ canUndo: true, canRedo: false, undoLabel: 'Both', redoLabel: '' })
})

test('a refused call inside an open step is reverted without the rest of the step', () => {
  const engine = testEngine(frames)
  const { it } = engine
  const node = (key: string) => it.doc.node(key)!
  engine.txnBegin('Tidy')
  engine.setProps(['1:2'], { name: 'Kept' })
  // Created before the refused call but within the same open step, so it must survive the refusal
  // although the refused call removes it.
  const made = it.write('', (write) => write.create(node('1:1'), { type: 'STAR' }))
  engine.setSelection(['1:2'])
  const before = engine.encodeDocumentKiwi()
  expect(() =>
    it.write('', (write) => {
      // Each kind of write occurs once or more before the refusal: fields, moves, removal of a new
      // and of an old layer, a new layer and a selection. 1:3 has to leave 1:1 first, since
      // otherwise 1:1 couldn't be moved into it.
      write.set(node('1:2'), { name: 'Lost', opacity: 0.5 })
      write.move(node('1:3'), node('0:1'), 0)
      write.move(node('1:1'), node('1:3'), 0)
      write.remove(made)
      write.remove(node('1:4'))
      it.select([write.create(node('1:5'), { type: 'LINE' }).key])
      it.refuse({ code: 'limit' })
    }),
  ).toThrow('limit')
  // Comparing bytes also catches differences in order or in fields that a comparison of single
  // nodes would miss.
  expect(engine.encodeDocumentKiwi()).toEqual(before)
  expect(engine.getSelection().refs).toEqual(['1:2'])
  engine.txnCommit()
  // 1:3, 1:4 and 1:5 were touched only by the refused call and must not remain in the step. 1:1 is
  // in it because the star was created there. Both lists are sorted, as the order of the edits
  // doesn't matter here.
  expect([...it.steps.history()[0]!.edits.unpack().keys()].sort()).toEqual(['1:1', '1:2', made.key].sort())
  expect(difference(engine)).toEqual([])
})

test('undo reverts a step that put the outer of two nested frames into the inner one', () => {
  const engine = testEngine(frames)
  // This move is a step of its own, so that the step under test starts with 1:5 inside 1:1.
  engine.moveNodes(['1:5'], '1:1', 0)
  const before = engine.encodeDocumentKiwi()
  engine.txnBegin('Turn')
  // The inner frame has to leave first, or the second move would put 1:1 into its own child. Undo
  // meets the same problem in reverse: putting 1:5 back while 1:1 is still in it would close a
  // circle.
  engine.moveNodes(['1:5'], '0:1', 0)
  engine.moveNodes(['1:1'], '1:5', 0)
  engine.txnCommit()
  engine.undo()
  expect(engine.encodeDocumentKiwi()).toEqual(before)
})

test('ids aren’t used again after the document was loaded a second time', () => {
  const engine = testEngine(frames, 7)
  // No layer is created with this id, so the encoded document holds no trace of it. Loading must
  // therefore keep the count of ids given out and not derive it from the document alone.
  const given = engine.newGuid()
  engine.loadKiwi(engine.encodeDocumentKiwi())
  expect(engine.newGuid()).not.toBe(given)
})

test('an agent has its own undo history, selection and page', () => {
  const engine = testEngine(frames)
  engine.setSelection(['1:4'])
  engine.events()
  // Runs one complete agent step. Between begin and end, the engine's selection is that of the
  // agent, here 1:2, and the write goes to whatever is selected.
  const write = (name: string, merge = true) => {
    expect(engine.actorBegin(7, { label: 'Agent', refs: ['1:2'], merge, undoTo: 7 })).toBe(OK)
    expect(engine.getSelection().refs).toEqual(['1:2'])
    engine.setProps(engine.getSelection().refs, { name })
    engine.actorEnd(false)
  }
  write('one')
  // Lies between the agent's two writes. They are still merged, because the agent's steps go to
  // history 7 and not to the user's.
  engine.setProps(['1:3'], { name: 'by hand' })
  write('two')
  expect(engine.events().some((event) => event.type === 'SELECTION_CHANGED')).toBe(false)
  // The user's selection is back after the agent's steps and was never reported as changed.
  expect(engine.getSelection().refs).toEqual(['1:4'])
  expect(engine.undoState().undoLabel).toBe('Edit')
  // The agent wrote only the name, so a change of the opacity doesn't count as overwriting its
  // work.
  engine.setProps(['1:2'], { opacity: 0.3 })
  expect(engine.actorInfo(7)).toEqual({ canUndo: true, canRedo: false, overwritten: [] })
  engine.setProps(['1:2'], { name: 'mine again' })
  // Now the value that the agent wrote is gone, so its step has nothing left to revert and can't
  // be undone.
  expect(engine.actorInfo(7)).toEqual({ canUndo: false, canRedo: false, overwritten: ['1:2'] })
  // Brings the name back to 'two', which the agent wrote, so its step can be undone again. That
  // one undo leads to '1:2' and not to 'one', since both writes were merged.
  engine.undo()
  expect(engine.actorUndo(7, false)).toBe(OK)
  expect(engine.readNode('1:2')?.name).toBe('1:2')
  expect(engine.readNode('1:3')?.name).toBe('by hand')
  expect(engine.actorInfo(7)).toMatchObject({ canUndo: false, canRedo: true })
})

test('redo stays possible after an agent’s step in the same history, but not after one of the user', () => {
  const engine = testEngine(frames)
  const names = () => ['1:2', '1:3', '1:4', '1:5'].map((ref) => engine.readNode(ref)?.name)
  for (const ref of ['1:2', '1:3', '1:4']) engine.setProps([ref], { name: 'mine' })
  // Moves all three steps to the redo side before the agent writes.
  for (let i = 0; i < 3; i++) engine.undo()
  // With `undoTo: 0` the agent's step goes into the user's history, where a step of the user would
  // have cleared the redo side.
  engine.actorBegin(7, { label: 'Agent', undoTo: 0 })
  engine.setProps(['1:5', '1:4'], { name: 'agent' })
  engine.actorEnd(false)
  for (let i = 0; i < 3; i++) engine.redo()
  // Redo gives 1:2 and 1:3 their names again. 1:4 keeps 'agent', since redo doesn't overwrite a
  // value that was changed in the meantime.
  expect(names()).toEqual(['mine', 'mine', 'agent', 'agent'])
  // Three undos restore all four names, the agent's among them. The redo for 1:4 changed no name,
  // so it doesn't use up one of them.
  for (let i = 0; i < 3; i++) engine.undo()
  expect(names()).toEqual(['1:2', '1:3', '1:4', '1:5'])
  engine.setProps(['1:5'], { name: 'mine' })
  // After the three undos there were steps to redo. A step of the user's own discards them.
  expect(engine.undoState().canRedo).toBe(false)
})

test('an agent can read which of its layers the user changed, without those that only layout changed', () => {
  const engine = testEngine(documentOf())
  // The frame takes its size from the layers in it, so a change to one layer can alter both the
  // frame and the layers after it.
  const hug = 'RESIZE_TO_FIT' as const
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackPrimarySizing: hug, stackCounterSizing: hug }
  const made = [layer('1:1', '0:1', '!', row), layer('1:2', '1:1', '!'), layer('1:3', '1:1', '"')]
  engine.actorBegin(7, { label: 'Agent', merge: true, undoTo: 7 })
  // The kind is 'user', but the call is made between begin and end of the agent's step, so the new
  // layers count as the agent's.
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: made }, 'user')
  engine.actorEnd(false)
  engine.setProps(['1:3'], { opacity: 0.5 })
  expect(engine.actorInfo(7).overwritten).toEqual(['1:3'])
  engine.setProps(['1:2'], { size: { x: 300, y: 30 } })
  // Shows that layout really ran: 1:2 is now 300 wide, so 1:3 starts at 300.
  expect(engine.readNode('1:3')?.transform?.m02).toBe(300)
  // 1:2 is added because the user resized it. 1:3 was listed before, for its opacity, and the
  // frame 1:1 stays out of the list although it is fitted to its content.
  expect(engine.actorInfo(7).overwritten).toEqual(['1:2', '1:3'])
  engine.txnBegin('Drag')
  // Undo of an agent's step is refused while the user's step is open, as it would change the
  // document in the middle of it.
  expect(engine.actorUndo(7, false)).toBe(E_BUSY)
  engine.txnCancel()
})

test('undo of an agent’s step keeps new layers that the user changed, with their parents and children', () => {
  const engine = testEngine(documentOf())
  const frame = { type: 'FRAME' }
  // 1:1 holds 1:2 and 1:4, 1:2 holds 1:3, and 1:5 lies on the page. The user's change to 1:2 thus
  // has a parent, a child and two unrelated layers around it.
  const made = [
    ...[layer('1:1', '0:1', '!', frame), layer('1:2', '1:1', '!', frame), layer('1:3', '1:2', '!')],
    ...[layer('1:4', '1:1', '"'), layer('1:5', '0:1', '"')],
  ]
  engine.actorBegin(7, { label: 'Agent', merge: true, undoTo: 7 })
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: made }, 'user')
  engine.actorEnd(false)
  engine.setProps(['1:2'], { opacity: 0.5 })
  // Lists the created layers that still exist, in the order of their creation.
  const there = () => made.flatMap(({ guid = '' }) => (engine.readNode(guid) ? [guid] : []))
  expect(engine.actorUndo(7, false)).toBe(OK)
  // 1:2 is kept because the user changed it, 1:1 because it contains 1:2, and 1:3 because it is
  // inside. Only 1:4 and 1:5 are removed.
  expect(there()).toEqual(['1:1', '1:2', '1:3'])
  // With `true` the call redoes. It adds the two removed layers to the three that were kept, which
  // makes five.
  expect(engine.actorUndo(7, true)).toBe(OK)
  expect(there()).toHaveLength(5)
  engine.setProps(['1:4', '1:5'], { opacity: 0.5 })
  // Each of the five layers is now changed by the user or kept for the sake of 1:2, so undo would
  // have nothing to remove.
  expect(engine.actorInfo(7).canUndo).toBe(false)
})

test('a layer can’t be put into a rectangle', () => {
  const engine = testEngine(frames)
  const put = (parent: string) =>
    engine.applyChanges(
      { type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [layer('5:1', parent, '!')] },
      'user',
    )
  expect(put('1:2')).toBe(E_INVALID)
  expect(engine.readNode('5:1')).toBeNull()
  // The same layer is accepted in a frame, so the parent was the reason for the refusal and the
  // failed call left nothing behind under this id.
  expect(put('1:1')).toBe(OK)
})

test('old undo steps are dropped if they need too much memory, but never the newest', () => {
  const engine = testEngine(frames)
  // Each name has 24 · 2^20 = 25,165,824 characters, so three steps are enough to exceed the
  // limit.
  for (const letter of 'abc') engine.setProps(['1:2'], { name: letter.repeat(24 << 20) })
  expect(engine.undo()).toBe(true)
  // The newest step could be undone and leads from 'c' to 'b'. The steps before it were dropped,
  // so nothing is left to undo.
  expect(engine.readNode('1:2')?.name?.[0]).toBe('b')
  expect(engine.undoState().canUndo).toBe(false)
})

test('a message that is too large for the store is split into parts with the same result', () => {
  const { doc } = testEngine(frames).it
  // The blobs differ in length and content, so a layer that ends up with the wrong one shows in
  // the final comparison. `fill` keeps the low eight bits, for example 900 becomes 132.
  const blobs = [900, 700, 800].map((size) => doc.addBlob(new Uint8Array(size).fill(size)))
  // Four layers share three blobs: 1:1 and 1:4 both use the first. If they land in different
  // parts, each part needs its own copy, with the index counted anew from 0.
  for (const [i, key] of ['1:1', '1:2', '1:3', '1:4'].entries())
    doc.setFields(doc.node(key)!, { vectorData: { vectorNetworkBlob: blobs[i % 3] } })
  const whole = createMessageFromNodes(doc, nodesInStoredOrder(doc))
  // With this limit, two or more records are estimated at 2000 bytes at least, above 2500 / 4 =
  // 625, so the exact encoded size decides about each split.
  const parts = splitMessage(whole, 2500)
  const table = new NodeTable()
  // The parts are applied in order to an empty table. Halving keeps the order of the records, so
  // the result has to match the whole message.
  for (const part of parts) {
    expect(encodeMessage(part).length).toBeLessThanOrEqual(2500)
    table.apply(part)
  }
  expect(diffTables(table, NodeTable.fromMessage(whole)).nodeChanges).toEqual([])
})

test('a layer can’t be put into itself, and groups and rectangles are stored with a uniform type', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { type: 'FRAME' }), layer('1:2', '1:1', '!')))
  const inside = { parentIndex: { guid: '1:2', position: '!' } }
  const change = (...nodeChanges: EngineNodeChange[]) =>
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges }, 'user')
  // 1:2 is a child of 1:1, so the move would close a circle. Setting fields and applying a message
  // are separate ways in, and both must refuse it.
  expect([engine.setProps(['1:1'], inside), change({ guid: '1:1', ...inside })]).toEqual([
    E_INVALID,
    E_INVALID,
  ])
  expect(
    change(layer('1:8', '0:1', '"', { type: 'GROUP' }), layer('1:9', '1:8', '!', { type: 'RECTANGLE' })),
  ).toBe(OK)
  // The group is stored as a frame that is marked with `resizeToFit`, and the rectangle as a
  // rounded one. Fields that a node doesn't have are left out of the result.
  expect(engine.readNodes(['1:8'], { subtree: true, fields: ['resizeToFit'] })).toEqual([
    { guid: '1:8', type: 'FRAME', resizeToFit: true },
    { guid: '1:9', type: 'ROUNDED_RECTANGLE' },
  ])
  // a group must not store corners, since they would become visible if it were turned into a frame
  engine.setProps(['1:8', '1:9'], { cornerRadius: 4, opacity: 0.5 })
  // The group drops the radius but accepts the opacity from the same call, so a field that doesn't
  // suit one node doesn't make the write fail.
  expect(engine.readNodes(['1:8', '1:9'], { fields: ['cornerRadius', 'opacity'] })).toEqual([
    { guid: '1:8', type: 'FRAME', opacity: 0.5 },
    { guid: '1:9', type: 'ROUNDED_RECTANGLE', opacity: 0.5, cornerRadius: 4 },
  ])
  // The page 0:1 and the unknown 7:7 can't be selected, and 1:2 is dropped because its parent 1:1
  // is selected as well. The rest keeps the given order.
  engine.setSelection(['1:9', '0:1', '1:2', '1:1', '7:7'])
  expect(engine.getSelection().refs).toEqual(['1:9', '1:1'])
})

test('a write with one invalid value is refused completely', () => {
  const engine = testEngine(frames)
  // Each set of fields is sent together with a valid name and for two layers. If values were
  // written as they were checked, the name would be left behind.
  for (const fields of [
    { nonsense: 1 },
    { type: 'BLOB' },
    { opacity: Number.NaN },
    { fillPaints: [{ type: 'SOLID', blendMode: 'LOUD' }] },
    { strokeBrush: 'one' },
  ])
    expect(engine.setProps(['1:2', '1:3'], { name: 'x', ...fields } as object)).toBe(E_INVALID)
  expect(engine.readNode('1:2')?.name).toBe('1:2')
  // The first record is valid and only the second is not, so the whole message must be checked
  // before any of it is applied.
  expect(
    engine.applyChanges(
      {
        type: 'NODE_CHANGES',
        sessionID: 1,
        nodeChanges: [
          { guid: '1:2', name: 'x' },
          { guid: '1:3', strokeCap: 'HAT' },
        ] as unknown as EngineNodeChange[],
      },
      'user',
    ),
  ).toBe(E_INVALID)
  expect(difference(engine)).toEqual([])
})

test('after random writes and undos of users and agents, the store has the same document', () => {
  for (let seed = 1; seed <= 12; seed++) {
    // The same seed gives the same sequence, so the seed and step in the assertion's message are
    // enough to repeat a failure.
    const next = random(seed)
    const engine = testEngine(frames)
    let peerId = 1
    // Reads the nodes anew for each draw, since earlier steps add and remove them. Both pages are
    // among the candidates, which is why removals and moves have to exclude them.
    const any = () => {
      const nodes = engine.readNodes(['0:1', '0:9'], { subtree: true, fields: [] })
      return nodes[Math.floor(next() * nodes.length)]!.guid
    }
    // Applies one random record. The parent may turn out to be the node itself or one inside it.
    // The returned code isn't checked, because only the agreement of the two documents counts.
    const change = (kind: 'user' | 'peer' | 'system') => {
      const dice = next()
      const guid = any()
      const made = { '': 0, user: 1, peer: 5, system: 1 }[kind]
      // About 35% create, 20% remove, 25% move and 20% rename. A page that is drawn for removal or
      // a move is renamed. Few positions and only four names are in use, so equal keys and
      // repeated values come up often.
      const nodeChanges = (
        dice < 0.35
          ? [
              layer(made === 5 ? `5:${peerId++}` : engine.newGuid(), any(), next() < 0.5 ? '!' : '"', {
                type: 'FRAME',
              }),
            ]
          : dice < 0.55 && guid !== '0:1' && guid !== '0:9'
            ? [{ guid, phase: 'REMOVED' }]
            : dice < 0.8 && guid !== '0:1' && guid !== '0:9'
              ? [{ guid, parentIndex: { guid: any(), position: next() < 0.5 ? '!' : '#' } }]
              : [{ guid, name: `n${Math.floor(next() * 4)}` }]
      ) as EngineNodeChange[]
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: made, nodeChanges }, kind)
    }
    for (let step = 0; step < 120; step++) {
      const dice = next()
      if (dice < 0.3) change('user')
      else if (dice < 0.45) change('peer')
      else if (dice < 0.5) change('system')
      else if (dice < 0.65) engine.undo()
      else if (dice < 0.72) engine.redo()
      else if (dice < 0.85) engine.moveNodes([any(), any()], any(), Math.floor(next() * 4))
      else {
        // The step goes either to the agent's own history 4 or to the user's history 0, so that
        // both ways of mixing steps are covered.
        engine.actorBegin(4, { label: 'Agent', merge: next() < 0.5, undoTo: next() < 0.5 ? 4 : 0 })
        change('user')
        engine.actorEnd(next() < 0.2)
        if (next() < 0.3) engine.actorUndo(4, next() < 0.5)
      }
      // Comparing after each step, not once at the end, names the first step after which the
      // documents differ.
      expect(difference(engine), `seed ${seed}, step ${step}`).toEqual([])
    }
  }
})

test('the undo history can be saved and loaded, with removed layers and the shapes of paths', () => {
  const engine = testEngine(frames)
  engine.applyChanges(
    {
      type: 'NODE_CHANGES',
      sessionID: 1,
      nodeChanges: [
        { guid: '1:2', vectorData: { vectorNetworkBlob: 0 }, name: 'Path' } as EngineNodeChange,
        { guid: '1:4', phase: 'REMOVED' } as EngineNodeChange,
      ],
      blobs: [btoa('network')],
    },
    'user',
  )
  // Undone at once, so that the exported history has one step on each side, to undo and to redo.
  engine.setProps(['1:2'], { name: 'Later', opacity: 0.5 })
  engine.undo()
  const history = engine.exportUndoHistory()
  const again = testEngine()
  again.loadKiwi(engine.encodeDocumentKiwi())
  // Bytes that aren't a history are refused with `false`, and the engine can still import a proper
  // one afterwards.
  expect(again.importUndoHistory(Uint8Array.of(9, 1, 2))).toBe(false)
  expect(again.importUndoHistory(history)).toBe(true)
  expect(again.undoState()).toMatchObject({ canUndo: true, canRedo: true, undoLabel: 'Edit' })
  again.redo()
  expect(again.readNode('1:2')).toMatchObject({ name: 'Later', opacity: 0.5 })
  // The first undo reverts 'Later', the second the step with the path and the removal, which needs
  // the old name and the whole removed layer from the history.
  again.undo()
  again.undo()
  expect(again.readNode('1:2')?.name).toBe('1:2')
  expect(again.readNode('1:4')?.parentIndex?.guid).toBe('1:1')
  again.redo()
  // The blob's content is compared and not its index, which may differ in an engine that loaded
  // the document anew.
  expect(again.blob(again.readNode('1:2')!.vectorData!.vectorNetworkBlob!)).toEqual(
    new TextEncoder().encode('network'),
  )
})

test('a saved undo history contains all details of its steps, also if it was encoded in advance', () => {
  const stack = (guid: string, position: string) =>
    layer(guid, '0:1', position, { type: 'FRAME', stackMode: 'HORIZONTAL', stackSpacing: 2 })
  const engine = testEngine(
    documentOf(
      stack('1:1', '!'),
      ...['!', '"', '#'].map((position, i) => layer(`1:${i + 2}`, '1:1', position)),
      stack('1:5', '"'),
      layer('1:6', '1:5', '!'),
      layer('1:7', '1:5', '"', { cornerRadius: 4 }),
    ),
  )
  engine.setProps(['1:1', '1:5'], { stackSpacing: 9 })
  // 1:7 had a radius of 4 and loses it, while 1:3 had none. Both also get a new size, which makes
  // layout move the layers after them.
  engine.setProps(['1:3', '1:7'], { cornerRadius: null, size: { x: 30, y: 10 } })
  engine.setSelection(['1:2', '1:3'])
  engine.runCommand('GROUP')
  engine.setSelection(['1:6'])
  engine.runCommand('DELETE')
  // The work happens in the condition: each call prepares part of the history, and the loop ends
  // when a call reports that nothing is left to do.
  while (engine.prepareUndoHistory(0));
  const again = testEngine(blankDocument())
  again.loadKiwi(engine.encodeDocumentKiwi())
  expect(again.importUndoHistory(engine.exportUndoHistory())).toBe(true)
  // The edits are compared unpacked, since one side may hold them in another packed form. The
  // other fields of each step are compared as they are.
  const [kept, read] = [engine, again].map(({ it }) =>
    it.steps.history().map(({ edits, ...head }) => ({ ...head, edits: edits.unpack() })),
  )
  expect(kept!.length).toBe(4)
  // Makes sure that some edit does have `laid`. Without one, the comparison below would pass
  // without covering it.
  expect(kept!.some(({ edits }) => [...edits.values()].some(({ laid }) => laid))).toBe(true)
  expect(read).toEqual(kept)
})

test('a saved undo history contains created and removed layers with their parents, also after undo and redo', () => {
  const frame = (guid: string, parent: string) => layer(guid, parent, '!', { type: 'FRAME' })
  const engine = testEngine(documentOf(frame('1:1', '0:1'), frame('1:2', '1:1'), layer('1:3', '1:2', '!')))
  engine.setSelection(['1:1'])
  engine.runCommand('DUPLICATE')
  // The two steps create three layers and remove three, each time a chain of two frames and a
  // layer, so parents must be stored along with their children.
  engine.runCommand('DELETE', { refs: ['1:1'] })
  // The four rounds build on each other: no undo, one, two, then one redo. The two steps are thus
  // split 2/0, 1/1, 0/2 and 1/1 between the undo and the redo side.
  for (const go of [() => {}, () => engine.undo(), () => engine.undo(), () => engine.redo()]) {
    go()
    const again = testEngine(blankDocument())
    again.loadKiwi(engine.encodeDocumentKiwi())
    expect(again.importUndoHistory(engine.exportUndoHistory())).toBe(true)
    // `history(true)` gives the steps that can be redone. With both sides joined, each round has
    // to show the same two steps of three edits.
    const [kept, read] = [engine, again].map(({ it: { steps } }) =>
      [...steps.history(), ...steps.history(true)].map(({ edits }) => [...edits.unpack()]),
    )
    expect(kept!.map(({ length }) => length)).toEqual([3, 3])
    expect(read).toEqual(kept)
  }
})

test('a copied frame is pasted next to itself if it is selected, while other layers are pasted into it', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { type: 'FRAME' }), layer('1:2', '0:1', '"')))
  engine.setFileKey('own')
  // The paste selects what it added, so the selection leads to the new layers and their parents.
  // It also means that the next paste starts from that selection.
  const parentsAfterPaste = (bytes: Uint8Array) => {
    engine.pasteKiwi(bytes)
    return engine.readNodes(engine.getSelection().refs).map((node) => node.parentIndex?.guid)
  }
  engine.setSelection(['1:1'])
  const frame = engine.encodeSelectionKiwi()!
  expect(parentsAfterPaste(frame)).toEqual(['0:1'])
  // Now the first copy is selected, not the original. It must be treated alike, or repeated
  // pasting would nest each copy in the one before.
  expect(parentsAfterPaste(frame)).toEqual(['0:1'])
  engine.setSelection(['1:2'])
  const other = engine.encodeSelectionKiwi()!
  engine.setSelection(['1:1'])
  expect(parentsAfterPaste(other)).toEqual(['1:1'])
})

test('pasted layers get new ids, keep the links among them, and can be pasted in place', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', {
        type: 'FRAME',
        transform: { m00: 1, m01: 0, m02: 40, m10: 0, m11: 1, m12: 30 },
      }),
      layer('1:2', '1:1', '!', {
        prototypeInteractions: [{ actions: [{ connectionType: 'INTERNAL_NODE', transitionNodeID: '1:3' }] }],
      }),
      layer('1:3', '1:1', '"'),
    ),
  )
  engine.setSelection(['1:2', '1:3'])
  const copied = engine.encodeSelectionKiwi()!
  // With nothing selected, the layers go to the page and not into the frame that they came from.
  engine.setSelection([])
  expect(engine.pasteKiwi(copied, { inPlace: true })).toBe(2)
  const [first, second] = engine.readNodes(engine.getSelection().refs)
  // On the page, the layer needs the frame's offset of (40, 30) in its own transform to appear
  // where the original is.
  expect(first!.transform).toMatchObject({ m02: 40, m12: 30 })
  // The link of the first layer led to 1:3, which was copied with it, so it must lead to the copy
  // and not to the original.
  expect(first!.prototypeInteractions?.[0]?.actions?.[0]?.transitionNodeID).toBe(second!.guid)
  expect(first!.guid).not.toBe('1:2')
  expect(engine.undoState().undoLabel).toBe('Paste')
  engine.undo()
  expect(difference(engine)).toEqual([])
  // a layer is also pasted in place if its frame is rotated
  engine.setProps(['1:1'], { transform: { m00: 0, m01: -1, m02: 40, m10: 1, m11: 0, m12: 30 } })
  // The sides differ, so the box on the page shows whether the rotation was kept: turned by a
  // quarter, 10 × 50 covers 50 × 10.
  engine.setProps(['1:2'], { size: { x: 10, y: 50 } })
  engine.setSelection(['1:2'])
  const turned = engine.encodeSelectionKiwi()!
  engine.setSelection([])
  engine.pasteKiwi(turned, { inPlace: true })
  expect(engine.pageBox(engine.getSelection().refs)).toEqual(engine.pageBox(['1:2']))
})

test('the bytes of a step are those of its encoded message, and undo restores the exact values', () => {
  const engine = testEngine(frames)
  // Fractions such as 0.1 and -3.7 have no exact binary form, so a value that was rounded or
  // computed again on the way would show.
  const upright = { m00: 1, m01: 0, m02: 0.1, m10: 0, m11: 1, m12: -3.7 }
  const turned = { m00: 0, m01: -1, m02: 4, m10: 1, m11: 0, m12: 5 }
  // The steps cover equal values on several layers, a frame that becomes a stack, a field that is
  // cleared with `null`, and an empty list, which must stay distinct from an absent one.
  const steps: [refs: string[], fields: Record<string, unknown>][] = [
    [['1:1', '1:2', '1:3'], { transform: upright }],
    [['1:4', '1:1'], { transform: turned, size: { x: 33.3, y: 7 }, opacity: 0.3 }],
    [['1:1'], { stackMode: 'HORIZONTAL', stackSpacing: 2.5, stackPrimarySizing: 'FIXED' }],
    [['1:1'], { stackSpacing: 9, stackHorizontalPadding: 4 }],
    [['1:1'], { stackSpacing: null, locked: true }],
    [['1:2'], { fillPaints: [] }],
  ]
  // Holds the document before the first step and after each one, so `states[i]` is the result of i
  // steps.
  const states = [now(engine)]
  // Has to run after each single operation, since it expects exactly one change event. It reads
  // the events itself before it calls `difference`, which would drain them.
  const check = () => {
    const changes = engine.events().filter((event) => event.type === 'DOCUMENT_CHANGED')
    expect(changes).toHaveLength(1)
    const { bytes, message, refs } = changes[0]!
    expect(bytes).toEqual(encodeMessage(message as never))
    // The ids are listed in the same order as the records in the message.
    expect(refs).toEqual(
      (message as never as { nodeChanges: { guid: never }[] }).nodeChanges.map(({ guid }) => guidKey(guid)),
    )
    expect(difference(engine)).toEqual([])
  }
  for (const [refs, fields] of steps) {
    engine.setProps(refs, fields)
    check()
    states.push(now(engine))
  }
  for (const redo of [false, true, false]) {
    // With six steps, undo passes through states 5 down to 0 and redo through 1 up to 6. The state
    // that the document is already in is left out.
    const order = redo ? states.slice(1) : states.slice(0, -1).reverse()
    for (const state of order) {
      expect(redo ? engine.redo() : engine.undo()).toBe(true)
      check()
      expect(diffTables(state, now(engine)).nodeChanges).toEqual([])
    }
  }
})

test('a design stores the time of its last edit, up to ten seconds late if hundreds are edited and it has no status', () => {
  // Only the date is replaced, so timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    const refs = Array.from({ length: 600 }, (_, at) => `3:${at + 1}`)
    // Gives each of the 600 layers its own position, in rising order: 85 gives the codes 41 and
    // 45, hence 'a)-'. There are 80 values for the last character.
    const key = (at: number) => `a${String.fromCharCode(40 + Math.floor(at / 80), 40 + (at % 80))}`
    const engine = testEngine(
      documentOf(...refs.map((ref, at) => layer(ref, '0:1', key(at), { type: 'FRAME' }))),
    )
    const [plain, handed] = refs as [string, string]
    // Rises with each edit, because writing the value that a layer already has wouldn't be a
    // change.
    let radius = 0
    const editAt = (second: number, which = refs) => {
      vi.setSystemTime(second * 1000)
      engine.setProps(which, { cornerRadius: ++radius })
      return [plain, handed].map((ref) => engine.readNode(ref)?.editInfo?.lastEditedAt)
    }
    vi.setSystemTime(50_000)
    // Only the second layer gets a status, so the two layers that are read differ in just this
    // respect.
    engine.setProps([handed], { sectionStatusInfo: { status: 'BUILD', lastUpdateUnixTimestamp: 50 } })
    expect(editAt(100)).toEqual([100, 100])
    // All 600 layers are edited. The one without a status keeps 100, which is only five seconds
    // old, while the one with a status is exact.
    expect(editAt(105)).toEqual([100, 105])
    // After ten seconds, the old time is no longer close enough and is replaced.
    expect(editAt(110)).toEqual([110, 110])
    // With a single layer, the time is exact even without a status, one second after the last one.
    expect(editAt(111, [plain])).toEqual([111, 110])
    // if a layer is edited, gets a status and is edited again within one second, the last edit must be later than the
    // status
    expect(editAt(111, [handed])).toEqual([111, 111])
    engine.setProps([handed], { sectionStatusInfo: { status: 'BUILD', lastUpdateUnixTimestamp: 111 } })
    // The clock still says 111, the time of the status. The edit is stored as 112, so that it
    // counts as later.
    expect(editAt(111, [handed])).toEqual([111, 112])
  } finally {
    // In `finally`, so that a failed expectation doesn't leave the tests that follow with a date
    // that stands still.
    vi.useRealTimers()
  }
})

test('setting a status doesn’t count as an edit, although layout results are stored with it', () => {
  const [main, instance] = [
    { type: 'SYMBOL', size: { x: 100, y: 100 } },
    { type: 'INSTANCE', symbolData: { symbolID: '1:1' } },
  ]
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', main),
      layer('1:2', '0:1', '"', { type: 'FRAME', stackMode: 'VERTICAL' }),
      layer('1:3', '1:2', '!', instance),
      layer('1:4', '1:2', '"'),
    ),
  )
  const changedAt = () => engine.readNode('1:2')?.editInfo?.lastEditedAt ?? 0
  const top = () => engine.it.doc.node('1:4')!.rec.transform!.m12
  // The instance in the stack takes its size from this symbol, so it grows from 100 to 150 and
  // pushes 1:4 down.
  engine.setProps(['1:1'], { size: { x: 100, y: 150 } })
  engine.setProps(['1:2'], { sectionStatusInfo: { status: 'BUILD', lastUpdateUnixTimestamp: 50 } })
  // 1:4 starts at 150, so layout has run, but the frame still has no time of an edit, which reads
  // as 0.
  expect([top(), changedAt()]).toEqual([150, 0])
  // An edit to a layer inside counts for the frame that has the status.
  engine.setProps(['1:4'], { opacity: 0.5 })
  expect(changedAt()).toBeGreaterThan(50)
})

test('undo of a step that a colleague has overwritten doesn’t revert the step before', () => {
  const engine = testEngine(frames)
  engine.setProps(['1:4'], { name: 'older' })
  engine.setProps(['1:2'], { name: 'mine' })
  const theirs = { guid: '1:2', name: 'theirs' } as EngineNodeChange
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 5, nodeChanges: [theirs] }, 'peer')
  const names = () => ['1:2', '1:4'].map((id) => engine.readNode(id)?.name)
  // The undo reports success and uses up the step, although the colleague's name stays. 1:4 keeps
  // 'older' until the next undo.
  expect(engine.undo()).toBe(true)
  expect(names()).toEqual(['theirs', 'older'])
  expect(engine.undo()).toBe(true)
  expect(names()).toEqual(['theirs', '1:4'])
})

test('a new path that a colleague sent without its shape counts as empty', () => {
  const engine = testEngine(frames)
  const peer = (nodeChanges: object[]) =>
    engine.applyChangesKiwi(encodeMessage({ type: 'NODE_CHANGES', sessionID: 5, nodeChanges }), 'peer')
  // The index 99 points to no blob, since the message carries none.
  const vector = { type: 'VECTOR', phase: 'CREATED', vectorData: { vectorNetworkBlob: 99 } } as const
  const parentIndex = { guid: { sessionID: 0, localID: 1 }, position: '~' }
  expect(peer([{ guid: { sessionID: 5, localID: 1 }, parentIndex, ...vector }])).toBe(OK)
  expect(engine.readNode('5:1')?.type).toBe('VECTOR')
  // The document must also load elsewhere and accept a write to the path, so the dangling index
  // mustn't cause a failure later.
  const again = testEngine()
  expect(again.loadKiwi(encodeMessage(engine.it.encode()))).toBe(OK)
  expect(again.setProps(['5:1'], { opacity: 0.5 })).toBe(OK)
})

test('a layer that a colleague adds on top stays there if the user inserts one between siblings with equal keys', () => {
  const row = ['!', '"', '#', '#'].map((key, i) => layer(`1:${i + 2}`, '1:1', key))
  const engine = testEngine(
    documentOf(layer('1:1', '0:1', '!', { type: 'FRAME' }), ...row, layer('1:9', '0:1', '"')),
  )
  // Index 3 is between 1:4 and 1:5, which share the key '#'. No key fits between equal ones, so a
  // sibling has to get a new key as well.
  engine.moveNodes(['1:9'], '1:1', 3)
  // The colleague chose '$' as the key above '#'. The new keys must stay below it, or 5:1 would
  // end up under a sibling.
  const theirs = layer('5:1', '1:1', '$')
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 5, nodeChanges: [theirs] } as EngineMessage, 'peer')
  const order = engine.readNode('1:1', { childIds: true })?.childIds
  expect(order).toEqual(['1:2', '1:3', '1:4', '1:9', '1:5', '5:1'])
})

test.each(['CREATE_PAGE', 'DUPLICATE_PAGE', 'DELETE_PAGE'] as const)(
  'undo and redo of %s show the page that was shown before or after it',
  (name) => {
    const engine = testEngine(frames)
    const shown = () => engine.it.page!.key
    const before = shown()
    engine.command(name)
    const after = shown()
    // Makes sure that the command did switch pages, as the checks below would otherwise prove
    // nothing.
    expect(after).not.toBe(before)
    engine.undo()
    expect(shown()).toBe(before)
    engine.redo()
    expect(shown()).toBe(after)
  },
)

test('redo of a step that a former version has stored shows the page of the step', () => {
  const engine = testEngine(frames)
  const first = engine.it.page!.key
  engine.command('CREATE_PAGE')
  const second = engine.it.page!.key
  // The step to be redone lies on the second page, and undoing it leaves that page in place.
  engine.applyChanges({ nodeChanges: [layer('1:90', second, '!')] } as never, 'user')
  engine.undo()
  // former versions of the application didn't store the page that was shown after a step
  const kept = Buffer.from(engine.exportUndoHistory()).toString('latin1').replaceAll('pageAfter', 'notNoted_')
  // Shows the other page before the redo, so that the switch to the second page must come from the
  // step.
  engine.setCurrentPage(first)
  // Latin-1 maps each byte to one character and back, and the replaced name has nine characters
  // like the new one, so the other bytes keep their values and places.
  expect(engine.importUndoHistory(Buffer.from(kept, 'latin1'))).toBe(true)
  engine.redo()
  expect(engine.it.page!.key).toBe(second)
})
