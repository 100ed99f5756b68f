/*
 * Runs pastes in the "replace" and "over" modes in a test editor and reads the resulting layers
 * back from its engine. The source is either an encoded selection or, for images, a message that
 * is built directly. A paste leaves its copies selected, so `ed.selection` is how the tests find a
 * copy whose id they can't know in advance.
 */
import { expect, test } from 'vitest'
import { documentOf, layer } from '../../../../engine/fixture.ts'
import { rotation, translateMatrix } from '../../../shared/geometry/matrix.ts'
import { messageToStoredForm } from '../../../shared/schema/index.ts'
import { createTestEditor } from '../controller/fixture.ts'
import { createImageRowMessage } from '../controller/place-layers.ts'
import type { ImportedImage } from '../images/import-media.ts'
import { pasteEncodedLayers, pasteLayers } from './paste.ts'

const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })

// The source is upright on the page, so without `applyParentRotation` its copy would keep that
// look and get a counter-rotation inside the turned frame. Expected is the plain local transform
// of the replaced layer, (30, 40) without rotation.
test('rotates a copy with the frame when it replaces a layer in a rotated frame', async () => {
  const turned = translateMatrix(rotation(20), 300, 200)
  const ed = await createTestEditor(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 200, y: 200 }, transform: turned }),
      layer('1:2', '1:1', '!', { size: { x: 50, y: 20 }, ...at(30, 40) }),
      layer('1:3', '0:1', '"', { size: { x: 60, y: 30 }, ...at(700, 0) }),
    ),
  )
  ed.engine.setSelection(['1:3'])
  const copied = ed.engine.encodeSelectionKiwi()!
  expect(pasteEncodedLayers(ed, copied, { mode: 'replace', refs: ['1:2'] })).toBe(1)
  const { childIds } = ed.engine.readNode('1:1', { childIds: true })!
  // The frame had one child. That its children now equal the selection shows both that 1:2 is gone
  // and that the copy went into the frame, not onto the page.
  expect(childIds).toEqual(ed.selection)
  const { transform, size } = ed.engine.readNode(childIds![0]!)!
  // Without `fitReplacedLayer`, the copy keeps its own size and takes only the place of the 50 ×
  // 20 layer.
  expect(size).toEqual({ x: 60, y: 30 })
  for (const [name, value] of Object.entries(at(30, 40).transform))
    expect(transform![name as 'm00']).toBeCloseTo(value, 3)
})

test('pastes a copy exactly over its original, in a row and for a rotated group', async () => {
  const middle = { horizontalConstraint: 'CENTER', stackPositioning: 'AUTO' } as const
  const turned = { transform: translateMatrix(rotation(30), 800, 300) }
  const ed = await createTestEditor(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', size: { x: 300, y: 100 } }),
      layer('1:2', '1:1', '!', { size: { x: 100, y: 50 }, ...middle }),
      layer('1:3', '0:1', '"', { type: 'FRAME', resizeToFit: true, size: { x: 100, y: 100 }, ...turned }),
      layer('1:4', '1:3', '!', { size: { x: 20, y: 20 } }),
      layer('1:5', '1:3', '"', { size: { x: 20, y: 20 }, ...at(80, 80) }),
    ),
  )
  const { engine } = ed
  // The first layer takes part in a row, where a copy that simply came next would start about 100
  // further right. The second is rotated, so its page box has a different corner than its own
  // origin.
  for (const ref of ['1:2', '1:3']) {
    engine.setSelection([ref])
    // Must be read before the paste, which changes the selection and could also move the original.
    const { x, y } = engine.pageBox([ref])!
    expect(pasteEncodedLayers(ed, engine.encodeSelectionKiwi()!, { mode: 'over', refs: [ref] })).toBe(1)
    const copy = engine.pageBox(ed.selection)!
    expect([Math.abs(copy.x - x) < 1, Math.abs(copy.y - y) < 1]).toEqual([true, true])
  }
})

