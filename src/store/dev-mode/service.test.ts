/*
 * Runs the service through its repository on a real temporary folder, with a stub for the
 * workspace and, in the last test, one for the cloud. Each call of `begin` opens a new service on
 * the same folder, so a second call stands for a restart: what was in memory is gone, and only the
 * stored records carry over.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { FileMeta } from '../../shared/store/index.ts'
import { createDiskServiceStorage } from '../disk/service-place.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { devMode } from './index.ts'
import type { DevModeCloud } from './shared-records.ts'

const [MAIN, BRANCH, TEAM] = ['M', 'B', 'T'].map((letter) => letter.repeat(22)) as [string, string, string]
/**
 * Three cases for finding the records: a plain file, a branch that leads to its main file, and a
 * file of a space, which needs the cloud.
 */
const files = new Map(
  [
    { fileKey: MAIN },
    { fileKey: BRANCH, branch: { mainFileKey: MAIN } },
    { fileKey: TEAM, space: 'acme' },
  ].map((file) => [file.fileKey, file as unknown as FileMeta]),
)
const LINK = { nodeId: '1:2', url: 'https://example.com/docs' }

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'dev-mode-'))
  for (const key of files.keys()) await mkdir(join(folder, key))
})
afterEach(() => rm(folder, { recursive: true }))

function begin() {
  const told: string[] = []
  const dirs = { root: folder, files: folder, tmp: folder }
  const place = createDiskServiceStorage(dirs, { ws: { files } as unknown as WorkspaceModel, log: () => {} })
  // Events are shortened to the first letter of the key, such as "B resources" for the branch.
  const service = devMode.open(place, ({ fileKey, what }) => told.push(`${fileKey[0]} ${what}`))
  return { api: service.createRepository(), told, service }
}

test('a branch shares the links and code mappings of its main file, also after a restart', async () => {
  const { api, told } = begin()
  const added = await api.addDevResource(BRANCH, LINK)
  await api.setCodeConnect(MAIN, {
    nodeId: '1:2',
    label: 'React',
    component: 'Button',
    source: '',
    instructions: '',
  })
  // A change made through the branch is announced for the branch and for the main file that holds
  // the record. The mapping was set on the main file itself, so both keys are the same and give
  // one event.
  expect(told).toEqual(['B resources', 'M resources', 'M codeConnect'])
  const again = begin().api
  expect(await again.devResources(MAIN)).toEqual([{ ...added, fileKey: MAIN }])
  expect(await again.codeConnect(BRANCH)).toMatchObject([{ label: 'React', component: 'Button' }])
  expect(await again.devResources(BRANCH, ['1:3'])).toEqual([])
})

test('links that are added at the same time are all kept', async () => {
  const { api } = begin()
  // Each addition reads the whole list and writes it back. Without the queue for each list, they
  // would start from the same state and overwrite each other's links. Eight stays below the limit
  // of ten for a layer.
  await Promise.all(
    Array.from({ length: 8 }, (_, i) =>
      api.addDevResource(MAIN, { ...LINK, url: `https://example.com/${i}` }),
    ),
  )
  expect(await api.devResources(MAIN)).toHaveLength(8)
})

test('a layer inside an instance has its own links', async () => {
  const { api } = begin()
  const nodeId = 'I1:2;3:4;5:6'
  await api.addDevResource(MAIN, { ...LINK, nodeId })
  await api.addDevResource(MAIN, { ...LINK, nodeId: '5:6' })
  // The link on `5:6` must not show up here, although the path ends with that id.
  expect(await api.devResources(MAIN, [nodeId])).toMatchObject([{ nodeId }])
  for (const bad of ['I', 'I1:2;', 'I1:2;x', '1:2;3:4', ''])
    await expect(api.addDevResource(MAIN, { ...LINK, nodeId: bad })).rejects.toMatchObject({
      code: 'invalid',
    })
})

test('a damaged record isn’t read as empty, and the first write renames it', async () => {
  const path = join(folder, MAIN, 'dev-resources.json')
  await writeFile(path, '{"v":1,"devRes')
  const { api } = begin()
  // Reading leaves the damaged text where it is. Only a change sets it aside and starts an empty
  // list.
  await expect(api.devResources(MAIN)).rejects.toMatchObject({ code: 'corrupt' })
  await api.addDevResource(MAIN, LINK)
  const aside = (await readdir(join(folder, MAIN))).find((name) => name.includes('.damaged-'))!
  expect(await readFile(join(folder, MAIN, aside), 'utf8')).toBe('{"v":1,"devRes')
  // A record with a newer version isn't set aside even for a change, so its content isn't lost.
  await writeFile(path, '{"v":2,"devResources":[]}')
  await expect(api.addDevResource(MAIN, LINK)).rejects.toMatchObject({ code: 'unsupported-format' })
})

test('shared files without a cloud service and unknown files give clear errors', async () => {
  const { api } = begin()
  await expect(api.devResources(TEAM)).rejects.toMatchObject({ code: 'unavailable' })
  // The key is looked up among the known files first, so it fails before it could become part of a
  // path.
  await expect(api.devResources('../secret')).rejects.toMatchObject({ code: 'not-found' })
})

test('a shared file has its records at the service, including those from before it was shared', async () => {
  // Empty at first, so the main file counts as not shared until its key is set below.
  const rooms = new Map<string, string>()
  const asked: string[] = []
  const cloud: DevModeCloud = {
    roomKey: (fileKey) => rooms.get(fileKey) ?? null,
    localCopyOf: (room) => [...rooms].find(([, key]) => key === room)?.[0] ?? null,
    call: async (method, path, body) => {
      asked.push(`${method} ${path}${body ? ` ${(body as { url?: string }).url}` : ''}`)
      return { devResources: [], devResource: {} }
    },
    onChange: () => () => {},
  }
  const { api, told, service } = begin()
  service.connect(cloud)
  await api.addDevResource(MAIN, LINK)
  expect(asked).toEqual([])
  // The next read finds a link that was stored before sharing, so it uploads that link first: the
  // POST comes before the GET.
  rooms.set(MAIN, 'room-1')
  // A branch that isn't shared itself reads the records of its main file.
  await api.devResources(BRANCH, ['1:2'])
  // The key at the service leads back to the same local file, whose records are already uploaded,
  // so no second POST follows.
  await api.devResources('room-1')
  // Too many ids for a URL.
  await api.devResources(
    'room-1',
    Array.from({ length: 1000 }, (_, i) => `I1:${i};3:4`),
  )
  expect(asked).toEqual([
    `POST /files/room-1/dev-resources ${LINK.url}`,
    'GET /files/room-1/dev-resources?nodeIds=1%3A2',
    'GET /files/room-1/dev-resources',
    'GET /files/room-1/dev-resources',
  ])
  told.length = 0
  await api.removeDevResource(MAIN, 'x')
  // The file's own key is both the one asked for and the one found, so it gives one event, and the
  // key at the service another.
  expect(told).toEqual(['M resources', 'r resources'])
  asked.length = 0
  // After a restart, the records aren't uploaded again.
  const again = begin()
  // The new service has no memory of the upload. It relies on the `sharedAs` field in the stored
  // record, which names the same room.
  again.service.connect(cloud)
  await again.api.devResources(MAIN)
  expect(asked).toEqual(['GET /files/room-1/dev-resources'])
  // Invitations go by the file's own key at the service. The branch has none, so it is refused,
  // although it reads links from the room of its main file.
  await again.api.invitePrototype(MAIN, ' a@b.test ')
  await expect(again.api.invitePrototype(BRANCH, 'a@b.test')).rejects.toMatchObject({ code: 'invalid' })
})
