/*
 * Encodes small paths to base64, decodes the bytes again with decodeNetwork, and checks element
 * counts, byte lengths and handles, so encoder and decoder must agree on the layout.
 */
import { expect, it } from 'vitest'
import { decodeNetwork } from './network.ts'
import { encodePathsAsNetwork, type Subpath } from './paths-to-network.ts'

const line = (...points: [number, number][]): Subpath['segs'] => points.map(([x, y]) => ({ p: { x, y } }))
const start = { x: 10, y: 10 }
const bytesOf = (text: string) => Uint8Array.from(atob(text), (c) => c.charCodeAt(0))
const corner: Subpath = { start, segs: line([20, 10], [20, 20]), closed: false }
const box: Subpath = { start, segs: line([20, 10], [20, 20], [10, 20], [10, 10]), closed: true }

// The box's last segment lands on its start and reuses vertex 0, which leaves 4 vertices. Its 200
// bytes are 12 + 4 * 12 (vertices) + 4 * 28 (segments) + 8 (region) + 20 (loop).
it.each([
  ['a closed box', [box], false, [4, 4, 1], 200],
  ['an open corner', [corner], false, [3, 2, 0], 104],
  ['a filled open corner', [corner], true, [3, 3, 1], 156],
  ['a lone closed point', [{ start, segs: [], closed: true }], false, [1, 0, 0], 24],
  ['two boxes', [box, box], false, [8, 8, 1], 12 + 8 * 12 + 8 * 28 + 8 + 2 * 20],
] as [string, Subpath[], boolean, number[], number][])('%s', (_name, subpaths, closeOpen, counts, length) => {
  const bytes = bytesOf(encodePathsAsNetwork(subpaths, start, closeOpen))
  const net = decodeNetwork(bytes)
  expect([net?.vertices.length, net?.segments.length, net?.regions.length]).toEqual(counts)
  expect(bytes.length).toBe(length)
  expect(net?.vertices[0]).toEqual({ x: 0, y: 0, style: 0 })
})

it('stores handles relative to their points, and the fill rule', () => {
  const curve = { c1: { x: 12, y: 5 }, c2: { x: 18, y: 5 }, p: { x: 20, y: 10 } }
  const net = decodeNetwork(
    bytesOf(encodePathsAsNetwork([{ start, segs: [curve], closed: true }], start, false, true)),
  )
  // c1 minus the start is (2, -5), and c2 minus the end point is (-2, -5).
  expect(net?.segments[0]).toMatchObject({ ax: 2, ay: -5, bx: -2, by: -5 })
  // The curve ends away from its start, so closing adds straight segment 1 to the loop.
  expect(net?.regions).toEqual([{ evenOdd: true, style: 0, loops: [[0, 1]] }])
})
