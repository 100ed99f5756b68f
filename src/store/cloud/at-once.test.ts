/*
 * Plays edits of two simulated people on separate copies of one document, exchanges their changes
 * and compares what both see with a single engine that did the same edits in turn. An edit is an
 * `Act`, which gets its engine only when it runs, so the same one serves for both ways.
 * `oneAfterAnother` gives the expected text and `atOnce` the actual ones, both written by
 * `seenBy`. They load the bytes in `start`, which are made once before the tests. Random pairs of
 * acts come first, then fixed cases with undo, wrapping, instances and components, the last of
 * which build documents of their own.
 */
import { beforeAll, expect, test } from 'vitest'
import { requireLayerByName, runCommandOrThrow } from '../../../engine/components/fixture.ts'
import type { PointerInput } from '../../../engine/core-interfaces.ts'
import { documentOf, layer, random, type TestEngine, testEngine } from '../../../engine/fixture.ts'
import { MoveLayers } from '../../../engine/input/gestures/move.ts'
import { startTextInNode } from '../../../engine/text/fixture.ts'
import type { EngineNodeChange } from '../../shared/schema/index.ts'
import { SimulatedRoom, SimulatedUser } from './people/fixture.ts'

// If two actions give the same document whichever comes first, they must also give it when two people do them at the
// same moment. What only auto layout moves or resizes must not get in the way of what a person moved.

type Fields = Partial<EngineNodeChange>

/**
 * The matrix holds a translation only, so `x` and `y` are the position within the parent, without
 * rotation or scaling.
 */
const box = (x: number, y: number, width: number, height: number): Fields => ({
  transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
  size: { x: width, y: height },
})
/**
 * The height of 10 is just a starting value, as is the `y` of 0 that the callers pass for nested
 * columns. The layout in `beforeAll` replaces them.
 */
const column = (y: number): Fields => ({
  ...box(10, y, 280, 10),
  type: 'FRAME',
  stackMode: 'VERTICAL',
  stackSpacing: 10,
  stackHorizontalPadding: 10,
  stackVerticalPadding: 10,
  stackCounterSizing: 'FIXED',
  stackChildAlignSelf: 'STRETCH',
})
const group: Fields = { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true }
const text: Fields = {
  ...box(10, 10, 260, 10),
  type: 'TEXT',
  textData: { characters: 'Some words that stand in a section' },
  textAutoResize: 'HEIGHT',
  stackChildAlignSelf: 'STRETCH',
}
/**
 * Uses three ids in a row: `section(20, '!')` makes the column 1:20 with the text 1:21 and the box
 * 1:22. The ids of two sections must therefore be at least 3 apart. The id is also the height of
 * the box, so the sections differ in height and a wrong order shows in the positions.
 */
const section = (id: number, position: string) => [
  layer(`1:${id}`, '1:1', position, column(0)),
  layer(`1:${id + 1}`, `1:${id}`, '!', text),
  layer(`1:${id + 2}`, `1:${id}`, '"', box(10, 40, 60, id)),
]
const tied = { horizontalConstraint: 'MAX', verticalConstraint: 'MAX' } as const

let start: Uint8Array
// The four parts of this document match the places 0 to 3 of `actIn`: the column 1:1, the group
// 1:5, the frame 1:6, and 1:7 to 1:9 on the page. The box of each group is exactly the one around
// its layers. For example, 1:52 ends at 250 + 50 = 300 and 150 + 50 = 200, which is the size of
// 1:5. So moving an outer layer also changes the group's own box.
beforeAll(async () => {
  await startTextInNode()
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', column(0)),
      ...section(20, '!'),
      ...section(30, '"'),
      ...section(40, '#'),
      layer('1:5', '0:1', '"', { ...group, ...box(400, 0, 300, 200) }),
      layer('1:50', '1:5', '!', box(0, 0, 50, 50)),
      layer('1:51', '1:5', '"', box(100, 60, 50, 50)),
      layer('1:52', '1:5', '#', box(250, 150, 50, 50)),
      layer('1:53', '1:5', '$', { ...group, ...box(50, 120, 100, 60) }),
      layer('1:54', '1:53', '!', box(0, 0, 30, 30)),
      layer('1:55', '1:53', '"', box(60, 20, 40, 40)),
      layer('1:6', '0:1', '#', { type: 'FRAME', ...box(800, 0, 300, 300) }),
      layer('1:60', '1:6', '!', { ...box(10, 10, 50, 50), ...tied }),
      layer('1:61', '1:6', '"', { ...box(70, 100, 160, 50), horizontalConstraint: 'STRETCH' }),
      layer('1:62', '1:6', '#', { ...box(100, 200, 50, 50), horizontalConstraint: 'CENTER' }),
      layer('1:63', '1:6', '$', { ...group, ...box(200, 200, 90, 60) }),
      layer('1:64', '1:63', '!', { ...box(0, 0, 30, 30), ...tied }),
      layer('1:65', '1:63', '"', { ...box(40, 20, 50, 40), ...tied }),
      layer('1:7', '0:1', '$', box(1200, 0, 60, 60)),
      layer('1:8', '0:1', '%', box(1300, 100, 60, 60)),
      layer('1:9', '0:1', '&', box(1250, 200, 60, 60)),
    ),
  )
  // changing a font size makes the engine lay out the columns, so that the stored positions are the final ones
  engine.setProps(['1:21', '1:31', '1:41'], { fontSize: 14 })
  start = engine.encodeDocumentKiwi()
})

