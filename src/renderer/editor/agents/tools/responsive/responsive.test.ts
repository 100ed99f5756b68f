/*
 * Checks how a wide page turns into a copy for a narrower screen, from two helpers up to the whole
 * tool. The first tests call mobileFontSize and sortInReadingOrder with plain values. The others
 * build layers in a fresh test agent, run create_responsive_variant and compare positions, sizes
 * and change messages with exact numbers or limits. Pages that one call can create go through
 * variantOf, which also checks that the source stays as it was. Tests with components or variables
 * drive the agent themselves, because those must exist and be connected before the copy is made.
 */
import { expect, test } from 'vitest'
import { createTestAgent } from '../fixture.ts'
import { mobileFontSize } from './plan.ts'
import { sortInReadingOrder } from './reading-order.ts'

// The ratio 0.27 is about 390 / 1440, the phone and page widths used further down. The rows pin
// both ends: 16 px stays as it is even at 0.27, and 72 px stays as it is at 0.8 but halves at
// 0.27.
test.each([
  [72, 0.27, 36],
  [16, 0.27, 16],
  [48, 0.27, 29],
  [24, 0.5, 22],
  [200, 0.5, 44],
  [72, 0.8, 72],
])('reduces a text of %d px at a width ratio of %f to %d px', (size, ratio, next) => {
  expect(mobileFontSize(size, ratio)).toBe(next)
})

test('reads layers row by row, from left to right', () => {
  const at = (m02: number, m12: number) => ({ transform: { m02, m12 }, size: { x: 50, y: 40 } }) as never
  // The first layer spans y 0 to 40 and the second 15 to 55. They overlap by 25 px, more than half
  // of 40, so they share a row and x decides: 0 comes before 200. The third starts at 60, below
  // that row, and gets its own.
  const [a, b, c] = [at(200, 0), at(0, 15), at(0, 60)]
  expect(sortInReadingOrder([c, a, b])).toEqual([b, a, c])
})

test('keeps a card’s image, name and text together', () => {
  // Without a font size the layer is a frame and plays the image. With one it is a text, which is
  // what lets its row count as captions.
  const at = (m02: number, m12: number, fontSize?: number) =>
    ({
      type: fontSize ? 'TEXT' : 'FRAME',
      fontSize,
      transform: { m02, m12 },
      size: { x: 80, y: 20 },
    }) as never
  // Each card has an image at y 0, a 24 px name at y 30 and a 16 px text at y 60. The gaps of 10
  // px are within the caption distance, and each text is smaller than the one above it, so both
  // text rows join the images' row.
  const [left, right] = [0, 100].map((x) => [at(x, 0), at(x, 30, 24), at(x, 60, 16)])
  // A row with a single item can't be a caption row. This text is as close to the left card as the
  // others, yet comes after both cards.
  const below = at(0, 90, 16)
  const shuffled = [right![2]!, left![1]!, below, left![0]!, right![0]!, left![2]!, right![1]!]
  expect(sortInReadingOrder(shuffled)).toEqual([...left!, ...right!, below])
})

test('makes sections as wide as the screen, and centres the label of a wide button', async () => {
  const word = { type: 'TEXT', characters: 'Start' }
  const { named } = await variantOf({
    type: 'FRAME',
    name: 'Page',
    layoutMode: 'VERTICAL',
    width: 1440,
    children: [
      {
        type: 'FRAME',
        name: 'Section',
        layoutMode: 'VERTICAL',
        padding: 80,
        layoutSizingHorizontal: 'FILL',
        counterAxisAlignItems: 'CENTER',
        children: [
          { ...word, name: 'Line' },
          {
            type: 'FRAME',
            name: 'Button',
            layoutMode: 'HORIZONTAL',
            padding: 12,
            children: [{ type: 'ELLIPSE', name: 'Icon', width: 16, height: 16 }, word],
          },
          { type: 'FRAME', name: 'Links', layoutMode: 'HORIZONTAL', children: [word, word] },
        ],
      },
    ],
  })
  // The section fills the page, so it takes all 390 px. Its children get 342, which is 390 minus
  // 24 px on each side: the section's padding of 80 shrinks to 24.
  expect(named('Section')).toMatchObject({ x: 0, width: 390 })
  expect(named('Line')).toMatchObject({ width: 342, textAlignHorizontal: 'CENTER' })
  expect(named('Links')).toMatchObject({ width: 342, stackPrimaryAlignItems: 'CENTER' })
  // The button becomes as wide as the column, so its icon and label have to be centred or they
  // would stay at the left edge. Its own vertical padding of 12 is kept.
  expect(named('Button')).toMatchObject({
    width: 342,
    stackPrimaryAlignItems: 'CENTER',
    stackVerticalPadding: 12,
  })
})

