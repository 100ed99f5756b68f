import { afterAll, beforeAll, expect, it } from 'vitest'
import { computer as newComputer } from '../../src/store/cloud/computer.ts'
import { newcomer } from '../testing/newcomer.ts'
import { organisation, type Place } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let place: Place
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
  place = await organisation(cloud)
})
afterAll(async () => {
  for (const end of ends) await end()
  await cloud.stop()
})

/** `live` ones get to their files' rooms. */
async function computer(token?: string, live = false) {
  const made = await newComputer(cloud.service.origin, { live })
  ends.push(made.end)
  if (token) await made.signIn(token)
  return made
}
type Computer = Awaited<ReturnType<typeof computer>>

/** Its content is with the service. */
const arrived = ({ links }: Computer, fileKey: string) =>
  expect
    .poll(async () => links.record(fileKey) !== null && !(await links.hasUnsent(fileKey)), {
      timeout: 10_000,
    })
    .toBe(true)

/** A file in the organisation's folder, made by its owner. */
async function fileInTeam(name: string) {
  const owner = await computer(cloud.people.owner.token)
  const { file } = await owner.api.projects.createFile(place.project, { name })
  return file.key
}

const shown = async ({ api }: Computer) => {
  const lists = await Promise.all([
    api.workspace.listFiles({ in: 'drafts' }),
    api.workspace.listFiles({ in: 'recents' }),
    api.workspace.listFiles({ in: 'search', text: 'a' }),
  ])
  const libraries = await api.libraries.listAvailable()
  return [...lists.flat().map(({ name }) => name), ...libraries.map(({ libraryFileKey }) => libraryFileKey)]
}

it('shows whoever logs in next nothing of the person before', async () => {
  const { editor, stranger } = cloud.people
  const [ada, here] = [await newcomer(cloud), await computer(undefined, true)]
  const { api } = here
  const folder = await api.workspace.createFolder({ name: 'Atlas', parentId: null })
  const library = await api.workspace.createFile({ name: 'Palette', folderId: folder.id })
  await api.libraries.publish({ libraryFileKey: library.fileKey, assets: [] })
  await api.workspace.updateWorkspace({ defaultLibraries: [library.fileKey] })
  await here.signIn(editor.token)
  const draft = await api.workspace.createFile({ name: 'Draft of Ada' })
  const branch = await api.branches.create(draft.fileKey, 'Another way')
  const inTeam = await here.multiplayer.openShared(await fileInTeam('Website plan'))
  const giver = await computer(stranger.token)
  const gift = await giver.api.workspace.createFile({ name: 'A gift' })
  await arrived(giver, gift.fileKey)
  await giver.multiplayer.setLinkAccess(gift.fileKey, 'editor')
  const given = await here.multiplayer.openShared(giver.links.record(gift.fileKey)!.key)
  const files = [library, draft, { fileKey: branch.branchFileKey }, inTeam, given].map(
    ({ fileKey }) => fileKey,
  )
  for (const fileKey of files) await api.workspace.recordViewed(fileKey)
  expect((await shown(here)).length).toBeGreaterThan(5)

  await here.signIn(await ada.login())
  expect(await shown(here)).toEqual([])
  for (const fileKey of files)
    await expect(api.files.open(fileKey, { mode: 'edit' })).rejects.toMatchObject({ code: 'forbidden' })
  const own = await api.workspace.createFile({ name: 'Draft of Eve' })
  expect(own.enabledLibraries).toEqual([])

  await here.signIn(editor.token)
  expect(await shown(here)).toContain('Another way')
  expect(await shown(here)).not.toContain('Draft of Eve')
})

it('an organisation’s rules hold in branches of its files, and for people who were only given one', async () => {
  const { org } = place
  const key = await fileInTeam('Ruled')
  const plugin = {
    id: '1234567890123456789',
    name: 'Tidy',
    kind: 'plugin' as const,
    source: { type: 'private' as const, orgId: 'o_elsewhere', version: 1 },
    editorTypes: ['vuzir' as const],
  }
  const member = await computer(cloud.people.editor.token, true)
  const { fileKey: main } = await member.multiplayer.openShared(key)
  const { branchFileKey } = await member.api.branches.create(main, 'Another way')
  // opened by its link: no list was read
  expect(member.store.ws.getMeta(main).space).toMatchObject({ teamId: place.team, projectId: place.project })

  await member.multiplayer.setLinkAccess(main, 'editor')
  const outsider = await computer(await (await newcomer(cloud)).login())
  const { fileKey: given } = await outsider.multiplayer.openShared(key)
  expect(outsider.store.ws.getMeta(given)).toMatchObject({ invitedTo: { orgId: org, key } })
  expect(outsider.store.ws.getMeta(given).space).toBeUndefined()

  expect(await outsider.api.plugins.allowed(given, plugin)).toEqual({ ok: true })
  await cloud.call('owner', 'PATCH /orgs/:org/admin/settings', {
    params: { org },
    body: { pluginApproval: 'approved' },
  })
  for (const [{ api }, fileKey] of [
    [member, branchFileKey],
    [outsider, given],
  ] as const)
    expect(await api.plugins.allowed(fileKey, plugin)).toMatchObject({ ok: false, reason: 'approval' })
})
