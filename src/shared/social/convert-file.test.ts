/*
 * Checks how frames of a design file are matched to post formats and turned into a conversion
 * plan. The longest test follows one file along the whole path: rows are found, default choices
 * are derived from them, one choice is changed, and the resulting plan must survive a round trip
 * through JSON.
 */
import { expect, test } from 'vitest'
import {
  type ConvertNode,
  countDesignsToConvert,
  defaultConvertChoices,
  findBrandForPage,
  findConvertibleFrames,
  findSuitableFormats,
  parseConversionPlan,
  planConversion,
  suggestFormat,
} from './convert-file.ts'

/**
 * Shared by all calls of `node`, so ids stay distinct and frames without their own `x` lie side by
 * side in order of creation.
 */
let made = 0
const node = (width: number, height: number, more: Partial<ConvertNode> = {}): ConvertNode => ({
  id: `n${++made}`,
  name: 'Frame',
  type: 'FRAME',
  x: made * 3000,
  y: 0,
  width,
  height,
  ...more,
})
/**
 * The 37 × 400 frame gets a row but no suggested format, which isn't enough to keep its page.
 */
const find = (...nodes: ConvertNode[]) =>
  findConvertibleFrames({
    pages: [
      { id: 'p', name: 'Ada posts', nodes },
      { id: 'c', name: 'KAPAK', nodes: [node(1080, 1080)] },
      { id: 't', name: 'Texts', nodes: [node(300, 40, { type: 'TEXT' }), node(37, 400)] },
    ],
    thumbnailPageId: null,
    brands: [
      { id: 'a', name: 'Ada' },
      { id: 'k', name: 'Ada Kids' },
    ],
  })

test('suggests the format with the same size, or one with a similar aspect ratio and size', () => {
  expect(suggestFormat(1080, 1920)).toMatchObject({ width: 1080, height: 1920 })
  // 540.2 rounds to 540, exactly half of 1080, and the limit itself still counts as suitable.
  expect(suggestFormat(540.2, 960)).toMatchObject({ width: 1080, height: 1920 })
  expect(suggestFormat(108, 192)).toBeNull()
  expect(suggestFormat(0, 100)).toBeNull()
  expect(findSuitableFormats(1080, 1350)[0]).toMatchObject({ width: 1080, height: 1350 })
})

test('finds designs and their containers on each page, and lists pages without any', () => {
  // Placed from right to left, so reading order is the reverse of this array.
  const five = [5, 4, 3].map((at) => node(1080, 1080, { x: at * 1100 }))
  const odd = [node(1080, 1920, { x: 0 }), node(60, 10, { type: 'TEXT', x: 9000 })]
  // Three of the five children have the same size. As 3 × 2 > 5, the section counts as a
  // container.
  const holder = node(9000, 2000, { type: 'SECTION', children: [...five, ...odd], x: 1e6 })
  const post = node(1080, 1350, { x: -1e6 })
  // Two of four children isn't more than half, so this frame falls back to a post row without a
  // suggestion.
  const half = node(9000, 9000, {
    children: [node(1080, 1080), node(1080, 1080), node(1080, 1920), node(1080, 1920)],
    x: 2e6,
  })
  const found = find(post, holder, half)
  expect(found.leftOut).toEqual([
    { pageId: 'c', pageName: 'KAPAK', reason: 'thumbnail' },
    { pageId: 't', pageName: 'Texts', reason: 'no-designs' },
  ])
  const [page] = found.pages
  expect(page!.brand).toMatchObject({ id: 'a' })
  expect(page!.rows.map(({ id, kind, count, suggested }) => [id, kind, count, !!suggested])).toEqual([
    [post.id, 'post', 1, true],
    [holder.id, 'container', 4, true],
    [half.id, 'post', 1, false],
  ])
  const choices = defaultConvertChoices(found)
  expect(countDesignsToConvert(found, choices)).toEqual({ designs: 5, skipped: 1 })
  // An unchecked row is left out of the plan even though it still has a format.
  choices.set(post.id, { checked: false, formatId: 'instagram.post' })
  const plan = planConversion(found, choices, { allPages: ['p', 'c', 't'] })
  expect(plan.removePages).toEqual(['c', 't'])
  expect(plan.pages[0]!.posts.map(({ id }) => id)).toEqual(
    [odd[0]!, ...five.toReversed()].map(({ id }) => id),
  )
  expect(parseConversionPlan(JSON.parse(JSON.stringify(plan)))).toEqual(plan)
  expect(parseConversionPlan({ v: 2, pages: [] })).toBeNull()
  expect(findBrandForPage('Ada Kids 2027', [{ name: 'Ada' }, { name: 'Ada Kids' }])).toEqual({
    name: 'Ada Kids',
  })
})