test.each([
  ['upright', at(30, 40)],
  ['turned', { transform: translateMatrix(rotation(20), 300, 200) }],
])('gives an image the size of the %s layer that it replaces', async (_, place) => {
  const turned = translateMatrix(rotation(0.3), 300, 200)
  const ed = await createTestEditor(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 200, y: 200 }, transform: turned }),
      layer('1:2', '1:1', '!', { size: { x: 50, y: 20 }, ...place }),
    ),
  )
  const photo = { hash: 'ab'.repeat(20), width: 4000, height: 3000, name: 'Beach' } as ImportedImage
  const message = messageToStoredForm(createImageRowMessage([photo], { x: 0, y: 0 }))
  // `pasteEncodedLayers` has no parameter for fitting, so this calls `pasteLayers` with a decoded
  // message. The 4000 × 3000 photo ends up as 50 × 20: the layer's size wins over the photo's
  // proportions.
  expect(pasteLayers(ed, message, { mode: 'replace', refs: ['1:2'] }, true)).toBe(1)
  const { name, size, transform } = ed.engine.readNode(ed.selection[0]!)!
  expect([name, size]).toEqual(['Beach', { x: 50, y: 20 }])
  // `fitCopiesToLayer` copies the local transform, so a turned layer passes on its own rotation,
  // too. Neither case is mirrored, which would give an upright box instead.
  for (const [part, value] of Object.entries(place.transform))
    expect(transform![part as 'm00']).toBeCloseTo(value, 3)
})

test('keeps prototype connections and component properties when a layer is replaced', async () => {
  const to = (transitionNodeID: string) => ({
    prototypeInteractions: [
      {
        id: '8:1',
        event: { interactionType: 'ON_CLICK' },
        actions: [{ connectionType: 'INTERNAL_NODE', navigationType: 'NAVIGATE', transitionNodeID }],
      },
    ],
  })
  const icon = (id: string, position: string) => layer(id, '0:1', position, { type: 'SYMBOL', name: id })
  const ed = await createTestEditor(
    documentOf(
      ...['5:1', '5:2', '5:3'].map((id, i) => icon(id, `${i}`)),
      layer('1:1', '0:1', 'a', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!', {
        type: 'INSTANCE',
        name: 'Icon',
        symbolData: { symbolID: '5:1' },
        ...to('1:5'),
      }),
      ...['1:3', '1:4'].map((id) =>
        layer(id, '0:1', id, { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      ),
      layer('1:5', '0:1', 'b', { type: 'FRAME', ...to('1:6') }),
      layer('1:6', '0:1', 'c', { type: 'FRAME' }),
      layer('1:7', '0:1', 'd', { type: 'INSTANCE', symbolData: { symbolID: '5:2' } }),
    ),
  )
  const { engine } = ed
  // Replaces `ref` with a copy of `by` and returns the copy's id. `by` itself stays in the
  // document.
  const replace = (ref: string, by: string) => {
    engine.setSelection([by])
    expect(pasteEncodedLayers(ed, engine.encodeSelectionKiwi()!, { mode: 'replace', refs: [ref] })).toBe(1)
    return ed.selection[0]!
  }
  const target = (ref: string) =>
    engine.readNode(ref)!.prototypeInteractions![0]!.actions![0]!.transitionNodeID
  const property = { ref: '1:1', type: 'INSTANCE_SWAP', name: 'Icon', bind: ['1:2'] }
  expect(engine.runCommand('ADD_COMPONENT_PROPERTY', property).status).toBe(0)
  // Only 1:3 gets a value of its own. 1:4 keeps following the component, so the two instances must
  // differ after the replacement.
  engine.runCommand('SET_COMPONENT_PROPERTY', { refs: ['1:3'], prop: 'Icon', value: '5:3' })
  const fresh = replace('1:2', '1:7')
  const shown = ['1:1', '1:3', '1:4'].map(
    (ref) => engine.componentInfo(engine.readNode(ref, { childIds: true })!.childIds![0]!)!.main!.ref,
  )
  expect(shown).toEqual(['5:2', '5:3', '5:2'])
  // 1:7 has no interactions, so this connection can only come from the replaced layer.
  expect(target(fresh)).toBe('1:5')
  const screen = replace('1:5', '1:6')
  // Both directions count: the connection that led to 1:5 now leads to its replacement, and the
  // replacement has taken over the connection from 1:5 to 1:6.
  expect([target(fresh), target(screen)]).toEqual([screen, '1:6'])
  // The whole replacement is one batch, so a single undo also turns the connection back to 1:5.
  engine.undo()
  expect(target(fresh)).toBe('1:5')
})
