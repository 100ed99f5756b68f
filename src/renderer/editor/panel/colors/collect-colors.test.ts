/*
 * Checks how paints are grouped into colours, and how a new colour or style gets back to the
 * places that use it. `collectColors` turns layers of a small test document into entries with
 * `uses`, and these go to `fieldsWithChangedPaints` or `paintFieldsWithStyle`. Both only return
 * the changed fields by layer, so a test that checks the document writes them with `setProps` and
 * reads the layers again. The last test instead follows uses through edits that shift or delete
 * paints.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../engine/fixture.ts'
import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import { startPaintingInNode } from '../../../../../engine/look/fixture.ts'
import type { EditorController } from '../../controller/controller.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import type { Paint } from '../../images/paints.ts'
import { ColorUseTracker, fieldsWithChangedPaints, paintFieldsWithStyle, recolor } from './change-colors.ts'
import { collectColors } from './collect-colors.ts'

/**
 * Only the red channel varies, so a single number identifies a paint in the expectations. `more`
 * is spread last and can therefore replace any default, such as the opacity.
 */
const paint = (r: number, more: Partial<Paint> = {}): Paint => ({
  type: 'SOLID',
  color: { r, g: 0, b: 0, a: 1 },
  opacity: 1,
  visible: true,
  ...more,
})

/**
 * Besides ordinary fills and a stroke, this has cases that must not be listed: a hidden layer
 * (0.3), a mask (0.4), a layer inside a boolean operation (0.6) and an invisible paint (0.7). Each
 * has its own red value, so a wrongly listed one would show up as an extra entry.
 */
const nodes = documentOf(
  layer('1:1', '0:1', '!', { type: 'FRAME', fillPaints: [paint(1)] }),
  layer('1:2', '1:1', '!', { fillPaints: [paint(1, { opacity: 0.5 })], strokePaints: [paint(0.2)] }),
  layer('1:3', '1:1', '"', { visible: false, fillPaints: [paint(0.3)] }),
  layer('1:4', '1:1', '#', { mask: true, fillPaints: [paint(0.4)] }),
  layer('1:5', '1:1', '$', { type: 'BOOLEAN_OPERATION', fillPaints: [paint(0.2)] }),
  layer('1:6', '1:5', '!', { fillPaints: [paint(0.6)] }),
  layer('1:7', '1:1', '%', { fillPaints: [paint(0.7, { visible: false })] }),
)

test('lists each visible colour of a selection with all places that use it', () => {
  const engine = testEngine(nodes) as unknown as Engine
  const frame = engine.readNode('1:1') as NodeRecord
  const { show, colors } = collectColors(engine, [frame], 100)
  expect(show).toBe(true)
  // The key joins the hex colour and the opacity in thousandths. Red 0.2 is 51 of 255, so
  // `#330000`; the stroke of 1:2 and the fill of 1:5 share it and become one entry. Red at opacity
  // 0.5 and at 1 stays two entries.
  expect(colors.map(({ key, uses }) => [key, uses.map(({ guid }) => guid)])).toEqual([
    ['#330000 1000', ['1:2', '1:5']],
    ['#ff0000 500', ['1:2']],
    ['#ff0000 1000', ['1:1']],
  ])
  // The frame and its contents are more than 3 layers, so the result has no colours at all instead
  // of a partial list.
  expect(collectColors(engine, [frame], 3)).toMatchObject({ overLimit: true, colors: [] })
})

test('names a colour’s style if all its uses come from this style, also in instances', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      layer('1:2', '1:1', '!', { fillPaints: [paint(0.5)] }),
      layer('1:3', '0:1', '"', { type: 'FRAME' }),
      layer('1:4', '1:3', '!', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      layer('1:5', '1:3', '"', { fillPaints: [paint(0.5)] }),
    ),
  )
  const [style] = engine.runCommand('CREATE_STYLE', { type: 'FILL', from: '1:2', apply: true }).created
  const styles = (ref: string) =>
    collectColors(engine as unknown as Engine, [engine.readNode(ref) as NodeRecord], 100).colors.map(
      (color) => color.style,
    )
  // The instance has only the styled paint from its component. The frame 1:3 also contains 1:5,
  // which has the same colour without the style, so the shared entry can't name one until 1:5 gets
  // the style too.
  expect([styles('1:4'), styles('1:3')]).toEqual([[style], [undefined]])
  engine.runCommand('APPLY_STYLE', { refs: ['1:5'], style })
  expect(styles('1:3')).toEqual([style])
})

