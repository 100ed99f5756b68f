import { expect, test } from 'vitest'
import {
  adaptLayersToFormat,
  BOARD,
  BOARD_ORDER,
  type BoardItem,
  checkCaption,
  countCaptionLength,
  createPostData,
  createProblem,
  findFormat,
  joinCaptionAndHashtags,
  layOutBoard,
  nearestFormat,
  normalizeHashtags,
  parseBrandFormatId,
  parseHashtags,
  parseMentions,
  parsePercentageAsFraction,
  parsePostData,
  postFileName,
  readPostWithProblems,
  SOCIAL_FORMATS,
  safeAreaOf,
  scaleDistanceFromEdge,
  sortInReadingOrder,
  withPostData,
} from './index.ts'

test('the catalogue has unique ids and contains the formats that other code relies on', () => {
  expect(new Set(SOCIAL_FORMATS.map(({ id }) => id)).size).toBe(SOCIAL_FORMATS.length)
  for (const id of ['instagram.post', 'instagram.story', 'instagram.reel', 'linkedin.landscape'])
    expect(findFormat(id)?.tier).toBe('first')
  expect(findFormat('instagram.post')).toMatchObject({ aspect: '4:5', width: 1080, height: 1350 })
  expect(nearestFormat(2160, 2160, 'instagram')?.id).toBe('instagram.square')
  expect(nearestFormat(0, 10)).toBeNull()
  expect(parseBrandFormatId('brand:b1:a:b')).toEqual({ brandId: 'b1', formatId: 'a:b' })
  expect(parseBrandFormatId('brand::a')).toBeNull()
})

test.each([
  ['#yaz #Yaz #2024 #şehir', ['yaz', 'şehir']],
  ['a&#x url/#x word#x', []],
  ['##two', ['two']],
])('hashtags in %j', (text, tags) => expect(parseHashtags(text)).toEqual(tags))

test('counts characters like the platform does', () => {
  expect(parseMentions('Hi @Ada.L. and @ada.l, not a@b or @...')).toEqual(['ada.l'])
  expect(countCaptionLength('👨‍👩‍👧🇹🇷ğ', 'grapheme')).toBe(3)
  expect(countCaptionLength('👨‍👩‍👧', 'utf16')).toBe(8)
  expect(joinCaptionAndHashtags('Merhaba', ['yaz', 'deniz'])).toBe('Merhaba\n\n#yaz #deniz')
  expect(normalizeHashtags(['#Yaz sale', ' yaz', 'a-b', '#'])).toEqual(['Yaz', 'sale', 'ab'])
  const instagram = findFormat('instagram.post')
  expect(checkCaption('x'.repeat(2200), [], instagram)).toMatchObject({ count: 2200, over: false })
  expect(checkCaption('x'.repeat(2196), ['ab'], instagram)).toMatchObject({ count: 2201, over: true })
  expect(checkCaption('#a #b', ['A'], instagram).hashtags).toEqual({ count: 2, max: 30, over: false })
  expect(checkCaption('any', [], null)).toMatchObject({ max: 0, over: false })
})

test('sanitizes posts from files, and stores the results of checks separately', () => {
  expect(parsePostData({ formatId: '' })).toBeNull()
  const read = parsePostData({
    formatId: 'instagram.post',
    status: 'gone',
    group: { id: 'g', index: 'x' },
    hashtags: ['a', 3],
    problems: [{ id: 'p', detail: 'y'.repeat(900), box: { x: 1, y: 2, width: 1e999, height: 1 } }, 'no', {}],
  })
  expect(read).toMatchObject({ status: 'draft', group: { id: 'g', index: 0 }, hashtags: ['a'] })
  expect(read?.problems).toHaveLength(1)
  expect(read?.problems[0]).not.toHaveProperty('box')
  expect(read?.problems[0]?.detail).toHaveLength(500)

  const noted = { id: 'n', kind: 'label', detail: 'Blurred', fix: 'blur', source: 'review' }
  const found = createProblem('contrast', '1:2', {
    key: 'contrast',
    params: { name: 'T', ratio: '2', min: '3' },
  })
  const other = { pluginID: 'other', key: 'post', value: 'kept' }
  const entries = withPostData([other], { ...createPostData('x.post'), problems: [found, noted] })
  expect(entries[0]).toBe(other)
  expect(entries.map(({ key }) => key)).toEqual(['post', 'post', 'checks'])
  expect(entries[1]?.value).not.toContain('check:')
  expect(readPostWithProblems(entries)?.problems).toEqual([noted, found])
  expect(withPostData(entries, createPostData('x.post'))).toHaveLength(2)
})

