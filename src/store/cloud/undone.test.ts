import { expect, test } from 'vitest'
import { documentOf, layer, type TestEngine, testEngine } from '../../../engine/fixture.ts'
import type { EngineNodeChange } from '../../shared/schema/index.ts'
import { Meeting, Person } from './people/fixture.ts'

// Who undoes takes back what is theirs, and nothing that a colleague did at the same moment.

type Fields = Partial<EngineNodeChange>

const at = (x: number, y = 0): Fields => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const red = (r: number): Fields => ({
  fillPaints: [{ type: 'SOLID', color: { r, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }],
})

const start = testEngine(
  documentOf(layer('1:1', '0:1', '!', { ...at(0), ...red(0), opacity: 1, size: { x: 100, y: 100 } })),
).encodeDocumentKiwi()

/** Two people, what each of whom does reaches the room in the order of `ben, ada`. */
async function atOnce(ben: (engine: TestEngine) => void, ada: (engine: TestEngine) => void) {
  const people = [new Person(50, start), new Person(51, start)] as const
  const meeting = new Meeting(people)
  ben(people[0].engine)
  ada(people[1].engine)
  for (const person of people) {
    await person.save()
    meeting.tell(person)
  }
  await meeting.show()
  const undo = async (redo = false) => {
    const { engine } = people[1]
    if (redo) engine.redo()
    else engine.undo()
    await people[1].save()
    await meeting.show()
  }
  /** What both see then. */
  const seen = (...fields: (keyof Fields)[]) => {
    const [a, b] = people.map(({ engine }) => {
      const layer = engine.readNode('1:1')!
      return Object.fromEntries(fields.map((field) => [field, layer[field]]))
    })
    expect(a).toEqual(b)
    return a as Fields
  }
  return { undo, seen }
}

test.each<[string, Fields, Fields, Fields]>([
  ['colours', red(0.25), red(0.5), red(0.75)],
  ['sizes', { size: { x: 50, y: 60 } }, { size: { x: 70, y: 80 } }, { size: { x: 90, y: 20 } }],
  ['places', at(100), at(200, 20), at(300)],
  ['opacities', { opacity: 0.25 }, { opacity: 0.5 }, { opacity: 0.75 }],
])(
  'of two %s that were given at once the colleague’s comes when the other is undone',
  async (_, theirs, first, last) => {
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

    const tried = await atOnce(set(theirs), (engine) => {
      set(first)(engine)
      engine.undo()
    })
    expect(tried.seen(field)).toEqual(theirs)
    await tried.undo(true)
    expect(tried.seen(field)).toEqual(first)
  },
)
