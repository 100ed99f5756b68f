/*
 * Plays through publishing, downloading, approving and removing plugins with simulated computers
 * that talk to one test cloud. Each comes from `computer`, which signs a user in, records events
 * and registers its own shutdown. The tests steer the network through `net`, cutting it or
 * altering single answers, and then check what the client still allows. Steps within a test build
 * on each other, since versions, stored downloads and approvals carry over.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { PluginReference } from '../../src/shared/plugins/plugin-lists.ts'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { sayYes } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  for (const end of ends) await end()
  await cloud.stop()
})

/**
 * Passing the `folder` that an earlier computer's `quit` returned gives the new one the same
 * stored data, like a restart. The listener is attached before the sign-in, so events caused by
 * signing in are recorded too.
 */
async function computer(token: string, folder?: string) {
  const made = await newComputer(cloud.service.origin, { live: true, folder })
  ends.push(made.end)
  const events: unknown[] = []
  made.store.serviceEvents.on(({ topic, d }) => /^(plugins|library|fonts)$/.test(topic) && events.push(d))
  await made.signIn(token)
  return { ...made, events }
}

/**
 * The byte order mark and the `Ğ` take several bytes in UTF-8, so sizes in characters and bytes
 * differ: the page has 8 characters but 9 bytes.
 */
const BUNDLE = {
  manifest: {
    id: '1234567890123456789',
    name: 'Tidy',
    api: '1.0.0',
    main: 'code.js',
    ui: { main: 'main.html' },
  },
  code: '\ufeffrun()',
  ui: { main: '<p>Ğ</p>' },
}
const meta = { developmentPath: '/tidy/manifest.json' }

it('runs a published plugin in its organisation, also offline, but not if it was manipulated', async () => {
  const [ada, bob] = [await createTestUser(cloud), await createTestUser(cloud)]
  const here = await computer(await ada.login())
  const there = await computer(await bob.login())
  const { orgs, admin, plugins } = here.api
  const org = await orgs.create({ name: 'Studio' })
  await admin.addPeople(org.id, { emails: [bob.email], role: 'member' })
  await sayYes(cloud, org.id)
  await expect(plugins.publish(org.id, { ...BUNDLE, ui: { '../x': '' } } as never, meta)).rejects.toThrow(
    'bad ui key ../x',
  )
  // One character over the limit: 10 * 2 ** 20 + 1 = 10,485,761, at one byte each.
  await expect(
    plugins.publish(org.id, { ...BUNDLE, code: 'x'.repeat(10 * 2 ** 20 + 1) }, meta),
  ).rejects.toThrow("The plugin's code is larger than 10 MB")
  // The manifest's ID is still free, so the plugin gets it. The second call must then yield
  // version 2 of the same plugin; without a `pluginId` the server would find the ID taken and
  // choose a random one.
  const { id } = await plugins.publish(org.id, BUNDLE, meta)
  expect(id).toBe(BUNDLE.manifest.id)
  expect(await plugins.publish(org.id, { ...BUNDLE, code: 'run(2)' }, meta)).toMatchObject({ id, version: 2 })
  await vi.waitFor(() => expect(there.events).toContainEqual({ what: 'org', orgId: org.id }))

  // Bob doesn't receive the notifications that were sent while he was logged out. Instead, his application is notified
  // that it must reload everything.
  await there.setSession(null)
  // Empties the array in place, because the listener keeps pushing into this same one.
  there.events.length = 0
  await there.signIn(await bob.login())
  await vi.waitFor(() =>
    expect(there.events).toEqual(
      expect.arrayContaining([{ what: 'org', orgId: org.id }, { type: 'missed' }, {}]),
    ),
  )

  // Bob's first download is manipulated, so it is rejected and not stored.
  const remote = there.api.plugins
  expect(await remote.listPrivate(org.id)).toMatchObject([{ id, version: 2, name: 'Tidy' }])
  // Only the body is swapped while the headers stay, so the client has to notice from the content
  // itself.
  there.net.pass = async (url, answer) =>
    url.endsWith('/parts/2/code') ? new Response('steal()', { headers: answer.headers }) : answer
  await expect(remote.bundle(id, 2)).rejects.toMatchObject({ code: 'corrupt' })
  // With the true answers back, the same version loads with its real code, so nothing of the bad
  // download was kept.
  there.net.pass = async (_, answer) => answer
  expect(await remote.bundle(id, 2)).toMatchObject({ code: 'run(2)', ui: { main: '<p>Ğ</p>' } })
  // The server still keeps version 1, as publishing version 2 deleted only versions below min(1,
  // 2) = 1. Asking for it is refused all the same, and the error names the current version.
  await expect(remote.bundle(id, 1)).rejects.toMatchObject({ code: 'conflict', detail: { current: 2 } })
  await expect(remote.bundle('../1', 1)).rejects.toThrow('bad plugin id')

  // After a restart without a network, Bob can still use plugins that were loaded before.
  const folder = await there.quit()
  const later = await computer(await bob.login(), folder)
  later.net.isDown = true
  expect(await later.api.plugins.listPrivate(org.id)).toMatchObject([{ id }])
  expect(await later.api.plugins.bundle(id, 2)).toMatchObject({ code: 'run(2)' })
  later.net.isDown = false

  // A response that arrives after another user has logged in is discarded.
  let release = () => {}
  const held = new Promise<void>((done) => {
    release = done
  })
  // Resolves once the list's answer has arrived but is held back, so the user can be switched at
  // exactly that point.
  const isAsked = new Promise<void>((asked) => {
    later.net.pass = async (url, answer) => {
      if (url.endsWith(`/orgs/${org.id}/plugins`)) {
        asked()
        await held
      }
      return answer
    }
  })
  // Not awaited here, since it can't settle before `release` is called further down.
  const late = later.api.plugins.listPrivate(org.id)
  await isAsked
  await later.signIn(await (await createTestUser(cloud)).login())
  release()
  await expect(late).rejects.toMatchObject({ code: 'stale' })
  later.net.isDown = true
  // The new user gets neither the list nor the code that Bob's session stored in this folder.
  await expect(later.api.plugins.listPrivate(org.id)).rejects.toMatchObject({ code: 'offline' })
  await expect(later.api.plugins.bundle(id, 2)).rejects.toMatchObject({ code: 'offline' })

  const ref: PluginReference = {
    id,
    name: 'Tidy',
    kind: 'plugin',
    editorTypes: ['vuzir'],
    source: { type: 'private', orgId: org.id, version: 2 },
  }
  await plugins.setSaved(ref, true)
  // Bob logs in again, without having a file of the organisation open.
  later.net.isDown = false
  await later.signIn(await bob.login())
  expect(await later.api.plugins.bundle(id, 2)).toMatchObject({ code: 'run(2)' })
  await plugins.removePrivate(id)
  await vi.waitFor(() => expect(later.api.plugins.bundle(id, 2)).rejects.toMatchObject({ code: 'not-found' }))
  expect((await plugins.local()).saved).toEqual([])
  // Deleted plugins keep their row with version 0, so the manifest's ID counts as taken and a
  // random one is chosen.
  expect((await plugins.publish(org.id, BUNDLE, meta)).id).not.toBe(id)
})