test('keeps the proportions of drawings, and lets layers that filled a row fill the new column', async () => {
  const dot = (name: string, x: number) => ({ type: 'ELLIPSE', name, x, y: 4, width: 12, height: 12 })
  const column = { type: 'FRAME', layoutMode: 'VERTICAL', layoutSizingVertical: 'FILL' }
  const { named } = await variantOf({
    type: 'FRAME',
    name: 'Page',
    layoutMode: 'HORIZONTAL',
    width: 1440,
    height: 900,
    children: [
      {
        ...column,
        name: 'Side',
        width: 240,
        children: [
          {
            type: 'FRAME',
            name: 'Icon',
            width: 32,
            height: 20,
            children: [dot('Left', 0), dot('Right', 16)],
          },
          { type: 'FRAME', name: 'Spacer', fills: [], layoutGrow: 1 },
          { type: 'TEXT', characters: 'Settings' },
        ],
      },
      {
        ...column,
        name: 'Main',
        layoutSizingHorizontal: 'FILL',
        padding: 20,
        children: [
          {
            type: 'FRAME',
            name: 'Chart',
            width: 1100,
            height: 200,
            children: [dot('First', 0), { ...dot('Last', 1000), width: 100 }],
          },
          {
            type: 'FRAME',
            name: 'Row',
            layoutMode: 'HORIZONTAL',
            layoutSizingHorizontal: 'FILL',
            children: [
              { type: 'RECTANGLE', width: 700, height: 40 },
              {
                type: 'FRAME',
                name: 'Cell',
                layoutMode: 'HORIZONTAL',
                width: 200,
                children: [
                  {
                    type: 'TEXT',
                    name: 'Price',
                    characters: '$5',
                    textAlignHorizontal: 'RIGHT',
                    layoutSizingHorizontal: 'FILL',
                  },
                ],
              },
            ],
          },
        ],
      },
    ],
  })
  // The icon is a frame without a layout, just like a page whose layers were placed by hand. Its
  // dots must keep their offsets of 0 and 16 and not be stacked as if they were content.
  expect([named('Left'), named('Right')]).toMatchObject([
    { x: 0, y: 4, width: 12 },
    { x: 16, y: 4, width: 12 },
  ])
  // The side bar filled a page 900 px high, and its spacer took the free height. In a column its
  // height has to come from the icon and the text, so less than 100 px remains.
  expect(named('Side').height).toBeLessThan(100)
  const chart = named('Chart')
  expect(chart.width).toBeLessThanOrEqual(390)
  // The last dot ends at 1000 + 100 = 1100, the right edge of the chart. It must still end there
  // after scaling, which fails if positions and widths shrink by different factors.
  expect(named('Last').x + named('Last').width).toBeCloseTo(chart.width)
  // The row needs 700 + 200 = 900 px and can't stay side by side. Aligning the price to the right
  // made sense at the end of a row, but not in a column.
  expect(named('Price')).toMatchObject({ textAlignHorizontal: 'LEFT' })
})