interface Act {
  /**
   * Has to contain all parameters, because the random test takes two acts with equal names for the
   * same act and then expects the result of doing it once. It also identifies the act in the list
   * of failures.
   */
  name: string
  /**
   * The layers that the action positions directly. Actions with a common one aren't compared, since the later one wins.
   */
  moves: string[]
  /** The layers that the action puts into a new group or frame. */
  wraps?: string[]
  /**
   * Must keep no state outside the engine, since the same act runs several times, on different
   * copies. The result is ignored.
   */
  run(engine: TestEngine): unknown
}

/**
 * The page position gets the same numbers as `x` and `y`, so the distance of a drag is a distance
 * on the page.
 */
const point = (x: number, y: number) =>
  ({ x, y, page: { x, y }, alt: false, ctrl: true, primary: false }) as PointerInput

const drag = (x: number, y: number, ...refs: string[]): Act => ({
  name: `drag ${refs} by ${x},${y}`,
  moves: refs,
  // Drives the gesture itself, from the middle of the layers' common box. In the start document,
  // 1:50 lies at 400,0 with a size of 50, so a drag by 30,40 goes from 425,25 to 455,65. As no
  // editor surrounds the gesture here, the step is committed by hand at the end.
  run(engine) {
    // An act that ran before may have deleted some of the layers. The others are still dragged,
    // and without any the act does nothing.
    const there = refs.filter((ref) => engine.readNode(ref))
    if (there.length === 0) return
    const at = engine.pageBox(there)!
    const from = { x: at.x + at.width / 2, y: at.y + at.height / 2 }
    const moving = new MoveLayers(engine.it, point(from.x, from.y), there)
    moving.move(point(from.x + x, from.y + y))
    moving.finish()
    engine.it.steps.commit()
  },
})
/**
 * The new parent isn't listed in `moves`. So putting 1:7 into 1:5 is still compared with a
 * simultaneous drag of 1:5.
 */
const put = (ref: string, parent: string, index: number): Act => ({
  name: `put ${ref} into ${parent} at ${index}`,
  moves: [ref],
  run: (engine) => engine.moveNodes([ref], parent, index),
})
/**
 * `moves` stays empty even if the fields contain a transform, as in some fixed cases below. That
 * does no harm, since just the random test reads `moves`, and it sets sizes, texts, font sizes and
 * spacing only.
 */
const set = (ref: string, fields: Fields): Act => ({
  name: `set ${ref} ${JSON.stringify(fields)}`,
  moves: [],
  run: (engine) => engine.setProps([ref], fields),
})
const WRAPPING = ['GROUP', 'FRAME_SELECTION', 'ADD_AUTO_LAYOUT']
/**
 * The command works on the selection, so `run` has to select the layers first. For commands
 * outside `WRAPPING`, the spread of `false` adds nothing and `wraps` stays undefined, which
 * `wrapsCompete` takes as no conflict.
 */
const command = (name: Parameters<TestEngine['runCommand']>[0], ...refs: string[]): Act => ({
  name: `${name} ${refs}`,
  moves: [],
  ...(WRAPPING.includes(name) && { wraps: refs }),
  run(engine) {
    engine.setSelection(refs)
    engine.runCommand(name)
  },
})

