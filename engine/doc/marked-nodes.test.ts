/*
 * Checks on three sibling nodes how `MarkedNodes` merges bits, counts its nodes and empties itself
 * when taken.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { MarkedNodes } from './marked-nodes.ts'

test('combines the bits of each node, and keeps the order of nodes when one is deleted and added again', () => {
  const { doc } = testEngine(documentOf(...['1', '2', '3'].map((i) => layer(`1:${i}`, '0:1', i)))).it
  const [a, b, c] = ['1:1', '1:2', '1:3'].map((key) => doc.node(key)!)
  const marks = new MarkedNodes()
  expect([marks.add(a!, 1), marks.add(b!, 2), marks.add(a!, 4), marks.add(c!)]).toEqual([
    true,
    true,
    false,
    true,
  ])
  marks.delete(a!)
  marks.add(a!, 8)
  expect([marks.size, marks.has(b!)]).toEqual([3, true])
  // Deleting `a` dropped its 5 (1 | 4), so only 8 remains; its old list entry stayed, so it still
  // comes first.
  expect(marks.take()).toEqual({ nodes: [a, b, c], bits: [8, 2, 0] })
  expect([marks.size, marks.has(b!), marks.take().nodes]).toEqual([0, false, []])
})