test('keeps the rows of a list while there is enough space for their texts', async () => {
  // The face is 40 px wide, the price has the given width, and the words take what is left between
  // them. The price width therefore decides whether the row still works on a phone.
  const line = (name: string, price: number) => ({
    type: 'FRAME',
    name,
    layoutMode: 'HORIZONTAL',
    layoutSizingHorizontal: 'FILL',
    children: [
      { type: 'ELLIPSE', name: `${name} face`, width: 40, height: 40 },
      { type: 'TEXT', name: `${name} words`, characters: 'Adana', layoutSizingHorizontal: 'FILL' },
      { type: 'RECTANGLE', name: `${name} price`, width: price, height: 20 },
    ],
  })
  const { named } = await variantOf({
    type: 'FRAME',
    name: 'Orders',
    layoutMode: 'VERTICAL',
    width: 1200,
    padding: 40,
    children: [line('Short', 60), line('Long', 240)],
  })
  // The list is 350 px wide inside its padding. The face and the price take 40 + 60, which leaves
  // 250 for the words, so the row stays.
  expect(named('Short')).toMatchObject({ stackMode: 'HORIZONTAL', width: 350 })
  expect(named('Short words')).toMatchObject({ width: 250 })
  // Here 40 + 240 leaves just 70 px for the words, so the row becomes a column.
  expect(named('Long')).toMatchObject({ stackMode: 'VERTICAL' })
})

type Made = { nodeId: string; name: string }
const BODY = 'Words that say what this page is about, long enough for three lines on a phone.'

/**
 * Creates the page in a new agent, makes its variant and returns both, with helpers to look up
 * layers in the copy. The extra arguments go to the tool after the node id, so they can set a
 * width, for example.
 */
async function variantOf(page: object, args: object = {}) {
  const it = await createTestAgent()
  const { created, nodes } = await it.json('create_nodes', { nodes: [page] })
  // Read before the tool runs, so that the comparison below catches a change to any layer of the
  // source, not just to its root.
  const before = it.ed.engine.readNodes([created[0].id], { subtree: true })
  const answer = await it.json('create_responsive_variant', { nodeId: created[0].id, ...args })
  expect(it.ed.engine.readNodes([created[0].id], { subtree: true })).toEqual(before)
  expect(it.ed.selection).toEqual([])
  const inside = it.ed.engine.readNodes([answer.created.id], { subtree: true })
  // Finds a layer of the copy by name and flattens its position and size, so that a test can match
  // x, y, width and height directly. The position is relative to the parent. If several layers
  // share a name, the first one wins; if none has it, the destructuring throws and the test fails.
  const named = (name: string) => {
    const { size, transform, ...node } = inside.find((each) => each.name === name)!
    return { ...node, x: transform!.m02!, y: transform!.m12!, width: size!.x!, height: size!.y! }
  }
  return { ...it, answer, named, inside, nodes: nodes as Made[], source: created[0] }
}

test('stacks layers that were placed by hand, in front of their background', async () => {
  const text = (name: string, x: number, fontSize: number) => ({
    type: 'TEXT',
    name,
    characters: BODY,
    x,
    y: 100,
    width: 400,
    fontSize,
    textAutoResize: 'HEIGHT',
  })
  // The children are listed out of reading order, so the result has to come from their positions.
  // All three texts start at y 100 and form one row, in which x decides.
  const { answer, named, source } = await variantOf({
    type: 'FRAME',
    name: 'Page',
    width: 1440,
    height: 900,
    children: [
      text('Third', 960, 16),
      text('First', 60, 64),
      text('Second', 500, 16),
      { type: 'RECTANGLE', name: 'Back', width: 1440, height: 900 },
    ],
  })
  // The copy is placed next to its source: 1440 px for the page plus a gap of 120 gives 1560.
  expect(answer.created).toMatchObject({ name: 'Page — Mobile', width: 390, x: source.x + 1560, y: source.y })
  expect(answer.changes).toContain('stacked 3 layers vertically in reading order')
  const [first, second, third, back] = ['First', 'Second', 'Third', 'Back'].map(named)
  expect(first).toMatchObject({ x: 24, y: 24, width: 342, fontSize: 38 })
  expect(second!.y).toBeGreaterThanOrEqual(first!.y + first!.height + 12)
  expect(third!.y).toBeGreaterThanOrEqual(second!.y + second!.height + 12)
  expect(back).toMatchObject({ x: 0, y: 0, width: 390 })
  // The background is not one of the three stacked layers. It has to grow with the copy, or the
  // stacked texts would run past its end.
  expect(back!.height).toBe(answer.created.height)
})