const SECTIONS = ['1:20', '1:30', '1:40']
const TEXTS = ['1:21', '1:31', '1:41']
const GROUPED = ['1:50', '1:51', '1:52', '1:53', '1:54', '1:55']
const TIED = ['1:60', '1:61', '1:62', '1:63', '1:64', '1:65']
const FREE = ['1:7', '1:8', '1:9']

/**
 * Returns a random action on one part of the document. `place` is 0 for an auto-layout column, 1 for a group, 2 for a
 * frame with constrained layers, and 3 for layers on the page.
 */
function actIn(place: number, next: () => number): Act {
  // All choices draw from `next`, so a seed always leads to the same act. Adding or removing
  // options changes what the existing seeds play.
  const one = <T>(...list: T[]): T => list[Math.floor(next() * list.length)]!
  // Gives whole numbers from -30 to 30. `size` thus stays within 310 to 370 by 290 to 350, and
  // `small` has widths from 35 to 65, also with halves: 7 gives 53.5.
  const far = () => Math.round((next() - 0.5) * 60)
  const size = () => ({ size: { x: 340 + far(), y: 320 + far() } })
  const small = () => ({ size: { x: 50 + far() / 2, y: 45 } })
  // The entries are functions, so that numbers are drawn for the chosen act alone. An entry that
  // is listed twice, such as the new size of 1:6, is chosen twice as often.
  const acts: (() => Act)[][] = [
    [
      () => drag(0, one(-160, -80, 80, 160), one(...SECTIONS)),
      () => put(one(...SECTIONS), one('1:1', '1:6', '0:1', '1:5'), one(0, 1, 2)),
      () => put(one('1:22', '1:32', '1:7', '1:60'), one(...SECTIONS, '1:1'), one(0, 1)),
      () => set(one(...TEXTS), { textData: { characters: one('Short', 'Many more words '.repeat(6)) } }),
      () => set(one(...TEXTS), { fontSize: one(10, 24, 30) }),
      () => set('1:1', size()),
      () => set(one('1:22', '1:32', ...SECTIONS), small()),
      () => set(one('1:1', ...SECTIONS), { stackSpacing: one(0, 20, 30) }),
      () => command('FRAME_SELECTION', '1:20', '1:30'),
      () => command('DELETE', one(...SECTIONS, ...TEXTS, '1:22')),
    ],
    [
      () => drag(far(), far(), one(...GROUPED)),
      () => drag(far(), far(), one('1:50', '1:55'), '1:52'),
      () => drag(far(), far(), '1:5'),
      () => put(one(...FREE), one('1:5', '1:53'), one(0, 1)),
      () => put(one(...GROUPED), one('1:5', '1:6', '0:1'), one(0, 1)),
      () => set(one(...GROUPED), small()),
      () => command('UNGROUP', one('1:5', '1:53')),
      () => command(one('GROUP', 'FRAME_SELECTION'), '1:51', one('1:50', '1:52', '1:53')),
      () => command('ADD_AUTO_LAYOUT', '1:5'),
      () => command('DELETE', one(...GROUPED)),
    ],
    [
      () => drag(far(), far(), one(...TIED)),
      () => put(one(...FREE), '1:6', one(0, 1)),
      () => put(one(...TIED), one('1:1', '1:6', '0:1', '1:63'), one(0, 1)),
      () => set('1:6', size()),
      () => set('1:6', size()),
      () => set(one(...TIED), small()),
      () => command('UNGROUP', one('1:6', '1:63')),
      () => command(one('GROUP', 'FRAME_SELECTION'), '1:60', one('1:61', '1:62')),
      () => command('ADD_AUTO_LAYOUT', '1:6'),
      () => command('DELETE', one(...TIED)),
      () => command('SEND_TO_BACK', one('1:63', '1:64', '1:65')),
    ],
    [
      () => drag(far(), far(), one(...FREE)),
      () => drag(far(), far(), ...FREE),
      () => put(one(...FREE), one('1:1', '1:5', '1:6', '0:1'), one(0, 1)),
      () => set(one(...FREE), small()),
      () => command(one('GROUP', 'FRAME_SELECTION', 'ADD_AUTO_LAYOUT'), '1:8', one('1:7', '1:9')),
      () => command('DELETE', one(...FREE)),
    ],
  ]
  return one(...acts[place]!)()
}

/**
 * Whether two actions wrap the same layer in such a way that the result can't be as one after the other. The layer can
 * only be in the later wrapper, and the other one stays empty, because its author may be working on it already. In a
 * column, an empty frame takes up space.
 */
