/*
 * Checks what undo and redo do to a document that two people edit together. The users of a
 * simulated room each have their own engine, started from the same encoded bytes. An edit or undo
 * acts on one engine, `saveEngineChanges` takes the changes out of it, and the room's sync brings
 * them to the other page, after which both pages are read and compared. Where a test places its
 * syncs carries its meaning: with a sync between two edits, the second person has seen the first
 * edit, and without one they act at the same moment.
 */
import { beforeAll, expect, test } from 'vitest'
import { documentOf, layer, type TestEngine, testEngine } from '../../../engine/fixture.ts'
import { startTextInNode } from '../../../engine/text/fixture.ts'
import type { EngineNodeChange } from '../../shared/schema/index.ts'
import { SimulatedRoom, SimulatedUser } from './people/fixture.ts'

// Undo reverts only the user's own changes, and nothing that a colleague changed at the same moment.

type Fields = Partial<EngineNodeChange>

beforeAll(startTextInNode)

/**
 * A transform that only shifts, by `x` and `y` from the parent's origin, without rotation or
 * scaling.
 */
const at = (x: number, y = 0): Fields => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
/**
 * The paint differs only in its red channel, so two calls with different numbers give paints that
 * compare as unequal.
 */
const red = (r: number): Fields => ({
  fillPaints: [{ type: 'SOLID', color: { r, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }],
})

/**
 * Encoded once and shared by several tests. Both users load the same bytes, so the layer `1:1` has
 * the same ref on both pages, and every difference between them comes from the edits of a test.
 */
const start = testEngine(
  documentOf(layer('1:1', '0:1', '!', { ...at(0), ...red(0), opacity: 1, size: { x: 100, y: 100 } })),
).encodeDocumentKiwi()

/**
 * Lets two people change a document at the same moment. Ben's change reaches the service first. Returns functions that
 * undo Ada's change and compare what both see.
 */
async function atOnce(ben: (engine: TestEngine) => void, ada: (engine: TestEngine) => void) {
  // Ben is the person at index 0 and Ada the one at index 1; the code below relies on these
  // positions. `as const` keeps the pair a tuple, so that both can be indexed without a check.
  const people = [new SimulatedUser(50, start), new SimulatedUser(51, start)] as const
  const meeting = new SimulatedRoom(people)
  ben(people[0].engine)
  ada(people[1].engine)
  // Both edits are already made when the first one is sent, so neither person has seen the
  // other's. Sending in this order puts Ada's change after Ben's, and that is why the callers see
  // her value after the sync and not his.
  for (const person of people) {
    await person.saveEngineChanges()
    meeting.sendChangesOf(person)
  }
  await meeting.syncAllPages()
  // Acts on Ada's engine only, then syncs, so that `seen` can be called straight after it. Ben's
  // history stays untouched.
  const undo = async (redo = false) => {
    const { engine } = people[1]
    if (redo) engine.redo()
    else engine.undo()
    await people[1].saveEngineChanges()
    await meeting.syncAllPages()
  }
  /** Returns some fields of the layer, after checking that both people see the same values. */
  const seen = (...fields: (keyof Fields)[]) => {
    // Reduces each page's layer to the requested fields. Other fields may differ between the pages
    // without failing the test.
    const [a, b] = people.map(({ engine }) => {
      const layer = engine.readNode('1:1')!
      return Object.fromEntries(fields.map((field) => [field, layer[field]]))
    })
    expect(a).toEqual(b)
    return a as Fields
  }
  return { undo, seen }
}

/**
 * Each row holds the colleague's value, then the two values that Ada sets one after the other. The
 * three differ from each other, so a wrong undo target shows. For opacity, the layer starts at 1,
 * Ben writes 0.25, and Ada writes 0.5 and 0.75. Her undos lead to 0.5 and then to 0.25, not to the
 * 1 that her page showed when she began.
 */
const THREE_VALUES: [string, Fields, Fields, Fields][] = [
  ['colours', red(0.25), red(0.5), red(0.75)],
  ['sizes', { size: { x: 50, y: 60 } }, { size: { x: 70, y: 80 } }, { size: { x: 90, y: 20 } }],
  ['positions', at(100), at(200, 20), at(300)],
  ['opacities', { opacity: 0.25 }, { opacity: 0.5 }, { opacity: 0.75 }],
  ['blend modes', { blendMode: 'DARKEN' }, { blendMode: 'LIGHTEN' }, { blendMode: 'HUE' }],
]

test.each(THREE_VALUES)(
  "if two people change %s at the same moment, undo restores the colleague's value",
  async (_, theirs, first, last) => {
    // A row changes a single field, the same in all three values, so the first key names what to
    // compare.
    const [field] = Object.keys(theirs) as [keyof Fields]
    const set = (fields: Fields) => (engine: TestEngine) => engine.setProps(['1:1'], fields)
    const { undo, seen } = await atOnce(set(theirs), (engine) => {
      set(first)(engine)
      set(last)(engine)
    })
    expect(seen(field)).toEqual(last)
    await undo()
    expect(seen(field)).toEqual(first)
    await undo()
    expect(seen(field)).toEqual(theirs)
    await undo(true)
    expect(seen(field)).toEqual(first)

    // Here Ada takes her change back before anything is sent. Her edit and its undo must not cover
    // Ben's value, although her page still held the old one when she undid. Her redo then puts her
    // value over his.
    const tried = await atOnce(set(theirs), (engine) => {
      set(first)(engine)
      engine.undo()
    })
    expect(tried.seen(field)).toEqual(theirs)
    await tried.undo(true)
    expect(tried.seen(field)).toEqual(first)
  },
)

test.each(THREE_VALUES)(
  'after two people have undone their %s, a layer is as before, in whatever order they did',
  async (_, theirs, first, last) => {
    const [field] = Object.keys(theirs) as [keyof Fields]
    // The `false` round syncs after Ben's edit, so Ada replaces a value that she has seen. In the
    // `true` round she doesn't know of it.
    for (const isAtOnce of [true, false])
      for (const order of [
        [[0], [1], [1]],
        [[1], [0], [1]],
        [[1], [1], [0]],
        // both at the same moment
        [[0, 1], [1]],
        [[1], [0, 1]],
      ]) {
        // New users for each order, because undo histories and documents would otherwise carry
        // over from the order before.
        const people = [new SimulatedUser(50, start), new SimulatedUser(51, start)]
        const meeting = new SimulatedRoom(people)
        const meet = async () => {
          for (const person of people) await person.saveEngineChanges()
          await meeting.syncAllPages()
          return people.map(({ engine }) => engine.readNode('1:1')![field])
        }
        const [ben, ada] = people as [SimulatedUser, SimulatedUser]
        // Read from a page and not written out as a literal, so the same code serves all fields.
        // Both pages are equal here, and the first one stands for both.
        const [before] = await meet()
        ben.engine.setProps(['1:1'], theirs)
        if (!isAtOnce) await meet()
        ada.engine.setProps(['1:1'], first)
        ada.engine.setProps(['1:1'], last)
        expect(await meet()).toEqual([last[field], last[field]])
        for (const together of order) {
          // There is no sync inside this loop. With `[0, 1]`, both undo without having seen that
          // the other did, and the `meet` below brings the two undos together.
          for (const who of together) people[who]!.engine.undo()
          await meet()
        }
        // Neither the colleague's value nor an intermediate one may come back. With opacity and
        // the order Ben, Ada, Ada, Ben's undo must also keep Ada's second undo from restoring his
        // 0.25; the result is 1.
        expect(await meet()).toEqual([before, before])
      }
  },
)

const box = (x: number, y: number, width: number, height: number): Fields => ({
  ...at(x, y),
  size: { x: width, y: height },
})
/**
 * The height follows from the characters, so a longer text pushes down what auto layout places
 * below it.
 */
const text: Fields = { type: 'TEXT', textData: { characters: 'Sign up' }, textAutoResize: 'HEIGHT' }
const column: Fields = { type: 'FRAME', stackMode: 'VERTICAL', stackSpacing: 10 }
/**
 * A group is stored as a frame that fits its contents. Moving a layer at its edge therefore
 * changes the group's own position and size, too.
 */
const group: Fields = { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true }
/**
 * Makes squares of 20 in `1:1`, with refs from `1:2` on, each as far right as down. `three(0, 80,
 * 180)` puts `1:4` at 180,180, so the squares span 200x200, the size that the groups in the tests
 * start with. The position keys `!#%` set the order back to front, and there are keys for at most
 * three squares.
 */
const three = (...places: number[]) =>
  places.map((place, i) => layer(`1:${i + 2}`, '1:1', '!#%'[i]!, box(place, place, 20, 20)))

/**
 * One action of a person. The result is ignored, so an engine call can be used directly as a body.
 */
type Run = (engine: TestEngine) => unknown
/**
 * Builds an action that selects `refs` and then runs the command, since the commands used with it
 * work on the selection. Nothing happens until the action gets an engine, so it can stand in a
 * table.
 */
const command =
  (name: Parameters<TestEngine['runCommand']>[0], ...refs: string[]): Run =>
  (engine) => {
    engine.setSelection(refs)
    engine.runCommand(name)
  }
/**
 * Builds an action that writes fields to one layer, in the same deferred form as `command`.
 */
const set =
  (ref: string, fields: Fields): Run =>
  (engine) =>
    engine.setProps([ref], fields)

/**
 * One scenario for the table below. Ada runs `mine` and Ben runs `theirs`. After that, Ada undoes
 * once for each entry of `mine`, so an entry has to make exactly one undo step.
 */
interface Day {
  layers: ReturnType<typeof layer>[]
  /** What one person does and then undoes completely. */
  mine: Run[]
  /** What a colleague does: after seeing `mine`, or at the same moment if `isAtOnce` is set. */
  theirs: Run[]
  isAtOnce?: true
  /**
   * What `lying` must return for both pages after the undo, so it includes the colleague's work.
   */
  expected: string[]
}

/** Describes each layer with its parent, position on the page and size, back to front. */
const lying = (engine: TestEngine) =>
  engine.readNodes(['0:1'], { subtree: true }).flatMap(({ guid = '', parentIndex, type }) => {
    // The canvas is the page itself; it has no place in the expected lists.
    if (type === 'CANVAS') return []
    const { x, y, width, height } = engine.pageBox([guid])!
    // Layers that the test creates get refs starting with 50 or 51, the session of their creator,
    // and are all called `new`. A parent is printed with its real ref, so `1:2 in 51:1` still
    // tells that Ben's group holds the layer.
    const name = guid.startsWith('1:') ? guid : 'new'
    // A text is listed without its size, which depends on how its characters are measured. The
    // position is on the page and not within the parent, so it shows whether a layer stays in
    // place when its parent changes.
    return `${name} in ${parentIndex!.guid} at ${x},${y}${type === 'TEXT' ? '' : `, ${width}x${height}`}`
  })

// Positions in `expected` combine both people's work. In the case with the moved group, the
// colleague puts the group at 300,300 and its first layer 50 further up and left, so the group now
// starts at 250,250. The undone layer returns to its old place at 80,80 within the group as it
// was, which is 380,380 on the page. In the case with the emptied column, two lines of 20 leave a
// height of 40, and undoing the typing doesn't bring back the earlier 20 + 10 + 50 = 80.
test.each<[string, Day]>([
  [
    'texts return to their positions from before auto layout, although a colleague typed in them',
    {
      layers: [
        layer('1:1', '0:1', '!', { ...text, ...box(0, 0, 60, 20) }),
        layer('1:2', '0:1', '#', { ...text, ...box(0, 60, 60, 20) }),
      ],
      mine: [
        command('FRAME_SELECTION', '1:1', '1:2'),
        (engine) => command('ADD_AUTO_LAYOUT', engine.readNode('1:1')!.parentIndex!.guid)(engine),
      ],
      theirs: [set('1:1', { textData: { characters: 'Sign up and get many more words '.repeat(3) } })],
      expected: ['1:1 in 0:1 at 0,0', '1:2 in 0:1 at 0,60'],
    },
  ],
  [
    'layers that auto layout reordered return to their positions, although a colleague typed above them',
    {
      layers: [
        layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 200) }),
        layer('1:2', '1:1', '!', box(10, 95, 20, 20)),
        layer('1:3', '1:1', '#', box(10, 50, 20, 20)),
        layer('1:4', '1:1', '%', { ...text, ...box(10, 10, 60, 15) }),
      ],
      mine: [command('ADD_AUTO_LAYOUT', '1:1')],
      theirs: [set('1:4', { textData: { characters: 'Sign up and get many more words '.repeat(3) } })],
      expected: [
        '1:1 in 0:1 at 0,0, 200x200',
        '1:2 in 1:1 at 10,95, 20x20',
        '1:3 in 1:1 at 10,50, 20x20',
        '1:4 in 1:1 at 10,10',
      ],
    },
  ],
  [
    'a layer returns to its position in a group, although a colleague moved the group and a layer at its edge',
    {
      layers: [layer('1:1', '0:1', '!', { ...group, ...box(0, 0, 200, 200) }), ...three(0, 80, 180)],
      mine: [set('1:3', at(100, 120))],
      theirs: [set('1:1', at(300, 300)), set('1:2', at(-50, -50))],
      expected: [
        '1:1 in 0:1 at 250,250, 250x250',
        '1:2 in 1:1 at 250,250, 20x20',
        '1:3 in 1:1 at 380,380, 20x20',
        '1:4 in 1:1 at 480,480, 20x20',
      ],
    },
  ],
  [
    'a layer in a group stays where a colleague moved it at the same moment',
    {
      layers: [layer('1:1', '0:1', '!', { ...group, ...box(0, 0, 200, 200) }), ...three(0, 80, 180)],
      mine: [set('1:2', at(-30, -10))],
      theirs: [set('1:2', at(-50, -60))],
      isAtOnce: true,
      expected: [
        '1:1 in 0:1 at -50,-60, 250x260',
        '1:2 in 1:1 at -50,-60, 20x20',
        '1:3 in 1:1 at 80,80, 20x20',
        '1:4 in 1:1 at 180,180, 20x20',
      ],
    },
  ],
  [
    'the only layer of a group keeps the distance by which a colleague moved it',
    {
      layers: [layer('1:1', '0:1', '!', { ...group, ...box(0, 0, 20, 20) }), ...three(0)],
      mine: [set('1:1', at(300, 300))],
      theirs: [set('1:2', at(50, 40))],
      expected: ['1:1 in 0:1 at 50,40, 20x20', '1:2 in 1:1 at 50,40, 20x20'],
    },
  ],
  [
    'a layer remains that a colleague moved out of a group before deleting the group',
    {
      layers: three(0, 80, 180).map((each) => ({
        ...each,
        parentIndex: { ...each.parentIndex!, guid: '0:1' },
      })),
      mine: [command('GROUP', '1:2', '1:3')],
      theirs: [
        (engine) => {
          // Ada's command created this group, so its ref has to be looked up on Ben's page, which
          // needs a sync first; that is why this case doesn't set `isAtOnce`. `1:3` leaves before
          // the deletion and `1:2` goes with the group, so undoing the grouping must bring neither
          // the group nor `1:2` back.
          const made = engine.readNode('1:2')!.parentIndex!.guid
          engine.moveNodes(['1:3'], '0:1', 0)
          command('DELETE', made)(engine)
        },
      ],
      expected: ['1:3 in 0:1 at 80,80, 20x20', '1:4 in 0:1 at 180,180, 20x20'],
    },
  ],
  [
    'a layer that became a component is the last of its column again, although a colleague grouped the others',
    {
      layers: [layer('1:1', '0:1', '!', { ...column, ...box(0, 0, 200, 200) }), ...three(0, 30, 60)],
      mine: [command('CREATE_COMPONENT', '1:4')],
      theirs: [command('GROUP', '1:2', '1:3')],
      expected: [
        '1:1 in 0:1 at 0,0, 200x80',
        'new in 1:1 at 0,0, 20x50',
        '1:2 in 51:1 at 0,0, 20x20',
        '1:3 in 51:1 at 0,30, 20x20',
        '1:4 in 1:1 at 0,60, 20x20',
      ],
    },
  ],
  [
    'layers of an ungrouped group return to their positions, except for one that a colleague moved',
    {
      layers: [layer('1:1', '0:1', '!', { ...group, ...box(0, 0, 200, 200) }), ...three(0, 80, 180)],
      mine: [command('UNGROUP', '1:1')],
      theirs: [set('1:2', at(-130, -130))],
      isAtOnce: true,
      expected: [
        '1:1 in 0:1 at -130,-130, 330x330',
        '1:2 in 1:1 at -130,-130, 20x20',
        '1:3 in 1:1 at 80,80, 20x20',
        '1:4 in 1:1 at 180,180, 20x20',
      ],
    },
  ],
  [
    'layers remain without their group if they were grouped in a frame that a colleague deleted',
    {
      layers: [layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 200) }), ...three(0, 80, 180)],
      mine: [command('GROUP', '1:2', '1:3')],
      theirs: [command('DELETE', '1:1')],
      isAtOnce: true,
      expected: ['1:2 in 0:1 at 0,0, 20x20', '1:3 in 0:1 at 80,80, 20x20'],
    },
  ],
  [
    'a layer that was moved into a frame returns to its position, although a colleague deleted the frame',
    {
      layers: [
        layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 200) }),
        layer('1:5', '0:1', '#', { type: 'FRAME', ...box(300, 0, 200, 200) }),
        layer('1:6', '1:5', '!', box(10, 10, 20, 20)),
      ],
      mine: [(engine) => engine.moveNodes(['1:6'], '1:1', 0)],
      theirs: [command('DELETE', '1:1')],
      isAtOnce: true,
      expected: ['1:5 in 0:1 at 300,0, 200x200', '1:6 in 1:5 at 310,10, 20x20'],
    },
  ],
  ...[false, true].map((isAtOnce): [string, Day] => [
    `a frame returns to its position, although the frame that it was moved into was deleted ${isAtOnce ? 'meanwhile' : 'later'}`,
    {
      layers: [
        layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 200) }),
        layer('1:5', '0:1', '#', { type: 'FRAME', ...box(300, 0, 200, 200) }),
        layer('1:6', '1:5', '!', { type: 'FRAME', ...box(10, 10, 50, 50) }),
        layer('1:7', '1:6', '!', box(5, 5, 20, 20)),
      ],
      mine: [(engine) => engine.moveNodes(['1:6'], '1:1', 0), set('1:6', at(70, 70))],
      theirs: [command('DELETE', '1:1')],
      ...(isAtOnce && { isAtOnce }),
      expected: [
        '1:5 in 0:1 at 300,0, 200x200',
        '1:6 in 1:5 at 310,10, 50x50',
        '1:7 in 1:6 at 315,15, 20x20',
      ],
    },
  ]),
  [
    'a frame returns to its position with its layers ungrouped, although a colleague deleted the frame that it was moved into',
    {
      layers: [
        layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 200) }),
        layer('1:5', '0:1', '#', { type: 'FRAME', ...box(300, 0, 200, 200) }),
        layer('1:6', '1:5', '!', box(10, 10, 20, 20)),
        layer('1:7', '1:5', '#', box(50, 60, 20, 20)),
      ],
      mine: [(engine) => engine.moveNodes(['1:5'], '1:1', 0), command('GROUP', '1:6', '1:7')],
      theirs: [command('DELETE', '1:1')],
      expected: [
        '1:5 in 0:1 at 300,0, 200x200',
        '1:6 in 1:5 at 310,10, 20x20',
        '1:7 in 1:5 at 350,60, 20x20',
      ],
    },
  ],
  [
    'a layer is in its frame again, although a colleague deleted the frame with its parent after the layer had left',
    {
      layers: [
        layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 200) }),
        layer('1:5', '0:1', '#', { type: 'FRAME', ...box(300, 0, 200, 200) }),
        layer('1:6', '1:5', '!', box(10, 10, 20, 20)),
        layer('1:7', '0:1', '$', { type: 'FRAME', ...box(600, 0, 50, 50) }),
      ],
      mine: [
        (engine) => engine.moveNodes(['1:5'], '1:1', 0),
        (engine) => engine.moveNodes(['1:6'], '1:7', 0),
      ],
      theirs: [command('DELETE', '1:1')],
      expected: ['1:5 in 0:1 at 300,0, 200x200', '1:6 in 1:5 at 310,10, 20x20', '1:7 in 0:1 at 600,0, 50x50'],
    },
  ],
  [
    'a deleted layer is in its frame again, although a colleague deleted the frame with its parent',
    {
      layers: [
        layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 200) }),
        layer('1:5', '0:1', '#', { type: 'FRAME', ...box(300, 0, 200, 200) }),
        layer('1:6', '1:5', '!', box(10, 10, 20, 20)),
      ],
      mine: [(engine) => engine.moveNodes(['1:5'], '1:1', 0), command('DELETE', '1:6')],
      theirs: [command('DELETE', '1:1')],
      expected: ['1:5 in 0:1 at 300,0, 200x200', '1:6 in 1:5 at 310,10, 20x20'],
    },
  ],
  [
    'a deleted layer of a group is where it was, although the group was moved into a row and deleted with it',
    {
      layers: [
        layer('1:1', '0:1', '!', { ...group, ...box(300, 50, 200, 200) }),
        ...three(0, 80),
        layer('1:5', '0:1', '#', box(0, 0, 50, 50)),
      ],
      mine: [command('ADD_AUTO_LAYOUT', '1:1', '1:5'), command('DELETE', '1:3')],
      theirs: [command('DELETE', '1:2')],
      expected: ['1:3 in 0:1 at 380,130, 20x20', '1:5 in 0:1 at 0,0, 50x50'],
    },
  ],
  [
    'a layer that was moved into a frame in a column and deleted is outside again, although the frame is gone',
    {
      layers: [
        layer('1:1', '0:1', '!', { ...column, ...box(300, 0, 200, 200) }),
        layer('1:2', '1:1', '!', { type: 'FRAME', ...box(0, 0, 100, 100) }),
        layer('1:3', '1:1', '#', box(0, 110, 50, 50)),
        layer('1:5', '0:1', '#', box(0, 0, 20, 20)),
      ],
      mine: [(engine) => engine.moveNodes(['1:5'], '1:2', 0), command('DELETE', '1:5')],
      theirs: [command('DELETE', '1:2')],
      expected: ['1:1 in 0:1 at 300,0, 200x50', '1:3 in 1:1 at 300,0, 50x50', '1:5 in 0:1 at 0,0, 20x20'],
    },
  ],
  [
    'a layer keeps the size from a colleague, although a row stretches it between two undo steps',
    {
      layers: [layer('1:1', '0:1', '!', box(0, 0, 40, 50)), layer('1:2', '0:1', '#', box(600, 0, 90, 50))],
      mine: [
        command('FRAME_SELECTION', '1:1', '1:2'),
        (engine) => command('ADD_AUTO_LAYOUT', engine.readNode('1:1')!.parentIndex!.guid)(engine),
        command('GROUP', '1:1', '1:2'),
      ],
      theirs: [set('1:2', { size: { x: 90, y: 190 } })],
      expected: ['1:1 in 0:1 at 0,0, 40x50', '1:2 in 0:1 at 600,0, 90x190'],
    },
  ],
  [
    'a column whose contents a colleague deleted keeps its last height, although it was higher before typing',
    {
      layers: [
        layer('1:1', '0:1', '!', { ...column, ...box(0, 0, 200, 80) }),
        layer('1:2', '1:1', '!', {
          ...text,
          ...box(0, 0, 60, 20),
          lineHeight: { value: 20, units: 'PIXELS' },
        }),
        layer('1:3', '1:1', '#', box(0, 30, 50, 50)),
      ],
      mine: [set('1:2', { textData: { characters: 'Sign\nup' } })],
      theirs: [command('DELETE', '1:3'), command('DELETE', '1:2')],
      expected: ['1:1 in 0:1 at 0,0, 200x40'],
    },
  ],
  [
    'a layer leaves the group that it was moved into, although its former group was deleted',
    {
      layers: [
        layer('1:1', '0:1', '!', { ...group, ...box(300, 50, 200, 200) }),
        ...three(0, 80),
        layer('1:5', '0:1', '#', { ...group, ...box(0, 0, 50, 50) }),
        layer('1:6', '1:5', '!', box(0, 0, 50, 50)),
      ],
      mine: [(engine) => engine.moveNodes(['1:3'], '1:5', 0)],
      theirs: [command('DELETE', '1:2')],
      expected: ['1:3 in 0:1 at 380,130, 20x20', '1:5 in 0:1 at 0,0, 50x50', '1:6 in 1:5 at 0,0, 50x50'],
    },
  ],
  [
    'a deleted frame returns with layers that a colleague drew in it, and without those that they deleted',
    {
      layers: [layer('1:1', '0:1', '!', { type: 'FRAME', ...box(100, 0, 200, 200) }), ...three(0, 80, 180)],
      mine: [command('DELETE', '1:1')],
      theirs: [
        (engine) =>
          engine.applyChanges(
            {
              type: 'NODE_CHANGES',
              sessionID: 51,
              nodeChanges: [layer('51:90', '1:1', '~', box(30, 40, 20, 20))],
            },
            'user',
          ),
        command('DELETE', '1:3'),
      ],
      isAtOnce: true,
      expected: [
        '1:1 in 0:1 at 100,0, 200x200',
        '1:2 in 1:1 at 100,0, 20x20',
        '1:4 in 1:1 at 280,180, 20x20',
        'new in 1:1 at 130,40, 20x20',
      ],
    },
  ],
  [
    'a frame returns although a colleague deleted it, too',
    {
      layers: [layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 200) }), ...three(0)],
      mine: [command('DELETE', '1:1')],
      theirs: [command('DELETE', '1:1')],
      isAtOnce: true,
      expected: ['1:1 in 0:1 at 0,0, 200x200', '1:2 in 1:1 at 0,0, 20x20'],
    },
  ],
])('once it is undone, %s', async (_, { layers, mine, theirs, isAtOnce, expected }) => {
  // This engine only prepares the document; both people work on copies that they decode from it.
  const begun = testEngine(documentOf(...layers))
  // any change makes the engine compute the layout, so that the stored positions are the final ones
  for (const { guid } of layers) begun.setProps([guid!], { strokeWeight: 2 })
  // Every case runs with both orders of people in the room, and the same result must come out. Ada
  // keeps session 50 and Ben 51 in both rounds, so refs of new layers don't depend on the order.
  for (const isFirst of [true, false]) {
    const [ada, ben] = [50, 51].map((session) => new SimulatedUser(session, begun.encodeDocumentKiwi())) as [
      SimulatedUser,
      SimulatedUser,
    ]
    const meeting = new SimulatedRoom(isFirst ? [ada, ben] : [ben, ada])
    const meet = async () => {
      for (const person of meeting.people) await person.saveEngineChanges()
      await meeting.syncAllPages()
    }
    for (const run of mine) run(ada.engine)
    // This sync is the whole difference between the two kinds of cases: without it, Ben acts on
    // the document as it was before Ada's work.
    if (!isAtOnce) await meet()
    for (const run of theirs) run(ben.engine)
    // The undo must start from the merged document, so both people's changes have to arrive before
    // it.
    await meet()
    // One undo for each action takes back all that Ada did, last action first. There is no sync
    // between the steps, so Ben receives the whole undo at once.
    for (const _ of mine) ada.engine.undo()
    await meet()
    for (const { engine } of meeting.people) expect(lying(engine)).toEqual(expected)
  }
})

