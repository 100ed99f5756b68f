import { expect, test } from 'vitest'
import type { Paint } from '../../src/shared/schema/index.ts'
import { hooks } from '../parts.ts'
import { docOf, lookFor, startLookInNode } from './fixture.ts'

const kit = await startLookInNode()

test.each<[string, Paint]>([
  ['no picture', { type: 'IMAGE' }],
  ['no layer to repeat', { type: 'PATTERN' }],
  ['a layer to repeat that is gone', { type: 'PATTERN', sourceNodeId: { sessionID: 9, localID: 9 } }],
])('a paint with %s shows as missing on the canvas, and not at all in exports', (_, paint) => {
  const [layer] = docOf([{ fillPaints: [paint] }]).pages[0].children
  const alphas = [false, true].map((leaves) => {
    const surface = kit.MakeSurface(20, 20)!
    const canvas = surface.getCanvas()
    hooks.paint(canvas, layer, { ...lookFor(kit), leaves })
    const alpha = canvas.readPixels(10, 10, { ...surface.imageInfo(), width: 1, height: 1 })![3]
    surface.dispose()
    return alpha
  })
  expect(alphas).toEqual([255, 0])
})