const wrapsCompete = (a: Act, b: Act): boolean =>
  !!a.wraps?.some((ref) => b.wraps?.includes(ref)) &&
  (a.name !== b.name || a.wraps.some((ref) => SECTIONS.includes(ref)))

/** Lists all layers in their order, with positions on the page. Empty groups are left out, since they are invisible. */
function seenBy(engine: TestEngine): string[] {
  const lines: string[] = []
  const visit = (ref: string, depth: string) => {
    const { childIds = [], resizeToFit } = engine.readNode(ref, { childIds: true })!
    // All layers of the start document have ids that begin with `1:`, while the people work with
    // the sessions 50 and 51. The id of a new layer depends on who made it and can't be compared,
    // so it appears as `new`.
    const isMade = !ref.startsWith('1:')
    // Also drops new layers without children, such as a frame whose layers ended up in a
    // colleague's wrapper. Original layers without children stay in the list unless they are
    // groups.
    if (childIds.length === 0 && (resizeToFit || isMade)) return
    const { x, y, width, height } = engine.pageBox([ref])!
    // Rounds to halves, so 10.2 becomes 10 and 10.3 becomes 10.5. Tiny differences between two
    // ways of computing a position then don't count as different results.
    const place = [x, y, width, height].map((each) => Math.round(each * 2) / 2)
    lines.push(`${depth}${isMade ? 'new' : ref} ${place}`)
    for (const child of childIds) visit(child, `${depth}  `)
  }
  for (const ref of engine.readNode('0:1', { childIds: true })!.childIds!) visit(ref, '')
  return lines
}

function oneAfterAnother(...acts: Act[]): string {
  // Uses session 50, like the first person in `atOnce`, and a new engine for each call, so no undo
  // steps remain from earlier runs.
  const engine = testEngine(undefined, 50)
  engine.loadKiwi(start)
  for (const act of acts) act.run(engine)
  return seenBy(engine).join('\n')
}

/**
 * Lets each person do one action at the same moment, and returns what each of them sees after all changes were
 * exchanged. The first person's change reaches the service first.
 */
async function atOnce(acts: readonly Act[], messages?: number): Promise<string[]> {
  // Different sessions keep the ids of new layers apart. The steps below must stay separate loops:
  // if one person's changes were exchanged before the other had acted, the second act would start
  // from the first one's result and no longer be simultaneous. `messages` is handed on to the
  // exchange, and the results have the order of `acts`.
  const people = acts.map((_, i) => new SimulatedUser(50 + i, start))
  for (const [i, act] of acts.entries()) act.run(people[i]!.engine)
  for (const person of people) await person.saveEngineChanges()
  await new SimulatedRoom(people).exchangeAllChanges(messages)
  for (const person of people) person.showNewChanges()
  return people.map(({ engine }) => seenBy(engine).join('\n'))
}

/** Numbers of the random runs. `MIRELO_SEEDS=5000` plays 5000 of them, beginning with `MIRELO_FIRST_SEED`. */
const [FIRST, COUNT] = [process.env.MIRELO_FIRST_SEED ?? 0, process.env.MIRELO_SEEDS ?? 400].map(Number) as [
  number,
  number,
]

test('two simultaneous actions give the same result as one after the other', async () => {
  const found: string[] = []
  // Failures are collected instead of ending the run, so one run reports all failing seeds. To
  // replay a single one, set `MIRELO_FIRST_SEED` to its number and `MIRELO_SEEDS` to 1.
  for (let seed = FIRST; seed < FIRST + COUNT; seed++) {
    const next = random(seed * 7919 + 1)
    const place = Math.floor(next() * 4)
    // In about one of ten runs, the second act may concern any part of the document, so that acts
    // across parts are tried too. Otherwise both acts meet in the same part, where conflicts are
    // likelier.
    const [a, b] = [actIn(place, next), actIn(next() < 0.1 ? Math.floor(next() * 4) : place, next)]
    if (a.moves.some((ref) => b.moves.includes(ref)) || wrapsCompete(a, b)) continue
    // if both do exactly the same, the result is as if one person had done it
    const expected = a.name === b.name ? oneAfterAnother(a) : oneAfterAnother(a, b)
    // If the order matters even for one person, there is no single right result to compare with,
    // so the pair is skipped.
    if (a.name !== b.name && expected !== oneAfterAnother(b, a)) continue
    // Both orders are played because the change of the first person reaches the service first, and
    // that must not influence the result.
    for (const acts of [
      [a, b],
      [b, a],
    ])
      if ((await atOnce(acts)).some((seen) => seen !== expected))
        found.push(`${seed}: ${acts.map(({ name }) => name).join(' and ')}`)
  }
  expect(found).toEqual([])
}, 2_000_000)

