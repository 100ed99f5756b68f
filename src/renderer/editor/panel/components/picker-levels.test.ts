/*
 * Checks the folder levels of the component picker, first with hand-made assets and then with
 * assets derived from a published library version. The second test chains the functions as data
 * flows through them: published entries become picker items, their assets yield the pages, and
 * each returned folder carries the level used to open it.
 */
import { expect, test } from 'vitest'
import type { LibraryVersion } from '../../../../shared/store/index.ts'
import type { ComponentAsset } from '../../components/component-index.ts'
import { libraryPickerItems } from './picker-items.ts'
import { contentsOfLevel, initialLevel, PAGE_LIST, pagesOf } from './picker-levels.ts'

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
const pages = ['b', 'empty', 'a'].map((guid) => ({ guid, name: guid.toUpperCase() }))
const assets = [
  asset('Icon 10'),
  asset('icon 2'),
  asset('Arrows/Left'),
  asset('Arrows/Small/Up'),
  asset('Card', 'b', 'Cards'),
]
/**
 * Returns folder names first and item names second, both in the order that the picker gets them.
 */
const namesAt = (level: Parameters<typeof contentsOfLevel>[1]) => {
  const { items, folders } = contentsOfLevel(assets, level, pages)
  return [folders.map(({ name }) => name), items.map(({ name }) => name)]
}

test('components are grouped by page, top-level frame and the folders in their names', () => {
  expect(namesAt(PAGE_LIST)).toEqual([['B', 'A'], []])
  expect(namesAt({ page: 'a', path: [] })).toEqual([['Arrows'], ['icon 2', 'Icon 10']])
  expect(namesAt({ page: 'a', path: ['Arrows'] })).toEqual([['Small'], ['Arrows/Left']])
  expect(namesAt({ page: 'b', path: ['Cards'] })).toEqual([[], ['Card']])
  // The last part of `Arrows/Small/Up` is the component's own name, so only the two parts before
  // it form the path.
  expect(initialLevel(assets, assets[3])).toEqual({ page: 'a', path: ['Arrows', 'Small'] })
  expect(initialLevel(assets, undefined)).toEqual(PAGE_LIST)
  expect(initialLevel(assets.slice(0, 2), undefined)).toEqual({ page: 'a', path: [] })
})

test("a library's components are in the same folders as in the library's own file", () => {
  const published = [
    ['icon/box', 'Icons', undefined],
    ['icon/dot', 'Icons', undefined],
    ['Card', 'Parts', 'Cards'],
  ] as const
  const version = {
    assets: published.map(([name, pageName, frameName]) => ({
      kind: 'COMPONENT',
      key: name,
      name,
      containingFrame: { pageName, ...(frameName && { frameName }) },
    })),
  }
  // The cast is needed because the fixture has only some of a version's fields. `Kit` would serve
  // as the page name only for an entry without one.
  const offered = libraryPickerItems('lib', 'Kit', version as unknown as LibraryVersion).map(
    ({ asset }) => asset,
  )
  const pages = pagesOf(offered)
  const at = (level: Parameters<typeof contentsOfLevel>[1]) => contentsOfLevel(offered, level, pages)
  // Two assets name the page Icons, but it is listed once, at the position where it first occurs.
  const [icons, parts] = at(PAGE_LIST).folders
  expect([icons.name, parts.name]).toEqual(['Icons', 'Parts'])
  const [folder] = at(icons.level).folders
  expect(folder.name).toBe('icon')
  expect(at(folder.level).items.map(({ name }) => name)).toEqual(['icon/box', 'icon/dot'])
  // Card has no slash in its name, so its folder comes from the frame alone.
  expect(at(parts.level).folders.map(({ name }) => name)).toEqual(['Cards'])
})
