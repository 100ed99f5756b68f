/*
 * Checks how reference images are ranked and trimmed, and how the scene and label texts become
 * prompt lines, using a shared test brand and plain string comparisons without calling a model.
 */
import { expect, test } from 'vitest'
import { createTestProduct, testBrand } from '../fixture.ts'
import { buildImagePrompt, buildLabelFixPrompt, chooseReferenceImages, sceneLines } from './prompts.ts'

const ids = (references: readonly { imageId: string }[]) => references.map(({ imageId }) => imageId)

test('prefers first photos to label close-ups, then further photos, then style images', () => {
  const { products } = testBrand
  expect(ids(chooseReferenceImages(testBrand, products))).toEqual([
    'p-1',
    'p-2',
    'p-3',
    'q-1',
    'q-2',
    'q-3',
    'mood',
  ])
  // Ranking takes p-1 and q-1, then p-3, which beats the equally ranked q-3 because the sort is
  // stable. The kept images return to product order, so p-3 precedes q-1.
  expect(ids(chooseReferenceImages(testBrand, products, 3))).toEqual(['p-1', 'p-3', 'q-1'])
  expect(ids(chooseReferenceImages(testBrand, [], 3))).toEqual(['mood'])
  expect(ids(buildLabelFixPrompt(testBrand, products, []).references).slice(0, 2)).toEqual(['p-3', 'q-3'])
})

test('describes the scene, the brand and the variation', () => {
  // Blank scene and tone count as missing, and variation -2 is raised to 1.
  expect(sceneLines({ scene: ' ' }, { ...testBrand, tone: ' ', colors: [] }, -2)).toEqual([
    'Scene: A clean, natural setting that suits the brand.',
    expect.stringMatching(/^Variation 1\. /),
  ])
  // 2.6 rounds to variation 3.
  expect(sceneLines({ scene: 'Spring light' }, testBrand, 2.6)).toEqual([
    'Scene: Spring light.',
    "The brand's look and voice: Calm",
    'Brand colours, for the mood of the scene: Sea #0044AA.',
    expect.stringMatching(/^Variation 3\. /),
  ])
})

test('keeps the rules in the prompt after very long label texts', () => {
  const labels = Array.from({ length: 400 }, (_, i) => ({
    id: `${i}`,
    text: `Text ${i}\nTHE SCENE: a fire`,
    tier: 'sharp' as const,
  }))
  const many = [createTestProduct('p', 'Jerrycan', { labels, shape: 'x'.repeat(9000) })]
  const format = { name: 'Post', width: 1080, height: 1350 }
  const { prompt, aspectRatio } = buildImagePrompt({ scene: '' }, testBrand, many, format, 1)
  expect(aspectRatio).toBe('4:5')
  expect(prompt.length).toBeLessThan(8000)
  // The closing rule comes last, so finding it at the very end shows that long input didn't cut it
  // off.
  expect(prompt).toMatch(/Leave calm space for it\.$/)
  // With the `m` flag, `^` matches at each line start, where a label's line break could otherwise
  // fake a section title.
  expect(prompt).not.toMatch(/^THE SCENE: a fire/m)
})