test.each([
  ['above another', put('1:40', '1:1', 0)],
  ['into another frame', put('1:40', '1:6', 0)],
])(
  'a section that was moved %s stays there although a colleague changes texts above it',
  async (_, moved) => {
    // The longer texts make the sections 1:20 and 1:30 taller, so in this person's copy the layout
    // shifts 1:40, which still stands below them. That shift must not win over the other person's
    // deliberate move.
    const retyped: Act = {
      name: 'retype',
      moves: [],
      run: (engine) =>
        engine.setProps(['1:21', '1:31'], { textData: { characters: 'many words '.repeat(9) } }),
    }
    const expected = oneAfterAnother(moved, retyped)
    for (const acts of [
      [moved, retyped],
      [retyped, moved],
    ])
      expect(await atOnce(acts)).toEqual([expected, expected])
  },
)

test.each([
  [set('1:41', { fontSize: 30 }), set('1:1', { size: { x: 350, y: 310 } })],
  [set('1:6', { size: { x: 340, y: 340 } }), drag(7, 6, '1:60')],
  [drag(-30, 10, '1:50'), drag(-8, 15, '1:51')],
])('a change stays although a colleague undoes another one next to it', async (undone, done) => {
  for (const isFirst of [true, false]) {
    const [ada, ben] = [new SimulatedUser(50, start), new SimulatedUser(51, start)]
    const meeting = new SimulatedRoom(isFirst ? [ada, ben] : [ben, ada])
    undone.run(ada.engine)
    await ada.saveEngineChanges()
    await meeting.exchangeAllChanges()
    // Ben has to see Ada's change before he acts, so that his own change is made on top of
    // something that she takes back at the same moment.
    for (const person of meeting.people) person.showNewChanges()
    ada.engine.undo()
    done.run(ben.engine)
    for (const person of meeting.people) await person.saveEngineChanges()
    await meeting.exchangeAllChanges()
    for (const person of meeting.people) {
      person.showNewChanges()
      // The result must look as if the undone act had never happened. In the third case, dragging
      // 1:50 by -30 shifts the left edge of its group from 400 to 370. After the undo, the edge is
      // back at 400, while 1:51 keeps the place that Ben gave it.
      expect(seenBy(person.engine).join('\n')).toBe(oneAfterAnother(done))
    }
  }
})

// A group's position follows from its layers. After two simultaneous changes, no stored record contains the resulting
// position until a user changes the group again.
test.each([
  [drag(-3, 17, '1:51'), drag(-24, -26, '1:50')],
  [drag(10, 1, '1:8'), command('GROUP', '1:8', '1:9')],
  [command('DELETE', '1:54'), put('1:7', '1:53', 0)],
  [command('DELETE', '1:53'), drag(-25, -27, '1:55')],
  [drag(-29, -20, '1:5'), drag(2, 12, '1:50', '1:52')],
])('of two simultaneous changes in a group, each can be undone separately', async (undone, stays) => {
  const [ada, ben] = [new SimulatedUser(50, start), new SimulatedUser(51, start)]
  const meeting = new SimulatedRoom([ada, ben])
  // After `syncAllPages` the tests read the engines directly, without a call of `showNewChanges`.
  const meet = async () => {
    for (const person of meeting.people) await person.saveEngineChanges()
    await meeting.syncAllPages()
  }
  undone.run(ada.engine)
  stays.run(ben.engine)
  await meet()
  // By now Ada's copy contains Ben's change as well. Her undo may take back just her own part,
  // although both changes influenced the box of the same group.
  ada.engine.undo()
  await meet()
  for (const { engine } of meeting.people) expect(seenBy(engine).join('\n')).toBe(oneAfterAnother(stays))
})

test.each([set('1:41', { fontSize: 24 }), command('FRAME_SELECTION', '1:20', '1:30')])(
  'a column keeps its latest width although a colleague changes its layers',
  async (inside) => {
    const sized: Act = {
      name: 'resize twice',
      moves: [],
      // Both widths are set before the first save. The column must end with 320, and neither 349
      // nor the original 280 may come back through the colleague's change to its layers.
      run: (engine) => [349, 320].map((x) => engine.setProps(['1:1'], { size: { x, y: 300 } })),
    }
    const expected = oneAfterAnother(sized, inside)
    for (const acts of [
      [sized, inside],
      [inside, sized],
    ])
      expect(await atOnce(acts)).toEqual([expected, expected])
  },
)

