/*
 * Tests the loading of the page with all files and the list of places to which files can be moved,
 * against small fake stores instead of a real service. The fakes contain only what the code under
 * test reads, so they are cast to `OrgAccess`. `access` builds the store for the loading tests,
 * and each test decides which of its requests fail.
 */
import { expect, it, vi } from 'vitest'
import { StoreError } from '../../../shared/store/index.ts'
import { listOrgDestinations, loadOrgPage, type OrgAccess, type OrgPage } from './pages.ts'

const ALL = { kind: 'all-projects' } as const
/**
 * The key is also the name, so the expectations can list files by key.
 */
const file = (key: string, trashedAt: number | null = null) => ({ key, name: key, trashedAt })
const names = (page: OrgPage) => ('files' in page ? page.files.map(({ key }) => key) : null)
/**
 * Has to be async: the code under test handles rejected promises, not errors thrown during the
 * call.
 */
const offline = async () => {
  throw new StoreError('offline', 'no network')
}

/** An organisation with one team, which has a folder inside another folder. */
const access = (orgs: object, filesIn: (folder: string) => Promise<unknown>) =>
  ({
    orgs: { drafts: offline, ...orgs },
    teams: { list: async () => [{ id: 'brand', name: 'Brand' }] },
    projects: {
      // a cycle, which damaged data can contain: the inner folder contains its parent
      list: async (_: string, parent: string | null) => [
        { id: parent === 'spring' ? 'posters' : 'spring', trashedAt: null, folderCount: 1 },
      ],
      files: filesIn,
    },
  }) as unknown as OrgAccess

it('shows the first files while the others are still being loaded', async () => {
  // Enough for four requests: 100 files, then 500, 500 and the last 200. The last part is shorter
  // than requested, which ends the loading.
  const many = Array.from({ length: 1300 }, (_, at) => file(`file ${at}`))
  const files = vi.fn(async (_: string, { from, count }: { from: number; count: number }) =>
    many.slice(from, from + count),
  )
  const show = vi.fn((_page?: OrgPage) => true)
  const page = await loadOrgPage(access({ files }, offline), 'org', ALL, show)
  expect(names(page)).toHaveLength(1300)
  // The first call passes the partial page; later calls have no argument and only ask whether the
  // user is still there.
  const first = show.mock.calls[0]![0]!
  expect(first).toMatchObject({ teamNames: { brand: 'Brand' } })
  expect(names(first)).toEqual(many.slice(0, 100).map(({ key }) => key))

  // if the user has left the page, the other files aren't loaded
  files.mockClear()
  await loadOrgPage(access({ files }, offline), 'org', ALL, () => false)
  expect(files).toHaveBeenCalledTimes(1)
})

it('collects the files folder by folder if their list can’t be loaded, and fails only if no folder can be loaded either', async () => {
  const known = access({ files: offline, drafts: async () => [file('own')] }, async (folder) => [
    file('everywhere'),
    file(`in ${folder}`),
    file('gone', 1),
  ])
  // "everywhere" is in both folders but is listed once, at its first position, and the trashed
  // "gone" is left out. That the test ends at all shows that the cycle is cut.
  expect(names(await loadOrgPage(known, 'org', ALL))).toEqual([
    'own',
    'everywhere',
    'in spring',
    'in posters',
  ])
  // Drafts, folders and the full list all fail now. The teams still load, but that alone doesn't
  // count as a result, so the first error is thrown.
  const unknown = access({ files: offline }, offline)
  unknown.projects.list = offline
  await expect(loadOrgPage(unknown, 'org', ALL)).rejects.toMatchObject({ code: 'offline' })
})

it('offers the teams in which the user may edit, including those in which every member may', async () => {
  const team = (name: string, orgAccess: string, role?: string) => ({
    id: name,
    name,
    orgAccess,
    projectCount: 1,
    me: role ? { role, admin: false, owner: false, requested: false } : null,
  })
  // The user is only a viewer here, but every member may edit, so the team must be offered through
  // `orgAccess`.
  const wide = team('Wide', 'editor', 'viewer')
  const mine = [team('Own', 'none', 'editor'), team('Read', 'viewer', 'viewer'), wide]
  // Repeats the user's own teams, so a team offered twice would show up below.
  const browse = [...mine, team('Library', 'viewer'), team('Open', 'editor'), team('Closed', 'none')]
  const there = {
    teams: { list: async (_: string, filter: string) => (filter === 'mine' ? mine : browse) },
    projects: {
      list: async (team: string, parent: string | null) =>
        parent ? [] : [{ id: `in ${team}`, name: 'Ideas', me: 'editor', trashedAt: null, folderCount: 1 }],
    },
  } as unknown as OrgAccess
  const offered = async (role: 'member' | 'guest') =>
    (await listOrgDestinations(there, 'org', { role })).map(({ id }) => id).join(', ')
  // Sorted by name, each team followed by its folder. "Read", "Library" and "Closed" give no right
  // to edit.
  expect(await offered('member')).toBe('drafts, team:Open, in Open, team:Own, in Own, team:Wide, in Wide')
  // "Wide" is gone too, because access for all members doesn't apply to guests.
  expect(await offered('guest')).toBe('drafts, team:Own, in Own')
})
