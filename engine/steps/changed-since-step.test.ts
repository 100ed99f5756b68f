/*
 * Checks undo after somebody else has changed the same layers since the step: the user after an
 * agent, an agent after the user, or a colleague after either. Most tests build the small document
 * of `start`, let one side write and the other interfere, undo one side's history and compare
 * parents and page boxes read through `seen`. Agent writes run inside `answer` and are taken back
 * with `undoAnswer`, while `engine.undo` goes through the user's own steps. What the other side
 * did is expected to survive, and what the undone step did is expected to go.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'

const at = (x: number, y = 0) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const hugs = { stackPrimarySizing: 'RESIZE_TO_FIT', stackCounterSizing: 'RESIZE_TO_FIT' }
/**
 * Writes the name together with the text, so an assertion with `words` also checks that undo
 * brings both back in step.
 */
const words = (characters: string) => ({ name: characters, textData: { characters } }) as object
const red = (r: number) => ({ opacity: r, fillPaints: [{ type: 'SOLID', color: { r, g: 0, b: 0, a: 1 } }] })

/**
 * The plain layers measure 100 by 100. Page positions run from `!` to `%`, so a layer that a test
 * adds at `~` sorts after all of these. 1:5 fits itself around its content, 1:6, while 1:3 keeps
 * its 500 by 500.
 */
const start = () =>
  testEngine(
    documentOf(
      layer('1:1', '0:1', '!', at(40, 40)),
      layer('1:2', '0:1', '"', at(200, 90)),
      layer('1:3', '0:1', '#', { type: 'FRAME', ...at(3000), size: { x: 500, y: 500 } }),
      layer('1:4', '0:1', '$', { type: 'TEXT', autoRename: true, ...words('Sign up') }),
      layer('1:5', '0:1', '%', { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true, ...at(600) }),
      layer('1:6', '1:5', '!'),
    ),
  )

/**
 * Counts as the user's work when called on its own, so `engine.undo` can take it back; inside
 * `answer` it becomes part of the agent's step.
 */
const put = (engine: TestEngine, ...nodeChanges: object[]) =>
  engine.applyChanges(
    { type: 'NODE_CHANGES', sessionID: 1, nodeChanges: nodeChanges as EngineNodeChange[] },
    'user',
  )
const set = (engine: TestEngine, ref: string, fields: object) => engine.setProps([ref], fields)

/**
 * Runs one write of an agent's response. All these writes are merged into one step, in an undo history of the agent's
 * own.
 */
function answer(engine: TestEngine, write: () => void) {
  // `set` doesn't say who writes, so the same call is the agent's between these two calls and the
  // user's outside them. The 4 is also the number that `undoAnswer` asks for.
  engine.actorBegin(4, { label: 'Agent', merge: true, undoTo: 4 })
  write()
  engine.actorEnd(false)
}
function undoAnswer(engine: TestEngine) {
  // Asked first, so that a step which can't be undone at all fails here and not as a wrong
  // position later.
  expect(engine.actorInfo(4).canUndo).toBe(true)
  // With false it undoes; the tests pass true to redo.
  engine.actorUndo(4, false)
}

/**
 * Uses the page box because a transform counts from the parent and changes meaning when a layer
 * changes parents: a layer at 10 in a frame that begins at 900 reads 910. For a layer that is
 * gone, the empty result of `readNode` is handed on and no box is asked for.
 */
const seen = (engine: TestEngine, ref: string) => {
  const box = engine.readNode(ref) && engine.pageBox([ref])
  return box && [engine.readNode(ref)!.parentIndex!.guid, box.x, box.y, box.width, box.height]
}

/**
 * `more` is spread last, so a case can override the hugging or the place at 900.
 */
const column = (more: object = {}) =>
  layer('5:1', '0:1', '~', { type: 'FRAME', stackMode: 'VERTICAL', ...hugs, ...at(900), ...more })
const padding = (side: number) => ({ stackHorizontalPadding: side, stackVerticalPadding: side })

