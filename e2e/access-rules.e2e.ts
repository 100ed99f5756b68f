import { mkdirSync } from 'node:fs'
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { root } from '../scripts/setup.mjs'
import { type Application, waitUntil } from './application.ts'
import { generateTotpCode, readQrCode } from './authenticator.ts'
import { startApplicationAsUser } from './cloud-users.ts'
import { waitForEditorOf } from './editor.ts'
import { createAndSelectLayers } from './paints.ts'

// Rules of an organisation that restrict access to its files. Ben uses the application, while the organisation's admin
// sends requests to the service. Each test continues where the previous one ended.

/** The service in this process. It is imported dynamically and untyped, because it has its own packages and types. */
let cloud: any
let sayYes: (cloud: unknown, org: string) => Promise<void>
let serviceProxy: Server
/** The open connections between Ben's application and the service. They go through a proxy, which the tests can cut. */
const proxyConnections = new Set<Socket>()
let ben: Application
let home: Frame
let editor: Frame
let org: string
let team: string
let benId: string
/** The IP address from which the service receives Ben's requests. All other users have a different address. */
const ADDRESS = '127.0.0.9'

/** Sends a request to the service as the organisation's admin, and returns the response. */
const requestAsAdmin = async (route: string, body?: object, params: object = {}) => {
  const answer = await cloud.call('owner', route, { params: { org, ...params }, body })
  if (answer.status !== 200) throw new Error(`${route}: ${answer.text}`)
  return answer.json
}
const changeOrgSettings = (settings: object) => requestAsAdmin('PATCH /orgs/:org/admin/settings', settings)

beforeAll(async () => {
  const testing = await import(join(root, 'cloud/testing/service.ts'))
  cloud = await testing.startTestCloud()
  ;({ sayYes } = await import(join(root, 'cloud/testing/organisation.ts')))
  const port = Number(new URL(cloud.service.origin).port)
  serviceProxy = createServer((socket) => {
    const onward = connect({ port, host: '127.0.0.1', localAddress: ADDRESS })
    for (const end of [socket, onward]) end.on('error', () => {})
    proxyConnections.add(socket)
    socket.pipe(onward).pipe(socket)
    socket.on('close', () => onward.destroy())
    onward.on('close', () => socket.destroy())
  })
  await new Promise<void>((done) => void serviceProxy.listen(0, '127.0.0.1', done))

  const server = `http://127.0.0.1:${(serviceProxy.address() as AddressInfo).port}`
  ben = await startApplicationAsUser('Ben', server, { env: { MIRELO_HEADLESS: '1280x800' } })
  home = await ben.frame('files')

  const made = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  org = made.json.org.id
  await requestAsAdmin('POST /orgs/:org/admin/people', {
    emails: ['ben@example.com'],
    role: 'guest',
    seat: 'full',
  })
  await sayYes(cloud, org)
  const { people } = await requestAsAdmin('GET /orgs/:org/people')
  benId = people.find(({ email }: { email: string }) => email === 'ben@example.com').id
  team = (await requestAsAdmin('POST /orgs/:org/teams', { name: 'Brand' })).team.id
  await requestAsAdmin('POST /teams/:team/projects', { name: 'Spring' }, { team })
  await requestAsAdmin('PUT /teams/:team/members', { email: 'ben@example.com', role: 'editor' }, { team })
})
afterAll(async () => {
  await ben?.stop()
  serviceProxy?.close()
  await cloud?.stop()
})

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await ben.window.screenshot({ path: join(folder, `gates-${name}.png`) })
}
/** Waits until no rule blocks the open file any more. */
const waitForAccess = () => editor.locator('.gate').waitFor({ state: 'detached' })

test('a guest turns on two-factor authentication, and the open file continues without reloading', async () => {
  await expect
    .poll(async () => {
      await home.locator('.home-space').click()
      const count = await home.getByRole('menuitemradio', { name: 'Studio' }).count()
      if (count === 0) await home.locator('body').press('Escape')
      return count
    })
    .toBe(1)
  await home.getByRole('menuitemradio', { name: 'Studio' }).click()
  await home.getByRole('button', { name: 'Brand' }).click()
  await home.getByRole('option', { name: 'Spring' }).dblclick()
  await home.getByRole('button', { name: 'New design file' }).click()
  await waitUntil('his file', async () => (await ben.state()).windows[0].state.tabs[0]?.status === 'ready')
  editor = await ben.frame('//e1.')

  await requestAsAdmin('PUT /orgs/:org/admin/governance', { governancePlus: true })
  await changeOrgSettings({ twoFactorForGuests: true })
  await editor.getByText('Studio requires two-factor authentication for guests.').waitFor()
  await saveScreenshot('two-factor')
  await editor.getByRole('button', { name: 'Set up two-factor authentication' }).click()
  await editor.getByRole('button', { name: 'Enable two-factor authentication' }).click()
  await editor.locator('[data-two-factor-qr]').waitFor()
  const secret = new URL(await readQrCode(editor)).searchParams.get('secret')!
  await editor.getByRole('textbox', { name: '6-digit code' }).fill(generateTotpCode(secret))
  await editor.getByRole('button', { name: 'Verify' }).click()
  await editor
    .getByRole('dialog', { name: 'Save your recovery codes' })
    .getByRole('button', { name: 'Done' })
    .click()
  await editor.getByRole('dialog', { name: 'Settings' }).press('Escape')
  await waitForAccess()
})