// Follows one frame through five states. The move belongs to Ada and the deletion to Ben, and each
// of them undoes only their own step, so the frame `1:1` and its contents come back separately.
test('redo moves a layer into a frame again that was deleted and restored meanwhile', async () => {
  const begun = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 200) }),
      layer('1:2', '0:1', '#', { type: 'FRAME', ...box(300, 0, 50, 50) }),
      layer('1:3', '1:2', '!', box(5, 5, 20, 20)),
    ),
  ).encodeDocumentKiwi()
  const [ada, ben] = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)]
  const meeting = new SimulatedRoom([ada, ben])
  // Lets one person act, syncs, and compares both pages with the list. The calls below depend on
  // each other, as each starts from the state that the one before left.
  const expectAfter = async ({ engine }: SimulatedUser, run: Run, expected: string[]) => {
    run(engine)
    for (const person of meeting.people) await person.saveEngineChanges()
    await meeting.syncAllPages()
    for (const { engine } of meeting.people) expect(lying(engine)).toEqual(expected)
  }
  const undo: Run = (engine) => engine.undo()
  const redo: Run = (engine) => engine.redo()
  const target = '1:1 in 0:1 at 0,0, 200x200'
  // The positions in both lists are the same, because they are measured on the page: moving `1:2`
  // into `1:1` changes its parent and not its place.
  const apart = ['1:2 in 0:1 at 300,0, 50x50', '1:3 in 1:2 at 305,5, 20x20']
  const inside = ['1:2 in 1:1 at 300,0, 50x50', '1:3 in 1:2 at 305,5, 20x20']
  await expectAfter(ada, (engine) => engine.moveNodes(['1:2'], '1:1', 0), [target, ...inside])
  // The list is empty because `1:2` lies in the deleted frame and `1:3` in `1:2`.
  await expectAfter(ben, command('DELETE', '1:1'), [])
  // Undoing the move has to bring `1:2` back from the deletion, together with `1:3`, while `1:1`
  // stays deleted.
  await expectAfter(ada, undo, apart)
  // Ben's undo restores `1:1` alone. `1:2` was in it when he deleted it, but Ada has taken it out
  // since, and it must not be pulled back in.
  await expectAfter(ben, undo, [target, ...apart])
  // The target of the move exists again, so the redo can put `1:2` into it as at first.
  await expectAfter(ada, redo, [target, ...inside])
  await expectAfter(ada, undo, [target, ...apart])
})

