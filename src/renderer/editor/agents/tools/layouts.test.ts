/*
 * Checks how the agent tools lay out frames, groups and grids, by calling them as an agent would
 * and comparing the sizes and positions they report. Each test creates its own file and agent, so
 * no layers carry over between tests. Layers are built with `create_nodes`, and the ids or nodes
 * in its reply feed the later calls that change or read them. Expected numbers follow from the
 * sizes and gaps in the descriptions, so changing one of those means working out the positions
 * again.
 */
import { expect, test } from 'vitest'
import { createTestAgent } from './fixture.ts'

test('makes a frame that clips its content hug it on request', async () => {
  const { json } = await createTestAgent()
  // The inner frame fills the outer one, so at a height of 400 it is shorter than its 700 high
  // rectangle. If it kept filling when the outer frame starts to hug, nothing would pull the
  // height up to 700.
  const tall = (height: number, more = {}) => ({
    type: 'FRAME',
    layoutMode: 'VERTICAL',
    width: 300,
    height,
    ...more,
    children: [
      {
        type: 'FRAME',
        layoutMode: 'VERTICAL',
        layoutSizingVertical: 'FILL',
        children: [{ type: 'RECTANGLE', width: 50, height: 700 }],
      },
    ],
  })
  const { created } = await json('create_nodes', { nodes: [tall(400), tall(400)] })
  const [first, second] = created.map(({ id }: { id: string }) => id) as string[]
  await json('update_nodes', { updates: [{ nodeId: first, layoutSizingVertical: 'HUG' }] })
  // In a vertical layout the primary axis is the height, so this asks for the same hugging as the
  // call above, through another tool and argument.
  await json('set_auto_layout', { nodeId: second, primaryAxisSizingMode: 'AUTO' })
  const { nodes } = await json('get_design_context', { nodeIds: [first, second] })
  expect(nodes).toMatchObject([{ height: 700 }, { height: 700 }])
})

test('places new layers at the requested position, even centred or constrained ones', async () => {
  const { json } = await createTestAgent()
  const place = { x: 100, y: 50 }
  const text = { type: 'TEXT', characters: 'Add to basket', textAlignHorizontal: 'CENTER', ...place }
  const badge = {
    type: 'ELLIPSE',
    width: 20,
    layoutPositioning: 'ABSOLUTE',
    constraints: { horizontal: 'MAX' },
    ...place,
  }
  const wide = { type: 'RECTANGLE', width: 300 }
  const card = { type: 'FRAME', layoutMode: 'VERTICAL', children: [wide, badge] }
  const { summary, nodes } = await json('create_nodes', {
    nodes: [{ type: 'FRAME', children: [text] }, card],
  })
  expect(summary).toBe('create_nodes: everything applied.')
  // The reply lists parents before their children: frame 0, text 1, card 2, rectangle 3, badge 4.
  expect([nodes[1], nodes[4]]).toMatchObject([{ values: place }, { values: place }])
})

test('scales a group’s contents when the group gets another size', async () => {
  const { json } = await createTestAgent()
  const group = { type: 'GROUP', children: [{ type: 'RECTANGLE', width: 40, height: 20 }] }
  const { created } = await json('create_nodes', { nodes: [group] })
  const nodeId = created[0].id
  const { summary } = await json('update_nodes', { updates: [{ nodeId, width: 80 }] })
  expect(summary).toBe('update_nodes: everything applied.')
  const { nodes } = await json('get_design_context', { nodeId })
  // Only the width was given, so the rectangle doubles from 40 to 80 along with the group while
  // both heights stay 20.
  expect(nodes[0]).toMatchObject({ width: 80, height: 20, children: [{ width: 80, height: 20 }] })
})

test('keeps the visible order of layers when their frame becomes a row', async () => {
  const { json } = await createTestAgent()
  const at = (x: number) => ({ type: 'RECTANGLE', name: `${x}`, x, width: 80, height: 40 })
  const laid = async (places: number[]) => {
    const children = places.map(at)
    const { created, nodes } = await json('create_nodes', {
      nodes: [{ type: 'FRAME', width: 400, height: 100, children }],
    })
    await json('set_auto_layout', { nodeId: created[0].id, layoutMode: 'HORIZONTAL' })
    // The first node is the frame itself. The rest keep the order of `places`, so each result can
    // be matched to its starting position.
    const nodeIds = nodes.slice(1).map(({ nodeId }: { nodeId: string }) => nodeId)
    const { nodes: now } = await json('get_design_context', { nodeIds })
    return now.map(({ x = 0 }: { x?: number }) => x)
  }
  // From left to right the layers are 20, 150 and 280, so they land at 0, 80 and 160, each 80 wide
  // without a gap. Read in creation order, that is reversed.
  expect(await laid([280, 150, 20])).toEqual([160, 80, 0])
  // The layers overlap, so the order from back to front stays as it is.
  expect(await laid([50, 20])).toEqual([0, 80])
})

