import { cp, mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { CommentsState } from '../../src/shared/comments/records.ts'
import { StoreError } from '../../src/shared/store/index.ts'
import { computer as newComputer } from '../../src/store/cloud/computer.ts'
import { newcomer } from '../testing/newcomer.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  // some went on with the folder of an earlier one
  for (const end of ends.reverse()) await end()
  await cloud.stop()
})

async function computer(minutesOff = 0, folder?: string) {
  const clock = { now: () => cloud.service.now() + minutesOff * 60_000 }
  const made = await newComputer(cloud.service.origin, { clock, folder })
  ends.push(made.end)
  return made
}

/** A draft that was made just now is with the service. */
const sent = ({ uploads }: Awaited<ReturnType<typeof computer>>, fileKey: string) =>
  expect.poll(() => uploads.finish(fileKey)).toBe('done')

it('brings the files of a computer to every device of their owner, with their images', async () => {
  const [here, there, ada] = [await computer(), await computer(), await newcomer(cloud)]
  const work = await here.api.workspace.createFolder({ name: 'Work', parentId: null })
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan', folderId: work.id })
  const { sha1 } = await here.api.blobs.put(new Uint8Array(5000).fill(7))
  await here.draw(fileKey, 'Card', sha1)
  const anchor = { x: 1, y: 2, pageId: '0:1', nodeId: null, offset: null }
  await here.api.comments.add(fileKey, { message: 'Larger?', mentions: [], anchor })
  const long = await here.api.workspace.createFolder({ name: 'W'.repeat(500), parentId: null })
  await here.api.workspace.createFile({ name: 'P'.repeat(500), folderId: long.id })
  await here.signIn(await ada.login())
  expect(here.file('Work / Plan')).toMatchObject({ fileKey, folderId: null, cloud: { uid: ada.id } })
  expect(here.drafts.status).toMatchObject({ online: true, checked: true, migration: null })

  await there.signIn(await ada.login())
  const copy = there.file('Work / Plan')!
  expect(there.file(`${'W'.repeat(500)} / ${'P'.repeat(9)}`)).toBeDefined()
  expect(copy.cloud).toMatchObject({ remote: true })
  await there.drafts.ensureLocal(copy.fileKey)
  expect(await there.layers(copy.fileKey)).toEqual(['Card'])
  await there.images.downloads.whenIdle()
  expect(await there.api.blobs.has([sha1])).toEqual([true])
  // what was said before follows the file
  const messages = async () => {
    const { threads } = (await there.api.comments.list(copy.fileKey)) as CommentsState
    return threads.map(({ comments }) => comments[0]!.message)
  }
  await expect.poll(messages).toEqual(['Larger?'])

  // a new name that was given offline outlives the old one's return
  const renamed = `Master plan ${'of everything '.repeat(35)}`.trim()
  there.net.isDown = true
  await there.api.workspace.renameFile(copy.fileKey, renamed)
  await there.drafts.renamed(copy.fileKey)
  there.net.isDown = false
  await there.drafts.sync()
  await here.drafts.sync()
  expect([there.file(renamed)?.cloud, here.file(renamed)?.fileKey]).toEqual([
    { uid: ada.id, key: copy.cloud!.key },
    fileKey,
  ])
})

it('shows the way of files that lay there before, and not that of new ones', async () => {
  const shown = async (minutesOff: number) => {
    const here = await computer(minutesOff)
    await here.api.workspace.createFile({ name: 'Plan' })
    await here.signIn(await (await newcomer(cloud)).login())
    expect(here.file('Plan')?.cloud).toHaveProperty('key')
    return (await here.api.multiplayer.uploads()).map(({ name }) => name)
  }
  expect([await shown(-2), await shown(0)]).toEqual([['Plan'], []])
})