test('wraps rows or turns them into columns, and makes nothing wider than the screen', async () => {
  const icon = { type: 'ELLIPSE', width: 120, height: 40 }
  const card = (name: string) => ({
    type: 'FRAME',
    name,
    layoutMode: 'VERTICAL',
    width: 400,
    padding: 20,
    itemSpacing: 8,
    children: [{ type: 'TEXT', characters: BODY, layoutSizingHorizontal: 'FILL' }],
  })
  const row = { type: 'FRAME', layoutMode: 'HORIZONTAL', itemSpacing: 40 }
  const { answer, named, inside } = await variantOf({
    type: 'FRAME',
    name: 'Page',
    layoutMode: 'VERTICAL',
    width: 1440,
    padding: 80,
    itemSpacing: 60,
    children: [
      { ...row, name: 'Icons', children: [icon, icon, icon, icon] },
      { ...row, name: 'Cards', children: [card('A'), card('B')] },
      { type: 'RECTANGLE', name: 'Wide', width: 1280, height: 640 },
      {
        ...row,
        name: 'Pictures',
        layoutWrap: 'WRAP',
        layoutSizingHorizontal: 'FILL',
        children: [1, 2, 3, 4].map(() => ({ type: 'RECTANGLE', width: 150, height: 100 })),
      },
    ],
  })
  expect(answer.changes).toEqual(
    expect.arrayContaining(['wrapped the row "Icons"', 'stacked the row "Cards"']),
  )
  // Four icons of 120 px don't fit in 342, but two do. That makes two lines of 40 px with 20
  // between them, 100 in all, so the spacing of 40 is halved.
  expect(named('Icons')).toMatchObject({ width: 342, height: 100 })
  // This row wrapped already and keeps doing so. Two pictures of 150 px fit next to each other, so
  // four of them take two lines of 100.
  expect(named('Pictures')).toMatchObject({ stackMode: 'HORIZONTAL', stackWrap: 'WRAP', height: 200 })
  const [a, b] = [named('A'), named('B')]
  expect([a.width, b.width]).toEqual([342, 342])
  expect(b.y).toBe(a.height + 20)
  // The rectangle keeps its ratio of 2 to 1: 1280 × 640 becomes 342 × 171.
  expect(named('Wide')).toMatchObject({ width: 342, height: 171 })
  const last = named('Wide')
  expect(answer.created.height).toBeGreaterThanOrEqual(last.y + last.height)
  for (const { size } of inside) expect(size!.x).toBeLessThanOrEqual(390)
})

test('detaches instances only in the copy, and accepts only frames', async () => {
  const { json, text, ed } = await createTestAgent()
  const bar = { type: 'FRAME', layoutMode: 'HORIZONTAL', width: 1440, itemSpacing: 100 }
  const children = [0, 1].map(() => ({ type: 'TEXT', characters: BODY }))
  const { created } = await json('create_nodes', {
    nodes: [
      { ...bar, children },
      { type: 'FRAME', width: 1440 },
    ],
  })
  const [main, page] = created.map(({ id }: { id: string }) => id)
  const { selection } = await json('run_command', { engineCommand: 'CREATE_COMPONENT', nodeId: main })
  // Duplicating the component into the page gives an instance there, as the next check confirms.
  // Without it the test would pass with nothing to detach.
  const { copies } = await json('duplicate_nodes', { nodeIds: [selection[0].id], parentId: page, x: 0, y: 0 })
  expect(ed.engine.readNode(copies[0].id)?.type).toBe('INSTANCE')
  const { created: copy, changes } = await json('create_responsive_variant', { nodeId: page, width: 768 })
  expect(copy).toMatchObject({ width: 768, name: 'Frame — Tablet' })
  expect(changes).toContain('detached 1 instance wider than 768')
  // Reads the instance in the source page again, after the tool has detached its counterpart in
  // the copy.
  expect(ed.engine.readNode(copies[0].id)?.type).toBe('INSTANCE')
  expect(await text('create_responsive_variant', { nodeId: '0:1' })).toBe('0:1 is a CANVAS: pick a frame')
})