// Each case gives fields for the column, what the user changes afterwards, and the height expected
// of 1:1 if that isn't 100.
test.each<[string, object, (engine: TestEngine) => void, { taller?: number }]>([
  ['a wider padding', {}, (engine) => set(engine, '5:1', padding(30)), {}],
  // with this padding, the layer has the same coordinates inside and outside the column
  ['another padding', { ...padding(40), ...at(0) }, (engine) => set(engine, '5:1', padding(60)), {}],
  ['a taller neighbour', {}, (engine) => set(engine, '1:1', { size: { x: 100, y: 160 } }), { taller: 160 }],
  ['another order', {}, (engine) => engine.moveNodes(['1:2'], '5:1', 0), {}],
  [
    'a wider column',
    { stackCounterSizing: 'FIXED', size: { x: 300, y: 100 } },
    (engine) => set(engine, '5:1', { size: { x: 420, y: 300 } }),
    {},
  ],
])(
  'undo of an agent’s step moves layers out of an auto layout to their old positions, after %s',
  (_, more, change, { taller = 100 }) => {
    const engine = start()
    answer(engine, () => put(engine, column(more)))
    answer(engine, () => {
      engine.moveNodes(['1:1', '1:2'], '5:1', 0)
      // Only the column of fixed width has a size here. Its layers are stretched to 300 and then,
      // by the user's change, to 420, yet undo has to give them back their width of 100.
      if ('size' in more) engine.setProps(['1:1', '1:2'], { stackChildAlignSelf: 'STRETCH' })
    })
    change(engine)
    // layout has moved the layers before this second write of the agent, which must not count as a change by the user
    answer(engine, () => set(engine, '5:1', { stackSpacing: 50 }))
    // Takes back all three writes at once, the creation of the column included, so the layers must
    // land on the page again.
    undoAnswer(engine)
    // The position is from before the agent's step, but a height of 160 is the user's own and
    // stays.
    expect(seen(engine, '1:1')).toEqual(['0:1', 40, 40, 100, taller])
    expect(seen(engine, '1:2')).toEqual(['0:1', 200, 90, 100, 100])
  },
)

test('undo moves layers out of an auto layout although an agent has changed its spacing since', () => {
  const engine = start()
  put(engine, column())
  engine.moveNodes(['1:1', '1:2'], '5:1', 0)
  answer(engine, () => set(engine, '5:1', { stackSpacing: 24, ...padding(8) }))
  // Takes back the move into the column, the user's latest step, because the agent's spacing and
  // padding lie in another history.
  engine.undo()
  expect([seen(engine, '1:1'), seen(engine, '1:2')]).toEqual([
    ['0:1', 40, 40, 100, 100],
    ['0:1', 200, 90, 100, 100],
  ])
})

