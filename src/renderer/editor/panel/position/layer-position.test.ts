/*
 * Checks the rotation and position helpers where a plain reading of the matrix would mislead: for
 * mirrored layers, and inside a group scaled to zero. The mirror tests use a stub store without
 * nodes, so only the layer's own transform counts. The last test runs a real engine, because the
 * group's scale comes from motion.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../engine/fixture.ts'
import { multiply, rotation, scaling, translation } from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import {
  positionInFrame,
  rotationDegreesOf,
  transformAfterMoveTo,
  transformAfterRotation,
} from './layer-position.ts'

test.each([0, 30, 120, 180, -90])('a mirrored layer has its visible rotation of %i°', (degrees) => {
  // The mirroring applies first, then the rotation. The angle is negated because the panel counts
  // counterclockwise: 30 becomes a matrix rotation of -30°.
  const transform = multiply(rotation((-degrees * Math.PI) / 180), scaling(-1, 1))
  expect(rotationDegreesOf(transform)).toBeCloseTo(degrees)
  const ed = { store: { readNode: () => null } } as unknown as EditorController
  const upright = transformAfterRotation(
    ed,
    { guid: '1:1', type: 'FRAME', transform, size: { x: 40, y: 20 } },
    0,
  )
  // At 0° the mirroring has to remain, so `m00` is -1 rather than 1.
  expect(upright.transform).toMatchObject({ m00: -1, m01: 0, m10: 0, m11: 1 })
})

test.each([
  ['sideways', scaling(-1, 1)],
  ['upside down', scaling(1, -1)],
])('a layer mirrored %s begins at its left and upper edge', (_, mirror) => {
  const ed = { store: { readNode: () => null } } as unknown as EditorController
  // Mirroring leaves the origin at the far edge: with a width of 40, an origin at x = 140 covers
  // 100 to 140.
  const [x, y] = [mirror.m00 < 0 ? 140 : 100, mirror.m11 < 0 ? 70 : 50]
  const photo = {
    guid: '1:1',
    type: 'FRAME',
    size: { x: 40, y: 20 },
    transform: multiply(translation(x, y), mirror),
  } as const
  expect([positionInFrame(ed, photo, 'x'), positionInFrame(ed, photo, 'y')]).toEqual([100, 50])
  // Moving from 100 to 0 shifts the origin by -100, so sideways it goes from 140 to 40.
  expect(transformAfterMoveTo(ed, photo, 'x', 0).transform.m02).toBe(x - 100)
})

test('layers can be rotated and moved inside a group that an animation scales to zero', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 300 } }),
      layer('1:2', '1:1', '!', { type: 'FRAME', resizeToFit: true, transform: translation(50, 40) }),
      layer('1:3', '1:2', '!', { transform: translation(0, 0), size: { x: 20, y: 20 } }),
    ),
  )
  const value = { x: 0, y: 0 }
  engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: ['1:2'], field: 'SCALE_XY', timeUs: 0, value })
  engine.setMotion({ on: true, root: '1:1', timeUs: 0 })
  const ed = { store: { readNode: (id: string) => engine.readNode(id) } } as unknown as EditorController
  // The rotation is stored before the layer is read again, so the move starts from the rotated
  // transform and has to keep it.
  engine.setProps(['1:3'], transformAfterRotation(ed, engine.readNode('1:3')!, 90))
  engine.setProps(['1:3'], transformAfterMoveTo(ed, engine.readNode('1:3')!, 'x', 30))
  expect(engine.it.doc.node('1:3')!.rec.transform).toMatchObject({ m00: 0, m01: 1, m10: -1, m11: 0 })
})
