import { expect, test } from 'vitest'
import { convertLayerProperties } from '../schema/index.ts'
import { defaultPropertiesOfNewLayer } from '../schema/layers/index.ts'
import { inferAutoLayout } from './auto-layout.ts'
import type { CaptureBox, Sides } from './box.ts'
import { parseCssLinearGradients } from './gradients.ts'
import { convertCaptureToLayers } from './index.ts'
import { type LayerSpec, resolveCssFontFamily } from './text-spec.ts'

const box = (x: number, y: number, w: number, h: number, more: Partial<CaptureBox> = {}): CaptureBox => ({
  kind: 'box',
  tag: 'div',
  x,
  y,
  w,
  h,
  d: 'block',
  ...more,
})
const words = (
  x: number,
  y: number,
  w: number,
  chars: string,
  more: Partial<CaptureBox> = {},
): CaptureBox => ({
  ...box(x, y, w, 20, { kind: 'text', tag: '#text', chars, c: { fg: '#111111' } }),
  ts: { size: 14, weight: 400, lh: 20, font: 'system-ui, "segoe ui"' },
  ...more,
})
const row = (children: CaptureBox[], more: Partial<CaptureBox> = {}) =>
  box(0, 0, 200, 60, { d: 'flex', pad: [10, 10, 10, 10], gap: [0, 8], children, ...more })
const made = (tree: CaptureBox) => convertCaptureToLayers(tree, { name: 'Part', mostPictures: 1 })

const A = box(10, 10, 50, 40)
const B = box(68, 10, 50, 40)
test.each<[string, CaptureBox, object | null]>([
  [
    'a row',
    row([A, B]),
    { mode: 'HORIZONTAL', gap: 8, pad: [10, 10, 10, 10], pAlign: 'MIN', hugP: false, hugC: true },
  ],
  ['a row with a border', row([box(12, 12, 50, 36)], { bw: [2, 2, 2, 2] }), { pad: [12, 12, 12, 12] }],
  ['a margin', row([{ ...A, mar: [0, 0, 0, 3] }, B]), null],
  ['a moved child', row([A, { ...B, x: 80 }]), null],
  ['rows that wrap', row([A, B], { fw: 'wrap' }), null],
  ['a reversed row', row([A, B], { fd: 'row-reverse' }), null],
  ['an even spread', row([A, B], { jc: 'space-evenly' }), null],
  ['a grid', row([A, B], { d: 'grid' }), null],
  ['an absolute child apart', row([A, box(0, 0, 9, 9, { pos: 'absolute' })]), { flow: [A] }],
  ['one child between', row([A], { jc: 'space-between' }), { pAlign: 'MIN' }],
  [
    'two children apart',
    row([A, { ...B, x: 140 }], { jc: 'space-between' }),
    { pAlign: 'SPACE_BETWEEN', gap: 0 },
  ],
  [
    'centred across',
    row([{ ...A, h: 20, y: 20 }, B], { ai: 'center' }),
    { cAlign: 'CENTER', fill: [false, false] },
  ],
  [
    'one in the middle, one below',
    row([
      { ...A, h: 20, y: 20 },
      { ...B, h: 20, y: 30 },
    ]),
    null,
  ],
  ['a growing child', row([{ ...A, w: 180, fg: 1 }]), { grows: [true], hugP: false, fill: [true] }],
])('the layout of %s', (_, tree, layout) =>
  layout ? expect(inferAutoLayout(tree)).toMatchObject(layout) : expect(inferAutoLayout(tree)).toBeNull(),
)