it('runs another organisation’s plugin only in workspaces where it is approved', async () => {
  const ada = await createTestUser(cloud)
  const { api, net, store } = await computer(await ada.login())
  const { orgs, admin, teams, plugins } = api
  const [lab, studio] = [await orgs.create({ name: 'Lab' }), await orgs.create({ name: 'Studio' })]
  const { id } = await plugins.publish(lab.id, BUNDLE, meta)
  const ref: PluginReference = {
    id,
    name: 'Tidy',
    kind: 'plugin',
    editorTypes: ['vuzir'],
    source: { type: 'private', orgId: lab.id, version: 1 },
  }
  const me = (await admin.people(studio.id)).items[0]?.id ?? ''
  // Creates a workspace, a team assigned to it and a file placed in that team. Approval is given
  // per workspace, so the file's team is what links it to a decision.
  const place = async (name: string) => {
    const { id: workspaceId } = await admin.createWorkspace(studio.id, { name, adminIds: [me] })
    const team = await teams.create(studio.id, { name })
    await admin.updateWorkspace(workspaceId, { teams: { add: [team.id] } })
    const { fileKey } = await api.workspace.createFile({ name })
    const space = { orgId: studio.id, key: `file-${name}`, teamId: team.id, projectId: null }
    await store.ws.queue.run(() => store.ws.setFileSpace(fileKey, space))
    return { fileKey, workspaceId }
  }
  const [brand, web] = [await place('Brand'), await place('Web')]
  const may = (fileKey: string) => plugins.allowed(fileKey, ref)
  expect(await may(brand.fileKey)).toEqual({ ok: true })

  await admin.updateSettings(studio.id, { pluginApproval: 'approved', pluginRequests: true })
  // The new settings may reach the client with a delay, so this is retried.
  await vi.waitFor(async () =>
    expect(await may(brand.fileKey)).toEqual({ ok: false, reason: 'approval', canRequest: true }),
  )
  const wish = { pluginId: id, kind: 'plugin', name: 'Tidy', manifest: null, reason: 'Please' } as const
  const request = await plugins.request(studio.id, wish)
  expect(await may(brand.fileKey)).toMatchObject({ canRequest: false })
  await plugins.answer(studio.id, request.id, { approve: true, workspaceIds: [brand.workspaceId] })
  expect([await may(brand.fileKey), await may(web.fileKey)]).toEqual([
    { ok: true },
    { ok: false, reason: 'approval', canRequest: true },
  ])
  // Offline, the rules loaded earlier still decide, for approval as well as refusal.
  net.isDown = true
  expect([(await may(brand.fileKey)).ok, (await may(web.fileKey)).ok]).toEqual([true, false])
  net.isDown = false
  expect(await plugins.admin(studio.id, 'plugin')).toMatchObject({
    approved: [{ pluginId: id }],
    private: [],
  })
  // The rules of this organisation aren't known and can't be loaded. So plugins of other organisations don't run, but
  // plugins under development do.
  const known = store.ws.files.get(brand.fileKey)!
  const strange = { ...known.space!, orgId: 'elsewhere' }
  await store.ws.queue.run(() => store.ws.setFileSpace(web.fileKey, strange))
  net.isDown = true
  expect(await may(web.fileKey)).toEqual({ ok: false, reason: 'unknown' })
  const develops = { ...ref, source: { type: 'development' as const, path: '/tidy' } }
  expect(await plugins.allowed(web.fileKey, develops)).toEqual({ ok: true })
  net.isDown = false
  await plugins.unapprove(studio.id, id, brand.workspaceId)
  expect((await may(brand.fileKey)).ok).toBe(false)
})
