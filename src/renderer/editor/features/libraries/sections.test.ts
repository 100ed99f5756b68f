/*
 * Checks how libraries are sorted into titled groups for the list, and the text about who added a
 * library. Entries are built in a mixed order, so that the expected order must come from the
 * grouping.
 */
import { expect, test } from 'vitest'
import type { OrgLibrary } from '../../../../shared/store/index.ts'
import { addedByText, groupLibrariesByTeam } from './LibraryList.tsx'

/**
 * Without the second argument the entry has no org part at all, like a library that the
 * organisation's store doesn't describe.
 */
const entry = (name: string, org?: Partial<OrgLibrary>) => ({
  name,
  ...(org && { org: { name, scope: 'org', via: [], defaultModes: [], ...org } as OrgLibrary }),
})

test('groups libraries by team with approved ones first, and puts other libraries of the organisation last', () => {
  const titles = (entries: ReturnType<typeof entry>[], orgName: string | null) =>
    groupLibrariesByTeam(entries, orgName).map(({ title, entries }) => [
      title,
      ...entries.map(({ name }) => name),
    ])
  expect(titles([entry('Kit')], null)).toEqual([['Libraries in this workspace', 'Kit']])
  const all = [
    entry('Local'),
    entry('Icons', { teamName: 'Brand', via: ['org', 'team'] }),
    entry('Colors', { teamName: 'Brand', via: ['file'], approved: 'org' }),
    entry('Charts', { teamName: 'App', via: ['team'] }),
    entry('Core', { teamName: 'Web', via: ['org'], approved: 'workspace' }),
  ]
  // Colors comes before Icons because it is approved. Core has a team but isn't shared via it, so
  // it joins Local under the organisation's name.
  expect(titles(all, 'Studio')).toEqual([
    ['App', 'Charts'],
    ['Brand', 'Colors', 'Icons'],
    ['Studio', 'Core', 'Local'],
  ])
  expect(all.map(addedByText)).toEqual([null, null, 'Added by a file editor', null, 'Added by Web admin'])
})
