/*
 * Checks where copies land when layers are duplicated or pasted, and how component sets and
 * sections grow around them. Each test builds a small document, runs the commands on an engine and
 * compares boxes in page coordinates, which follow from the gaps in `free-space.ts` or from the
 * visible area. A copy normally becomes the new selection, so a second DUPLICATE starts from the
 * last copy. That is why the tests select the original again before they change to another case.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, page, type TestEngine, testEngine } from '../fixture.ts'

const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
/**
 * Without `refs`, the selection is read anew at each call, so this gives the boxes of the copies
 * made last.
 */
const boxes = (engine: TestEngine, refs = engine.getSelection().refs) =>
  refs.map((ref) => {
    const { x, y, width, height } = engine.pageBox([ref])!
    return [x, y, width, height]
  })

test('duplicated and pasted top-level frames are placed in the next free space on the right', () => {
  const frame = { type: 'FRAME', size: { x: 100, y: 100 } }
  const engine = testEngine(
    documentOf(
      page('0:3', 'Page 2', '"'),
      layer('1:1', '0:1', '!', { ...frame, ...at(0, 0) }),
      layer('1:2', '0:1', '"', { ...frame, ...at(400, 50) }),
      layer('1:3', '0:1', '#', { ...frame, ...at(200, 100) }),
      layer('1:4', '0:1', '$', { ...at(0, 400) }),
    ),
  )
  engine.setFileKey('own')
  engine.setViewport(2000, 1000, 1, 2000, 1000)
  engine.setSelection(['1:1'])
  const copied = engine.encodeSelectionKiwi()!
  const made: unknown[] = []
  for (let i = 0; i < 2; i++) {
    engine.command('DUPLICATE')
    made.push(...boxes(engine))
  }
  engine.setSelection(['1:1'])
  for (let i = 0; i < 2; i++) {
    engine.pasteKiwi(copied)
    made.push(...boxes(engine))
  }
  // The first copy fits between 0 and 400, as 200 + 100 + a gap of 100 ends exactly at 400. The
  // next one starts from that copy, and has to pass the frame at 400, so it lands at 600. The
  // frame at x 200 only touches the row at y 100 and doesn't block it. Pastes from the original
  // then skip all of these.
  expect(made.map((box) => (box as number[])[0])).toEqual([200, 600, 800, 1000])

  engine.setCurrentPage('0:3')
  engine.pasteKiwi(copied)
  expect(boxes(engine)).toEqual([[0, 0, 100, 100]])

  // layers inside frames are duplicated in place, as the user will drag the copy away
  engine.setCurrentPage('0:1')
  engine.setSelection(['1:4'])
  // 1:4 lies directly on the page but isn't a frame, so `offsetToFreeSpace` returns null and the
  // copy covers the original.
  engine.command('DUPLICATE')
  expect(boxes(engine)).toEqual(boxes(engine, ['1:4']))
})

test('each further paste of a frame is placed to the right of the last copy, even if the original is out of view', () => {
  const frame = { type: 'FRAME', size: { x: 390, y: 800 } }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...frame, ...at(0, 0) }),
      // a wide frame in the middle of the view, which the copies must not cover
      layer('1:2', '0:1', '"', { ...frame, size: { x: 9000, y: 800 }, ...at(0, 900) }),
    ),
  )
  engine.setFileKey('own')
  engine.setViewport(1000, 900, 1, 1000, 900)
  engine.setSelection(['1:1'])
  const copied = engine.encodeSelectionKiwi()!
  const places = () => boxes(engine).map((box) => box.slice(0, 2))
  // Each step is the width of 390 plus `COPY_GAP`. The wide frame starts at y 900, below the row
  // from 0 to 800, so it pushes no copy further.
  for (const x of [490, 980, 1470, 1960]) {
    engine.pasteKiwi(copied)
    expect(places()).toEqual([[x, 0]])
  }
  // neither the original nor a copy is in view, so the new copy is centred in front of everything
  engine.setCamera({ x: -4000, y: -900, zoom: 1 })
  engine.pasteKiwi(copied)
  // This camera shows x 4000 to 5000 and y 900 to 1800. Half the frame's size subtracted from the
  // centre (4500, 1350) gives (4305, 950), even though the wide frame is there.
  expect(places()).toEqual([[4305, 950]])
  expect(engine.readNode('0:1', { childIds: true })!.childIds!.at(-1)).toBe(engine.getSelection().refs[0])
})

