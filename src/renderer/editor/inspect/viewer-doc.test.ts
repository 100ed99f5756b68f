/*
 * Checks what the inspect panel reads from a document: positions, statuses, annotations,
 * variables, layout facts and exportable assets. Most tests build a small document with
 * `documentOf` and `layer`, load it into a test engine and question a `ViewerDoc`. The asset test
 * needs no engine, because `findAssets` takes a function that reads nodes, which a map provides
 * here.
 */
import { expect, test, vi } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../engine/fixture.ts'
import { setTrackCount } from '../../../shared/geometry/grid-tracks.ts'
import { VARIABLES_DOCUMENT } from '../samples/variables.ts'
import { type AssetNode, findAssets, imageFillHash } from './assets.ts'
import { ViewerDoc } from './viewer-doc.ts'

/**
 * Moves a layer within its parent without scaling or rotating it: `m02` is the x offset and `m12`
 * the y offset.
 */
const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const ready = { sectionStatusInfo: { status: 'BUILD', lastUpdateUnixTimestamp: 4e9 } }

test('reads the positions, statuses and annotations on a page', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SECTION', ...at(100, 0) }),
      layer('1:2', '1:1', '!', { type: 'SECTION', ...at(10, 10) }),
      layer('1:3', '1:2', '!', { type: 'FRAME', name: 'Deep', ...at(5, 5), ...ready }),
      layer('1:4', '1:3', '!', { type: 'FRAME', ...at(1, 1), ...ready }),
      layer('1:5', '0:1', '"', {
        type: 'FRAME',
        name: 'Top',
        ...ready,
        annotations: [{ labelV2: '**Wide**', properties: [{ type: 'WIDTH' }] }],
      }),
    ),
  )
  const doc = new ViewerDoc(engine)
  // The offsets of all ancestors add up: x is 100 + 10 + 5 + 1 = 116, and y is 0 + 10 + 5 + 1 =
  // 16.
  expect(doc.boundsOnPage('1:4')).toEqual({ x: 116, y: 16, width: 100, height: 100 })
  // 1:4 reaches to 216 and 116, and 1:5 starts at 0, 0. The unknown id 9:9 is skipped rather than
  // making the result null.
  expect(doc.unionBox(['1:4', '1:5', '9:9'])).toEqual({ x: 0, y: 0, width: 216, height: 116 })
  expect(doc.unionBox(['9:9'])).toBeNull()
  expect([doc.parentOf('1:1'), doc.parentOf('1:4'), doc.parentOf('9:9')]).toEqual([null, '1:3', null])
  // The tree lists the topmost layer first, so 1:5, with the later position, precedes 1:1.
  expect(doc.layerTree('0:1').roots).toEqual(['1:5', '1:1'])
  // 1:3 is found through two nested sections. 1:4 has the same status but lies inside the frame
  // 1:3, and it isn't listed.
  expect(doc.devStatuses('0:1')).toEqual([
    { id: '1:5', name: 'Top', status: 'READY_FOR_DEV', workflow: 'ready-to-dev' },
    { id: '1:3', name: 'Deep', status: 'READY_FOR_DEV', workflow: 'ready-to-dev' },
  ])
  expect(doc.annotations('0:1')).toEqual([
    { id: '1:5', notes: [{ text: 'Wide', properties: [{ label: 'Width', value: '100px' }] }] },
  ])
  // The spy is added only after the bounds have been read once. Asking again must be answered from
  // what `doc` has kept, without reading the engine.
  const read = vi.spyOn(engine, 'readNode')
  expect(doc.boundsOnPage('1:4')).not.toBeNull()
  expect(read).not.toHaveBeenCalled()
})

test('reads a layer with the names and modes of its variables', () => {
  const engine = testEngine(VARIABLES_DOCUMENT)
  const { variables, parent, node } = new ViewerDoc(engine).readInspectInput('2:1')!
  expect(parent).toBeNull()
  expect(node.cornerRadius).toBe(8)
  expect(variables['fillPaints[0].color']).toMatchObject({ collection: 'Theme', mode: 'Light' })
  engine.command('SET_VARIABLE_MODE', { page: '0:1', collection: '7:2', mode: '5:201' })
  // A new `ViewerDoc` is used after the change, so the result can't depend on anything that the
  // first one has read.
  expect(new ViewerDoc(engine).boundVariablesOf('2:1')['fillPaints[0].color'].mode).toBe('Dark')
  expect(new ViewerDoc(engine).readInspectInput('9:9')).toBeNull()
})