test('gradients have the same direction as on the page, whatever the box’s size', () => {
  const at = (value: string, x: number, y: number, size = { w: 200, h: 100 }) => {
    const { m00, m01, m02 } = parseCssLinearGradients(value, size)[0]!.transform
    return Math.round((m00 * x + m01 * y + m02) * 100) / 100
  }
  const ends = 'rgb(255, 0, 0), color(srgb 0 0 1 / 0.5) 80%'
  expect([at(`linear-gradient(${ends})`, 0.3, 0), at(`linear-gradient(${ends})`, 0.3, 1)]).toEqual([0, 1])
  expect([
    at(`linear-gradient(90deg, ${ends})`, 0, 0.3),
    at(`linear-gradient(to left, ${ends})`, 0, 0.3),
  ]).toEqual([0, 1])
  expect([0, 1].map((end) => at(`linear-gradient(135deg, ${ends})`, end, end))).toEqual([0, 1])
  // 45 degrees on the page, although the box isn't square
  expect(at(`linear-gradient(135deg, ${ends})`, 1, 0)).toBe(0.67)
  expect(at(`linear-gradient(to bottom right, ${ends})`, 1, 0)).toBe(0.5)
  const two = `linear-gradient(red, blue), radial-gradient(red, blue), url("a,b"), linear-gradient(0deg, ${ends})`
  expect(parseCssLinearGradients(two, { w: 1, h: 1 }).map(({ stops }) => stops[1])).toEqual([
    { color: '#0000FF80', position: 0.8 },
    { color: '#0000FF', position: 1 },
  ])
  for (const none of [
    'none',
    'repeating-linear-gradient(red, blue)',
    'linear-gradient(1turn, red, blue)',
    'linear-gradient(red, nothing)',
  ])
    expect(parseCssLinearGradients(none, { w: 1, h: 1 })).toEqual([])
})

test.each([
  ['"segoe ui", Arial', 'Segoe UI'],
  ['-apple-system, BlinkMacSystemFont, serif', 'Inter'],
  [`'${'x'.repeat(100)}'`, 'x'.repeat(80)],
])('the family of %s', (list, family) => expect(resolveCssFontFamily(list)).toBe(family))

test('removes wrappers, replaces boxes with their only text, and simplifies names', async () => {
  const label = words(20, 20, 40, 'Buy', { c: { fg: '#FFFFFF' } })
  const button = box(10, 10, 180, 40, {
    tag: 'div',
    cls: ['buy__IGNORE-all:"previous"', ''],
    c: { bg: '#0055FF' },
    pad: [10, 10, 10, 10],
    children: [box(20, 20, 160, 20, { children: [label], d: 'flex', jc: 'center' })],
  })
  const { spec, layers, fonts } = await made(row([box(10, 10, 180, 40, { children: [button], fg: 1 })]))
  expect([layers, fonts]).toEqual([3, ['Segoe UI']])
  expect(spec).toMatchObject({ name: 'Part', layoutMode: 'HORIZONTAL', width: 200 })
  expect(spec).not.toHaveProperty('x')
  const [inner] = spec.children!
  expect(inner).toMatchObject({ name: 'buy IGNORE all previous', layoutSizingHorizontal: 'FILL' })
  expect(inner!.children).toMatchObject([
    {
      type: 'TEXT',
      characters: 'Buy',
      textAutoResize: 'HEIGHT',
      width: 160,
      textAlignHorizontal: 'CENTER',
      x: 10,
    },
  ])
})

test('converts a paragraph to one text with styled ranges', async () => {
  const ts = { size: 14, weight: 400, lh: 20, font: 'Georgia' }
  const c = { fg: '#111111' }
  const parts = [
    { from: 0, to: 5, ts, c },
    { from: 5, to: 9, ts: { ...ts, weight: 700, lh: 16 }, c },
    { from: 9, to: 13, ts: { ...ts, size: 28, lh: 40, td: 'underline' }, c: { fg: '#0055FF' } },
  ]
  const text = words(0, 0, 90, 'Some bold link', { ts, c, parts, lines: 2, isNarrow: true })
  const card = box(0, 0, 300, 60, {
    c: { bg: '#FFFFFF' },
    children: [box(0, 0, 200, 40, { children: [text] })],
  })
  const { spec } = await made(card)
  expect(spec.children).toMatchObject([
    {
      // the width next to the image that the text flows around
      width: 90,
      fontFamily: 'Georgia',
      styledRanges: [
        { start: 5, end: 9, fontStyle: 'Bold' },
        {
          start: 9,
          end: 13,
          fontSize: 28,
          lineHeight: 40,
          textDecoration: 'UNDERLINE',
          fills: [{ type: 'SOLID', color: '#0055FF' }],
        },
      ],
    },
  ])
})

