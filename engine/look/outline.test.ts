import { expect, test } from 'vitest'
import { type Drawn, docOf, startLookInNode } from './fixture.ts'
import { outline } from './outline.ts'

await startLookInNode()

test.each<Drawn>([
  { type: 'ELLIPSE', arcData: { startingAngle: 0, endingAngle: 2, innerRadius: 0.5 } },
  { type: 'REGULAR_POLYGON', cornerRadius: 4 },
  { type: 'STAR', cornerRadius: 4 },
  { type: 'LINE' },
  { type: 'VECTOR' },
  { type: 'BOOLEAN_OPERATION', children: [{}, {}] },
  { type: 'ROUNDED_RECTANGLE', cornerRadius: 9, cornerSmoothing: 1 },
])('a kept shape is made anew when anything changes that it was made from (%o)', (drawn) => {
  const [layer] = docOf([{ w: 50, h: 50, ...drawn }]).pages[0]!.nodes
  const { get } = layer!
  const read = new Set<string>()
  const look = () => {
    read.clear()
    const shape = outline(layer!)
    return { shape, fields: new Set(read) }
  }
  layer!.get = (field) => {
    read.add(field)
    return get.call(layer, field) as never
  }
  const first = look()
  // something else of it changed: only what is compared is read again
  layer!.rev++
  const again = look()
  expect(again.shape).toBe(first.shape)
  expect([...first.fields].filter((field) => !again.fields.has(field))).toEqual([])
})