test('undo of a card’s height doesn’t squeeze its content again after an agent has narrowed the column', () => {
  const engine = start()
  const size = (x: number, y: number) => ({ size: { x, y } })
  put(
    engine,
    column({ stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED', ...size(500, 500) }),
    layer('5:2', '5:1', '!', { type: 'FRAME', stackChildAlignSelf: 'STRETCH', ...size(500, 100) }),
    layer('5:3', '5:2', '!', { horizontalConstraint: 'STRETCH', ...at(10, 10), ...size(480, 20) }),
  )
  set(engine, '5:2', size(500, 130))
  answer(engine, () => set(engine, '5:1', size(400, 500)))
  engine.undo()
  // Only the height is the undone step's: 130 returns to 100, while the width stays at the agent's
  // 400 and not the 500 it had when the user resized the card.
  expect(seen(engine, '5:2')).toEqual(['5:1', 900, 0, 400, 100])
  // The margins of 10 on both sides hold: 400 − 20 = 380. Narrowing it by 100 a second time would
  // give 280.
  expect(seen(engine, '5:3')).toEqual(['5:2', 910, 10, 380, 20])
})

test.each<[string, ((engine: TestEngine) => void)[]]>([
  ['after the agent’s step', [(engine) => set(engine, '1:1', at(-2950, 45))]],
  [
    'between two of its writes',
    [
      (engine) => set(engine, '1:1', at(-2950, 45)),
      (engine) => answer(engine, () => set(engine, '1:1', at(10, 10))),
    ],
  ],
])('undo of an agent’s move into a frame keeps a nudge that the user made %s', (_, changes) => {
  const engine = start()
  answer(engine, () => engine.moveNodes(['1:1'], '1:3', 0))
  for (const change of changes) change(engine)
  undoAnswer(engine)
  // The frame begins at 3000, so the user's −2950 is 50 on the page. That is 10 to the right of
  // and 5 below the layer's first place at 40, 40, and this distance outlives the undo, even where
  // the agent wrote another place after it.
  expect(seen(engine, '1:1')).toEqual(['0:1', 50, 45, 100, 100])
})

test('undo of an agent’s moves leaves a layer and a group where the user has moved them since', () => {
  const engine = start()
  answer(engine, () => {
    engine.moveNodes(['1:1'], '1:3', 0)
    set(engine, '1:5', at(650))
  })
  engine.moveNodes(['1:1'], '1:5', 0)
  set(engine, '1:5', at(50, 20))
  const now = ['1:1', '1:5'].map((ref) => seen(engine, ref))
  // Gives the agent's step a part that nobody has overwritten, and merges one more write into it
  // after the user's moves.
  answer(engine, () => set(engine, '1:2', at(0)))
  undoAnswer(engine)
  expect(['1:1', '1:5'].map((ref) => seen(engine, ref))).toEqual(now)
})

test('undo of an agent’s step restores what the user wrote between two of its writes', () => {
  const engine = start()
  answer(engine, () => set(engine, '1:4', { ...words('Create an account'), ...red(0.25) }))
  set(engine, '1:4', { ...words('Join us'), ...red(0.5) })
  answer(engine, () => set(engine, '1:4', { ...words('Join us today'), ...red(0.75) }))
  // Goes back to the user's text from between the two writes, not to the "Sign up" from before the
  // first one, although both writes are one step.
  undoAnswer(engine)
  expect(engine.readNode('1:4')).toMatchObject({ ...words('Join us'), ...red(0.5) })
  engine.actorUndo(4, true)
  expect(engine.readNode('1:4')).toMatchObject({ ...words('Join us today'), ...red(0.75) })
})

test('undo restores the user’s version of a layer that an agent created and later overwrote or deleted', () => {
  const engine = start()
  const card = [
    layer('5:1', '0:1', '~', { type: 'FRAME', ...at(900) }),
    layer('5:2', '5:1', '!', { type: 'TEXT', autoRename: true, ...words('Welcome') }),
    layer('5:3', '5:1', '"'),
  ]
  answer(engine, () => put(engine, ...card))
  set(engine, '5:2', words('Good morning'))
  answer(engine, () => set(engine, '5:2', words('Welcome back')))
  undoAnswer(engine)
  expect(engine.readNode('5:2')).toMatchObject(words('Good morning'))
  // The frame stays because it holds the text that the user wrote; 5:3, which only the agent
  // touched, goes.
  expect([seen(engine, '5:1')?.[1], seen(engine, '5:3')]).toEqual([900, null])

  const other = start()
  answer(other, () => put(other, ...card))
  set(other, '5:2', words('Good morning'))
  answer(other, () => other.runCommand('DELETE', { refs: ['5:1'] }))
  undoAnswer(other)
  expect(other.readNode('5:2')).toMatchObject({ ...words('Good morning'), parentIndex: { guid: '5:1' } })
  // Here the agent's last write was the deletion, and undo brings back the whole card, including
  // 5:3, which the user never changed.
  expect(seen(other, '5:3')).toEqual(['5:1', 900, 0, 100, 100])
})

// Columns are the agent's text, the user's text after it, and what undo leaves; the text was "Sign
// up" before. Where the agent's words are still whole, they are replaced: "Create an account now"
// becomes "Sign up now". Where the user changed part of a word, as from "today" to "tomorrow", the
// word stays, since taking out single letters would leave a fragment.
test.each([
  ['replaced it', 'Create an account', 'Join us', 'Join us'],
  ['corrected it', 'Create an account', 'Create the account', 'Create the account'],
  ['extended it', 'Create an account', 'Create an account now', 'Sign up now'],
  ['changed its end', 'Sign up today', 'Sign up tomorrow', 'Sign up tomorrow'],
  ['shortened it', 'Sign up today', 'Sign up', 'Sign up'],
  ['continued it', 'Sign', 'Sign here', 'Sign here'],
  ['changed two other places in it', 'Sign up now', 'Do sign up now!', 'Do sign up!'],
])('undo of an agent’s text leaves whole words after the user %s', (_, own, theirs, left) => {
  const engine = start()
  // The opacity is a field that the user doesn't touch, so something of the step can be undone
  // even where the text stays as the user left it.
  answer(engine, () => set(engine, '1:4', { ...words(own), opacity: 0.5 }))
  set(engine, '1:4', words(theirs))
  undoAnswer(engine)
  expect(engine.readNode('1:4')).toMatchObject(words(left))
})

test('an agent’s changes can be undone although the user changed other words or items of the same fields', () => {
  const mode = (localID: number, floatValue: number) => ({
    modeID: `7:${localID}`,
    variableData: { dataType: 'FLOAT', value: { floatValue } },
  })
  const engine = start()
  const write = (characters: string, ...modes: number[]) => {
    const entries = modes.map((value, i) => mode(i + 1, value))
    set(engine, '1:4', { ...words(characters), variableDataValues: { entries } })
  }
  write('Sign up', 1, 1)
  answer(engine, () => write('Sign up today', 2, 1))
  write('Please sign up today', 2, 3)
  // A layer can be listed as overwritten while the step can still be undone, because the two sides
  // changed different words and different entries.
  expect(engine.actorInfo(4)).toMatchObject({ canUndo: true, overwritten: ['1:4'] })
  undoAnswer(engine)
  // The first mode goes from the agent's 2 back to 1, the second keeps the user's 3, and only
  // "today" leaves the text.
  expect(engine.readNode('1:4')).toMatchObject({
    ...words('Please sign up'),
    variableDataValues: { entries: [mode(1, 1), mode(2, 3)] },
  })
})

test('undo of an agent’s auto layout restores a frame’s size although the user resized a layer in it', () => {
  const engine = start()
  engine.moveNodes(['1:1'], '1:3', 0)
  answer(engine, () => set(engine, '1:3', { stackMode: 'VERTICAL', ...hugs }))
  // Hugging shrinks the frame from 500 to the 100 of its only layer, so the agent's step changed
  // the size through layout alone.
  expect(seen(engine, '1:3')).toEqual(['0:1', 3000, 0, 100, 100])
  set(engine, '1:1', { size: { x: 120, y: 160 } })
  undoAnswer(engine)
  expect(seen(engine, '1:3')).toEqual(['0:1', 3000, 0, 500, 500])
})

test('undo of auto layout restores the positions of layers at the bottom of a frame that has grown since', () => {
  const bottom = { verticalConstraint: 'MAX' }
  const engine = start()
  set(engine, '1:3', { size: { x: 500, y: 200 } })
  put(
    engine,
    layer('5:1', '1:3', '!', { ...bottom, ...at(0) }),
    layer('5:2', '1:3', '"', { ...bottom, ...at(0, 100) }),
  )
  set(engine, '1:3', {
    stackMode: 'VERTICAL',
    stackPrimarySizing: 'RESIZE_TO_FIT',
    stackCounterSizing: 'FIXED',
  })
  // The heights now add up to 180 + 100, so the frame grows from 200 to 280 and pushes 5:2 down to
  // 180. Undoing the user's auto layout must still find its old place at 100, although a layer
  // pinned to the bottom follows the frame's lower edge.
  answer(engine, () => set(engine, '5:1', { size: { x: 100, y: 180 } }))
  engine.undo()
  expect(seen(engine, '5:2')).toEqual(['1:3', 3000, 100, 100, 100])
})

test.each<[string, (engine: TestEngine) => void, number]>([
  [
    'has its old size, as it only grew with a layer in it',
    (engine) => set(engine, '1:1', { size: { x: 100, y: 160 } }),
    100,
  ],
  [
    'stays large enough for a layer that the user added',
    (engine) => engine.moveNodes(['1:2'], '1:3', 1),
    200,
  ],
])('after an agent’s auto layout is undone, a frame %s', (_, change, height) => {
  const engine = start()
  engine.moveNodes(['1:1'], '1:3', 0)
  set(engine, '1:3', { size: { x: 100, y: 100 } })
  const flow = { stackMode: 'VERTICAL', stackPrimarySizing: 'RESIZE_TO_FIT', stackCounterSizing: 'FIXED' }
  answer(engine, () => set(engine, '1:3', flow))
  // Auto layout leaves the size as it was, so the step has no size of its own to restore.
  // `withSize` records it all the same, which lets undo return to 100 after the frame has grown to
  // 160. With a second layer of 100 in it, the frame keeps 200.
  expect(seen(engine, '1:3')).toEqual(['0:1', 3000, 0, 100, 100])
  change(engine)
  const grown = seen(engine, '1:3')
  undoAnswer(engine)
  expect(seen(engine, '1:3')).toEqual(['0:1', 3000, 0, 100, height])
  engine.actorUndo(4, true)
  expect(seen(engine, '1:3')).toEqual(grown)
})

test('typing can be undone although a colleague inserted characters into the same word', () => {
  const engine = start()
  const type = (characters: string) => {
    engine.txnBeginRun('Type', true)
    set(engine, '1:4', words(characters))
    engine.txnCommit()
  }
  type('Sign up!')
  const theirs = { guid: '1:4', ...words('Sign me up!') } as EngineNodeChange
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 5, nodeChanges: [theirs] }, 'peer')
  type('Sign me up!?')
  // Both runs of typing form one step: a single undo removes "!" and "?" together, and the
  // colleague's "me" stays.
  engine.undo()
  expect(engine.readNode('1:4')).toMatchObject(words('Sign me up'))
})