// Both people append to the same text. At once, each starts from `Soup`, and the merged words are
// in the order Ben, Ada. In turn, Ben appends to `Soup Ada`, so his word comes last.
test.each([
  ['at once', 'Soup Ben Ada'],
  ['in turn', 'Soup Ada Ben'],
])('two people can undo and redo what each typed at the same position %s', async (when, both) => {
  const begun = testEngine(
    documentOf(layer('1:1', '0:1', '!', { ...text, textData: { characters: 'Soup' } })),
  )
  // Decides who undoes first. The document and the typing are the same in both rounds.
  for (const isFirst of [true, false]) {
    const people = [50, 51].map((session) => new SimulatedUser(session, begun.encodeDocumentKiwi()))
    const [ada, ben] = people.map(({ engine }) => engine) as [TestEngine, TestEngine]
    const meeting = new SimulatedRoom(people)
    const words = (engine: TestEngine) => engine.readNode('1:1')!.textData!.characters!
    // Writes the whole text and not an insertion. On a page that shows `Soup Ada`, adding `Ben`
    // writes `Soup Ada Ben`, so the result depends on what has arrived at that page.
    const type = (engine: TestEngine, word: string) =>
      engine.setProps(['1:1'], { textData: { characters: `${words(engine)} ${word}` } })
    const meet = async () => {
      for (const person of people) await person.saveEngineChanges()
      await meeting.syncAllPages()
      // Every sync checks that the pages agree, so the callers need to look at one value only.
      expect(words(ada)).toBe(words(ben))
      return words(ada)
    }
    type(ada, 'Ada')
    if (when === 'in turn') await meet()
    type(ben, 'Ben')
    expect(await meet()).toBe(both)
    // `left` is what remains after the first undo, which is the word of the other person.
    const [first, second, left] = isFirst ? [ada, ben, 'Soup Ben'] : [ben, ada, 'Soup Ada']
    first.undo()
    expect(await meet()).toBe(left)
    second.undo()
    expect(await meet()).toBe('Soup')
    first.redo()
    await meet()
    second.redo()
    // The order of the two words isn't fixed after both redos, so they are compared sorted.
    // Splitting at single spaces also finds a doubled space, which would add an empty word.
    expect((await meet()).split(' ').sort()).toEqual(['Ada', 'Ben', 'Soup'])
  }
})

