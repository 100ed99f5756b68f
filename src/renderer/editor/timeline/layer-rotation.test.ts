/*
 * Runs `rotateLayers` on a real test editor with keyframe recording switched on and the playhead
 * at one second. A full turn looks like no rotation on the canvas, so it must be stored as
 * keyframes.
 */
import { expect, test } from 'vitest'
import { createTestAgent } from '../agents/tools/fixture.ts'
import { rotateLayers } from './layer-rotation.ts'
import { motionHostOf } from './motion-host.ts'

const SECOND = 1_000_000

test('rotating a layer by 360° while keyframes are recorded turns it once', async () => {
  const { ed, json } = await createTestAgent()
  const children = [{ type: 'RECTANGLE', name: 'Star' }]
  const { nodes } = await json('create_nodes', { nodes: [{ type: 'FRAME', name: 'Film', children }] })
  const star = nodes.find(({ name }: { name: string }) => name === 'Star').nodeId as string
  ed.engine.setSelection([star])
  const host = motionHostOf(ed)
  host.toggleAutoKeyframe()
  host.seek(SECOND)
  rotateLayers(ed, [star], { final: true }, () => 360)
  const keys = () => host.getModel()?.layers.flatMap(({ tracks }) => tracks.flatMap((one) => one.keyframes))
  expect(keys()).toMatchObject([
    { timeUs: 0, value: { value: 0 } },
    { timeUs: SECOND, value: { value: expect.closeTo(360, 3) } },
  ])
  // Both keyframes are written in one `ed.edit`, so a single undo removes them.
  ed.engine.undo()
  expect(keys()).toEqual([])
})
