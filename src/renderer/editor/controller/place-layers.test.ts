/*
 * Tests where new layers land: the row layout, the frame that receives them and their index in an
 * auto layout list. All tests but the first build a small document in a test engine and wrap it in
 * a partial controller with just the engine, the page and `readNode`. `placeImages` gets a point
 * each time, so the selection, which that controller lacks, isn't read.
 */
import { expect, it } from 'vitest'
import {
  createTestCards,
  requireLayerByName,
  runCommandOrThrow,
} from '../../../../engine/components/fixture.ts'
import { documentOf, layer, testEngine } from '../../../../engine/fixture.ts'
import { translation } from '../../../shared/geometry/matrix.ts'
import type { EditorController } from './controller.ts'
import { arrangeInRow, dropSpotInView, frameForDropAt, placeImages } from './place-layers.ts'
import { placeDrawingsAndImages } from './svg-import.ts'

it('places files side by side, in a row as wide as all of them and as high as the highest', () => {
  const sizes = [10, 30, 10].map((y) => ({ x: 10, y }))
  expect(arrangeInRow(sizes)).toEqual({
    corners: [0, 30, 60].map((x) => ({ x, y: 0 })),
    size: { x: 70, y: 30 },
  })
})

it('puts content that is dropped on an instance into the frame around it, or into its slot', () => {
  const engine = testEngine()
  const { star, card, cards } = createTestCards(engine)
  const ed = {
    engine,
    store: { page: '0:1', readNode: engine.readNode.bind(engine) },
  } as unknown as EditorController
  // Returns a canvas point 2 units inside the layer's top left corner. This is the inverse of
  // `canvasToPagePoint`: multiply by the zoom, then add the camera offset.
  const over = (ref: string) => {
    const { x, y } = engine.pageBox([ref])!
    const { zoom, ...camera } = engine.getCamera()
    return { x: (x + 2) * zoom + camera.x, y: (y + 2) * zoom + camera.y }
  }
  const [icon] = runCommandOrThrow(engine, 'INSERT_INSTANCE', { main: star, parent: card })
  const at = over(icon!)
  expect(frameForDropAt(ed, at.x, at.y)).toBe(card)

  const slot = requireLayerByName(engine, cards[0]!, 'More').guid
  const image = { hash: 'ab'.repeat(20), name: 'Photo', width: 4, height: 4 }
  placeImages(ed, [image as never], over(slot))
  const [photo] = engine.getSelection().refs
  // The slot is looked up by name again, so the check doesn't depend on its guid staying the same
  // after the paste.
  expect(engine.readNode(photo!)!.parentIndex!.guid).toBe(requireLayerByName(engine, cards[0]!, 'More').guid)
})

it('without a chosen position, puts content into the frame in the middle of the view', () => {
  const frame = (id: string, parent: string, side: number, x = 0) =>
    layer(id, parent, '!', { type: 'FRAME', size: { x: side, y: side }, transform: translation(x, x) })
  const engine = testEngine(documentOf(frame('1:1', '0:1', 400), frame('1:2', '1:1', 40, 180)))
  const ed = { engine, store: { page: '0:1', readNode: engine.readNode.bind(engine) } } as never
  engine.centerOn(200, 200, 0.5)
  // The inner frame spans 180 to 220 on both axes. It covers 40 × 40 = 1600 of the 4000 square
  // units, less than half, so the search moves on to the outer frame.
  expect(dropSpotInView(ed, { x: 100, y: 40 })).toMatchObject({ into: '1:1', at: { x: 150, y: 180 } })
  expect(dropSpotInView(ed, { x: 40, y: 20 })).toMatchObject({ into: '1:2' })
  // the frame would cut off most of a long row of drawings
  expect(dropSpotInView(ed, { x: 4000, y: 400 })).toMatchObject({ into: '0:1', from: { x: 0, y: 0 } })
  // No frame lies around x = 2000, so the spot falls back to the page, still centred: 2000 - 100 /
  // 2 = 1950.
  engine.centerOn(2000, 200, 0.5)
  expect(dropSpotInView(ed, { x: 100, y: 40 })).toMatchObject({ into: '0:1', at: { x: 1950, y: 180 } })
})

it('inserts photos into a list at the pointer, however large they are, and keeps their order', () => {
  const row = (guid: string, at: string) => layer(guid, '1:1', at, { size: { x: 100, y: 40 } })
  const list = {
    type: 'FRAME',
    stackMode: 'VERTICAL',
    stackPrimarySizing: 'RESIZE_TO_FIT',
    size: { x: 100, y: 160 },
  }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', list),
      row('1:2', '!'),
      row('1:3', '"'),
      row('1:4', '#'),
      row('1:5', '$'),
    ),
  )
  const ed = { engine, store: { page: '0:1', readNode: engine.readNode.bind(engine) } } as never
  const rowsOf = () => {
    const { childIds } = engine.readNode('1:1', { childIds: true })!
    return engine.readNodes(childIds!, { fields: ['name'] }).map(({ guid, name }) => name || guid)
  }
  const photo = (name: string, width = 900, height = 700) =>
    ({ hash: 'ab'.repeat(20), name, width, height }) as never
  // without a pointer position, the photo is centred in the view, and its centre decides its index
  engine.centerOn(50, 80, 1)
  // The photo's centre is at y = 80, where two rows of 40 end, so its index is 2.
  placeDrawingsAndImages(ed, [], [photo('c', 60, 120)], dropSpotInView(ed, { x: 60, y: 120 }))
  expect(rowsOf().indexOf('c')).toBe(2)
  engine.undo()

  const { zoom, ...camera } = engine.getCamera()
  // The pointer at y = 45 is in the upper part of the second row (40 to 80), so the photos start
  // at index 1.
  placeImages(ed, [photo('a'), photo('b')], { x: 20 * zoom + camera.x, y: 45 * zoom + camera.y })
  const names = rowsOf()
  expect(names.indexOf('a')).toBe(1)
  expect(names.indexOf('b')).toBe(2)
})