test('keeps a card connected to its component unless a row in it doesn’t fit', async () => {
  const { json, ed } = await createTestAgent()
  const shape = { type: 'RECTANGLE', width: 180, height: 40 }
  // Inside a card of 342 px with a padding of 20, a row has 302 px. One shape of 180 fits, while
  // two need 360. Both cards are 420 px wide, so width alone doesn't decide which one is detached.
  const card = (name: string, shapes: number) => ({
    type: 'FRAME',
    name,
    layoutMode: 'VERTICAL',
    width: 420,
    height: 130,
    padding: 20,
    children: [
      { type: 'TEXT', characters: BODY, layoutSizingHorizontal: 'FILL' },
      {
        type: 'FRAME',
        layoutMode: 'HORIZONTAL',
        layoutSizingHorizontal: 'FILL',
        children: Array(shapes).fill(shape),
      },
    ],
  })
  const { created } = await json('create_nodes', {
    nodes: [card('Narrow', 1), card('Wide', 2), { type: 'FRAME', width: 1440, height: 400 }],
  })
  const [narrow, wide, page] = created.map(({ id }: { id: string }) => id)
  await json('run_command', {
    engineCommand: 'CREATE_COMPONENT',
    nodeIds: [narrow, wide],
    args: { mode: 'MULTIPLE' },
  })
  for (const [i, nodeId] of [narrow, wide].entries())
    await json('duplicate_nodes', { nodeIds: [nodeId], parentId: page, x: 40 + i * 500, y: 40 })
  const { created: copy, changes } = await json('create_responsive_variant', { nodeId: page })
  expect(changes).toContain('detached 1 instance wider than 390')
  const { childIds = [] } = ed.engine.readNode(copy.id, { childIds: true })!
  const [stays, detached] = ed.engine.readNodes(childIds)
  // The cards stood next to each other at x 40 and 540, so the narrow one comes first in the copy.
  expect([stays!.type, detached!.type]).toEqual(['INSTANCE', 'FRAME'])
  // The card is as high as its contents, although it had a fixed height before.
  expect(stays!.size).toEqual({ x: 342, y: 120 })
})

test('keeps a card connected whose texts can break into more lines', async () => {
  const { json, ed } = await createTestAgent()
  const card = (name: string, more: object) => ({
    type: 'FRAME',
    name,
    layoutMode: 'VERTICAL',
    padding: 20,
    ...more,
  })
  const words = { type: 'TEXT', characters: BODY }
  const { created } = await json('create_nodes', {
    nodes: [
      card('As wide as its words', { counterAxisAlignItems: 'CENTER', children: [words] }),
      card('With a width', { width: 500, children: [{ ...words, width: 460, textAutoResize: 'HEIGHT' }] }),
      { type: 'FRAME', width: 1440, height: 400 },
    ],
  })
  const [hugging, fixed, page] = created.map(({ id }: { id: string }) => id)
  const args = { mode: 'MULTIPLE' }
  await json('run_command', { engineCommand: 'CREATE_COMPONENT', nodeIds: [hugging, fixed], args })
  for (const [i, nodeId] of [hugging, fixed].entries())
    await json('duplicate_nodes', { nodeIds: [nodeId], parentId: page, x: 40 + i * 600, y: 40 })
  const { created: copy, changes } = await json('create_responsive_variant', { nodeId: page })
  // Joined into one string because toContain on an array looks for an equal element and would miss
  // the word inside a longer message.
  expect(changes.join()).not.toContain('detached')
  const { childIds = [] } = ed.engine.readNode(copy.id, { childIds: true })!
  const cards = ed.engine.readNodes(childIds, { childIds: true })
  expect(cards.map(({ type, size }) => [type, size?.x])).toEqual([
    ['INSTANCE', 342],
    ['INSTANCE', 342],
  ])
  for (const { size, childIds: inside = [] } of cards) {
    const [text] = ed.engine.readNodes(inside)
    // The text gets 342 minus a padding of 20 on each side. A height above 20 shows that it really
    // broke into lines, and the card must grow by the same amount, hence the sum with 40 below.
    expect(text).toMatchObject({ type: 'TEXT', size: { x: 302 } })
    expect(text!.size!.y).toBeGreaterThan(20)
    expect(size!.y).toBe(text!.size!.y! + 40)
  }
})

