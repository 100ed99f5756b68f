/*
 * Checks how a flat list of components is split into pages and nested folders, and at which level
 * a list opens. The fixtures depend on their order: page folders follow `pages`, and the
 * assertions pick assets by position.
 */
import { expect, test } from 'vitest'
import type { ComponentAsset } from '../../components/component-index.ts'
import { firstLevel, levelContents, TOP } from './levels.ts'

const asset = (name: string, page = 'a', frameName: string | null = null): ComponentAsset => ({
  id: name,
  name,
  kind: 'component',
  target: name,
  page,
  pageName: page,
  frame: frameName,
  frameName,
})
/**
 * `empty` holds no component, so the list of pages must leave it out while keeping B before A.
 */
const pages = ['b', 'empty', 'a'].map((guid) => ({ guid, name: guid.toUpperCase() }))
const assets = [
  asset('Icon 10'),
  asset('icon 2'),
  asset('Arrows/Left'),
  asset('Arrows/Small/Up'),
  asset('Card', 'b', 'Cards'),
]
const namesAt = (level: Parameters<typeof levelContents>[1]) => {
  const { items, folders } = levelContents(assets, level, pages)
  return [folders.map(({ name }) => name), items.map(({ name }) => name)]
}

test('components lie in the folders of their page, their frame and their name', () => {
  expect(namesAt(TOP)).toEqual([['B', 'A'], []])
  expect(namesAt({ page: 'a', path: [] })).toEqual([['Arrows'], ['icon 2', 'Icon 10']])
  expect(namesAt({ page: 'a', path: ['Arrows'] })).toEqual([['Small'], ['Arrows/Left']])
  expect(namesAt({ page: 'b', path: ['Cards'] })).toEqual([[], ['Card']])
  expect(firstLevel(assets, assets[3])).toEqual({ page: 'a', path: ['Arrows', 'Small'] })
  expect(firstLevel(assets, undefined)).toEqual(TOP)
  // The first two assets share page `a`, so the list of pages is skipped.
  expect(firstLevel(assets.slice(0, 2), undefined)).toEqual({ page: 'a', path: [] })
})