test('after two people have undone their opacities, a text is as before, although one step also changed its words', async () => {
  const begun = testEngine(documentOf(layer('1:1', '0:1', '!', { ...text, opacity: 1 }))).encodeDocumentKiwi()
  const people = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)] as const
  const meeting = new SimulatedRoom(people)
  const [ada, ben] = people.map(({ engine }) => engine) as [TestEngine, TestEngine]
  const meet = async () => {
    for (const person of people) await person.saveEngineChanges()
    await meeting.syncAllPages()
    return people.map(({ engine }) => {
      const { opacity, textData } = engine.readNode('1:1')!
      return `${textData!.characters} ${opacity}`
    })
  }
  // Both fields change in one call, so a single undo has to handle them differently: the words are
  // still Ada's, but Ben replaces the opacity after her.
  ada.setProps(['1:1'], { opacity: 0.5, textData: { characters: 'Log in' } })
  await meet()
  ben.setProps(['1:1'], { opacity: 0.75 })
  expect(await meet()).toEqual(['Log in 0.75', 'Log in 0.75'])
  // Undo brings `Sign up` back but keeps 0.75, because that value came from Ben.
  ada.undo()
  expect(await meet()).toEqual(['Sign up 0.75', 'Sign up 0.75'])
  // When Ben set 0.75, the opacity was 0.5. Ada has undone that value in the meantime, so his undo
  // has to go further back, to the 1 from the start.
  ben.undo()
  expect(await meet()).toEqual(['Sign up 1', 'Sign up 1'])
})

