import { beforeAll, expect, test } from 'vitest'
import { documentOf, layer } from '../fixture.ts'
import { open } from './chance/play.ts'
import { type Stage, startStage } from './chance/stage.ts'

beforeAll(startStage)

const tilesOf = (stage: Stage) => (stage.call('stats') as { tiles: number }).tiles

test('a view at a new zoom is painted on as few tiles as can hold it, wherever it lies', () => {
  const fillPaints = [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }]
  const box = layer('1:1', '0:1', '!', { size: { x: 5000, y: 5000 }, fillPaints })
  const stage = open({ layers: documentOf(box).nodeChanges, steps: [] })
  try {
    stage.rested()
    for (const [i, zoom] of [0.5, 0.7, 1.3, 2].entries()) {
      const before = tilesOf(stage)
      const camera = { x: -300 * i - 70, y: -450 * i - 111, zoom }
      stage.call('setCamera', camera)
      // the first frame at a zoom isn't kept
      stage.rested()
      stage.rested()
      expect(tilesOf(stage) - before, `zoom ${zoom}`).toBe(1)
      // it lies in the middle: the first step to any side needs no other tile
      for (const [x, y] of [
        [-9, -9],
        [9, 9],
      ] as const) {
        stage.call('setCamera', { x: camera.x + x, y: camera.y + y, zoom })
        stage.rested()
      }
      expect(tilesOf(stage) - before, `steps at ${zoom}`).toBe(1)
    }
  } finally {
    stage.end()
  }
})