test('knows whether a layer determines the height of its grid row', () => {
  const fills = { stackChildAlignSelf: 'STRETCH' }
  const hugging = { stackMode: 'GRID', stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' }
  // With two columns, both children share one row, so the second child affects whether the first
  // one holds it.
  const tracks = setTrackCount({}, 'columns', 2, 1).frame as object
  const held = (grid: object, other: object) => {
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'FRAME', ...tracks, gridReflowEnabled: true, ...hugging, ...grid }),
        layer('1:2', '1:1', '!', fills),
        layer('1:3', '1:1', '"', other),
      ),
    )
    return new ViewerDoc(engine).readInspectInput('1:2')?.holdsRow
  }
  // If both children stretch, neither brings a height of its own and the layer holds the row. A
  // neighbor that doesn't stretch sets the height instead, and in a grid of fixed height the layer
  // doesn't hold the row either.
  expect(held({}, fills)).toBe(true)
  expect(held({}, {})).toBe(false)
  expect(held({ stackCounterSizing: 'FIXED' }, fills)).toBe(false)
})

test('detects wrapping auto layout whose children are all stretched', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', stackWrap: 'WRAP' }),
      layer('1:2', '1:1', '!', { stackChildAlignSelf: 'STRETCH' }),
      layer('1:3', '0:1', '"', { type: 'FRAME', stackMode: 'HORIZONTAL', stackWrap: 'WRAP' }),
    ),
  )
  const doc = new ViewerDoc(engine)
  // 1:3 has no children. An empty frame must not count as one whose children all stretch.
  expect([doc.readInspectInput('1:1')!.childrenFill, doc.readInspectInput('1:3')!.childrenFill]).toEqual([
    true,
    false,
  ])
  expect(doc.readInspectInput('1:2')!.parentStackMode).toBe('HORIZONTAL')
})

test('distinguishes parents in auto layout from absolutely positioned ones', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL' }),
      layer('1:2', '1:1', '!', { type: 'FRAME' }),
      layer('1:3', '1:2', '!', {}),
      layer('1:4', '1:1', '"', { type: 'FRAME', stackPositioning: 'ABSOLUTE' }),
      layer('1:5', '1:4', '!', {}),
    ),
  )
  const doc = new ViewerDoc(engine)
  const inspected = (key: 'parentInFlow' | 'first') =>
    ['1:2', '1:3', '1:5'].map((id) => doc.readInspectInput(id)![key])
  // This is about the parent's own position: 1:5 is false because its parent 1:4 is placed
  // absolutely, although 1:4 is inside an auto layout frame.
  expect(inspected('parentInFlow')).toEqual([true, true, false])
  // 1:3 and 1:5 are the first children of their parents too, but those parents have no auto
  // layout, so they don't count.
  expect(inspected('first')).toEqual([true, false, false])
  // 1:1 has one absolute child, 1:4. 1:2 has no auto layout, so its child is positioned freely,
  // and 1:3 has no children.
  expect(['1:1', '1:2', '1:3'].map((id) => doc.hasAbsoluteChildren(id))).toEqual([true, true, false])
})

const photo = [{ type: 'IMAGE', image: { hash: [10, 255] } }] as AssetNode['fillPaints']

test('finds the icons and images in a layer', () => {
  const nodes = new Map<string, AssetNode>()
  const add = (id: string, type: string, children: string[] = [], more: Partial<AssetNode> = {}) =>
    nodes.set(id, {
      id,
      name: id,
      type,
      visible: true,
      size: { x: 24, y: 24 },
      fillPaints: [],
      children,
      ...more,
    })
  const assets = (root: string, limit?: number) =>
    findAssets(root, (id) => nodes.get(id) ?? null, limit).map(({ id, kind }) => `${id} ${kind}`)
  add('box', 'ROUNDED_RECTANGLE')
  add('path', 'VECTOR')
  add('word', 'TEXT')
  // A plain rectangle alone is no drawing, so this frame isn't an icon despite its size.
  add('only box', 'FRAME', ['box'])
  // `gone` isn't in the map and reads as null. A missing child must not stop the frame from being
  // an icon.
  add('icon', 'FRAME', ['box', 'path', 'gone'])
  add('button', 'FRAME', ['box', 'word'])
  add('card', 'FRAME', ['icon', 'only box', 'button'], { size: { x: 400, y: 300 }, fillPaints: photo })
  add('hidden', 'FRAME', ['icon'], { visible: false })
  // This is too large for an icon, and its parts aren't searched, so even the icon inside isn't
  // listed.
  add('large mark', 'BOOLEAN_OPERATION', ['path', 'icon'], { size: { x: 233, y: 163 } })
  add('many', 'FRAME', Array(80).fill('card'), { size: { x: 900, y: 900 } })
  expect(assets('card')).toEqual(['card image', 'icon icon'])
  expect([assets('icon'), assets('only box'), assets('hidden')]).toEqual([['icon icon'], [], []])
  expect(assets('large mark')).toEqual([])
  // Each card adds an image and an icon, so 80 cards would give 160 assets. The default limit
  // stops at 60, and a limit of 3 stops within the second card.
  expect([assets('many').length, assets('many', 3).length]).toEqual([60, 3])
  // Each byte becomes two hex digits: 10 is `0a`, with the leading zero kept, and 255 is `ff`.
  expect(imageFillHash({ fillPaints: photo })).toBe('0aff')
})
