/*
 * Checks the outlines that `outlineOf` makes: when a cached one is reused, how areas of one path
 * combine, and when layers share one. Documents are built in memory from short descriptions, and
 * nothing is painted. Identity checks with `toBe` show that a cached result was used, while
 * comparisons by value show that it is the right one.
 */
import { expect, test } from 'vitest'
import { emptyNetwork, encodeNetwork } from '../../src/shared/look/network.ts'
import { contoursOf } from '../geom/contour.ts'
import { isInsidePath } from '../geom/path-operations.ts'
import { createTestDocument, type Drawn, startPaintingInNode } from './fixture.ts'
import { outlineOf } from './outline.ts'
import { strokePartsOf } from './stroke.ts'

await startPaintingInNode()

test.each<Drawn>([
  { type: 'ELLIPSE', arcData: { startingAngle: 0, endingAngle: 2, innerRadius: 0.5 } },
  { type: 'REGULAR_POLYGON', cornerRadius: 4 },
  { type: 'STAR', cornerRadius: 4 },
  { type: 'LINE' },
  { type: 'VECTOR' },
  { type: 'BOOLEAN_OPERATION', children: [{}, {}] },
  { type: 'ROUNDED_RECTANGLE', cornerRadius: 9, cornerSmoothing: 1 },
])('a cached outline is created again when a field changes that it depends on (%o)', (drawn) => {
  const [layer] = createTestDocument([{ w: 50, h: 50, ...drawn }]).pages[0]!.nodes
  // Taken before `get` is replaced below, so that the recording version can pass each call on. It
  // needs `call` because it is detached from the layer.
  const { get } = layer!
  const read = new Set<string>()
  const look = () => {
    read.clear()
    const shape = outlineOf(layer!)
    return { shape, fields: new Set(read) }
  }
  layer!.get = (field) => {
    read.add(field)
    return get.call(layer, field) as never
  }
  // Collects the fields that are read while the outline is made for the first time.
  const first = look()
  // another field has changed: the cached outline is kept, after reading every field that it depends on
  layer!.rev++
  const again = look()
  expect(again.shape).toBe(first.shape)
  // A field that was used at first but isn't read now could change without the cache noticing.
  expect([...first.fields].filter((field) => !again.fields.has(field))).toEqual([])
})

type Loop = [x: number, y: number][]

/** Returns the fill of a path with several areas. Each area consists of one or more loops. */
function fillOf(...areas: Loop[][]) {
  const net = emptyNetwork()
  for (const loops of areas) {
    const made = loops.map((points) => {
      // Loops share one list of vertices, so the indices of each loop start where the previous one
      // ended.
      const first = net.vertices.length
      net.vertices.push(...points.map(([x, y]) => ({ x, y, style: 0 })))
      return points.map((_, i) => {
        // The remainder leads the last point back to the first, which closes the loop.
        const b = first + ((i + 1) % points.length)
        // `push` returns the new length, so one less is the index of the new segment, as regions
        // refer to it.
        return net.segments.push({ a: first + i, b, ax: 0, ay: 0, bx: 0, by: 0, style: 0 }) - 1
      })
    })
    net.regions.push({ evenOdd: false, style: 0, loops: made })
  }
  // The normalized size equals the span of the coordinates below, 100 by 100.
  const vectorData = { vectorNetworkBlob: 0, normalizedSize: { x: 100, y: 100 } }
  const [layer] = createTestDocument([{ type: 'VECTOR', vectorData }], [encodeNetwork(net)]).pages[0]!.nodes
  return outlineOf(layer!).fill
}

test.each<[string, Loop[]]>([
  [
    'an eight of two triangles',
    [
      [
        [0, 0],
        [100, 100],
        [100, 0],
        [0, 100],
      ],
    ],
  ],
  [
    'two triangles that run opposite ways',
    [
      [
        [0, 0],
        [60, 50],
        [0, 100],
      ],
      [
        [100, 0],
        [100, 100],
        [60, 50],
      ].reverse() as Loop,
    ],
  ],
  [
    'two triangles that mirror each other',
    [
      [
        [0, 0],
        [50, 50],
        [0, 100],
      ],
      [
        [100, 0],
        [50, 50],
        [100, 100],
      ],
    ],
  ],
])('%s leave no hole where another area of the same path overlaps them', (_, loops) => {
  const band: Loop = [
    [0, 40],
    [100, 40],
    [100, 60],
    [0, 60],
  ]
  const fill = fillOf(loops, [band])
  // The row y = 50 runs through the middle of the band, across both triangles. If the areas
  // cancelled each other out, some of these points would be outside.
  expect([5, 20, 50, 80, 95].map((x) => isInsidePath(fill, x, 50))).toEqual(Array(5).fill(true))
  // Two points beyond the band: one in the right triangle, and one in the space between the
  // triangles, which must stay empty.
  expect([isInsidePath(fill, 95, 30), isInsidePath(fill, 50, 20)]).toEqual([true, false])
})

test('an area that crosses itself is divided only if another area overlaps it', () => {
  const eight: Loop = [
    [0, 0],
    [40, 40],
    [40, 0],
    [0, 40],
  ]
  const boxAt = (x: number): Loop => [
    [x, 0],
    [x + 20, 0],
    [x + 20, 20],
    [x, 20],
  ]
  const loopsWith = (x: number) => contoursOf(fillOf([eight], [boxAt(x)])).length
  // The eight ends at x = 40. A box from there only touches it, which leaves two loops. A box from
  // 30 overlaps it, so the eight becomes two triangles and there are three.
  expect([loopsWith(40), loopsWith(30)]).toEqual([2, 3])
})

test('layers with the same icon share its outline and strokes, unless they look different', () => {
  const corners = [
    [0, 0],
    [20, 0],
    [10, 20],
  ] as const
  const segment = (a: number) => ({ a, b: (a + 1) % 3, ax: 0, ay: 0, bx: 0, by: 0, style: 0 })
  const icon = encodeNetwork({
    vertices: corners.map(([x, y]) => ({ x, y, style: 0 })),
    segments: [0, 1, 2].map(segment),
    regions: [{ evenOdd: false, style: 0, loops: [[0, 1, 2]] }],
  })
  const drawn = (more: Drawn): Drawn => ({
    type: 'VECTOR',
    w: 20,
    h: 20,
    vectorData: { vectorNetworkBlob: 0, normalizedSize: { x: 20, y: 20 } },
    strokeWeight: 2,
    ...more,
  })
  const different: Drawn[] = [
    {},
    { w: 40 },
    { cornerRadius: 3 },
    { strokeWeight: 4 },
    { strokeAlign: 'OUTSIDE' },
  ]
  // The last layer repeats the first, and the four between them each differ in one field.
  const together = createTestDocument([...different, {}].map(drawn), [icon]).pages[0]!.nodes
  const equal = together.at(-1)!
  expect(outlineOf(equal)).toBe(outlineOf(together[0]!))
  for (const [i, layer] of together.entries()) {
    // A document of its own with a copy of the icon's bytes gives an outline made separately, to
    // compare the shared one with. The last layer has no entry in `different`, hence the fallback.
    const alone = createTestDocument([drawn(different[i] ?? {})], [icon.slice()]).pages[0]!.nodes[0]!
    expect([outlineOf(layer), strokePartsOf(layer)]).toEqual([outlineOf(alone), strokePartsOf(alone)])
  }
})