test('layers can be pasted into a container on another page without changing the selection', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 300, y: 300 }, ...at(50, 50) }),
      page('0:3', 'Page 2', '"'),
      layer('1:2', '0:3', '!', at(0, 0)),
    ),
  )
  engine.setSelection(['1:1'])
  const copied = engine.encodeSelectionKiwi()!
  engine.setCurrentPage('0:3')
  engine.setSelection(['1:2'])
  engine.pasteKiwi(copied, { inPlace: true, into: '1:1' })
  expect(engine.getSelection()).toMatchObject({ pageId: '0:3', refs: ['1:2'] })
  // The frame had no children before, so the first one is the copy. It keeps its place on the
  // page, which is the container's own top left corner.
  const [inside] = engine.readNode('1:1', { childIds: true })!.childIds!
  expect(boxes(engine, [inside!])).toEqual([[50, 50, 300, 300]])
  // the target container was deleted in the meantime
  engine.runCommand('DELETE', { refs: ['1:1'] })
  expect(engine.pasteKiwi(copied, { inPlace: true, into: '1:1' })).toBe(1)
})

test('the view scrolls to a copy that would be outside it', () => {
  const engine = testEngine(
    documentOf(layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 300, y: 200 }, ...at(100, 100) })),
  )
  engine.setViewport(600, 500, 1, 600, 500)
  engine.setSelection(['1:1'])
  const copied = engine.encodeSelectionKiwi()!
  const inView = () => {
    const { x, width } = engine.pageBox(engine.getSelection().refs)!
    const { x: left, y } = engine.getCamera()
    // Adding the camera offset to a page position gives a view position only at zoom 1. The
    // camera's y is returned too, because a copy in the same row must not cause vertical
    // scrolling.
    return [x + left >= 0, x + width + left <= 600, y]
  }
  expect(inView()).toEqual([true, true, 0])
  // The copy spans x 500 to 800, beyond the view's width of 600, so the view has to scroll.
  engine.command('DUPLICATE')
  expect(inView()).toEqual([true, true, 0])
  engine.pasteKiwi(copied)
  expect(inView()).toEqual([true, true, 0])
})

