import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { out } from '../scripts/build.mjs'
import { findBrowser } from '../scripts/setup.mjs'
import { WAIT_TIMEOUT_MS } from './application.ts'
import { acceptOrgInvitations, CloudProcess, createApiCaller } from './cloud-users.ts'

// When a page of an organisation blocks a user, it must offer a way to continue. Each test continues where the previous
// one ended. Ada sends requests to the service, and Ben uses plain browsers and starts without an account.

const cloud = new CloudProcess({ MIRELO_CLOUD_WEB: join(out, 'pages') })
let ada: ReturnType<typeof createApiCaller>
let browser: Browser
let ben: Page
let org = ''
let team = ''
let file = ''
beforeAll(async () => {
  await cloud.start()
  ada = createApiCaller(cloud.origin, 'ada@example.com')
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  org = (await ada('POST', '/orgs', { name: 'Studio' })).org.id
  team = (await ada('POST', `/orgs/${org}/teams`, { name: 'Brand' })).team.id
  await ada('PATCH', `/teams/${team}`, { orgAccess: 'editor' })
  await ada('POST', `/teams/${team}/projects`, { name: 'Spring' })
  await ada('PUT', `/orgs/${org}/admin/governance`, { governancePlus: true })
  const policy = { title: 'Care', text: 'Be careful.', audience: 'members', cadence: 'once' }
  const made = await ada('POST', `/orgs/${org}/admin/policies`, policy)
  await ada('POST', `/orgs/${org}/policies/${made.policy.id}/acknowledge`, {})
})
afterAll(async () => {
  if (ben) await saveScreenshot('end')
  await browser?.close()
  await cloud.stop()
})

const button = (name: string | RegExp) => ben.getByRole('button', { name, exact: true })

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await ben.screenshot({ path: join(folder, `ways-${name}.png`) })
}
const waitForEditor = () => ben.waitForFunction(() => window.__quorixEditor)
const layers = () =>
  ben.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return engine.readNodes([store.page], { subtree: true }).length - 1
  })
async function draw(from: [number, number]) {
  await ben.keyboard.press('r')
  await ben.mouse.move(...from)
  await ben.mouse.down()
  await ben.mouse.move(from[0] + 60, from[1] + 60, { steps: 5 })
  await ben.mouse.up()
}

test('an invitation email leads through signing up and accepting a policy to a first file', async () => {
  await ada('POST', `/orgs/${org}/admin/people`, {
    emails: ['ben@example.com'],
    role: 'member',
    seat: 'full',
  })
  const link = await cloud.waitForEmailLink('Join Studio')
  ben = await (await browser.newContext({ viewport: { width: 1280, height: 800 } })).newPage()
  ben.setDefaultTimeout(WAIT_TIMEOUT_MS)
  await ben.goto(link)
  await button('Log in').click()
  await ben.getByText('Create an account').click()
  await ben.getByLabel('Name').fill('Ben')
  await ben.getByLabel('Email').fill('ben@example.com')
  await ben.getByLabel('Password').fill('correct horse')
  await ben.keyboard.press('Enter')
  await ben.getByRole('dialog', { name: 'Join Studio?' }).waitFor()
  await saveScreenshot('join')
  await button('Join').click()
  await ben.getByRole('dialog', { name: 'Care' }).waitFor()
  await saveScreenshot('policy')
  await button('Agree').click()
  await ada('PUT', `/teams/${team}/members`, { email: 'ben@example.com', role: 'editor' })
  await button('Brand').click()
  await ben.getByRole('option', { name: 'Spring' }).dblclick()
  await button('New design file').first().click()
  await waitForEditor()
  await draw([500, 300])
  await expect.poll(layers).toBe(1)
  await expect
    .poll(
      async () => {
        const { files } = await ada('GET', `/orgs/${org}/files`)
        file = files[0]?.key ?? ''
        return files.length
      },
      { timeout: 60_000 },
    )
    .toBe(1)
})

test('files of a deleted team can’t be edited until the team is restored', async () => {
  await ada('DELETE', `/teams/${team}`, {})
  await ben.getByText('This file’s team or folder was deleted.').waitFor()
  await saveScreenshot('deleted')
  // neither the canvas nor the panels are shown
  expect(await ben.locator('[data-editor]').count()).toBe(0)
  await ada('POST', `/teams/${team}/restore`, {})
  await ben.waitForFunction(() => !window.__quorixEditor!.engine.destroyed)
  await draw([700, 300])
  await expect.poll(layers).toBe(2)
})

