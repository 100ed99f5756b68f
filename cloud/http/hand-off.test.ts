/*
 * Drives the hand-off routes through HTTP-like calls against one test cloud that the tests share.
 * Each test adds its own file, so the links, mappings, readers and prototype members, which are
 * stored per file, don't mix although the people are the same. Calls name the person who makes
 * them, so the expected statuses also fix who may do what. Within a test the order counts, because
 * later expectations build on what earlier calls stored.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createTestOrganisation } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

it('stores links and components’ code for everybody who can open the file', async () => {
  const key = await cloud.addFile({})
  const [params, url] = [{ key }, 'https://example.com/docs']
  const add = (nodeId: string, address = url) =>
    cloud.call('editor', 'POST /files/:key/dev-resources', { params, body: { nodeId, url: address } })
  const { json } = await add('1:2')
  const { id } = json.devResource as { id: string }
  expect(json.devResource).toMatchObject({
    nodeId: '1:2',
    name: 'example.com/docs',
    createdBy: cloud.people.editor.id,
  })
  const deep = `I${Array(8).fill('1048576123:45678').join(';')}`
  // In order: the same address twice on one layer is a conflict, the long ID is accepted, and an
  // address with the file scheme is refused.
  expect([
    (await add('1:2')).status,
    (await add(deep)).status,
    (await add('1:2', 'file:///x')).status,
  ]).toEqual([...[409, 200, 400]])
  // Twelve different links are sent at once for one layer. Ten must remain, so the limit has to
  // hold even when requests overlap.
  await Promise.all(Array.from({ length: 12 }, (_, i) => add('1:4', `${url}/${i}`)))
  const read = async (nodeIds?: string) => {
    const answer = await cloud.call('viewer', 'GET /files/:key/dev-resources', { params, query: { nodeIds } })
    return answer.json.devResources as { name: string }[]
  }
  expect(await read('1:4')).toHaveLength(10)
  expect(await read(deep)).toHaveLength(1)
  const one = { params: { key, id } }
  await cloud.call('editor', 'PATCH /files/:key/dev-resources/:id', { ...one, body: { name: 'Docs' } })
  expect(await read('1:2')).toMatchObject([{ name: 'Docs', url }])
  await cloud.call('editor', 'DELETE /files/:key/dev-resources/:id', one)
  expect(await read('1:2')).toEqual([])

  const set = (component: string) =>
    cloud.call('editor', 'PUT /files/:key/code-connect', {
      params,
      body: { nodeId: '1:2', label: 'React', component },
    })
  // Both calls use the same layer and label, so the second replaces the first and one mapping
  // remains. No language is sent, yet the answer says tsx.
  await set('Old')
  await set('Button')
  const mappings = async () =>
    (await cloud.call('viewer', 'GET /files/:key/code-connect', { params })).json.mappings
  expect(await mappings()).toMatchObject([{ label: 'React', component: 'Button', language: 'tsx' }])
  const remove = { params: { key, node: '1:2' }, query: { label: 'React' } }
  await cloud.call('editor', 'DELETE /files/:key/code-connect/:node', remove)
  expect(await mappings()).toEqual([])
  // The same body is sent for every user. The first who may add links gets 200, and the next one
  // gets 409 because the link then exists.
  const body = { nodeId: '1:9', url }
  expect(await cloud.statusForEveryUser('POST /files/:key/dev-resources', { params, body })).toEqual([
    ...[200, 409, 403, 404, 401, 403],
  ])
})

it('notifies users who have viewed the file in Dev Mode of designs that are ready', async () => {
  const key = await cloud.addFile({})
  const params = { key }
  const report = (kind: string, status: string, nodeName: string, changeMessage?: string) =>
    cloud.call('editor', 'POST /files/:key/dev-status', {
      params,
      body: { nodeId: nodeName === 'Card' ? '1:2' : '1:21', nodeName, status, kind, changeMessage },
    })
  const bell = async () => (await cloud.call('viewer', 'GET /notifications')).json.items
  // The viewer hasn't opened the file in Dev Mode yet, so this report must not reach them, nor be
  // delivered later.
  await report('ready', 'READY_FOR_DEV', 'Card')
  expect(await bell()).toEqual([])
  await cloud.call('viewer', 'POST /files/:key/dev-status/viewed', { params })
  await report('ready', 'READY_FOR_DEV', 'Card')
  // Marking a design again changes its notification instead of adding another one.
  await report('ready', 'READY_FOR_DEV', 'Card', 'Taller')
  expect(await bell()).toMatchObject([{ kind: 'dev_ready', count: 1, text: 'Card\nTaller' }])
  // Card was reported twice and Menu twice, but the count is 2, because it counts designs and not
  // reports.
  await report('ready', 'READY_FOR_DEV', 'Menu')
  await report('ready', 'READY_FOR_DEV', 'Menu')
  expect(await bell()).toMatchObject([{ kind: 'dev_ready', count: 2, fileKey: key }])
  await cloud.call('viewer', 'PUT /files/:key/dev-status/notify', { params, body: { notify: false } })
  await report('completed', 'COMPLETED', 'Card')
  expect(await bell()).toHaveLength(1)
  // A report of the kind "ready" with the status NONE contradicts itself and is refused.
  expect((await report('ready', 'NONE', 'Card')).status).toBe(400)
})

it('shows people who were invited to a prototype nothing but the prototype', async () => {
  const key = await cloud.addFile({})
  const { email } = cloud.people.stranger
  const invite = { params: { key }, body: { email } }
  const seen = async () => {
    const { status, json } = await cloud.call('stranger', 'GET /files/:key', { params: { key } })
    return [status, (json as { access?: { prototypeOnly: boolean } }).access?.prototypeOnly]
  }
  expect(await seen()).toEqual([404, undefined])
  expect((await cloud.call('viewer', 'PUT /files/:key/prototype-members', invite)).status).toBe(403)
  await cloud.call('editor', 'PUT /files/:key/prototype-members', invite)
  expect(await seen()).toEqual([200, true])
  const members = await cloud.call('editor', 'GET /files/:key/prototype-members', { params: { key } })
  // The invitation held just an address. The name comes from the stranger's account, which shows
  // that the new member was linked to it.
  expect(members.json.members).toEqual([{ email, name: 'stranger' }])
  await cloud.call('editor', 'DELETE /files/:key/prototype-members/:email', { params: { key, email } })
  expect(await seen()).toEqual([404, undefined])
})

it('lets viewers add links and code to a file if they have a developer seat', async () => {
  const { org, project } = await createTestOrganisation(cloud)
  const params = { key: await cloud.addFile({ org_id: org, folder_id: project }) }
  const answers = []
  for (const seat of ['dev', 'view'] as const) {
    const body = { userIds: [cloud.people.viewer.id], seat }
    await cloud.call('owner', 'PATCH /orgs/:org/admin/people', { params: { org }, body })
    // The address differs per seat, so a refusal in the second round can't come from a duplicate
    // link.
    const link = { nodeId: '1:2', url: `https://example.com/${seat}` }
    const code = { nodeId: '1:2', label: 'React', component: 'Button' }
    answers.push(
      (await cloud.call('viewer', 'POST /files/:key/dev-resources', { params, body: link })).status,
      (await cloud.call('viewer', 'PUT /files/:key/code-connect', { params, body: code })).status,
      (await cloud.call('viewer', 'PATCH /files/:key', { params, body: { name: 'Mine' } })).status,
    )
  }
  // The first three statuses belong to the developer seat, the others to the view seat. Renaming
  // the file is refused with both, so a developer seat adds hand-off rights but no editing.
  expect(answers).toEqual([200, 200, 403, 403, 403, 403])
})
