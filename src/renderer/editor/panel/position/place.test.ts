/*
 * Checks that a layer can still be turned and then moved while motion scales its group to zero,
 * where the group's matrix has no ordinary inverse.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../engine/fixture.ts'
import { translation } from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import { moveTo, turnTo } from './place.ts'

test('what lies in a group that motion scales to nothing is turned and moved there', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 300 } }),
      layer('1:2', '1:1', '!', { type: 'FRAME', resizeToFit: true, transform: translation(50, 40) }),
      layer('1:3', '1:2', '!', { transform: translation(0, 0), size: { x: 20, y: 20 } }),
    ),
  )
  const value = { x: 0, y: 0 }
  engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: ['1:2'], field: 'SCALE_XY', timeUs: 0, value })
  // The keyframe takes effect only with motion on, at the time where it was set.
  engine.setMotion({ on: true, root: '1:1', timeUs: 0 })
  const ed = { store: { readNode: (id: string) => engine.readNode(id) } } as unknown as EditorController
  engine.setProps(['1:3'], turnTo(ed, engine.readNode('1:3')!, 90))
  engine.setProps(['1:3'], moveTo(ed, engine.readNode('1:3')!, 'x', 30))
  // A quarter turn counterclockwise gives `m01` = 1 and `m10` = -1. The move must leave these as
  // they are, and a NaN from the inversion would fail here.
  expect(engine.it.doc.node('1:3')!.rec.transform).toMatchObject({ m00: 0, m01: 1, m10: -1, m11: 0 })
})