/**
 * Joins several acts into one, so that `atOnce` plays them all before it saves anything.
 */
const inTurn = (...acts: Act[]): Act => ({
  name: acts.map(({ name }) => name).join(', '),
  moves: [],
  run: (engine) => acts.forEach((act) => void act.run(engine)),
})
const cutAndPaste = (ref: string): Act => ({
  name: `cut ${ref} and paste it`,
  moves: [ref],
  run(engine) {
    engine.setFileKey('shared')
    engine.setSelection([ref])
    // The copy must be encoded while the layer still exists, so this comes before `DELETE`.
    const copy = engine.encodeSelectionKiwi({ cut: true })!
    engine.runCommand('DELETE')
    engine.pasteKiwi(copy, { inPlace: true })
  },
})
/**
 * Takes back the latest step of the engine that it runs on, so it has to follow another act within
 * `inTurn`.
 */
const undo: Act = { name: 'undo', moves: [], run: (engine) => engine.undo() }

test.each([
  [
    'a group that is grouped while a colleague drags a layer in it and undoes that',
    [drag(30, 40, '1:50'), undo],
    [command('GROUP', '1:5', '1:7')],
    [command('GROUP', '1:5', '1:7')],
  ],
  [
    'a layer that is dragged after ungrouping, while a colleague drags another layer of the group',
    [command('UNGROUP', '1:5'), drag(50, 20, '1:51')],
    [drag(-30, -40, '1:50')],
    [command('UNGROUP', '1:5'), drag(50, 20, '1:51'), drag(-30, -40, '1:50')],
  ],
  [
    'a layer that is grouped within a group and dragged, while a colleague reorders its siblings',
    [command('GROUP', '1:50'), set('1:50', box(-70, -90, 50, 50))],
    [command('SEND_TO_BACK', '1:51')],
    [command('GROUP', '1:50'), set('1:50', box(-70, -90, 50, 50))],
  ],
  [
    'a layer that is moved beyond the edge of its group and back, while a colleague moves another',
    [set('1:51', box(16, -30, 50, 50)), undo],
    [set('1:50', box(12, 7, 50, 50))],
    [set('1:50', box(12, 7, 50, 50))],
  ],
  [
    'a layer that is moved out of a group, while a colleague reorders it there and deletes the group',
    [put('1:50', '0:1', 0)],
    [command('BRING_TO_FRONT', '1:50'), command('DELETE', '1:5')],
    [put('1:50', '0:1', 0), command('DELETE', '1:5')],
  ],
  [
    'a layer that is moved out of a group, while a colleague frames it there and deletes the group',
    [put('1:50', '0:1', 0)],
    [command('FRAME_SELECTION', '1:50'), command('DELETE', '1:5')],
    [put('1:50', '0:1', 0), command('DELETE', '1:5')],
  ],
  [
    'a layer that is cut from a frame and pasted, while a colleague deletes the frame',
    [cutAndPaste('1:60')],
    [command('DELETE', '1:6')],
    [cutAndPaste('1:60'), command('DELETE', '1:6')],
  ],
  [
    'a layer that is dragged away, while a colleague wraps it and others in a section',
    [drag(0, 900, '1:7')],
    [command('WRAP_IN_SECTION', '1:7', '1:8')],
    [drag(0, 900, '1:7'), command('WRAP_IN_SECTION', '1:8')],
  ],
])('%s stays where it was moved', async (_, ada, ben, both) => {
  // Leaves out new wrappers, and both sides are sorted, so the order of siblings doesn't count.
  // The indentation remains in the lines, so a layer at another depth is still noticed. This is
  // why `both` can omit acts that only reorder layers, and undone ones.
  const places = (seen: string) => seen.split('\n').filter((line) => !line.includes('new'))
  const expected = places(oneAfterAnother(...both)).sort()
  for (const acts of [
    [inTurn(...ada), inTurn(...ben)],
    [inTurn(...ben), inTurn(...ada)],
  ])
    for (const messages of [1, 10])
      for (const seen of await atOnce(acts, messages)) expect(places(seen).sort()).toEqual(expected)
})

