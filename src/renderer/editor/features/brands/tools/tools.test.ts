/*
 * Runs the brand tools against a mocked repository and checks the label functions directly. `say`
 * calls a tool as an agent would and returns the text of its result, including that of an error.
 * What the tools save is collected in `store.saved`, which the tests share and don't reset.
 */
import { expect, test, vi } from 'vitest'
import { createErrorResult, textOfResult } from '../../../../../shared/agents/tool-call.ts'
import type { Brand, Product } from '../../../../../shared/brands/records.ts'
import type { ToolEnv } from '../../../agents/calls/tool-env.ts'
import { buildLabelPrompt, mergeReadLabels, parseLabelResponse } from './labels.ts'

/**
 * Has no images, so reading its labels is refused before the AI bridge is looked up. The label in
 * capitals is the text that the merge test must recognize in another spelling.
 */
const product: Product = {
  id: 'p',
  brandId: 'b',
  name: 'Bidon',
  shape: '',
  images: [],
  notes: '',
  created: 0,
  updated: 0,
  labels: [{ id: 'l', text: 'IŞIL 20 L', tier: 'sharp' }],
  labelsConfirmed: true,
}
const brand: Brand = {
  id: 'b',
  name: 'Işıl',
  colors: [],
  fonts: [],
  tone: 'Kind',
  logos: [],
  formats: [],
  libraryFileKey: null,
  products: [product],
  created: 0,
  updated: 0,
}
/**
 * Vitest moves `vi.mock` above the imports, so the state that its factory uses has to be hoisted
 * as well.
 */
const store = vi.hoisted(() => ({ saved: [] as unknown[] }))
// Only `brandsRepository` is replaced. The module's other exports, such as `errorText`, which
// `labels.ts` imports, stay real.
vi.mock('../../../../brands/brands-repository.ts', async (original) => ({
  ...(await original<object>()),
  brandsRepository: () => ({
    list: async () => [brand],
    get: async (id: string) => (id === 'b' ? brand : null),
    find: async () => ({ brands: [], products: [product] }),
    saveBrand: async (input: object) => {
      store.saved.push(input)
      return brand
    },
    addImage: async ({ data, ...image }: { data: string }) => {
      store.saved.push(data)
      return { ...image, id: 'i', width: 1, height: 2 }
    },
  }),
}))

async function say(name: string, args: object = {}) {
  const { tools } = await import('./index.ts')
  // The tools reject instead of returning an error, so the rejection is turned into an error
  // result here, and its message can be compared like any other text.
  const result = await Promise.resolve(tools[name]!({} as ToolEnv, { ...args })).catch(createErrorResult)
  return textOfResult(result)
}

// The rows for `library_add_image` fail before anything is added. That matters, because a later
// test compares the whole content of `store.saved`.
test.each([
  ['library_find', { query: ' ' }, 'query is required'],
  ['library_get', { brandId: 'x' }, "That brand isn't in the library"],
  ['library_missing', { brandId: 'x', productIds: ['p'] }, "The brand isn't in the library"],
  ['library_missing', { brandId: 'b', productIds: ['other'] }, 'No product is named'],
  ['library_add_image', { brandId: 'b', role: 'photo' }, 'role is one of packshot, label, logo, style'],
  ['library_add_image', { brandId: 'b', role: 'logo', path: '/x.png' }, "A file path can't be read here"],
  ['library_read_labels', { brandId: 'b', productId: 'p' }, 'Bidon has no pictures yet: add a product photo'],
])('%s %j returns what is wrong', async (name, args, words) => {
  expect(await say(name, args)).toContain(words)
})

test('finds products with their brand, and saves only fields of the right type', async () => {
  expect(JSON.parse(await say('library_find', { query: 'isil' }))).toEqual({
    brands: [],
    products: [{ id: 'p', name: 'Bidon', brandId: 'b', brand: 'Işıl' }],
  })
  // `colors` has the wrong type and must be missing from what is saved, while the null of
  // `libraryFileKey` must be kept.
  await say('library_save_brand', {
    id: 'b',
    name: 'Işıl',
    colors: 'red',
    tone: 'Warm',
    libraryFileKey: null,
  })
  await say('library_add_image', { brandId: 'b', role: 'logo', data: 'data:image/png;base64,AAAA' })
  // The second entry is the image's data without its data URL prefix.
  expect(store.saved).toEqual([{ id: 'b', name: 'Işıl', tone: 'Warm', libraryFileKey: null }, 'AAAA'])
})

test('adds the texts that were read from a label and keeps the existing ones', () => {
  // Covers the lenient cases in one answer: spaces around a text, a blank text, an unknown tier
  // and an entry that isn't an object.
  const read = parseLabelResponse({
    texts: [{ text: ' işil  20 l ', tier: 'sharp' }, { text: ' ' }, { text: 'Su, tuz', tier: 'large' }, 7],
  })
  // The outer spaces are gone but the double space inside remains, since parsing only trims.
  expect(read).toEqual([
    { text: 'işil  20 l', tier: 'sharp' },
    { text: 'Su, tuz', tier: 'soft' },
  ])
  // "işil  20 l" matches the existing "IŞIL 20 L" despite its case, dotted i and double space, so
  // only the second text is added, without an id.
  expect(mergeReadLabels(product.labels, read)).toEqual({
    labels: [...product.labels, { text: 'Su, tuz', tier: 'soft' }],
    isNew: true,
  })
  // With just the matching text, nothing is new, which is the case in which `readAndSaveLabels`
  // skips saving.
  expect(mergeReadLabels(product.labels, read.slice(0, 1)).isNew).toBe(false)
  expect(() => parseLabelResponse({ texts: [{ text: ' ' }] })).toThrow('No label text was read')
  expect(() => parseLabelResponse('{}')).toThrow('The answer has no `texts`')
  expect(buildLabelPrompt('Işıl', product, 1)).toMatch(
    /^Brand: Işıl\. Product: Bidon\.\nThe 1 attached picture shows/,
  )
})