/** Returns a random number generator that gives the same numbers each time. */
function numbers(seed: number) {
  let state = seed
  return (below: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return Math.floor((state / 2_147_483_648) * below)
  }
}

test('reads the posts of a board in the same order after it was laid out', () => {
  for (let seed = 1; seed <= 300; seed++) {
    const next = numbers(seed)
    const posts: BoardItem[] = Array.from({ length: 2 + next(12) }, (_, i) => ({
      id: `1:${i}`,
      formatId: ['instagram.post', 'instagram.story', 'x.post'][next(3)] as string,
      x: next(4000),
      y: next(4000),
      width: 200 + next(1200),
      height: 100 + next(2500),
    }))
    const first = layOutBoard(posts, BOARD_ORDER)
    const placed = posts.map((post) => ({ ...post, ...first.places.get(post.id) }))
    expect([...layOutBoard(placed.reverse(), BOARD_ORDER).places].sort()).toEqual([...first.places].sort())
  }
})

test('grids have a free cell for the next post', () => {
  const posts = (count: number): BoardItem[] =>
    Array.from({ length: count }, (_, i) => ({
      id: `1:${i}`,
      formatId: 'instagram.square',
      width: 1080,
      height: 1080,
      x: (i % 3) * 1160,
      y: Math.floor(i / 3) * 1160,
    }))
  const gridOf = (count: number) => layOutBoard(posts(count), BOARD_ORDER).sections[0]!.grids[0]!
  const [full, more] = [gridOf(3), gridOf(4)]
  expect(full.next).toEqual({ x: full.x, y: full.y + 1080 + BOARD.gap })
  expect(full.frame.height).toBe(2 * 1080 + BOARD.gap + 2 * BOARD.pad)
  expect(more.next).toEqual({ x: more.x + 1080 + BOARD.gap, y: full.next.y })
  expect(more.frame.height).toBe(full.frame.height)
  // One post is a little lower than its neighbour, but in the same row.
  const [a, b] = posts(2)
  expect(sortInReadingOrder([b!, { ...a!, y: 10 }]).map(({ id }) => id)).toEqual(['1:0', '1:1'])
})

test("computes safe areas from the platform's controls, the crop in its grid and the margin", () => {
  expect(safeAreaOf('instagram.square', 1080, 1080)).toMatchObject({
    insets: { left: 135, top: 64 },
    why: { left: 'grid', top: 'margin' },
  })
  expect(safeAreaOf('instagram.post', 1080, 1350).why.left).toBe('margin')
  expect(safeAreaOf('instagram.story', 540, 960)).toMatchObject({
    insets: { top: 135, bottom: 190, left: 32 },
    why: { top: 'platform' },
  })
  const brandFormat = 'brand:b:any'
  expect(safeAreaOf(brandFormat, 1080, 1920)).toEqual(safeAreaOf('instagram.story', 1080, 1920))
  expect(safeAreaOf(brandFormat, 1080, 1350).insets).toEqual({ top: 64, right: 64, bottom: 64, left: 64 })
})