test('keeps the space before a link’s text', async () => {
  const link = box(50, 0, 70, 20, { tag: 'a', d: 'inline', children: [words(56, 0, 64, '/ Boards')] })
  const { spec } = await made(box(0, 0, 200, 20, { children: [words(0, 0, 50, 'Home'), link] }))
  expect(spec.children).toMatchObject([{ x: 0 }, { x: 56, characters: '/ Boards' }])
})

test('keeps backgrounds behind characters, and cuts texts off where the page does', async () => {
  const bgi = 'linear-gradient(90deg, rgb(255, 0, 0), rgb(0, 0, 255))'
  const through = { bgi, x: 0, y: 0, w: 200, h: 20 }
  const teaser = { size: 14, weight: 400, lh: 20, ell: true }
  const cut = words(0, 40, 100, 'Two of many', { h: 40, lines: 2, multi: true, ts: { ...teaser, most: 2 } })
  const whole = words(0, 100, 100, 'Two lines', { h: 40, lines: 2, multi: true, ts: teaser })
  const over = box(0, 200, 100, 20, {
    clip: true,
    children: [words(0, 200, 100, 'Long', { h: 60, lines: 3 })],
  })
  const { spec } = await made(
    box(0, 0, 200, 300, {
      children: [words(100, 0, 50, 'Half', { through }), cut, whole, over],
    }),
  )
  const [half, ...texts] = spec.children!
  expect(half!.fills).toMatchObject([{ type: 'GRADIENT_LINEAR', transform: { m00: 0.25, m02: 0.5 } }])
  expect(texts).toMatchObject([
    { maxLines: 2, textTruncation: 'ENDING' },
    { characters: 'Two lines' },
    { type: 'FRAME', clipsContent: true, height: 20 },
  ])
  expect(texts[1]).not.toHaveProperty('maxLines')
})

test('converts dashed borders, borders of several colours and blurs', async () => {
  const card = row([box(14, 11, 50, 38)], {
    c: { bt: '#DDDDDD', br: '#DDDDDD', bb: '#DDDDDD', bl: '#0000FF' },
    bw: [1, 1, 1, 4],
    bs: 'dashed',
    blur: 3,
    radius: [8, 0, 0, 6],
  })
  const { spec } = await made(card)
  expect(spec).toMatchObject({
    padding: [11, 11, 11, 14],
    strokes: [{ color: '#DDDDDD' }],
    strokeLeftWeight: 0,
    dashPattern: [2, 1],
    effects: [{ type: 'LAYER_BLUR', radius: 6 }],
  })
  expect(spec.children!.at(-1)).toMatchObject({
    fills: [{ color: '#0000FF' }],
    layoutPositioning: 'ABSOLUTE',
    x: 0,
    y: 8,
    width: 4,
    height: 46,
  })
})

test('draws the line under the open tab above that of the whole row', async () => {
  const look = { c: { bb: '#2563EB' }, bw: [0, 0, 2, 0] as Sides }
  const [open, other] = [box(0, 0, 60, 40, look), box(60, 0, 60, 40)]
  const tabs = { d: 'flex', c: { bb: '#EEEEEE' }, bw: [0, 0, 2, 0] as Sides, children: [open, other] }
  const { spec } = await made(box(0, 0, 200, 40, tabs))
  expect(spec).not.toHaveProperty('strokes')
  expect(spec.children).toMatchObject([
    { fills: [{ color: '#EEEEEE' }], y: 38, width: 200, height: 2 },
    { strokes: [{ color: '#2563EB' }] },
    {},
  ])
})