test('counts all layers of a large selection towards the limit', () => {
  const frames = Array.from({ length: 250 }, (_, i) => [
    layer(`1:${i}`, '0:1', `a${i}`, { type: 'FRAME', fillPaints: [paint(1)] }),
    layer(`2:${i}`, `1:${i}`, '!', { fillPaints: [paint(0.2)] }),
  ])
  const engine = testEngine(documentOf(...frames.flat())) as unknown as Engine
  const selected = engine.readNodes(frames.map(([frame]) => frame!.guid as string))
  // 250 frames with one child each make 500 layers. The limit applies to their sum, not to each
  // selected layer, and a total equal to the limit is still accepted.
  expect(collectColors(engine, selected, 499).overLimit).toBe(true)
  expect(collectColors(engine, selected, 500).colors.map(({ uses }) => uses.length)).toEqual([250, 250])
})

test('keeps the opacity of each paint when its colour changes, and skips deleted paints', () => {
  const node: NodeRecord = { guid: '1:1', type: 'FRAME', fillPaints: [paint(1, { opacity: 0.3 })] }
  // Only the first use exists: the layer has no paint at index 4, and 1:9 isn't among the nodes.
  // Neither may add an entry to the returned map.
  const uses = [
    { guid: '1:1', field: 'fillPaints', index: 0 },
    { guid: '1:1', field: 'fillPaints', index: 4 },
    { guid: '1:9', field: 'fillPaints', index: 0 },
  ] as const
  const lists = fieldsWithChangedPaints([node], uses, recolor({ color: { r: 0, g: 1, b: 0 } }))
  expect([...lists]).toEqual([
    ['1:1', { fillPaints: [{ ...paint(1, { opacity: 0.3 }), color: { r: 0, g: 1, b: 0, a: 1 } }] }],
  ])
})

test('lists and changes the colours of parts of a text separately', () => {
  const text = layer('1:1', '0:1', '!', {
    type: 'TEXT',
    fillPaints: [paint(1)],
    textData: {
      characters: 'ab',
      characterStyleIDs: [0, 3],
      styleOverrideTable: [{ styleID: 3, fillPaints: [paint(0.5)] }],
    },
  } as Partial<NodeRecord>)
  const engine = testEngine(documentOf(text, layer('1:2', '0:1', '"', {}))) as unknown as Engine
  const read = () => engine.readNodes(['1:1', '1:2'])
  const { colors } = collectColors(engine, read(), 100)
  // `run` is the `styleID` of the text part; a use without it means the fill of the whole layer.
  // The part comes first here, so `colors[0]` is the part and `colors[1]` the layer.
  expect(colors.map(({ uses }) => uses)).toEqual([
    [{ guid: '1:1', field: 'fillPaints', index: 0, run: 3 }],
    [{ guid: '1:1', field: 'fillPaints', index: 0 }],
  ])
  const reds = () => {
    const [{ fillPaints, textData } = {}] = read() as Partial<NodeRecord>[]
    return [fillPaints, textData?.styleOverrideTable?.[0]?.fillPaints].map((paints) => paints?.[0]?.color?.r)
  }
  // The whole layer is changed first. Its part must stay at 0.5, which works because the part's
  // fills are written together with the new layer fill. The second pass then changes only the
  // part. The uses collected at the start remain valid, since a new colour moves no paint.
  for (const [at, seen] of [
    [1, [0, 0.5]],
    [0, [0, 0]],
  ] as const) {
    const next = recolor({ color: { r: 0, g: 1, b: 0 } })
    for (const [guid, fields] of fieldsWithChangedPaints(read(), colors[at]!.uses, next))
      engine.setProps([guid], { ...fields })
    expect(reds()).toEqual(seen)
  }
})