/**
 * Arrives as a peer's change to 5:1, so it never becomes a step that the user's undo would take
 * back.
 */
const theirs = (engine: TestEngine, fields: object) =>
  engine.applyChanges(
    { type: 'NODE_CHANGES', sessionID: 5, nodeChanges: [{ guid: '5:1', ...fields } as EngineNodeChange] },
    'peer',
  )
/**
 * Passes the document and the history through their stored forms into a new engine, so a test can
 * check that undo needs nothing kept only in memory.
 */
const reopened = (engine: TestEngine) => {
  const again = testEngine()
  again.loadKiwi(engine.encodeDocumentKiwi())
  again.importUndoHistory(engine.exportUndoHistory())
  return again
}

// The last column is the text left after undo: undefined means that the layer is gone, and an
// empty string that it stays without text. Moving it, or a change that was reverted, isn't enough
// to keep it.
test.each<[string, (engine: TestEngine) => void, string | undefined]>([
  ['wrote in it', (engine) => theirs(engine, words('Buy now')), 'now'],
  ['gave it another colour', (engine) => theirs(engine, red(0.5)), ''],
  ['only moved it', (engine) => theirs(engine, at(70)), undefined],
  [
    'changed it and changed it back',
    (engine) => {
      theirs(engine, { opacity: 0.5 })
      theirs(engine, { opacity: 1 })
    },
    undefined,
  ],
  [
    'did nothing, but the user’s agent changed it',
    (engine) => answer(engine, () => set(engine, '5:1', red(1))),
    undefined,
  ],
])('undo of a new text layer, after a colleague %s', (_, change, left) => {
  for (const isReopened of [false, true]) {
    let engine = start()
    set(engine, '1:1', { name: 'older' })
    put(
      engine,
      layer('5:1', '0:1', '~', { type: 'TEXT', opacity: 1, ...words('') }),
      layer('5:2', '0:1', '~'),
    )
    set(engine, '5:1', words('Buy'))
    change(engine)
    if (isReopened) engine = reopened(engine)
    // Trimmed because taking "Buy" out of "Buy now" may leave the space between the words.
    const shown = () => [
      engine.readNode('5:1')?.textData?.characters?.trim(),
      !!engine.readNode('5:2'),
      engine.readNode('1:1')?.name,
    ]
    const now = shown()
    engine.undo()
    // The first undo takes back the typed "Buy", this one the creation of both layers. 5:2 goes in
    // every case, since nobody else touched it.
    engine.undo()
    expect(shown()).toEqual([left, false, 'older'])
    engine.undo()
    expect(shown()).toEqual([left, false, '1:1'])
    while (engine.undoState().canRedo) engine.redo()
    expect(shown()).toEqual(now)
  }
})

