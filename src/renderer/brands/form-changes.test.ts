/*
 * Tests how form changes are combined with a record that was changed elsewhere after the form was
 * opened. Each test compares three states: the fields at opening, the record as stored now and the
 * fields as the user left them.
 */
import { expect, test } from 'vitest'
import { type Brand, type Product, parseBrand } from '../../shared/brands/records.ts'
import { brandFieldsOf, createBrandInput, createProductInput, productFieldsOf } from './form-changes.ts'

const label = (id: string, text: string) => ({ id, text, tier: 'sharp' as const })
const product = { id: 'p', name: 'Jam', labels: [label('a', 'Plum'), label('b', '250 g')], images: [] }
const opened = parseBrand(
  {
    name: 'Acme',
    tone: 'Warm',
    colors: [
      { name: 'Glass', hex: '#11223380' },
      { name: 'Ink', hex: '#000000' },
    ],
    fonts: ['Lora'],
    logos: [],
    products: [product],
  },
  'brand',
) as Brand

test("saving a brand's form keeps what an agent has changed in the meantime", () => {
  const before = brandFieldsOf(opened)
  const [glass, ink] = before.colors
  const now: Brand = {
    ...opened,
    name: 'Acme Ltd',
    tone: 'Cool',
    colors: [...opened.colors, { name: 'Red', hex: '#FF0000' }],
  }
  const colors = [{ ...glass!, name: 'Frost' }, ink!]
  // `tone` is absent from the result because the form didn't change it, so the stored "Cool" isn't
  // overwritten. The name is sent regardless, taken from the stored brand. Red survives although
  // the form never contained it.
  expect(createBrandInput(now, before, { ...before, description: 'Jams', colors })).toEqual({
    name: 'Acme Ltd',
    description: 'Jams',
    // a renamed colour keeps its transparency
    colors: [{ name: 'Frost', hex: '#11223380' }, ink, { name: 'Red', hex: '#FF0000' }],
  })
})

test("a product's label texts count as checked only if the user has seen all of them", () => {
  const [stored] = opened.products as [Product]
  const before = productFieldsOf(stored)
  const checked = { ...before, labelsConfirmed: true }
  expect(createProductInput(stored, before, checked)).toMatchObject({ labelsConfirmed: true })
  // The stored text changes from "Plum" to "Plums" while the form still shows "Plum". The merged
  // labels therefore differ from what the user saw, and `labelsConfirmed` is left out.
  const now = { ...stored, notes: 'Sold out', labels: [label('a', 'Plums'), label('b', '250 g')] }
  expect(createProductInput(now, before, checked)).toEqual({ name: 'Jam', labels: now.labels })
  // With no changes in the form, neither the labels nor the new notes are sent.
  expect(createProductInput(now, before, before)).toEqual({ name: 'Jam' })
})
