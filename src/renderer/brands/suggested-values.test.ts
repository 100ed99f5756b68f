/*
 * Checks that both parsers keep valid values, bring shorthand into the stored form and omit a
 * field once nothing valid is left in it.
 */
import { expect, test } from 'vitest'
import { parseSuggestedBrand, parseSuggestedProduct } from './suggested-values.ts'

test('reads the values that an agent suggests for a brand, and ignores invalid ones', () => {
  const sea = { name: 'Sea', hex: '#0044AA' }
  // 'fa0' gains its missing '#' and keeps its case, 'blue' drops out, and the single font becomes
  // a list.
  expect(
    parseSuggestedBrand({ name: 'Ada', colors: ['#FF0000', 'fa0', sea, 'blue'], fonts: 'Lora' }),
  ).toEqual({
    name: 'Ada',
    colors: [{ name: '', hex: '#FF0000' }, { name: '', hex: '#fa0' }, sea],
    fonts: ['Lora'],
  })
  // Neither list has a valid item, so both keys are absent instead of holding empty lists.
  expect(parseSuggestedBrand({ name: {}, tone: 5, description: ' ', colors: ['blue'], fonts: [] })).toEqual(
    {},
  )
})

test('reads the values that an agent suggests for a product, and ignores invalid ones', () => {
  const labels = ['Keep cool, dry', { text: '20 L', tier: 'soft' }, { tier: 'soft' }]
  expect(parseSuggestedProduct({ shape: 'Round', labels })).toEqual({
    shape: 'Round',
    labels: [
      { text: 'Keep cool, dry', tier: 'sharp' },
      { text: '20 L', tier: 'soft' },
    ],
  })
  expect(parseSuggestedProduct({ series: 3, labels: [{}] })).toEqual({})
})