test('adapts a post to another format: stretches the background, keeps the logo at its edge and texts in the safe area', () => {
  expect(scaleDistanceFromEdge(-10, 0, 50, 0.5)).toBe(50)
  expect(scaleDistanceFromEdge(30, 60, 20, 0.5)).toBe(10)
  const [from, to] = [
    { w: 1080, h: 1080 },
    { w: 1080, h: 1920 },
  ]
  const [safe, safeTo] = [safeAreaOf('x.post', 1080, 1080), safeAreaOf('instagram.story', 1080, 1920)]
  const [back, logo, text, bleeding] = adaptLayersToFormat(
    [
      { id: 'back', x: 0, y: 0, w: 1080, h: 1080 },
      { id: 'logo', x: 896, y: 916, w: 120, h: 100 },
      { id: 'text', x: 64, y: 64, w: 600, h: 200 },
      { id: 'bleeding', x: -100, y: 500, w: 300, h: 80 },
    ],
    from,
    to,
    safe.insets,
    safeTo.insets,
  )
  expect(back).toEqual({ id: 'back', scale: 1, x: 0, y: 0, w: 1080, h: 1920 })
  expect(logo).toEqual({ id: 'logo', scale: 1, x: 896, y: 1920 - 380 - 100 })
  expect(text).toEqual({ id: 'text', scale: 1, x: 64, y: 270 })
  expect(bleeding).toMatchObject({ x: 0, y: 920 })
})

test('a photo at an edge stays there in another format, and texts below each other stay apart', () => {
  const post = { w: 1080, h: 1350 }
  const layers = [
    { id: 'photo', x: 0, y: 750, w: 1080, h: 600 },
    { id: 'column', x: 900, y: 0, w: 180, h: 1350 },
    { id: 'label', x: 64, y: 40, w: 300, h: 50 },
    { id: 'headline', x: 64, y: 100, w: 700, h: 400 },
    // This text is in the middle of the post, while the headline above it stays at the top.
    { id: 'text', x: 64, y: 520, w: 700, h: 210 },
  ]
  const { insets } = safeAreaOf('instagram.post', post.w, post.h)
  const adapt = (formatId: string, to: { w: number; h: number }) =>
    adaptLayersToFormat(layers, post, to, insets, safeAreaOf(formatId, to.w, to.h).insets)
  expect(adapt('linkedin.portrait', post)).toEqual(layers.map(({ id, x, y }) => ({ id, scale: 1, x, y })))
  expect(adapt('instagram.story', { w: 1080, h: 1920 })).toEqual([
    { id: 'photo', scale: 1, x: 0, y: 1320, w: 1080, h: 600 },
    { id: 'column', scale: 1, x: 900, y: 0, w: 180, h: 1920 },
    { id: 'label', scale: 1, x: 64, y: 270 },
    { id: 'headline', scale: 1, x: 64, y: 330 },
    { id: 'text', scale: 1, x: 64, y: 805 },
  ])
  for (const to of [
    { w: 1080, h: 1080 },
    { w: 1200, h: 628 },
  ]) {
    const steps = adapt('x.post', to)
    const bottoms = steps.map(({ y, h, scale }, at) => y + (h ?? layers[at]!.h * scale))
    for (const at of [2, 3]) expect(bottoms[at]).toBeLessThan(steps[at + 1]!.y)
    expect(bottoms[4]).toBeLessThanOrEqual(steps[0]!.y)
  }
})

test('texts next to a photo stay there and aligned in every format', () => {
  for (const from of [findFormat('x.post')!, findFormat('linkedin.video')!])
    for (const photoLeft of [0, 0.55]) {
      const [W, H] = [from.width, from.height]
      const left = (photoLeft ? 0.06 : 0.5) * W
      const layers = [
        { id: 'photo', x: photoLeft * W, y: 0.1 * H, w: 0.4 * W, h: 0.8 * H },
        { id: 'headline', x: left, y: 0.2 * H, w: 0.42 * W, h: 0.2 * H },
        { id: 'text', x: left, y: 0.45 * H, w: 0.3 * W, h: 0.2 * H },
      ]
      const { insets } = safeAreaOf(from.id, W, H)
      for (const { id, width, height } of SOCIAL_FORMATS) {
        const safe = safeAreaOf(id, width, height).insets
        const steps = adaptLayersToFormat(layers, { w: W, h: H }, { w: width, h: height }, insets, safe)
        const [photo, headline, text] = steps.map((step, at) => ({
          ...step,
          end: step.x + layers[at]!.w * step.scale,
        }))
        const isApart = photoLeft ? headline!.end <= photo!.x + 1 : photo!.end <= headline!.x + 1
        expect([id, isApart, Math.abs(text!.x - headline!.x) < 1]).toEqual([id, true, true])
      }
    }
})