test('a policy covers the open file until the user accepts it', async () => {
  const policy = { title: 'Care', text: 'Be careful.', audience: 'guests', cadence: 'once' }
  await requestAsAdmin('POST /orgs/:org/admin/policies', policy)
  await editor.getByText('Agree to Studio’s policies to open this file.').waitFor()
  await saveScreenshot('policy')
  await editor.getByRole('button', { name: 'Agree' }).click()
  await waitForAccess()
  await home.locator('.gate').waitFor({ state: 'detached' })
})

test('a guest is warned before their access expires, and can stay as a member', async () => {
  const day = 86_400_000
  const expiresAt = Date.now() + 5 * day - 60_000
  await requestAsAdmin('PUT /orgs/:org/admin/guests/expiration', { userIds: [benId], expiresAt })
  await home.getByText('Your guest access to Studio ends in 5 days.').waitFor({ state: 'attached' })
  cloud.service.faults.ahead = 6 * day
  await requestAsAdmin('PATCH /orgs/:org', { name: 'Studio' })
  for (const page of [editor, home])
    await page.getByText('Your guest access to Studio has ended.').waitFor({ state: 'attached' })
  await saveScreenshot('guest')
  await requestAsAdmin('PATCH /orgs/:org/admin/people', { userIds: [benId], role: 'member' })
  await sayYes(cloud, org)
  await waitForAccess()
  await home.locator('.gate').waitFor({ state: 'detached' })
  cloud.service.faults.ahead = 0
})

test('a member with another email domain is told which address isn’t approved', async () => {
  await requestAsAdmin('POST /orgs/:org/admin/domains', { domain: 'example.com' })
  await cloud.service.db.all(
    `UPDATE org_parts SET value = replace(value, '"verified":false', '"verified":true') WHERE part = 'identity'`,
  )
  const allow = (...ranges: string[]) =>
    requestAsAdmin('PUT /orgs/:org/admin/ip-allowlist', { enabled: true, ranges })
  await allow('203.0.113.0/24')
  for (const page of [editor, home]) {
    await page.getByText('Studio only allows access from approved networks.').waitFor({ state: 'attached' })
    await page.getByText(`Your IP address: ${ADDRESS}`).waitFor({ state: 'attached' })
  }
  await saveScreenshot('address')
  await allow('203.0.113.0/24', ADDRESS)
  await waitForAccess()
  await home.locator('.gate').waitFor({ state: 'detached' })
})

test('image tools say that the organisation has turned off AI', async () => {
  const hands = await waitForEditorOf(
    ben,
    await editor.evaluate(() => window.__quorixEditor!.source.fileKey!),
  )
  const paint = await editor.evaluate(async () => {
    const canvas = new OffscreenCanvas(40, 30)
    canvas.getContext('2d')!.fillRect(10, 10, 20, 10)
    const blob = await canvas.convertToBlob()
    const [image] = (await window.__quorixEditor!.images.importFiles([new File([blob], 'Photo.png')])).images
    return {
      type: 'IMAGE',
      image: { hash: image!.hash.match(/../g)!.map((pair) => Number.parseInt(pair, 16)) },
    }
  })
  await createAndSelectLayers(hands, [{ type: 'ROUNDED_RECTANGLE', fillPaints: [paint as never] }])
  await changeOrgSettings({ aiEnabled: false })
  const tool = editor.locator('[data-image-tool="vectorize"]')
  await waitUntil('the refusal', async () => {
    if (await editor.getByText('Your organization has turned off AI features.').count()) return true
    // until the new rule has arrived, the tool opens normally, so close it and try again
    await editor.locator('body').press('Escape')
    await editor.evaluate(() => window.__quorixEditor!.engine.setSelection(['9:1']))
    await tool.click()
    return false
  })
  await changeOrgSettings({ aiEnabled: true })
})

