import { beforeAll, expect, test } from 'vitest'
import { documentOf, layer, type TestEngine, testEngine } from '../../../engine/fixture.ts'
import { startTextInNode } from '../../../engine/text/fixture.ts'
import { Meeting, Person } from './people/fixture.ts'

beforeAll(startTextInNode)

// Layout moves what lies beside a layer that somebody changes. That is nobody's decision: it counts against none.

const column = (id: string, parent: string, position: string) =>
  layer(id, parent, position, {
    type: 'FRAME',
    stackMode: 'VERTICAL',
    stackCounterSizing: 'FIXED',
    size: { x: 200, y: 10 },
  })
const text = (id: string, parent: string) =>
  layer(id, parent, '!', { type: 'TEXT', textData: { characters: 'a' }, textAutoResize: 'HEIGHT' })

test.each<[string, (engine: TestEngine) => unknown]>([
  ['above another', (engine) => engine.moveNodes(['1:4'], '1:1', 0)],
  ['into another frame', (engine) => engine.moveNodes(['1:4'], '1:6', 0)],
])('a section that was put %s is there, though a colleague retyped texts above it', async (_, put) => {
  const sections = ['1:2', '1:3', '1:4'].map((id, i) => column(id, '1:1', '!"#'[i]!))
  const texts = sections.map(({ guid }) => text(`${guid}0`, guid as string))
  const engine = testEngine(
    documentOf(column('1:1', '0:1', '!'), column('1:6', '0:1', '"'), ...sections, ...texts),
  )
  // the records say where they lie
  engine.setProps(['1:20', '1:30', '1:40'], { fontSize: 20 })
  const start = engine.encodeDocumentKiwi()
  put(engine)
  const orderOf = (each: TestEngine) =>
    ['1:1', '1:6'].map((id) => each.readNode(id, { childIds: true })!.childIds)
  for (const isFirst of [true, false]) {
    const [ada, ben] = [new Person(50, start), new Person(60, start)]
    put(ada.engine)
    const textData = { characters: 'many words '.repeat(9) }
    ben.engine.setProps(['1:20', '1:30'], { textData })
    const people = isFirst ? [ada, ben] : [ben, ada]
    for (const each of people) await each.save()
    await new Meeting(people).end()
    for (const each of people) {
      each.show()
      expect(orderOf(each.engine)).toEqual(orderOf(engine))
      expect(each.engine.readNode('1:20')!.textData!.characters).toBe(textData.characters)
    }
  }
})
