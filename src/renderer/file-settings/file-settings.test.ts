/*
 * Tests the location text and the merging, filtering and searching of activity with small records
 * made in place, without a backend.
 */
import { expect, test } from 'vitest'
import type { ActivityEntry, FileMeta, FolderRecord } from '../../shared/store/index.ts'
import { filterActivity, mergeActivity } from './activity-events.ts'
import { fileLocationText } from './location.ts'

/**
 * The name is the id in capitals, so the expected paths prove that names are shown and not ids.
 */
const folder = (id: string, parentId: string | null) =>
  ({ id, name: id.toUpperCase(), parentId }) as FolderRecord
/**
 * Without a report, the path must come from the local folders.
 */
const remote = { state: 'none', reason: 'local' } as const

// The last case expects 13 pieces: the team's name and the 12 folders after which the walk stops.
test('returns a file’s path below the team, as far as its folders are known', () => {
  const place = (folderId: string | null, folders: FolderRecord[]) =>
    fileLocationText({ file: { trashedAt: null, folderId } as FileMeta, folders, remote, teamName: 'Team' })
  expect(place(null, [])).toBe('Drafts')
  expect(place('b', [folder('a', null), folder('b', 'a')])).toBe('Team / A / B')
  expect(place('b', [folder('b', 'gone')])).toBe('Team / B')
  // folders that contain one another don't cause an endless loop
  expect(place('a', [folder('a', 'a')]).split(' / ')).toHaveLength(13)
})

test('merges the activity of the device and the service, and filters and searches it', () => {
  const event = (id: string, at: number, kind: string, detail: string | null = null) => ({
    id,
    at,
    kind,
    action: kind,
    detail,
    actor: null,
  })
  const local = [event('l:created', 1, 'created'), event('l:s:1', 5, 'edited')] as unknown as ActivityEntry[]
  const all = mergeActivity(local, [event('s1', 2, 'created'), event('s2', 9, 'sharing', 'ben@example.com')])
  // The local creation is dropped because the service reports one too. The rest is sorted by time:
  // 9, 5, 2.
  expect(all.map(({ id }) => id)).toEqual(['s2', 'l:s:1', 's1'])
  expect(filterActivity(all, 'edits', '').map(({ id }) => id)).toEqual(['l:s:1', 's1'])
  expect(filterActivity(all, 'all', 'BEN@').map(({ id }) => id)).toEqual(['s2'])
})