test('reports which variables the copy no longer uses', async () => {
  const { json } = await createTestAgent()
  const { collection } = await json('create_variable_collection', { name: 'Space' })
  const space = async (name: string, value: number) =>
    (await json('create_variable', { collectionId: collection.id, type: 'FLOAT', name, value })).variable.id
  const [large, small] = [await space('large', 80), await space('small', 8)]
  const { created } = await json('create_nodes', {
    nodes: [
      { type: 'FRAME', layoutMode: 'VERTICAL', width: 1440, children: [{ type: 'TEXT', characters: 'A' }] },
    ],
  })
  const nodeId = created[0].id
  // The large variable is bound to two fields of the same layer, and the small one to a corner
  // radius, which needn't change on a narrower screen.
  await json('bind_variable', { nodeId, field: 'itemSpacing', variableId: large })
  await json('bind_variable', { nodeId, field: 'paddingTop', variableId: large })
  await json('bind_variable', { nodeId, field: 'cornerRadius', variableId: small })
  const { changes } = await json('create_responsive_variant', { nodeId })
  // The message counts layers, not fields, so two lost bindings on one layer give "1 layer". The
  // filter drops other changes, and the exact match also proves that the small variable isn't
  // reported.
  expect(changes.filter((each: string) => each.includes('variable'))).toEqual([
    '1 layer no longer follows the variable "large"',
  ])
})

test('keeps layers on their shape, and places copies for two widths next to each other', async () => {
  const box = (name: string, x: number, y: number, width: number, height: number) => ({
    type: 'RECTANGLE',
    name,
    x,
    y,
    width,
    height,
  })
  const word = (name: string, x: number, y: number) => ({ type: 'TEXT', name, characters: name, x, y })
  const { inside, named, json, answer, source } = await variantOf({
    type: 'FRAME',
    name: 'Page',
    width: 1440,
    height: 900,
    children: [
      box('Hero', 0, 0, 1440, 500),
      word('Heading', 80, 60),
      box('Button', 80, 300, 160, 48),
      word('Buy', 140, 314),
      word('Below', 80, 700),
      { type: 'GROUP', name: 'Offer', children: [box('Ground', 80, 760, 1280, 100), word('Off', 100, 780)] },
    ],
  })
  // Returns the name of a layer's parent. Frames are skipped in the first search because a shape
  // and the frame around it can share a name, as "Button" does.
  const around = (name: string) => {
    const node = inside.find((each) => each.type !== 'FRAME' && each.name === name)!
    return inside.find((each) => each.guid === node.parentIndex?.guid)?.name
  }
  // The heading lies within the hero's 500 px and the word at (140, 314) within the button, so
  // each moves into a frame named after its shape. The text at y 700 is below the hero and stays
  // directly on the page.
  expect(['Heading', 'Buy', 'Below'].map(around)).toEqual(['Hero', 'Button', 'Page — Mobile'])
  expect(around('Button')).toBe('Button')
  // The label keeps its offset from the button: 140 − 80 = 60 and 314 − 300 = 14.
  expect(named('Buy')).toMatchObject({ x: 60, y: 14 })
  expect([named('Offer').width, named('Ground').width]).toEqual([350, 350])
  // A second copy of the same source must not land on the first, so it starts 120 px after the
  // right edge of the 390 px wide one.
  const next = await json('create_responsive_variant', { nodeId: source.id, width: 768 })
  expect(next.created.x).toBe(answer.created.x + 390 + 120)
})