it('waits a moment for photos still on their way before a copy of their file goes to the cloud', async () => {
  // by its clock it made the copy a while ago, so the way of that is shown
  const [here, there, ada] = [await computer(), await computer(-2), await newcomer(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  const { sha1 } = await here.api.blobs.put(new Uint8Array(5000).fill(9))
  await here.draw(fileKey, 'Card', sha1)
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())

  let arrive = () => {}
  const arrived = new Promise<void>((done) => {
    arrive = done
  })
  let isAsked = false
  there.net.pass = async (url, answer) => {
    if (url.endsWith(sha1)) await arrived
    isAsked ||= url.endsWith('/blobs/missing')
    return answer
  }
  const api = there.api
  // also what only asks about a document brings it first
  expect(await api.files.needsPlainDocument(there.file('Plan')!.fileKey)).toBe(false)
  const copy = await api.workspace.duplicateFile(there.file('Plan')!.fileKey)
  expect(await api.blobs.has([sha1])).toEqual([false])
  const row = () => there.tracker.list().find((each) => each.fileKey === copy.fileKey)
  await expect.poll(() => isAsked).toBe(true)
  await new Promise((later) => setTimeout(later, 300))
  expect(row()).toMatchObject({ state: 'queued' })
  arrive()
  await expect.poll(row).toMatchObject({ state: 'done' })
  expect(row()).not.toHaveProperty('missingImages')
  const { key } = there.links.record(copy.fileKey)!
  const missing = await there.links.client.call('POST /files/:key/blobs/missing', {
    params: { key },
    body: { sha1s: [sha1] },
  })
  expect(missing).toEqual({ missing: [] })

  // one that nobody has doesn't keep the file back, and the list says so
  const { fileKey: torn } = await here.api.workspace.createFile({ name: 'Torn' })
  await here.draw(torn, 'Card', '1'.repeat(40))
  const duplicate = await here.api.workspace.duplicateFile(torn)
  const uploaded = () => here.tracker.list().find((each) => each.fileKey === duplicate.fileKey)
  await expect.poll(uploaded).toMatchObject({ state: 'done', missingImages: 1 })
})

it('leaves an upload to the computer that began it, and never drops what is only there', async () => {
  const [here, there, ada] = [await computer(), await computer(), await newcomer(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'Card')
  here.net.refuse = /PUT .*snapshot/
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  const copy = there.file('Plan')!
  await expect(there.drafts.ensureLocal(copy.fileKey)).rejects.toMatchObject({ code: 'unavailable' })
  expect(await here.drafts.clearCache()).toMatchObject({ files: 1, pinned: 1 })
  expect(await here.layers(fileKey)).toEqual(['Card'])

  here.net.refuse = /^$/
  here.links.live(fileKey)?.stop()
  await sent(here, fileKey)
  await there.drafts.ensureLocal(copy.fileKey)
  expect(await there.layers(copy.fileKey)).toEqual(['Card'])
})

it.each([
  ['Older', 0],
  ['Older', 10],
  ['Newer', -10],
])(
  'keeps the name that a draft got last: %s without a connection, by a clock %i minutes off',
  async (own, off) => {
    const [here, there, ada] = [await computer(off), await computer(), await newcomer(cloud)]
    await here.signIn(await ada.login())
    const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
    await sent(here, fileKey)
    await there.signIn(await ada.login())
    const rename = async (at: typeof here, name: string) => {
      const [file] = [...at.store.ws.files.keys()]
      await at.api.workspace.renameFile(file!, name)
      await at.drafts.renamed(file!)
    }
    here.net.isDown = true
    const [first, second] = own === 'Older' ? [here, there] : [there, here]
    await rename(first, 'Older')
    // people are never as close as the time that an answer takes
    cloud.service.faults.ahead += 60_000
    await rename(second, 'Newer')
    here.net.isDown = false
    await here.drafts.sync()
    const { name, cloud: place } = here.store.ws.getMeta(fileKey)
    expect([name, place?.renamed]).toEqual(['Newer', undefined])
    await there.drafts.sync()
    expect(there.file('Newer')).toBeDefined()
  },
)

it('keeps the last name of two that arrive late: of two computers, and of one that lost its connection between them', async () => {
  const [here, there, ada] = [await computer(), await computer(), await newcomer(cloud)]
  await here.signIn(await ada.login())
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await sent(here, fileKey)
  await there.signIn(await ada.login())
  const copy = there.file('Plan')!.fileKey
  here.net.isDown = there.net.isDown = true
  await here.api.workspace.renameFile(fileKey, 'Older')
  cloud.service.faults.ahead += 60_000
  await there.api.workspace.renameFile(copy, 'Newer')
  await expect.poll(() => there.store.ws.getMeta(copy).cloud?.renamed).toEqual(['Newer'])
  cloud.service.faults.ahead += 60_000
  for (const each of [here, there, here]) {
    each.net.isDown = false
    await each.drafts.sync()
  }
  const names = () => [here.store.ws.getMeta(fileKey).name, there.store.ws.getMeta(copy).name]
  expect(names()).toEqual(['Newer', 'Newer'])

  cloud.service.faults.delay = 500
  await here.api.workspace.renameFile(fileKey, 'On its way')
  here.net.isDown = true
  await here.api.workspace.renameFile(fileKey, 'Last')
  await here.drafts.renamed(fileKey)
  cloud.service.faults.delay = 0
  here.net.isDown = false
  for (const each of [here, there]) await each.drafts.sync()
  expect(names()).toEqual(['Last', 'Last'])

  // one that had no chance here may be given again elsewhere
  const isUnsent = () => here.store.ws.getMeta(fileKey).cloud?.renamed !== undefined
  for (const [mine, theirs] of [
    ['Early', 'Late'],
    ['Again', 'Early'],
  ] as const) {
    here.net.isDown = true
    await here.api.workspace.renameFile(fileKey, mine)
    await expect.poll(isUnsent).toBe(true)
    cloud.service.faults.ahead += 60_000
    await there.api.workspace.renameFile(copy, theirs)
    await there.drafts.renamed(copy)
    here.net.isDown = false
    await here.drafts.sync()
    expect(names()).toEqual([theirs, theirs])
  }
})

it('keeps the next name of a draft whose last one was on its way when the program ended', async () => {
  const [there, ada] = [await computer(), await newcomer(cloud)]
  let here = await computer()
  await here.signIn(await ada.login())
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await sent(here, fileKey)
  await there.signIn(await ada.login())
  here.net.refuse = /PATCH/
  await here.api.workspace.renameFile(fileKey, 'On its way')
  await here.drafts.renamed(fileKey)
  const { key } = here.store.ws.getMeta(fileKey).cloud as { key: string }

  here = await computer(0, await here.quit())
  here.net.isDown = true
  void here.setSession({ server: cloud.service.origin, token: await ada.login(), userId: ada.id })
  await here.api.workspace.renameFile(fileKey, 'Next')
  cloud.service.faults.ahead += 60_000
  await there.links.client.call('PATCH /files/:key', { params: { key }, body: { name: 'On its way' } })
  here.net.isDown = false
  // its inbox opened again
  here.drafts.reached()
  const names = async () => {
    await there.drafts.sync()
    return [here, there].map((each) => each.file('Next')?.cloud?.key)
  }
  await expect.poll(names).toEqual([key, key])
})

it('brings a draft to the cloud that was made without a connection before its folder went to another computer', async () => {
  const [here, ada] = [await computer(), await newcomer(cloud)]
  const token = await ada.login()
  await here.signIn(token)
  here.net.isDown = true
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'Card')
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-copied-'))
  await cp(await here.quit(), folder, { recursive: true })

  const there = await newComputer(cloud.service.origin, { folder })
  ends.push(there.end)
  // the list of drafts is asked for while the service still hears of the computer
  there.net.pass = async (url, answer) => {
    if (url.endsWith('/me')) await new Promise((later) => setTimeout(later, 300))
    return answer
  }
  there.net.refuse = /PUT .*snapshot/
  const signingIn = there.setSession({ server: cloud.service.origin, token, userId: ada.id })
  await Promise.all([there.drafts.sync(), signingIn])
  there.net.refuse = /^$/
  await expect.poll(() => there.uploads.finish(fileKey)).toBe('done')
})

it('drops documents that the cloud has, and gets them again', async () => {
  const [here, ada] = [await computer(), await newcomer(cloud)]
  const files = await Promise.all(
    ['Old', 'Open', 'Changed'].map((name) => here.api.workspace.createFile({ name })),
  )
  const [old, open, changed] = files.map(({ fileKey }) => fileKey) as [string, string, string]
  await here.draw(old, 'Card')
  await here.signIn(await ada.login())
  await here.draw(changed, 'Not sent')
  await here.api.files.open(open, { mode: 'edit' })
  await expect(here.cloud.setCacheLimit(200 * 1024 ** 2)).rejects.toThrow('at least 256 MB')
  expect(await here.cloud.clearCache()).toMatchObject({ files: 2, pinned: 2 })
  expect(await here.cloud.refresh()).toMatchObject({ online: true, checked: true })
  expect([old, open, changed].map((key) => here.store.ws.files.get(key)?.cloud?.remote)).toEqual([
    true,
    undefined,
    undefined,
  ])
  here.net.isDown = true
  await expect(here.drafts.ensureLocal(old)).rejects.toThrow('“Old” isn')
  here.net.isDown = false
  await here.drafts.ensureLocal(old)
  expect(await here.layers(old)).toEqual(['Card'])
})

it('a draft that was deleted elsewhere goes to the trash, unless it has work that nobody else has', async () => {
  const [here, ada] = [await computer(), await newcomer(cloud)]
  const files = await Promise.all(['Sent', 'Changed'].map((name) => here.api.workspace.createFile({ name })))
  const [sent, changed] = files.map(({ fileKey }) => fileKey) as [string, string]
  const token = await ada.login()
  await here.signIn(token)
  await here.draw(changed, 'Not sent')
  const keys = files.map(({ fileKey }) => here.links.record(fileKey)!.key)
  for (const key of keys)
    for (const route of ['POST /files/:key/trash', 'DELETE /files/:key'] as const)
      await cloud.call(null, route, { params: { key }, headers: { authorization: `Bearer ${token}` } })
  // its room says it, too
  await Promise.all([here.drafts.sync(), here.drafts.gone(sent)])
  expect(here.store.ws.files.get(sent)).toMatchObject({ trashedAt: expect.any(Number) })
  await here.drafts.sync()
  expect(here.links.record(sent)).toBe(null)
  const anew = here.store.ws.files.get(changed)!
  expect([anew.trashedAt, keys.includes(anew.cloud!.key as string)]).toEqual([null, false])
  expect(await here.layers(changed)).toEqual(['Not sent'])
  expect(here.links.record(changed)).toMatchObject({ role: 'owner' })
})

it('empties the trash but for what came out of it elsewhere, and what the service refuses', async () => {
  const [here, there, ada] = [await computer(), await computer(), await newcomer(cloud)]
  for (const at of [here, there]) await at.signIn(await ada.login())
  const names = ['Back', 'Refused', 'Old']
  const [back, refused, old] = (await Promise.all(
    names.map(async (name) => (await here.api.workspace.createFile({ name })).fileKey),
  )) as [string, string, string]
  for (const fileKey of [back, refused, old]) await sent(here, fileKey)
  const folder = await here.api.workspace.createFolder({ name: 'Work', parentId: null })
  await here.api.workspace.moveFiles([back, refused], folder.id)
  await here.api.workspace.trash({ files: [old], folders: [folder.id] })
  await there.drafts.sync()
  await there.api.workspace.restore({ files: [there.file('Back')!.fileKey] })

  const { client } = here.links
  const call = client.call.bind(client) as (...args: unknown[]) => Promise<unknown>
  const { key } = here.links.record(refused)!
  client.call = ((route: string, sent: { params?: { key?: string } }) =>
    route === 'DELETE /files/:key' && sent.params?.key === key
      ? Promise.reject(new StoreError('unavailable', 'The server is busy'))
      : call(route, sent)) as never
  await expect(here.api.workspace.emptyTrash()).rejects.toThrow(/“Back” was taken out|busy/)
  client.call = call as never
  expect(here.file('Back')).toMatchObject({ trashedAt: null, folderId: null })
  // it is in the trash with its folder, which stays for it
  expect(await here.api.workspace.restore({ folders: [folder.id] })).toEqual({ files: [refused] })
  await here.drafts.sync()
  await there.drafts.sync()
  expect(there.file('Back')).toMatchObject({ trashedAt: null })
  expect([there.file('Old'), here.store.ws.files.has(old)]).toEqual([undefined, false])
})

it('leaves nothing of a draft that is deleted while the service hears of it', async () => {
  const [here, ada] = [await computer(), await newcomer(cloud)]
  await here.signIn(await ada.login())
  let isTold = false
  here.net.pass = async (url, answer) => {
    if (!url.endsWith('/me/drafts')) return answer
    isTold = true
    await new Promise((later) => setTimeout(later, 300))
    return answer
  }
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await expect.poll(() => isTold).toBe(true)
  await here.api.workspace.trash({ files: [fileKey] })
  await here.api.workspace.emptyTrash()
  here.net.pass = async (_, answer) => answer
  await here.drafts.sync()
  await here.drafts.sync()
  expect(here.file('Plan')).toBeUndefined()
})

it('keeps the name that a draft got after the service had heard of it and could not say so', async () => {
  const [here, ada] = [await computer(), await newcomer(cloud)]
  await here.signIn(await ada.login())
  let isLost = false
  here.net.pass = async (url, answer) => {
    if (!url.endsWith('/me/drafts')) return answer
    isLost = true
    here.net.isDown = true
    throw new TypeError('fetch failed')
  }
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await expect.poll(() => isLost).toBe(true)
  await here.api.workspace.renameFile(fileKey, 'Better plan')
  here.net.pass = async (_, answer) => answer
  here.net.isDown = false
  const names = async () => {
    await here.drafts.sync(true)
    const { drafts } = await here.links.client.call('GET /me/drafts', {})
    return [here.store.ws.files.get(fileKey)!.name, ...drafts.map(({ name }) => name)]
  }
  await expect.poll(names).toEqual(['Better plan', 'Better plan'])
})

it('lets nobody wait who throws away hundreds of files, and takes them back', async () => {
  const key = await cloud.addFile({})
  cloud.service.faults.limits = true
  const statuses = new Set<number>()
  for (let round = 0; round < 20; round++) {
    const route = round % 2 ? 'POST /files/:key/restore' : 'POST /files/:key/trash'
    const calls = Array.from({ length: 40 }, () => cloud.call('owner', route, { params: { key } }))
    for (const { status } of await Promise.all(calls)) statuses.add(status)
  }
  cloud.service.faults.limits = false
  expect(statuses).not.toContain(429)
})
