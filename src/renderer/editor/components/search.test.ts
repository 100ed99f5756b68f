/*
 * Checks which assets a query finds and in which order, with names that contain Turkish letters.
 */
import { expect, test } from 'vitest'
import type { ComponentAsset } from './component-index.ts'
import { searchAssets } from './search.ts'

test.each([
  ['icon', ['Icon', 'Icon/Şehir', 'App icon']],
  ['sehir', ['Icon/Şehir']],
  ['ikon', ['İkon']],
  ['ışık', ['IŞIK']],
  ['icon small', ['App icon', 'Icon']],
  ['şehir icon', ['Icon/Şehir']],
])('finds components regardless of case and accents: %s', (query, expected) => {
  // "icon small" matches these two only with the help of their descriptions, so they share a rank
  // and are sorted by name.
  const assets = ['Icon/Şehir', 'İkon', 'IŞIK'].map((name) => ({ name }) as ComponentAsset)
  assets.push({ name: 'App icon', description: 'Small and large' } as ComponentAsset)
  assets.push({ name: 'Icon', description: 'Small' } as ComponentAsset)
  expect(searchAssets(assets, query).map(({ name }) => name)).toEqual(expected)
})
