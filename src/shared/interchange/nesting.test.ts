import { expect, test } from 'vitest'
import type { NodeChange } from '../schema/index.ts'
import { isNestedTooDeeply } from './nesting.ts'

const id = (localID: number) => ({ sessionID: 1, localID })
const table = (changes: NodeChange[]) => ({
  nodes: new Map(changes.map((node) => [`1:${node.guid!.localID}`, node])),
})
const layer = (localID: number, parent: number | null, more: Partial<NodeChange> = {}): NodeChange => ({
  guid: id(localID),
  type: 'FRAME',
  ...(parent !== null && { parentIndex: { guid: id(parent), position: '!' } }),
  ...more,
})

/**
 * Returns components that each contain a frame with an instance of the next component. With `isCircle`, the last
 * contains an instance of the first.
 */
const components = (count: number, isCircle = false) =>
  Array.from({ length: count }, (_, i) => {
    const [component, frame, instance] = [3 * i + 1, 3 * i + 2, 3 * i + 3]
    const next = i + 1 < count ? component + 3 : 1
    return [
      layer(component, null, { type: 'SYMBOL' }),
      layer(frame, component),
      ...(i + 1 < count || isCircle
        ? [layer(instance, frame, { type: 'INSTANCE', symbolData: { symbolID: id(next) } })]
        : []),
    ]
  }).flat()

test('counts the levels of documents through their instances', () => {
  expect(isNestedTooDeeply(table(components(256)))).toBe(false)
  expect(isNestedTooDeeply(table(components(257)))).toBe(true)
  // the order of the components in the document doesn't matter
  expect(isNestedTooDeeply(table(components(1500).reverse()))).toBe(true)
  // A component that contains itself doesn't count as deep. Neither does a component that many others use.
  expect(isNestedTooDeeply(table(components(40, true)))).toBe(false)
  const icon = layer(1, null, { type: 'SYMBOL' })
  const users = Array.from({ length: 1000 }, (_, i) => [
    layer(2 * i + 2, null, { type: 'SYMBOL' }),
    layer(2 * i + 3, 2 * i + 2, { type: 'INSTANCE', symbolData: { symbolID: id(1) } }),
  ])
  expect(isNestedTooDeeply(table([icon, ...users.flat()]))).toBe(false)
})

test('counts nested layers, and stops if layers are inside each other', () => {
  const nested = (count: number) => Array.from({ length: count }, (_, i) => layer(i + 1, i || null))
  expect(isNestedTooDeeply(table(nested(4096)))).toBe(false)
  expect(isNestedTooDeeply(table(nested(4097)))).toBe(true)
  expect(isNestedTooDeeply(table([layer(1, 2), layer(2, 1)]))).toBe(false)
})
