/*
 * Checks two calculations for the board: which tone is chosen for the bands over an image, and how
 * a container divides the space around its posts. The second test runs posts through `layOutBoard`
 * first, so its expected numbers also depend on the board's padding and gap.
 */
import { expect, test } from 'vitest'
import { BOARD_ORDER, type BoardItem, layOutBoard } from '../../../../../shared/social/index.ts'
import { contrastingTone } from './band-colors.ts'
import { createContainers } from './containers.ts'

const BANDS = { top: 10, right: 0, bottom: 0, left: 0 }

/**
 * Creates an image of 10 × 20 pixels whose upper half is the band. In the band, `share` of the pixels have the first
 * colour.
 */
function picture(share: number, color: number[], rest: number[]) {
  const pixels = new Uint8ClampedArray(10 * 20 * 4)
  // The band is the first 100 pixels, row by row, so a share of 0.1 colours just the top row.
  for (let i = 0; i < 200; i++) pixels.set([...(i < share * 100 ? color : rest), 255], i * 4)
  return { pixels, width: 10, height: 20 }
}

test.each([
  ['nearly black', picture(1, [20, 0, 0], [0, 0, 0]), 'red'],
  ['half red', picture(0.5, [230, 30, 20], [128, 128, 128]), 'yellow'],
  ['red and yellow', picture(0.5, [230, 30, 20], [230, 200, 20]), 'green'],
  ['a little red', picture(0.1, [230, 30, 20], [30, 60, 220]), 'red'],
])('chooses a colour that stands out from an image that is %s', (_, pixels, tone) =>
  expect(contrastingTone(pixels, { width: 10, height: 20 }, BANDS)).toBe(tone),
)

test('a container’s gaps and free areas fill all the space around its posts', () => {
  const posts: BoardItem[] = [
    { id: '1:1', formatId: 'brand:b:own', x: 0, y: 0, width: 100, height: 200 },
    { id: '1:2', formatId: 'brand:b:own', x: 200, y: 0, width: 70, height: 150 },
  ]
  const [own] = createContainers(
    layOutBoard(posts, BOARD_ORDER),
    new Map(posts.map((post) => [post.id, post])),
  )
  expect(own).toMatchObject({ name: 'Other sizes', ids: ['1:1', '1:2'] })
  // two gaps between the three columns, and none between rows
  expect(own!.ring.map(({ w }) => w)).toEqual([80, 80])
  expect(own!.place).toMatchObject({ x: 64 + 2 * 180, w: 100, h: 200 })
  // The second post is 70 × 150 in a cell of 100 × 200: 50 remain below it over the full column,
  // and 30 beside it at its own height.
  expect(own!.empty).toEqual([
    { x: 64 + 180, y: 224 + 150, w: 100, h: 50 },
    { x: 64 + 180 + 70, y: 224, w: 30, h: 150 },
  ])
})