test('lists and changes the colours of areas in a flattened shape', async () => {
  const shapes = [0, 1, 2].map((i) =>
    layer(`1:${i + 1}`, '0:1', '!"#'[i]!, {
      transform: { m00: 1, m01: 0, m02: i * 150, m10: 0, m11: 1, m12: 0 },
      fillPaints: [paint(i / 2)],
    }),
  )
  await startPaintingInNode()
  const { engine } = await createTestEditor(documentOf(...shapes))
  const [flat] = engine.runCommand('FLATTEN', { refs: ['1:1', '1:2', '1:3'] }).created
  const reds = () => {
    const { show, colors } = collectColors(engine, engine.readNodes([flat!]), 100)
    expect(show).toBe(true)
    return colors.map(({ color, uses }) => ({ r: color.r, uses }))
  }
  expect(reds().map(({ r }) => r)).toEqual([0, 0.5, 1])
  // `reds()` runs once, before the first write, but the nodes are read again for each colour. A
  // change to an area returns the complete `vectorData`, so an old copy would undo the areas
  // changed before. Halving 1 gives 0.5, which another area had at first; this causes no mix-up
  // because uses refer to places, not to colour values.
  for (const { r, uses } of reds())
    for (const [guid, fields] of fieldsWithChangedPaints(
      engine.readNodes([flat!]),
      uses,
      recolor({ color: { r: r / 2, g: 0, b: 0 } }),
    ))
      engine.setProps([guid], { ...fields })
  expect(reds().map(({ r }) => r)).toEqual([0, 0.25, 0.5])
  const [component] = engine.runCommand('CREATE_COMPONENT', { refs: [flat!] }).created
  const [card] = engine.runCommand('INSERT_INSTANCE', { main: component }).created
  // In an instance, the colours of single areas can't be changed.
  expect(collectColors(engine, engine.readNodes([card!]), 100).colors).toHaveLength(1)
})

test('replaces a colour with a style, without changing other paints or other parts of a text', () => {
  const text = {
    type: 'TEXT',
    fillPaints: [paint(0.5)],
    textData: {
      characters: 'ab',
      characterStyleIDs: [0, 3],
      styleOverrideTable: [{ styleID: 3, fillPaints: [paint(0.9)] }],
    },
  }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { fillPaints: [paint(0.5)] }),
      layer('1:2', '0:1', '"', { fillPaints: [paint(0.2), paint(0.5)] }),
      layer('1:3', '0:1', '#', text),
    ),
  )
  const [style] = engine.runCommand('CREATE_STYLE', { type: 'FILL', name: 'Grey' }).created
  const brand = [paint(0.7)]
  // The style gets the same paints that are passed to `paintFieldsWithStyle` below, because that
  // function copies them to the layers along with the style's id.
  engine.setProps([style!], { fillPaints: brand })
  const refs = ['1:1', '1:2', '1:3']
  const read = () => engine.readNodes(refs) as NodeRecord[]
  const { colors } = collectColors(engine as unknown as Engine, read(), 100)
  const { uses } = colors.find(({ color }) => color.r === 0.5)!
  expect(uses).toHaveLength(3)
  for (const [guid, fields] of paintFieldsWithStyle(read(), uses, style!, brand))
    engine.setProps([guid], { ...fields })
  // Rounds to one decimal, so that tiny floating-point differences don't matter.
  const reds = ({ fillPaints }: Pick<NodeRecord, 'fillPaints'>) =>
    fillPaints?.map(({ color }) => Math.round(color!.r * 10) / 10)
  // In 1:2 the colour shares its list with the 0.2 paint, so only the colour changes and no style
  // is set. The other two lists have a single paint and are replaced as a whole.
  expect(read().map((node) => [node.styleIdForFill?.guid, reds(node)])).toEqual([
    [style, [0.7]],
    [undefined, [0.2, 0.7]],
    [style, [0.7]],
  ])
  expect(reds(read()[2]!.textData!.styleOverrideTable![0] as NodeRecord)).toEqual([0.9])
})

test('keeps changing the same paints while colleagues add and remove others', () => {
  const engine = testEngine(nodes) as unknown as Engine
  const paints = [paint(0.1), paint(0.2), paint(0.3)]
  engine.setProps(['1:1', '1:2', '1:5'], { fillPaints: paints })
  const uses = ['1:1', '1:2', '1:5'].map((guid) => ({ guid, field: 'fillPaints', index: 1 }) as const)
  // The constructor stores the current paint lists as the starting point, so it must run before
  // the edits below. The tracker only uses `engine` of the controller, so a partial object is
  // enough.
  const followed = new ColorUseTracker({ engine } as EditorController, uses)
  engine.setProps(['1:1'], { fillPaints: paints.slice(1) })
  engine.setProps(['1:2'], { fillPaints: [paint(0.1), paint(0.3)] })
  // The followed paint is 0.2. In 1:1 it moves from index 1 to 0, in 1:2 it is deleted and its use
  // is dropped, and in 1:5 nothing changes.
  expect(followed.currentUses()).toEqual([{ ...uses[0], index: 0 }, uses[2]])
  engine.setProps(['1:1', '1:5'], { fillPaints: [paint(0.9), ...paints] })
  // Each call compares with the lists of the previous call, so 1:1 goes from 0 to 2 and 1:5 from 1
  // to 2. The dropped use of 1:2 doesn't return.
  expect(followed.currentUses().map(({ index }) => index)).toEqual([2, 2])
})