test('two frames that are moved into each other end in the same position for both people', async () => {
  // Together the two moves would form a cycle, with 1:6 in 1:1 and 1:1 in 1:6. One of them has to
  // give way, and the test leaves open which one, as long as both people see the same.
  const [into, back] = [put('1:6', '1:1', 1), inTurn(put('1:1', '1:6', 0), drag(10, 20, '1:6'))]
  for (const acts of [
    [into, back],
    [back, into],
  ]) {
    const [first, second] = await atOnce(acts)
    expect(first).toBe(second)
    // 1:62 is a layer of 1:6. `seenBy` starts at the page, so if the two frames contained each
    // other and had lost their connection to the page, this layer would be missing.
    expect(first).toContain('1:62')
  }
})

test('simultaneous overrides of an instance are stored in the same order, and undone ones leave nothing behind', async () => {
  const file = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      ...['Dot', 'Box', 'Star'].map((name, i) => layer(`1:${i + 2}`, '1:1', `${i}`, { name })),
    ),
    5,
  )
  const [instance] = runCommandOrThrow(file, 'INSERT_INSTANCE', { main: '1:1', x: 0, y: 0 })
  const meeting = new SimulatedRoom(
    [11, 12].map((session) => new SimulatedUser(session, file.encodeDocumentKiwi())),
  )
  const [ada, ben] = meeting.people as [SimulatedUser, SimulatedUser]
  // Looks the layer up by name within the instance, in the given person's own engine, and sets an
  // override on it rather than changing the component.
  const fade = ({ engine }: SimulatedUser, name: string) =>
    engine.setProps([requireLayerByName(engine, instance!, name).guid], { opacity: 0.5 })
  const meet = async () => {
    for (const person of meeting.people) await person.saveEngineChanges()
    await meeting.syncAllPages()
  }
  // Both people override Box, but Ben has overridden Star before it. Their lists of overrides thus
  // begin differently and must still end in one common order.
  fade(ben, 'Star')
  fade(ada, 'Box')
  fade(ben, 'Box')
  // throws if the copies differ
  await meet()
  fade(ada, 'Dot')
  fade(ben, 'Dot')
  // Takes back everything: Ada made two changes, to Box and Dot, and Ben three, to Star, Box and
  // Dot. The undo steps of the two are interleaved.
  for (const { engine } of [ada, ben, ben, ben, ada]) engine.undo()
  await meet()
})

test.each([
  ['moves it out of a frame', [put('1:4', '0:1', 0)]],
  [
    'moves it out of a frame and selects another component for it',
    [put('1:4', '0:1', 0), set('1:4', { symbolData: { symbolID: '1:3' } })],
  ],
])(
  'an instance keeps its component if one person %s, while another deletes that frame with the component',
  async (_, acts) => {
    const begun = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 500, 500) }),
        layer('1:2', '1:1', '!', { type: 'SYMBOL', ...box(0, 0, 50, 50) }),
        layer('1:3', '1:1', '"', { type: 'SYMBOL', ...box(100, 0, 50, 50) }),
        layer('1:4', '1:1', '#', {
          type: 'INSTANCE',
          symbolData: { symbolID: '1:2' },
          ...box(200, 0, 50, 50),
        }),
      ),
    ).encodeDocumentKiwi()
    for (const isFirst of [true, false]) {
      const [ada, ben] = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)]
      const meeting = new SimulatedRoom(isFirst ? [ada, ben] : [ben, ada])
      for (const act of acts) act.run(ada.engine)
      command('DELETE', '1:1').run(ben.engine)
      for (const person of meeting.people) await person.saveEngineChanges()
      await meeting.syncAllPages()
      for (const { engine } of meeting.people) {
        const main = engine.readNode('1:4')!.symbolData!.symbolID!
        // With the second act, Ada has also switched the instance to 1:3, and this choice must
        // survive the deletion as well.
        expect(main).toBe(acts.length > 1 ? '1:3' : '1:2')
        // The component was deleted along with its frame, but the instance outside still needs it.
        // So its node must remain readable, marked as deleted.
        expect(engine.readNode(main)).toMatchObject({ type: 'SYMBOL', isSoftDeleted: true })
      }
    }
  },
)