test.each(['a value', 'another variable'])(
  'an opacity is as before after two people have undone a variable and then %s for it',
  async (second) => {
    // Runs a command that creates something and returns the ref of the first thing it created. It
    // fails later if a command creates nothing, as the `!` doesn't check.
    const created = (engine: TestEngine, name: Parameters<TestEngine['runCommand']>[0], args: object) =>
      engine.runCommand(name, args as Record<string, unknown>).created[0]!
    // The variables are created before the document is encoded, so both people have them from the
    // start and none of their undos can remove them.
    const first = testEngine(documentOf(layer('1:1', '0:1', '!', { opacity: 1 })))
    const collection = created(first, 'CREATE_VARIABLE_COLLECTION', {})
    // The variables hold percentages while the field holds a fraction: 50 shows as an opacity of
    // 0.5, and 25 as 0.25.
    const variables = [50, 25].map((value) =>
      created(first, 'CREATE_VARIABLE', { collection, type: 'FLOAT', value }),
    )
    const begun = first.encodeDocumentKiwi()
    const people = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)] as const
    const meeting = new SimulatedRoom(people)
    const [ada, ben] = people.map(({ engine }) => engine) as [TestEngine, TestEngine]
    const meet = async () => {
      for (const person of people) await person.saveEngineChanges()
      await meeting.syncAllPages()
      return people.map(({ engine }) => engine.readNode('1:1')!.opacity)
    }
    const bind = (engine: TestEngine, variable?: string) =>
      engine.runCommand('BIND_VARIABLE', { refs: ['1:1'], target: 'OPACITY', variable })
    bind(ada, variables[0])
    expect(await meet()).toEqual([0.5, 0.5])
    // Both variants lead to the same opacity of 0.25, so the checks below serve a plain value as
    // well as a second binding.
    if (second === 'a value') ben.setProps(['1:1'], { opacity: 0.25 })
    else bind(ben, variables[1])
    expect(await meet()).toEqual([0.25, 0.25])
    // Nothing changes on the pages, because Ben's value or binding has replaced Ada's.
    ada.undo()
    expect(await meet()).toEqual([0.25, 0.25])
    // What Ben replaced was Ada's binding, and that is undone already. Returning to it would show
    // 0.5, so the opacity has to become 1 again.
    ben.undo()
    expect(await meet()).toEqual([1, 1])
  },
)

