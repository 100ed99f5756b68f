/*
 * Checks the functions that change and filter lists of links and code mappings, the cleaning of
 * status reports, and the text in which such lists are stored. The list functions take a list and
 * give back a changed one, which the tests pass on to the next call, so neither disk nor service
 * is involved. Rejected input is compared by its error code.
 */
import { expect, test } from 'vitest'
import { addOrReplaceMapping, removeMapping, sortMappings } from '../../shared/dev/hand-off/mappings.ts'
import { validateStatusReport } from '../../shared/dev/hand-off/reports.ts'
import {
  addResource,
  editResource,
  filterAndSortResources,
  isDevResource,
  removeResource,
} from '../../shared/dev/hand-off/resources.ts'
import type { DevResourceRecord } from '../../shared/dev/resource.ts'
import { parseStoredList, serializeStoredList } from './stored-list.ts'

let ids = 0
const writer = { userId: 'u', now: 5, newId: () => `id${ids++}` }
/**
 * Gives undefined if nothing is thrown, so an expected error that doesn't come fails the
 * comparison.
 */
const code = (run: () => unknown): string | undefined => {
  try {
    run()
  } catch (error) {
    return (error as { code: string }).code
  }
}
const withLinks = (count: number) => {
  let list: DevResourceRecord[] = []
  // The spaces around each URL have to be trimmed, since the tests compare with the bare address.
  for (let i = 0; i < count; i++)
    list = addResource(list, 'f', { nodeId: '1:2', url: ` https://a.test/${i} ` }, writer).list
  return list
}

test('links of a layer are checked, changed and listed', () => {
  const ten = withLinks(10)
  const first = { nodeId: '1:2', url: 'https://a.test/0' }
  expect(ten[0]).toMatchObject({ ...first, name: 'a.test/0', createdBy: 'u', createdAt: 5 })
  // Ten links are the most a layer can have, so even a new URL is refused.
  expect(code(() => addResource(ten, 'f', { ...first, url: 'https://b.test' }, writer))).toBe('invalid')
  const nine = removeResource(ten, ten[9].id)
  // One place is free again, so this error comes from the URL, which the layer already has.
  expect(code(() => addResource(nine, 'f', first, writer))).toBe('conflict')
  expect(addResource(nine, 'f', { ...first, nodeId: '1:3' }, writer).list).toHaveLength(10)
  expect(code(() => editResource(ten, ten[1].id, { url: first.url }, writer))).toBe('conflict')
  // A link may keep its own URL: the check for duplicates has to leave out the edited link.
  const { edited } = editResource(ten, ten[0].id, { url: first.url, name: ' Docs\n page ' }, { now: 9 })
  expect(edited).toMatchObject({ ...first, name: 'Docs page', createdAt: 5, updatedAt: 9 })
  expect([code(() => editResource(ten, 'x', {}, writer)), code(() => removeResource(ten, 'x'))]).toEqual([
    'not-found',
    'not-found',
  ])
  expect(filterAndSortResources(ten, ['1:3'])).toEqual([])
  for (const url of ['javascript:alert(1)', 'no link', `https://a.test/${'x'.repeat(2048)}`, 7])
    expect(code(() => addResource([], 'f', { nodeId: '1:2', url }, writer))).toBe('invalid')
})

test('a record keeps unknown fields, and a damaged one isn’t read as empty', () => {
  const read = (text: string | null) => parseStoredList(text, 'devResources', isDevResource)
  expect(read(null).entries).toEqual([])
  const [own] = withLinks(1)
  // `{ later: 1 }` isn't a valid link, so it is kept apart and written back behind the known
  // entries.
  const text = JSON.stringify({ v: 1, devResources: [{ later: 1 }, own], more: 2 })
  const kept = read(text)
  expect(kept.entries).toEqual([own])
  expect(JSON.parse(serializeStoredList('devResources', kept))).toEqual({
    v: 1,
    devResources: [own, { later: 1 }],
    more: 2,
  })
  // The codes must differ, because the service replaces a `corrupt` record on the next change but
  // leaves one with a newer `v` alone.
  expect(['{', '[]', '{"v":1}', '{"v":2,"devResources":[]}'].map((each) => code(() => read(each)))).toEqual([
    'corrupt',
    'corrupt',
    'corrupt',
    'unsupported-format',
  ])
})

test('a component has one mapping for each label', () => {
  const set = (list: Parameters<typeof addOrReplaceMapping>[0], label: string, component: string) =>
    addOrReplaceMapping(list, 'f', { nodeId: '1:2', label, component, imports: ['import a', ' ', 3] }, writer)
      .list
  // The trimmed label matches the first entry, so "New" takes the place of "Old" and moves to the
  // end.
  const list = set(set(set([], 'React', 'Old'), 'Jetpack Compose', 'Chip'), ' React ', 'New')
  expect(list.map(({ label, component, language }) => [label, component, language])).toEqual([
    ['Jetpack Compose', 'Chip', 'kotlin'],
    ['React', 'New', 'tsx'],
  ])
  expect(list[0]).toMatchObject({ imports: ['import a'], nestable: true, origin: 'ui', template: null })
  expect(sortMappings(removeMapping(list, '1:2', 'React'))).toHaveLength(1)
  expect(code(() => removeMapping(list, '1:3', 'React'))).toBe('not-found')
})

test('a status report is cleaned, and an invalid one is rejected', () => {
  const report = {
    nodeId: '1:2',
    nodeName: 'A\nB',
    status: 'COMPLETED',
    kind: 'changed_done',
    changeMessage: ' ',
  }
  expect(validateStatusReport(report)).toEqual({
    nodeId: '1:2',
    nodeName: 'A B',
    status: 'COMPLETED',
    kind: 'changed_done',
  })
  // `toString` exists on every plain object, so a careless lookup of the kind would accept it.
  for (const wrong of [
    null,
    { ...report, status: 'NONE' },
    { ...report, kind: 'toString' },
    { ...report, nodeId: 'x' },
  ])
    expect(code(() => validateStatusReport(wrong))).toBe('invalid')
})