test('texts stay aligned with a wide photo or with each other in a wider post', () => {
  const layers = [
    { id: 'photo', x: 40, y: 200, w: 1000, h: 600 },
    { id: 'headline', x: 40, y: 880, w: 750, h: 100 },
    { id: 'logo', x: 920, y: 1050, w: 120, h: 80 },
    { id: 'panel', x: 48, y: 1140, w: 984, h: 190 },
    { id: 'offer', x: 88, y: 1160, w: 640, h: 60 },
    { id: 'terms', x: 88, y: 1250, w: 760, h: 40 },
  ]
  const none = { top: 0, right: 0, bottom: 0, left: 0 }
  const [photo, headline, logo, panel, offer, terms] = adaptLayersToFormat(
    layers,
    { w: 1080, h: 1350 },
    { w: 1200, h: 628 },
    none,
    none,
  )
  expect(headline!.x).toBeCloseTo(photo!.x)
  expect(logo!.x + 120 * logo!.scale).toBeCloseTo(photo!.x + photo!.w!)
  expect(offer!.x).toBeCloseTo(terms!.x)
  expect(offer!.x).toBeGreaterThan(panel!.x + 10)
})

test.each([
  ['with margins', 60, 460, 40, [377, 609, 386, 619], 214],
  ['from edge to edge', 0, 540, 0, [0, 600, 9, 609], 600],
])('photos side by side stay together in a wide post: %s', (_, x, w, gap, lefts, width) => {
  const photo = { y: 300, w, h: 700, isPhoto: true }
  const layers = [
    { id: 'before', x, ...photo },
    { id: 'after', x: x + w + gap, ...photo },
    { id: 'first words', x: x + 20, y: 900, w: 200, h: 60 },
    { id: 'second words', x: x + w + gap + 20, y: 900, w: 200, h: 60 },
  ]
  const none = { top: 0, right: 0, bottom: 0, left: 0 }
  const steps = adaptLayersToFormat(layers, { w: 1080, h: 1350 }, { w: 1200, h: 628 }, none, none)
  expect(steps.map((step) => Math.round(step.x))).toEqual(lefts)
  expect(steps.slice(0, 2).map((step) => Math.round(step.w ?? w * step.scale))).toEqual([width, width])
  expect(steps[0]!.y).toBe(steps[1]!.y)
})

test('names below or next to photos move with them', () => {
  const none = { top: 0, right: 0, bottom: 0, left: 0 }
  const adapt = (layers: Parameters<typeof adaptLayersToFormat>[0], to: { w: number; h: number }) =>
    adaptLayersToFormat(layers, { w: 1080, h: 1080 }, to, none, none)
  const person = { y: 250, w: 440, h: 440, isPhoto: true }
  const name = { y: 714, w: 300, h: 50 }
  const row = [
    { id: 'Ada', x: 80, ...person },
    { id: 'Ben', x: 560, ...person },
    { id: 'name of Ada', x: 80, ...name },
    { id: 'name of Ben', x: 630, ...name },
    { id: 'headline', x: 80, y: 100, w: 500, h: 80 },
  ]
  const [ada, ben, first, second] = adapt(row, { w: 1200, h: 628 })
  const { scale } = ada!
  expect(first!.x).toBeCloseTo(ada!.x)
  expect(second!.x + 150 * scale).toBeCloseTo(ben!.x + 220 * scale)
  for (const each of [first, second]) expect(each!.y).toBeCloseTo(ada!.y + 464 * scale)

  const face = { x: 390, w: 300, h: 300, isPhoto: true }
  const column = [
    { id: 'Ada', y: 200, ...face },
    { id: 'Ben', y: 540, ...face },
    { id: 'name of Ada', x: 714, y: 325, w: 200, h: 50 },
    { id: 'name of Ben', x: 166, y: 665, w: 200, h: 50 },
  ]
  const [upper, lower, right, left] = adapt(column, { w: 1080, h: 1920 })
  expect([right!.x - upper!.x, right!.y - upper!.y]).toEqual([324, 125])
  expect([left!.x - lower!.x, left!.y - lower!.y]).toEqual([-224, 125])
})