test('an opacity that a colleague set back stays as it was after both have undone their changes', async () => {
  const people = [new SimulatedUser(50, start), new SimulatedUser(51, start)] as const
  const meeting = new SimulatedRoom(people)
  const [ada, ben] = people.map(({ engine }) => engine) as [TestEngine, TestEngine]
  const expectAfter = async (opacity: number) => {
    for (const person of people) await person.saveEngineChanges()
    await meeting.syncAllPages()
    expect(people.map(({ engine }) => engine.readNode('1:1')!.opacity)).toEqual([opacity, opacity])
  }
  ada.setProps(['1:1'], { opacity: 0.5 })
  await expectAfter(0.5)
  // Ben writes the very value that the layer had at the start. It still counts as his change, so
  // Ada's undo leaves it alone. His own undo must not bring back 0.5, the value that he replaced,
  // as Ada no longer holds on to it. All checks from here on therefore read 1.
  ben.setProps(['1:1'], { opacity: 1 })
  await expectAfter(1)
  ada.undo()
  await expectAfter(1)
  ben.undo()
  await expectAfter(1)
})

// Each row gives the order of four steps: two edits, then the undo of each by the person who made
// it. The names are also the keys of `people`. Typing makes the centred text wider on both sides,
// so its left edge moves while its middle stays.
test.each([
  ['type', 'move', 'type', 'move'],
  ['move', 'type', 'move', 'type'],
] as const)(
  'typing doesn’t move the middle of a centred text, and nor does its undo (%s, %s, undo %s, undo %s)',
  async (...order) => {
    const first = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', {
          ...text,
          ...at(100),
          textAutoResize: 'WIDTH_AND_HEIGHT',
          textAlignHorizontal: 'CENTER',
        }),
      ),
    )
    // stores the size of the characters
    first.setProps(['1:1'], { fontSize: 17 })
    const begun = first.encodeDocumentKiwi()
    const people = { type: new SimulatedUser(50, begun), move: new SimulatedUser(51, begun) }
    const meeting = new SimulatedRoom(Object.values(people))
    // Syncs, checks that both pages agree, and returns the middle of the text. The left edge would
    // be of no use here, as it changes with the width.
    const middle = async () => {
      for (const person of meeting.people) await person.saveEngineChanges()
      await meeting.syncAllPages()
      const [own, other] = meeting.people.map(({ engine }) => {
        const { x, width } = engine.pageBox(['1:1'])!
        return x + width / 2
      })
      expect(own).toBeCloseTo(other!)
      return own!
    }
    const old = await middle()
    let expected = old
    for (const [i, each] of order.entries()) {
      const { engine } = people[each]
      // Steps 0 and 1 edit, steps 2 and 3 undo. Each person has made one edit, so one undo takes
      // back exactly that.
      if (i > 1) engine.undo()
      else if (each === 'type')
        engine.setProps(['1:1'], { textData: { characters: 'Sign up for our newsletter' } })
      else {
        // The position is read when the step runs, because typing may have shifted the left edge
        // before. Adding 200 to the current one moves the middle by 200, too.
        const { x } = engine.pageBox(['1:1'])!
        engine.setProps(['1:1'], at(x + 200))
      }
      // Typing and its undo leave the expected middle alone. For type, move, undo type, undo move
      // it is the old one, then 200 more twice, then the old one again.
      if (each === 'move') expected = i > 1 ? old : old + 200
      // One digit allows a difference of less than 0.05, as the middle is calculated from a
      // measured width.
      expect(await middle()).toBeCloseTo(expected, 1)
    }
  },
)

/**
 * The fields of the layer around the text. With null, the text lies directly on the page, and
 * neither the parent nor the second layer is created.
 */
const TEXT_PARENTS: Record<string, Fields | null> = {
  'on a page': null,
  'in a frame': { type: 'FRAME' },
  'in a group': { type: 'FRAME', resizeToFit: true },
  'in auto layout': { type: 'FRAME', stackMode: 'VERTICAL', stackCounterAlignItems: 'CENTER' },
}
/**
 * Three pairs instead of all nine combinations: each horizontal and each vertical alignment occurs
 * once.
 */
