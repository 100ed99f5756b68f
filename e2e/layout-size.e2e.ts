import { expect, test } from 'vitest'
import { measureEdits } from './edit-costs.ts'
import { LIST_TEXTS, SCREEN, SCREENS } from './large-document.ts'
import { setUpWebBuild } from './web.ts'

const web = setUpWebBuild()

// this test compares counts instead of times, because they are the same on every machine
test('among 50,000 layers and 20,000 texts, an edit recomputes only the layout and text that it affects', async () => {
  const costs = await measureEdits(web)
  const { firstFrameOutlined, key, foreign, resize, gap } = costs
  expect(costs).toMatchObject({
    firstFrameOutlined: { shapedTexts: 0, changes: 0 },
    firstPage: { shapedTexts: SCREENS * SCREEN.texts, changes: 0 },
    key: { textShapings: 1, shapedTexts: 1, layouts: 1 },
    longText: { textShapings: 1, shapedTexts: 1, layouts: 1 },
    looks: { layouts: 0, shapedTexts: 0 },
    foreign: { layouts: 1, shapedTexts: 1, changes: 0 },
    resize: { layouts: 1, textShapings: 0, shapedTexts: 0, changes: 1 },
    gap: { layouts: 1, textShapings: 0, placedTexts: 0, changes: 1 },
  })
  expect(firstFrameOutlined.placedTexts).toBeGreaterThan(0)
  for (const { laidLayers } of [key, foreign]) expect(laidLayers).toBeLessThanOrEqual(SCREEN.layers)
  expect(gap.laidLayers).toBe(LIST_TEXTS + 1)
  // the window shows only about thirty of the list's texts
  expect(resize.placedTexts).toBeLessThan(LIST_TEXTS / 10)
})