test("moves layers away from the player's controls when a story becomes a reel", () => {
  const size = { w: 1080, h: 1920 }
  const [story, reel] = ['instagram.story', 'instagram.reel'].map(
    (id) => safeAreaOf(id, size.w, size.h).insets,
  )
  const logo = { id: 'logo', x: 800, y: size.h - story!.bottom - 100, w: 100, h: 100 }
  const [step] = adaptLayersToFormat([logo], size, size, story!, reel!)
  expect(step!.y + 100).toBeLessThanOrEqual(size.h - reel!.bottom)
})

test('a text on a photo stays on it in every format', () => {
  const post = { w: 1080, h: 1350 }
  const photo = { id: 'photo', x: -12, y: -9, w: 1105, h: 737 }
  const label = { id: 'label', x: 138, y: 639, w: 55, h: 34 }
  const { insets } = safeAreaOf('instagram.post', post.w, post.h)
  for (const { id, width, height } of SOCIAL_FORMATS) {
    const to = { w: width, h: height }
    const [ground, words] = adaptLayersToFormat(
      [photo, label],
      post,
      to,
      insets,
      safeAreaOf(id, width, height).insets,
    )
    const bottom = ground!.y + (ground!.h ?? photo.h * ground!.scale)
    expect([id, words!.y + label.h * words!.scale <= bottom]).toEqual([id, true])
  }
})

test("between any two formats, texts stay apart, aligned and clear of the platform's controls", () => {
  for (const from of SOCIAL_FORMATS) {
    const size = { w: from.width, h: from.height }
    const { insets: old } = safeAreaOf(from.id, size.w, size.h)
    const unit = Math.min(size.w, size.h) / 1080
    const box = (id: string, x: number, y: number, w: number, h: number) => ({
      id,
      x,
      y,
      w: w * unit,
      h: h * unit,
    })
    const [right, bottom] = [size.w - old.right, size.h - old.bottom]
    const photo = { id: 'photo', x: 0, y: size.h / 2, w: size.w, h: size.h / 2 }
    const words = [
      box('headline', old.left, bottom - 220 * unit, 600, 90),
      box('text', old.left, bottom - 100 * unit, 400, 100),
      box('logo', right - 100 * unit, bottom - 100 * unit, 100, 100),
    ]
    if (bottom - 220 * unit < photo.y) continue
    for (const to of SOCIAL_FORMATS)
      for (const ground of [null, photo]) {
        const { insets } = safeAreaOf(to.id, to.width, to.height)
        const layers = ground ? [ground, ...words] : words
        const steps = adaptLayersToFormat(layers, size, { w: to.width, h: to.height }, old, insets)
        const ends = steps.map(({ y, scale }, at) => y + layers[at]!.h * scale)
        const [headline, text, logo] = steps.slice(-3)
        const end = logo!.x + words[2]!.w * logo!.scale
        const isWide = (right - old.left) * logo!.scale > to.width - insets.left - insets.right
        expect([
          `${from.id} → ${to.id}`,
          ends.at(-3)! <= text!.y && ends.at(-3)! <= logo!.y,
          Math.abs(headline!.x - text!.x) < 1,
          !ground || headline!.y >= steps[0]!.y - 1,
          isWide || end <= to.width - insets.right + 1,
          Math.max(...ends.slice(-3)) <= to.height - insets.bottom + 1,
        ]).toEqual([`${from.id} → ${to.id}`, true, true, true, true, true])
      }
  }
})

test.each([
  ['85', 0.85],
  ['85 %', 0.85],
  ['%90', 0.9],
  ['0', null],
  ['101', null],
  ['8.5', null],
  ['high', null],
])('a quality typed as %j', (text, share) => expect(parsePercentageAsFraction(text)).toBe(share))

test("a slash in a name doesn't create a folder", () =>
  expect(postFileName('A/B', '../x', 'X post', 'jpg')).toBe('A-B - ..-x - X post.jpg'))