test('layers from another file keep their position if they are fully visible there, and are centred otherwise', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { size: { x: 200, y: 100 }, ...at(20, 40) }),
      layer('1:2', '0:1', '"', { type: 'FRAME', size: { x: 800, y: 300 }, ...at(50, 60) }),
      layer('1:3', '1:2', '!', { size: { x: 200, y: 100 }, ...at(-100, 20) }),
      layer('1:4', '1:2', '"', { size: { x: 200, y: 100 }, ...at(350, 20) }),
      page('0:3', 'Page 2', '"'),
      layer('3:1', '0:3', '!', { type: 'FRAME', size: { x: 400, y: 300 }, ...at(50, 60) }),
    ),
  )
  engine.setFileKey('own')
  engine.setViewport(600, 500, 1, 600, 500)
  engine.setSelection(['1:1'])
  const copied = engine.encodeSelectionKiwi()!
  const cutOff = engine.encodeSelectionKiwi({ refs: ['1:3'] })!
  const whole = engine.encodeSelectionKiwi({ refs: ['1:4'] })!
  // Changing the key between copying and pasting makes the copied layers count as coming from
  // another file.
  engine.setFileKey('other')
  engine.setCurrentPage('0:3')
  const places = [
    { x: 0, y: 0, zoom: 1 },
    { x: -100, y: 0, zoom: 1 },
    // zoomed in so far that the layer is wider than the view: first it fills the view, then a strip next to it is
    // visible
    { x: -160, y: -100, zoom: 4 },
    { x: 0, y: -100, zoom: 4 },
  ].map((camera) => {
    engine.setCamera(camera)
    engine.pasteKiwi(copied)
    return boxes(engine)[0]!.slice(0, 2)
  })
  // The second camera shows x 100 to 700, which cuts the layer off at x 20, so it is centred at
  // 400 - 100 and 250 - 50. At zoom 4 the view is 150 by 125 units. The last camera shows x 0 to
  // 150 and y 25 to 150, and centring gives (-25, 37.5), with y rounded to 38.
  expect(places).toEqual([
    [20, 40],
    [300, 200],
    [20, 40],
    [-25, 38],
  ])

  // a frame clips content outside its edges, so the layer is moved inside
  engine.setCamera({ x: 0, y: 0, zoom: 1 })
  engine.setSelection(['3:1'])
  engine.pasteKiwi(copied)
  // The frame's centre is (250, 210), less half of the layer's 200 by 100.
  expect(boxes(engine)[0]!.slice(0, 2)).toEqual([150, 160])
  // a layer that was clipped by a frame stays clipped in the copy of that frame
  engine.setSelection(['3:1'])
  engine.pasteKiwi(cutOff)
  expect(boxes(engine)[0]!.slice(0, 2)).toEqual([-50, 80])
  // a narrower frame at the same position isn't a copy of the original frame, so the layer is moved inside
  engine.setSelection(['3:1'])
  engine.pasteKiwi(whole)
  // At x 350 with a width of 200, the layer fitted into the original frame of 800 but would stick
  // out of this one of 400.
  expect(boxes(engine)[0]!.slice(0, 2)).toEqual([150, 160])
})

test('duplicated variants are placed in free space of their component set, which grows if necessary', () => {
  const main = { type: 'SYMBOL', size: { x: 50, y: 50 } }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...main, name: 'Size=S', ...at(0, 0) }),
      layer('1:2', '0:1', '"', { ...main, name: 'Size=M', ...at(140, 0), size: { x: 60, y: 90 } }),
    ),
  )
  engine.setFileKey('own')
  engine.setViewport(2000, 1000, 1, 2000, 1000)
  engine.setViewOptions({ renameDuplicatedLayers: true })
  const [set] = engine.runCommand('COMBINE_AS_VARIANTS', { refs: ['1:1', '1:2'] }).created
  // The set surrounds its variants with `VARIANT_GAP` on each side: 200 + 40 wide and 90 + 40
  // high.
  expect(boxes(engine, [set!])).toEqual([[-20, -20, 240, 130]])
  engine.setSelection(['1:1'])
  const copied = engine.encodeSelectionKiwi()!
  engine.command('DUPLICATE')
  expect(boxes(engine)).toEqual([[70, 0, 50, 50]])
  engine.command('DUPLICATE')
  // To the right, the next gap lies behind Size=M, outside the set's width, so the copy goes below
  // instead: 50 + 20 = 70. This makes the set 160 high.
  expect(boxes(engine)).toEqual([[70, 70, 50, 50]])
  engine.setSelection(['1:1'])
  engine.pasteKiwi(copied)
  expect(boxes(engine)).toEqual([[0, 70, 50, 50]])
  expect(engine.readNode(engine.getSelection().refs[0]!)).toMatchObject({ type: 'SYMBOL', name: 'Size=S' })
  engine.setSelection(['1:2'])
  engine.command('DUPLICATE')
  // The set is too narrow for another copy in this row, so it goes to y 90 + 20, and the set grows
  // to 240. Undo takes back the copy and the growth together.
  expect(boxes(engine, [...engine.getSelection().refs, set!])).toEqual([
    [140, 110, 60, 90],
    [-20, -20, 240, 240],
  ])
  engine.undo()
  expect(boxes(engine, [set!])).toEqual([[-20, -20, 240, 160]])
})