test('never cuts off layers that filled a frame which now hugs its content', async () => {
  const { json } = await createTestAgent()
  const boxes = [0, 1].map(() => ({ type: 'RECTANGLE', width: 50, height: 150 }))
  const body = { type: 'FRAME', layoutMode: 'VERTICAL', layoutSizingVertical: 'FILL', children: boxes }
  const words = (characters: string) => ({ type: 'TEXT', characters, layoutSizingHorizontal: 'FILL' })
  const { created, nodes } = await json('create_nodes', {
    nodes: [
      { type: 'FRAME', layoutMode: 'VERTICAL', width: 300, children: [body] },
      {
        type: 'FRAME',
        layoutMode: 'VERTICAL',
        children: [words('A title that is rather long'), words('No')],
      },
    ],
  })
  // The outer frame has no height and hugs `body`, which must then hug its two boxes: 150 + 150 =
  // 300.
  expect(created[0]).toMatchObject({ width: 300, height: 300 })
  const [title, short] = nodes.slice(-2).map(({ nodeId }: { nodeId: string }) => nodeId)
  const sizes = await json('get_design_context', { nodeIds: [title, short] })
  // Both texts still fill after the frame was sized, so the short one is as wide as the frame, not
  // as its own word.
  expect(sizes.nodes).toMatchObject([
    { width: created[1].width, height: 20, layoutSizingHorizontal: 'FILL' },
    { width: created[1].width, layoutSizingHorizontal: 'FILL' },
  ])
})

test('puts the layers of a new grid into consecutive cells, and describes groups without corners', async () => {
  const { json } = await createTestAgent()
  const shapes = Array.from({ length: 3 }, () => ({ type: 'RECTANGLE', width: 50, height: 50 }))
  // Skips the grid itself and reads its layers in creation order. A coordinate that is absent from
  // the reply counts as 0.
  const place = async (nodes: { nodeId: string }[]) => {
    const { nodes: read } = await json('get_design_context', {
      nodeIds: nodes.slice(1).map((each) => each.nodeId),
    })
    return read.map(({ x = 0, y = 0 }: { x?: number; y?: number }) => [x, y])
  }
  const grid = {
    type: 'FRAME',
    layoutMode: 'GRID',
    itemSpacing: 10,
    width: 110,
    height: 110,
    children: shapes,
  }
  const made = await json('create_nodes', { nodes: [grid] })
  // With a gap of 10, two columns of 50 fit into 110, so the second starts at 60 and the third
  // layer wraps to the next row.
  expect(await place(made.nodes)).toEqual([
    [0, 0],
    [60, 0],
    [0, 60],
  ])
  const free = await json('create_nodes', { nodes: [{ ...grid, width: undefined, height: undefined }] })
  // Without a size, the new frame takes that of its tracks: 50 + 10 + 50 in both directions.
  expect(free.created).toMatchObject([{ width: 110, height: 110 }])
  // Columns can have any number and any widths.
  const wide = await json('create_nodes', {
    nodes: [{ ...grid, width: 220, gridColumnSizes: ['1fr', 'hug', 50] }],
  })
  expect(wide.summary).toContain('everything applied')
  // The hugging column is 50 wide, so `1fr` gets 220 - 50 - 50 - 2 × 10 = 100. The columns
  // therefore start at 0, 110 and 170.
  expect(await place(wide.nodes)).toEqual([
    [0, 0],
    [110, 0],
    [170, 0],
  ])
  const [{ id: nodeId }] = wide.created
  const four = await json('update_nodes', { updates: [{ nodeId, gridColumnCount: 4 }] })
  expect(four.nodes[0].values).toEqual({ gridColumnCount: 4 })
  // This continues with the same grid, now at four columns. Layers in the removed columns need new
  // cells, and end up below one another, 50 + 10 apart.
  const { layout } = await json('set_auto_layout', { nodeId, gridColumnCount: 1 })
  expect(layout).toMatchObject({ gridColumnCount: 1, gridColumnSizes: ['1fr'] })
  expect(await place(wide.nodes)).toEqual([
    [0, 0],
    [0, 60],
    [0, 120],
  ])
  const late = await json('create_nodes', {
    nodes: [{ ...grid, layoutMode: 'NONE', itemSpacing: undefined }],
  })
  await json('set_auto_layout', { nodeId: late.created[0].id, layoutMode: 'GRID' })
  // This frame became a grid only after its layers existed, and it has no gap, so the second
  // column and row start at 50 instead of 60.
  expect(await place(late.nodes)).toEqual([
    [0, 0],
    [50, 0],
    [0, 50],
  ])
  const group = {
    type: 'GROUP',
    x: 20,
    y: 20,
    children: [
      { type: 'RECTANGLE', x: 5, y: 5 },
      { type: 'ELLIPSE', x: 50 },
    ],
  }
  expect((await json('create_nodes', { nodes: [group] })).summary).toBe('create_nodes: everything applied.')
})