test('the stored undo history doesn’t grow with colleagues’ changes to other layers', () => {
  const engine = start()
  put(engine, layer('5:1', '0:1', '~'))
  theirs(engine, { opacity: 0.5 })
  // Measured after the colleague's change to 5:1, the user's own layer, so only the thousand
  // unrelated layers could make a difference.
  const { length } = engine.exportUndoHistory()
  const nodeChanges = Array.from({ length: 1000 }, (_, i) =>
    layer(`6:${i + 1}`, '0:1', '}'),
  ) as EngineNodeChange[]
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 6, nodeChanges }, 'peer')
  expect(engine.exportUndoHistory()).toHaveLength(length)
})

test('framing can be undone while the new frame has no parent, because a colleague has just deleted it', () => {
  const inside = layer('1:8', '1:3', '!')
  const engine = start()
  put(engine, inside)
  engine.setSelection(['1:8'])
  engine.runCommand('FRAME_SELECTION')
  const frame = engine.readNode('1:8')!.parentIndex!.guid
  const peer = (...nodeChanges: object[]) =>
    engine.applyChanges(
      { type: 'NODE_CHANGES', sessionID: 5, nodeChanges: nodeChanges as EngineNodeChange[] },
      'peer',
    )
  // Deletes what the new frame lies in without mentioning the frame, which is left without a
  // parent when undo runs.
  peer({ guid: '1:8', phase: 'REMOVED' }, { guid: '1:3', phase: 'REMOVED' })
  peer({ ...inside, parentIndex: { guid: frame, position: '!' } })
  engine.undo()
  peer({ guid: frame, parentIndex: { guid: '0:1', position: '~' } })
  expect(seen(engine, '1:8')).toEqual([frame, 0, 0, 100, 100])
})