const TEXT_ALIGNMENTS = [
  { textAlignHorizontal: 'LEFT', textAlignVertical: 'CENTER' },
  { textAlignHorizontal: 'CENTER', textAlignVertical: 'TOP' },
  { textAlignHorizontal: 'RIGHT', textAlignVertical: 'BOTTOM' },
] as const

/** Functions that return the fields that an edit writes to a text, by the name of the edit. */
const TEXT_EDITS: Record<string, (text: Fields) => Fields> = {
  // Relative to the current position, so it adds up when repeated. A text at 27,6 gets 57,23 from
  // one move, and 87,40 from two, unless its parent places it elsewhere.
  move: ({ transform }) => at(transform!.m02 + 30, transform!.m12 + 17),
  'set the height': ({ size }) => ({ textAutoResize: 'NONE', size: { x: size!.x, y: 133 } }),
  'set the width': ({ size }) => ({ textAutoResize: 'HEIGHT', size: { x: 61, y: size!.y } }),
  'set a size that the characters overrule': () => ({ size: { x: 61, y: 133 } }),
  'drag the top left corner': ({ size, transform }) => ({
    ...at(transform!.m02 - 40, transform!.m12 - 30),
    size: { x: size!.x + 40, y: size!.y + 30 },
    textAutoResize: 'NONE',
  }),
  'align left': () => ({ textAlignHorizontal: 'LEFT' }),
  'align right': () => ({ textAlignHorizontal: 'RIGHT' }),
  'align to the middle': () => ({ textAlignVertical: 'CENTER' }),
  'fix the size': () => ({ textAutoResize: 'NONE' }),
  'fit the width and height': () => ({ textAutoResize: 'WIDTH_AND_HEIGHT' }),
  type: () => ({ textData: { characters: 'Sign up for our newsletter\ntoday' } }),
  'change the font size': () => ({ fontSize: 31 }),
}

test.each(Object.entries(TEXT_PARENTS))(
  'undo and redo restore the exact position and size of a text %s',
  (_, parent) => {
    // Names of edits that made something to undo in at least one combination. It guards against an
    // edit that is skipped everywhere and so tests nothing.
    const changed = new Set<string>()
    for (const textAutoResize of ['NONE', 'HEIGHT', 'WIDTH_AND_HEIGHT'] as const)
      for (const alignment of TEXT_ALIGNMENTS) {
        // Each mix of sizing and alignment gets a new engine, nine for each parent. All steps of a
        // mix then share that engine.
        const engine = testEngine(
          documentOf(
            ...(parent
              ? [
                  layer('1:2', '0:1', '!', { ...at(20, 30), size: { x: 400, y: 300 }, ...parent }),
                  layer('1:3', '1:2', '!', { ...at(70, 40), size: { x: 20, y: 10 } }),
                ]
              : []),
            layer('1:1', parent ? '1:2' : '0:1', '"', {
              ...text,
              ...at(27, 6),
              ...alignment,
              textAutoResize,
              // another size than this device measures for these characters
              size: { x: 145, y: 71 },
              textData: { characters: 'New\nand good' },
            }),
          ),
        )
        // Takes both what is stored and what is shown, for the text, its parent and the layer
        // beside it, so an undo that leaves a neighbour or the parent changed fails as well. Where
        // there is no parent, the records of `1:2` and `1:3` are empty objects.
        const records = () =>
          ['1:1', '1:2', '1:3'].map((ref) => {
            // `editInfo` is taken out so that it has no part in the comparison.
            const { editInfo, ...record } = engine.it.doc.node(ref)?.rec ?? {}
            return { record, shown: engine.pageBox([ref]) }
          })
        const edit = (name: string) =>
          engine.setProps(['1:1'], TEXT_EDITS[name]!(engine.readNode('1:1') as Fields))
        // Each of the 12 edits is tried alone, after a move, and before typing, which makes 36
        // steps. `move` itself thus also runs twice within one step.
        const steps = Object.keys(TEXT_EDITS).flatMap((name) => [[name], ['move', name], [name, 'type']])
        for (const names of steps) {
          const before = records()
          // The transaction joins the edits into one undo step, so a single undo has to take back
          // both.
          engine.txnBegin('Edit')
          names.forEach(edit)
          engine.txnCommit()
          // Some edits change nothing, such as aligning a text left that is so already. The
          // history is empty when a step begins, since the step before ended with an undo, so
          // `canUndo` speaks of this step alone.
          if (!engine.undoState().canUndo) continue
          const after = records()
          const what = `${textAutoResize}, ${Object.values(alignment)}: ${names.join(' and ')}`
          engine.undo()
          expect(records(), `undo of ${what}`).toEqual(before)
          // Redo has to bring back the exact records and not only a similar look, which is why
          // `after` was taken before the undo.
          engine.redo()
          expect(records(), `redo of ${what}`).toEqual(after)
          // Leaves the engine as the step found it, so that the next one starts from the same text
          // and an empty history.
          engine.undo()
          changed.add(names[0]!)
        }
      }
    // Each edit must have led at least one step that could be undone.
    expect(changed.size).toBe(Object.keys(TEXT_EDITS).length)
  },
)

test.each([
  ['move', 'set the width', 'the first'],
  ['drag the top left corner', 'move', 'both'],
])(
  'two people edit a centred text (%s, %s), and undo of %s restores its position',
  async (own, other, undone) => {
    // Has two roles: it supplies the document for both people, and it is the reference that shows
    // where the text should end up.
    const alone = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', {
          ...text,
          ...at(100),
          textData: { characters: 'New\nand good' },
          textAutoResize: 'WIDTH_AND_HEIGHT',
          textAlignHorizontal: 'CENTER',
          textAlignVertical: 'CENTER',
        }),
      ),
    )
    // stores the size of the characters
    alone.setProps(['1:1'], { fontSize: 17 })
    // Encoded before the reference is edited below, so both people begin with the untouched text.
    const begun = alone.encodeDocumentKiwi()
    const people = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)] as const
    const meeting = new SimulatedRoom(people)
    const [ada, ben] = people.map(({ engine }) => engine) as [TestEngine, TestEngine]
    // Reads the text's fields when it is applied. The steps below are functions for the same
    // reason: Ben's edit has to be based on what Ada's left after the sync.
    const edit = (name: string) => (engine: TestEngine) =>
      engine.setProps(['1:1'], TEXT_EDITS[name]!(engine.readNode('1:1') as Fields))
    const steps = [() => edit(own)(ada), () => edit(other)(ben), () => ada.undo()]
    // If both undo, the reference stays as it was. Otherwise it gets Ben's edit alone, because the
    // result must look as if Ada had never made hers.
    if (undone === 'both') steps.push(() => ben.undo())
    else edit(other)(alone)
    // A sync follows each step, so in this test nobody acts at the same moment as the other.
    for (const step of steps) {
      step()
      for (const person of people) await person.saveEngineChanges()
      await meeting.syncAllPages()
    }
    for (const { engine } of people) expect(engine.pageBox(['1:1'])).toEqual(alone.pageBox(['1:1']))
  },
)