test.each<[string, Act['run']]>([
  ['moves an instance of it out of the frame', (engine) => engine.moveNodes(['1:3'], '0:1', 0)],
  [
    'inserts an instance of it',
    (engine) => engine.runCommand('INSERT_INSTANCE', { main: '1:2', x: 0, y: 900 }),
  ],
])(
  'a component stays visible if one person deletes its frame and undoes that, while another %s',
  async (_, run) => {
    const begun = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 500, 500) }),
        layer('1:2', '1:1', '!', { type: 'SYMBOL', ...box(70, 0, 50, 50) }),
        layer('1:3', '1:1', '"', {
          type: 'INSTANCE',
          symbolData: { symbolID: '1:2' },
          ...box(200, 0, 50, 50),
        }),
      ),
    ).encodeDocumentKiwi()
    for (const isFirst of [true, false]) {
      const [ada, ben] = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)]
      const meeting = new SimulatedRoom(isFirst ? [ada, ben] : [ben, ada])
      command('DELETE', '1:1').run(ada.engine)
      // Saving before the undo makes the deletion a change of its own, so that the undo has to
      // revive a component whose deletion was already saved.
      await ada.saveEngineChanges()
      ada.engine.undo()
      run(ben.engine)
      for (const person of meeting.people) await person.saveEngineChanges()
      await meeting.syncAllPages()
      for (const { engine } of meeting.people) {
        const { parentIndex, isSoftDeleted } = engine.readNode('1:2')!
        // `isSoftDeleted` may be absent instead of false, hence the double negation.
        expect([parentIndex!.guid, !!isSoftDeleted]).toEqual(['1:1', false])
        expect(engine.pageBox(['1:2'])).toMatchObject({ x: 70, y: 0 })
      }
    }
  },
)

test.each<[string, Act['run'], string, { x: number; y: number }]>([
  ['out of the frame', (engine) => engine.moveNodes(['1:2'], '0:1', 0), '0:1', { x: 370, y: 200 }],
  ['within the frame', drag(30, 40, '1:2').run, '1:1', { x: 400, y: 240 }],
])(
  "a component stays where one person moves it %s after undoing the frame's deletion, while another inserts an instance",
  async (_, move, parent, position) => {
    const begun = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'FRAME', ...box(300, 200, 500, 500) }),
        layer('1:2', '1:1', '!', { type: 'SYMBOL', ...box(70, 0, 50, 50) }),
      ),
    ).encodeDocumentKiwi()
    for (const isFirst of [true, false]) {
      const [ada, ben] = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)]
      const meeting = new SimulatedRoom(isFirst ? [ada, ben] : [ben, ada])
      command('DELETE', '1:1').run(ada.engine)
      await ada.saveEngineChanges()
      ada.engine.undo()
      // Deletion, undo and move are saved one by one, so the move comes after a saved revival. The
      // component starts at 300 + 70 = 370 and 200 + 0 = 200 on the page. Moving it to the page
      // keeps that position, and the drag by 30,40 leads to 400,240.
      await ada.saveEngineChanges()
      move(ada.engine)
      ben.engine.runCommand('INSERT_INSTANCE', { main: '1:2', x: 0, y: 900 })
      for (const person of meeting.people) await person.saveEngineChanges()
      await meeting.syncAllPages()
      for (const { engine } of meeting.people) {
        const { parentIndex, isSoftDeleted } = engine.readNode('1:2')!
        expect([parentIndex!.guid, !!isSoftDeleted]).toEqual([parent, false])
        expect(engine.pageBox(['1:2'])).toMatchObject(position)
      }
    }
  },
)

test('a component stays visible if one person deletes it, another one deletes its frame, and both undo that', async () => {
  const begun = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 500, 500) }),
      layer('1:2', '1:1', '!', { type: 'SYMBOL', ...box(70, 0, 50, 50) }),
      layer('1:3', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:2' }, ...box(600, 0, 50, 50) }),
    ),
  ).encodeDocumentKiwi()
  const people = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)]
  // The first person deletes the component itself and the second one the frame around it. Here
  // both undo before anything is saved, unlike in the tests above.
  for (const [i, { engine }] of people.entries()) {
    command('DELETE', i === 0 ? '1:2' : '1:1').run(engine)
    engine.undo()
  }
  for (const person of people) await person.saveEngineChanges()
  await new SimulatedRoom(people).syncAllPages()
  for (const { engine, documentTable } of people) {
    expect(engine.readNode('1:2')!.parentIndex!.guid).toBe('1:1')
    // Checks the person's document table in addition to the engine, since the mark could remain
    // there unnoticed.
    expect(documentTable.get({ sessionID: 1, localID: 2 })!.isSoftDeleted).toBeFalsy()
  }
})