test('a changed role in a folder takes effect on its open page at once', async () => {
  const makes = home.getByRole('button', { name: 'New design file' })
  await makes.waitFor({ state: 'attached' })
  const change = (role: string) =>
    requestAsAdmin('PATCH /teams/:team/members/:principal', { role }, { team, principal: `u:${benId}` })
  const tools = editor.locator('.image-bar')
  await tools.waitFor({ state: 'attached' })
  // Make another user the owner, because a file's owner can always edit it
  await cloud.service.db.all('UPDATE files SET owner_id = (SELECT id FROM users WHERE id <> $1)', [benId])
  await change('viewer')
  await makes.waitFor({ state: 'detached' })
  await tools.waitFor({ state: 'detached' })
  await change('editor')
  await makes.waitFor({ state: 'attached' })
})

test('access that was blocked stays blocked offline, and a prototype-only viewer still sees only the prototype', async () => {
  const { port } = serviceProxy.address() as AddressInfo
  const goOffline = async () => {
    const closed = new Promise((done) => serviceProxy.close(done))
    for (const line of proxyConnections) line.destroy()
    await closed
  }
  const allow = (range: string) =>
    requestAsAdmin('PUT /orgs/:org/admin/ip-allowlist', { enabled: true, ranges: [range] })
  const refusal = () => editor.getByText('Studio only allows access from approved networks.')
  const draws = () => editor.locator('[data-editor]').waitFor({ state: 'attached' })
  await allow('203.0.113.0/24')
  await refusal().waitFor({ state: 'attached' })
  await goOffline()
  ben = await ben.restart()
  editor = await ben.frame('//e1.')
  await refusal().waitFor({ state: 'attached' })
  await saveScreenshot('offline')

  await new Promise<void>((done) => void serviceProxy.listen(port, '127.0.0.1', done))
  await allow(ADDRESS)
  await draws()
  const { files } = await requestAsAdmin('GET /orgs/:org/files')
  const params = { key: files[0].key }
  await requestAsAdmin('PUT /files/:key/prototype-members', { email: 'ben@example.com' }, params)
  await requestAsAdmin('DELETE /teams/:team/members/:principal', undefined, { team, principal: `u:${benId}` })
  await editor.locator('.present').waitFor({ state: 'attached' })
  await goOffline()
  ben = await ben.restart()
  editor = await ben.frame('//e1.')
  await editor.locator('.present').waitFor({ state: 'attached' })
  await editor.locator('.present-wait').waitFor({ state: 'detached' })
  expect(await editor.locator('[data-editor]').count()).toBe(0)
  await saveScreenshot('prototype')

  await new Promise<void>((done) => void serviceProxy.listen(port, '127.0.0.1', done))
  await requestAsAdmin('PUT /teams/:team/members', { email: 'ben@example.com', role: 'editor' }, { team })
  await draws()
  home = await ben.frame('files')
})

test('an inactive user with several windows is warned once and logged out in all of them', async () => {
  const limit = (limit: number) =>
    cloud.call(null, 'POST /dev/idle', { body: { email: 'ben@example.com', limit } })
  await ben.end()
  // The warning comes one minute before the logout. So there are 30 s to start and to open a second window
  await limit(90_000)
  ben = await ben.restart()
  await ben.command('file.new-window')
  await waitUntil('two windows', async () => {
    const { windows, loading } = await ben.state()
    return windows.length === 2 && loading === 0
  })
  const warnings = async () => {
    const found = ben
      .windows()
      .flatMap((window) => window.frames())
      .map((frame) => frame.getByRole('dialog', { name: 'Are you still there?' }))
    const counts = await Promise.all(found.map((dialog) => dialog.count().catch(() => 0)))
    return found.filter((_, i) => counts[i])
  }
  const isWarned = () => expect.poll(async () => (await warnings()).length, { timeout: 60_000 })
  await isWarned().toBe(1)
  const sessions = (): Promise<{ active_at: number }[]> =>
    cloud.service.db.all('SELECT active_at FROM auth_sessions WHERE user_id = $1', [benId])
  // Escape confirms that Ben is still there. The shorter limit then logs him out
  await limit(15_000)
  const [before] = await sessions()
  await (await warnings())[0]!.press('Escape')
  await expect.poll(async () => (await sessions())[0]?.active_at).toBeGreaterThan(before!.active_at)
  await isWarned().toBe(1)
  await expect.poll(sessions).toEqual([])
  await waitUntil('the welcome window', async () => {
    const { windows, welcome, loading } = await ben.state()
    return welcome && windows.length === 0 && loading === 0
  })
  await ben.reconnect()
  const welcome = await ben.frame('welcome')
  await welcome.getByText('You were logged out because you were inactive.').waitFor()
  await saveScreenshot('logged-out')
})