test('a team’s file opens from Home in a browser that never had it', async () => {
  const first = ben
  ben = await (await browser.newContext({ viewport: { width: 1280, height: 800 } })).newPage()
  ben.setDefaultTimeout(WAIT_TIMEOUT_MS)
  await ben.goto(cloud.origin)
  await button('Log in').click()
  await ben.getByLabel('Email').fill('ben@example.com')
  await ben.getByLabel('Password').fill('correct horse')
  await ben.keyboard.press('Enter')
  await ben.locator('.home-space').click()
  await ben.getByRole('menuitemradio', { name: 'Studio' }).click()
  await button('Brand').click()
  await ben.getByRole('option', { name: 'Spring' }).dblclick()
  await ben.getByRole('option', { name: 'Untitled' }).dblclick()
  await waitForEditor()
  await expect.poll(layers).toBe(2)
  // the browser's Back button returns to the folder from which the file was opened, and then to the previous ones
  await ben.goBack()
  await ben.getByRole('option', { name: 'Untitled' }).waitFor()
  expect(await ben.getByRole('option', { name: 'Spring' }).count()).toBe(0)
  await ben.goBack()
  await ben.getByRole('option', { name: 'Spring' }).waitFor()
  await ben.goForward()
  await ben.getByRole('option', { name: 'Spring' }).waitFor({ state: 'detached' })
  // the Back button skips an organisation that the user no longer belongs to
  const { org: other } = await ada('POST', '/orgs', { name: 'Harbour' })
  const members = `/orgs/${other.id}/admin/people`
  await ada('POST', members, { emails: ['ben@example.com'], role: 'member', seat: 'full' })
  await ben.locator('.home-space').click()
  await ben.getByRole('menuitemradio', { name: 'Studio' }).waitFor()
  await ben.keyboard.press('c')
  const highlighted = ben.locator('.ds-menu-item[data-highlighted]')
  expect(await highlighted.innerText()).toBe('Create organization…')
  // an organisation that the user joins now is added to the open menu, and the same entry stays highlighted
  await acceptOrgInvitations(cloud.origin, 'ben@example.com')
  await ben.getByRole('menuitemradio', { name: 'Harbour' }).waitFor()
  expect(await highlighted.innerText()).toBe('Create organization…')
  await ben.getByRole('menuitemradio', { name: 'Harbour' }).click()
  await ben.getByText('No files yet').waitFor()
  const { people } = await ada('GET', `/orgs/${other.id}/people`)
  const { id } = people.find(({ email }: { email: string }) => email === 'ben@example.com')
  await ada('POST', `${members}/remove`, { userIds: [id] })
  await ben.getByText('No files in drafts').waitFor()
  await ben.goBack()
  await ben.getByRole('option', { name: 'Untitled' }).waitFor()
  await ben.context().close()
  ben = first
})

test('a user with a view-only seat requests a full one in the file, and can edit when an admin approves', async () => {
  const { people } = await ada('GET', `/orgs/${org}/people`)
  const { id } = people.find(({ email }: { email: string }) => email === 'ben@example.com')
  await ada('PATCH', `/orgs/${org}/admin/people`, { userIds: [id], seat: 'view' })
  await ben.getByText('Your seat only lets you view this file.').waitFor()
  await saveScreenshot('seat')
  await button('Ask to upgrade').click()
  await button('Send request').click()
  await button('Requested').waitFor()
  const { requests } = await ada('GET', `/orgs/${org}/admin/seat-requests?state=pending`)
  await ada('POST', `/orgs/${org}/admin/seat-requests/${requests[0].id}`, { approve: true })
  await ben.getByText('Your seat only lets you view this file.').waitFor({ state: 'detached' })
  await draw([500, 500])
  await expect.poll(layers).toBe(3)
  expect(file).not.toBe('')
})

test('an inactive user who was logged out is told so, and can log in again', async () => {
  await ada('POST', '/dev/idle', { email: 'ben@example.com', limit: 1 })
  await ben.reload()
  await button('Log in').click()
  await ben.getByLabel('Email').waitFor()
  await ben.goBack()
  await ben.getByText('You were logged out because you were inactive.', { exact: true }).waitFor()
  expect(await ben.getByText('shared with you').count()).toBe(0)
})