// Ben frames two layers, and Ada puts a second frame around one of them inside it. Ben's undo then
// removes the outer frame while her inner one is still unknown to him.
test('layers that a colleague wraps in a frame stay in place while the outer frame is undone', async () => {
  const begun = testEngine(
    documentOf(layer('1:1', '0:1', '!', box(0, 0, 50, 50)), layer('1:2', '0:1', '"', box(100, 60, 50, 50))),
  ).encodeDocumentKiwi()
  const [ada, ben] = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)]
  const meeting = new SimulatedRoom([ada, ben])
  const meet = async () => {
    for (const person of meeting.people) await person.saveEngineChanges()
    await meeting.syncAllPages()
  }
  command('FRAME_SELECTION', '1:1', '1:2')(ben.engine)
  await meet()
  command('FRAME_SELECTION', '1:1')(ada.engine)
  // Runs before the sync, so Ben's page still shows `1:1` directly in his own frame and undoes on
  // that basis.
  ben.engine.undo()
  await meet()
  for (const { engine } of meeting.people)
    expect(engine.pageBox(['1:1'])).toMatchObject({ x: 0, y: 0, width: 50, height: 50 })
  // `50:1` is Ada's frame, as refs of new layers begin with the session of their creator. It has
  // to survive the removal of the frame around it.
  for (const { engine } of meeting.people) expect(lying(engine).join()).toContain('1:1 in 50:1')
})

// Plays through a sync that stops halfway, so messages are sent and delivered one by one here
// instead of with `syncAllPages`. Ben wraps the layer while Ada reorders it, and both then
// continue from different states.
test.each(['GROUP', 'FRAME_SELECTION'] as const)(
  'undo of %s leaves a layer where a colleague moves it, if only their earlier reordering has arrived',
  async (name) => {
    const begun = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', box(200, 100, 50, 50)),
        layer('1:2', '0:1', '"', box(0, 0, 50, 50)),
      ),
    ).encodeDocumentKiwi()
    const [ada, ben] = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)]
    const meeting = new SimulatedRoom([ada, ben])
    command(name, '1:1')(ben.engine)
    command('BRING_TO_FRONT', '1:1')(ada.engine)
    // Both have acted by now, and neither has seen the other's change.
    for (const person of [ben, ada]) await person.saveEngineChanges()
    meeting.sendChangesOf(ben)
    // Ada gets Ben's wrapping on top of her own reordering, and her page shows it before she moves
    // the layer.
    await meeting.deliverTo(ada)
    ada.showNewChanges()
    // Ben receives the new order, but not yet the correction of the layer's parent that follows it
    meeting.sendChangesOf(ada, 1)
    await meeting.deliverTo(ben)
    ben.showNewChanges()
    // The position counts from the layer's parent on Ada's page. The test therefore compares the
    // place on the page, which it reads right after the move, and not the numbers 60 and 40.
    ada.engine.setProps(['1:1'], at(60, 40))
    const moved = ada.engine.pageBox(['1:1'])
    // Ben hasn't received Ada's move yet. His undo takes the wrapper away from a layer that is
    // already elsewhere on her page, and must not carry it back.
    ben.engine.undo()
    for (const person of meeting.people) await person.saveEngineChanges()
    await meeting.syncAllPages()
    for (const { engine } of meeting.people) expect(engine.pageBox(['1:1'])).toEqual(moved)
  },
)

/**
 * Builds an action that moves the layer `1:1` to the first place in `parent`.
 */
const put =
  (parent: string): Run =>
  (engine) =>
    engine.moveNodes(['1:1'], parent, 0)

const groupLayer = command('GROUP', '1:1')

// The columns are the two descriptions for the test's name, then Ada's actions and Ben's. Ben's
// come after he has seen hers, so his are the later word on where the layer is. `1:2` and `1:3`
// are plain frames, while `1:4` is a column that places its contents itself.
test.each<[string, string, Run[], Run[]]>([
  ['moves a layer into a frame', 'groups it there', [put('1:2')], [groupLayer]],
  ['frames a layer', 'moves it into another frame', [command('FRAME_SELECTION', '1:1')], [put('1:2')]],
  ['groups a layer', 'moves it into auto layout', [groupLayer], [put('1:4')]],
  ['groups a layer', 'groups it again and moves it into auto layout', [groupLayer], [groupLayer, put('1:4')]],
  ['moves a layer into two frames', 'moves it into auto layout', [put('1:2'), put('1:3')], [put('1:4')]],
])(
  'if a person %s, a colleague %s, and both undo, the layer is where it was',
  async (_, __, mine, theirs) => {
    const first = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', box(30, 40, 50, 50)),
        layer('1:2', '0:1', '"', { type: 'FRAME', ...box(0, 200, 300, 100) }),
        layer('1:3', '0:1', '#', { type: 'FRAME', ...box(0, 400, 300, 100) }),
        layer('1:4', '0:1', '$', { ...column, ...box(0, 600, 300, 100) }),
      ),
    )
    const begun = first.encodeDocumentKiwi()
    const [ada, ben] = [new SimulatedUser(50, begun), new SimulatedUser(51, begun)]
    const meeting = new SimulatedRoom([ada, ben])
    const meet = async () => {
      for (const person of meeting.people) await person.saveEngineChanges()
      await meeting.syncAllPages()
    }
    for (const run of mine) run(ada.engine)
    await meet()
    // Unlike Ada's actions, which are sent together, each of Ben's is followed by a sync.
    for (const run of theirs) {
      run(ben.engine)
      await meet()
    }
    // Where Ben's actions have put the layer. Ada's single undo must not be visible in its
    // position, because his move came after hers.
    const moved = ben.engine.pageBox(['1:1'])
    ada.engine.undo()
    await meet()
    expect(ada.engine.pageBox(['1:1'])).toEqual(moved)
    // `undo` returns something falsy when there is nothing left, which ends the loop. Ben takes
    // back all his steps first and Ada then the rest of hers; in the row with two frames she has
    // one left after the undo above.
    while (ben.engine.undo()) await meet()
    while (ada.engine.undo()) await meet()
    // `first` hasn't been edited since it was encoded, so it still describes the starting layout,
    // including the parents. No groups or frames from the test may be left over.
    for (const { engine } of meeting.people) expect(lying(engine)).toEqual(lying(first))
  },
)