test('a variant that is pasted onto the page doesn’t cover its component set', () => {
  const main = { type: 'SYMBOL', size: { x: 50, y: 50 } }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...main, name: 'Size=S', ...at(0, 0) }),
      layer('1:2', '0:1', '"', { ...main, name: 'Size=M', ...at(0, 70) }),
    ),
  )
  engine.setFileKey('own')
  engine.setViewport(2000, 1000, 1, 2000, 1000)
  const [set] = engine.runCommand('COMBINE_AS_VARIANTS', { refs: ['1:1', '1:2'] }).created
  expect(boxes(engine, [set!])).toEqual([[-20, -20, 90, 160]])
  engine.setSelection(['1:2'])
  const copied = engine.encodeSelectionKiwi()!
  engine.setSelection([])
  engine.pasteKiwi(copied)
  expect(engine.readNode(engine.getSelection().refs[0]!)?.type).toBe('INSTANCE')
  // The set ends at x 70, so the instance starts `COPY_GAP` further right, level with the top of
  // the set.
  expect(boxes(engine)).toEqual([[170, -20, 50, 50]])
})

test('frames duplicated in a section are placed next to the originals, and the section grows', () => {
  const inside = { type: 'FRAME', size: { x: 100, y: 100 } }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SECTION', size: { x: 400, y: 200 }, ...at(1000, 0) }),
      layer('1:2', '1:1', '!', { ...inside, ...at(40, 50) }),
      layer('1:3', '1:1', '"', { ...at(0, 160), size: { x: 10, y: 10 } }),
      layer('1:4', '0:1', '"', { ...inside, type: 'SECTION', size: { x: 600, y: 300 }, ...at(0, 1000) }),
      layer('1:5', '1:4', '!', { type: 'SECTION', size: { x: 500, y: 200 }, ...at(50, 50) }),
      layer('1:6', '1:5', '!', { ...inside, size: { x: 300, y: 100 }, ...at(30, 30) }),
    ),
  )
  engine.setFileKey('own')
  engine.setViewport(2000, 2000, 1, 2000, 2000)
  engine.setSelection(['1:2'])
  const copied = engine.encodeSelectionKiwi()!
  engine.command('DUPLICATE')
  expect(boxes(engine, [...engine.getSelection().refs, '1:1'])).toEqual([
    [1240, 50, 100, 100],
    [1000, 0, 400, 200],
  ])
  engine.setSelection(['1:2'])
  engine.pasteKiwi(copied)
  // The paste skips the first copy and ends at 540 within the section, which was 400 wide. The
  // right margin equals the smallest x of the section's layers, and 1:3 at x 0 makes it zero.
  expect(boxes(engine, [...engine.getSelection().refs, '1:1'])).toEqual([
    [1440, 50, 100, 100],
    [1000, 0, 540, 200],
  ])
  engine.setSelection(['1:3'])
  engine.command('DUPLICATE')
  expect(boxes(engine)).toEqual(boxes(engine, ['1:3']))

  engine.setSelection(['1:6'])
  engine.command('DUPLICATE')
  // The copy ends at 730 in the inner section, plus the left margin of 30. That section then ends
  // at 50 + 760 in the outer one, which grows to 810 + 50.
  expect(boxes(engine, [...engine.getSelection().refs, '1:5', '1:4'])).toEqual([
    [480, 1080, 300, 100],
    [50, 1050, 760, 200],
    [0, 1000, 860, 300],
  ])
  // `keepsSize` is for copies that are moved elsewhere immediately, so the section doesn't grow
  engine.command('DUPLICATE', { refs: ['1:6'], keepsSize: true })
  expect(boxes(engine, ['1:5'])).toEqual([[50, 1050, 760, 200]])
})