test('undo of a deletion doesn’t move a layer that a colleague merely reordered in the deleted frame', () => {
  const engine = start()
  engine.setSelection(['1:3'])
  engine.runCommand('DELETE')
  const peer = (sessionID: number, fields: object) =>
    engine.applyChanges(
      { type: 'NODE_CHANGES', sessionID, nodeChanges: [{ guid: '1:1', ...fields }] },
      'peer',
    )
  // a colleague reorders the layer in the frame, without knowing that it was moved out; merging then returns it to the
  // page
  peer(5, { parentIndex: { guid: '1:3', position: '!' } })
  peer(0, { parentIndex: { guid: '0:1', position: '!' }, ...at(40, 40) })
  // By now 1:1 has been in the deleted frame and out again. Taken for the frame's content, its
  // place at 40 would count from 3000 and put it at 3040.
  engine.undo()
  expect([seen(engine, '1:3'), seen(engine, '1:1')]).toEqual([
    ['0:1', 3000, 0, 500, 500],
    ['0:1', 40, 40, 100, 100],
  ])
})

test('undo of ungrouping restores the position of a layer that a colleague has reordered in the group', () => {
  const engine = start()
  const before = seen(engine, '1:6')
  engine.setSelection(['1:5'])
  engine.runCommand('UNGROUP')
  // Names the group as parent but carries no transform, so the layer's numbers still count from
  // the page. Undo has to restore the place within the group as well, or the layer would end up
  // 600 off.
  const nodeChanges = [{ guid: '1:6', parentIndex: { guid: '1:5', position: '%' } }]
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 5, nodeChanges }, 'peer')
  engine.undo()
  expect(seen(engine, '1:6')).toEqual(before)
})