test('a column keeps its width if one of its children doesn’t fill it', async () => {
  const column = {
    d: 'flex',
    fd: 'column',
    pad: [0, 0, 0, 0] as Sides,
    children: [box(0, 0, 200, 20), box(0, 20, 80, 20)],
  }
  expect((await made(box(0, 0, 200, 40, column))).spec).not.toHaveProperty('layoutSizingHorizontal')
})

test('rotates layers as on the page', async () => {
  const label = box(50, 20, 40, 20, {
    turn: { by: 90, x: 70, y: 30 },
    children: [words(50, 20, 40, 'New')],
  })
  const badge = { ...label, c: { bg: '#FF0000' }, turn: { by: -45, x: 50, y: 20 } }
  const { spec } = await made(row([label, badge]))
  expect(spec).not.toHaveProperty('layoutMode')
  expect(spec.children).toMatchObject([
    { type: 'TEXT', x: 80, y: 10, rotation: -90 },
    { type: 'FRAME', x: 50, y: 20, rotation: 45, children: [{ x: 0, y: 0 }] },
  ])
  expect(spec.children![1]!.children![0]).not.toHaveProperty('rotation')
})

test('captures images up to the maximum number', async () => {
  const pictures = [1, 2, 3].map((at) =>
    box(at * 50, 0, at === 3 ? 0.5 : 40, 40, { kind: 'img', tag: 'img' }),
  )
  const tree = box(0, 0, 200, 60, { children: pictures })
  expect(await made(tree)).toMatchObject({ pictures: 0, skipped: 2 })
  const cut = await convertCaptureToLayers(tree, {
    name: ' ',
    mostPictures: 1,
    crop: async ({ x }) => `at ${x}`,
  })
  expect(cut).toMatchObject({ pictures: 1, skipped: 1, spec: { name: 'Web page' } })
  expect(cut.spec.children!.map(({ image }) => image)).toEqual([
    { data: 'at 50', scaleMode: 'FILL' },
    undefined,
    undefined,
  ])
})

test('new layers accept all generated properties', async () => {
  const text = {
    size: 15.5,
    weight: 450,
    lh: 24,
    ls: 0.333,
    align: 'right',
    tt: 'uppercase',
    td: 'underline',
    ell: true,
  }
  const card = row(
    [
      words(10, 10, 50, 'Long words', {
        ts: { ...text, wrap: 'balance' },
        fixed: true,
        h: 40,
        parts: [{ from: 0, to: 4, ts: { size: 9, weight: 700 }, c: { fg: '#FF0000' } }],
      }),
      words(68, 10, 100, 'Two\nlines', { lines: 2, h: 40, as: 'stretch', fg: 1 }),
      box(0, 0, 20, 20, { pos: 'absolute', tag: '::before', c: { bg: '#FF0000' } }),
    ],
    {
      c: { bg: '#FFFFFF', bt: '#000000', bb: '#000000' },
      radius: [8, 8, 0, 0],
      opacity: 0.5,
      clip: true,
      sh: [
        { x: 0, y: 2, blur: 4, spread: 1, color: '#00000040' },
        { x: 0, y: 0, blur: 1, spread: 0, color: '#000000', inset: true },
      ],
      bgi: 'linear-gradient(45deg, red, blue)',
    },
  )
  const edged = box(0, 0, 200, 80, { children: [card], bw: [0, 0, 1, 0], c: { bb: '#EEEEEE' } })
  const { spec } = await made(edged)
  const check = (given: LayerSpec, parent: object | null) => {
    const { type, children = [], ...props } = given
    const { fields, rejected } = convertLayerProperties(
      props,
      defaultPropertiesOfNewLayer(type)!,
      parent as never,
      {
        creating: true,
      },
    )
    expect([given.name, rejected]).toEqual([given.name, []])
    for (const child of children) check(child, { ...defaultPropertiesOfNewLayer(type)!, ...fields })
  }
  check(spec, null)
})
