import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Application } from './application.ts'
import {
  acceptOrgInvitations,
  CloudProcess,
  createApiCaller,
  startApplicationAsUser,
  startTestDnsServer,
} from './cloud-users.ts'

let names: Awaited<ReturnType<typeof startTestDnsServer>>
let cloud: CloudProcess
let app: Application
beforeAll(async () => {
  names = await startTestDnsServer()
  cloud = new CloudProcess({ MIRELO_CLOUD_DNS: names.address })
  await cloud.start()
})
afterAll(async () => {
  await app?.stop()
  await cloud?.stop()
  names?.stop()
})

const sendAs = (email: string, method: string, path: string, body?: object) =>
  createApiCaller(cloud.origin, email)(method, path, body)

test('an admin manages people in the console, with the real service', async () => {
  app = await startApplicationAsUser('Ada', cloud.origin)
  const home = await app.frame('files')
  const press = (name: string) => home.getByRole('button', { name, exact: true }).last().click()
  const area = (name: string) => home.getByRole('tab', { name }).click()
  const row = (text: string) => home.locator('[data-row]', { hasText: text }).first()
  const choose = async (person: string, entry: string) => {
    await row(person).hover()
    await row(person).locator('.admin-row-menu').click()
    await home.getByRole('menuitem', { name: entry }).click()
  }
  await home.locator('.home-space').click()
  await home.getByRole('menuitem', { name: 'Create organization…' }).click()
  await home.getByRole('textbox', { name: 'Organization name' }).fill('Studio')
  await home.getByRole('dialog').getByRole('button', { name: 'Create organization' }).click()
  await press('Admin')

  // the same email address in other letter case counts only once
  await area('People')
  await press('Add people')
  await home
    .getByRole('textbox', { name: 'Emails' })
    .fill('ben@example.com, BEN@example.com, eve@example.com')
  await press('Add people')
  // this service has no mail server, so the console says that no email was sent
  await home.getByText(/^Invited, but no email went out to \S+ and \S+. They find/).waitFor()
  await row('eve@example.com').waitFor()

  // the last admin can't become a member, and a removed person disappears from the list
  await choose('ada@example.com', 'Make member')
  await home.getByText('An organization needs at least one admin').waitFor()
  await choose('eve@example.com', 'Remove from organization')
  await press('Remove')
  await row('eve@example.com').waitFor({ state: 'detached' })

  // another member requests a seat from elsewhere
  const { orgs } = await sendAs('ada@example.com', 'GET', '/orgs')
  const org = `/orgs/${orgs[0].id}`
  const carol = { emails: ['carol@example.com'], role: 'member', seat: 'view' }
  await sendAs('ada@example.com', 'POST', `${org}/admin/people`, carol)
  await acceptOrgInvitations(cloud.origin, 'carol@example.com')
  await sendAs('carol@example.com', 'POST', `${org}/seat-requests`, { seat: 'full', note: 'For the launch' })
  await area('Seat requests')
  await row('For the launch').getByRole('button', { name: 'Approve' }).click()
  await home.getByText(/^Approved Full seat/).waitFor()
  expect((await sendAs('carol@example.com', 'GET', org)).org.seat).toBe('full')

  await area('Activity')
  await row('Approved a seat request').waitFor()
  await row('Removed a member').waitFor()

  // changes by another admin appear without reloading, even a change that removes this admin's rights
  const { items } = await sendAs('ada@example.com', 'GET', `${org}/admin/people`)
  const idOf = (email: string) => items.find((person: { email: string }) => person.email === email).id
  const become = (who: string, email: string, role: string) =>
    sendAs(who, 'PATCH', `${org}/admin/people`, { userIds: [idOf(email)], role })
  await become('ada@example.com', 'carol@example.com', 'admin')
  await area('People')
  await row('carol@example.com').getByText('Admin').waitFor()

  // each admin saves only the settings that she changed, even if her dialog shows older values for the others
  await acceptOrgInvitations(cloud.origin, 'ben@example.com')
  const carols = (method: string, path: string, body: object) =>
    sendAs('carol@example.com', method, `${org}/admin/${path}`, body)
  const { workspace } = await carols('POST', 'workspaces', {
    name: 'Brand',
    adminIds: [idOf('ada@example.com')],
  })
  await area('Settings')
  await press('Change: Public sharing')
  await carols('PATCH', 'settings', { publicLinks: false })
  await home.locator('.admin-setting', { hasText: 'Public sharing' }).getByText('Off').waitFor()
  await home.getByRole('switch', { name: 'Require passwords' }).click()
  await press('Save')
  await home.getByText('Public sharing saved').waitFor()
  expect((await sendAs('ada@example.com', 'GET', org)).org.settings).toMatchObject({
    publicLinks: false,
    passwordRequired: true,
  })
  await area('Workspaces')
  await row('Brand').click()
  await press('Change: Workspace admins')
  await carols('PATCH', `workspaces/${workspace.id}`, {
    adminIds: [idOf('ada@example.com'), idOf('carol@example.com')],
  })
  await home.locator('.admin-setting', { hasText: 'Workspace admins' }).getByText('carol').waitFor()
  await home.getByRole('dialog').getByRole('checkbox', { name: 'ben' }).click()
  await press('Save')
  await home.getByText('Workspace changed').waitFor()
  const { workspaces } = await sendAs('ada@example.com', 'GET', `${org}/admin/workspaces`)
  const admins = workspaces[0].admins.map(({ email }: { email: string }) => email)
  expect(admins).toEqual(['ada@example.com', 'ben@example.com', 'carol@example.com'])
  await carols('DELETE', `workspaces/${workspace.id}`, {})

  await become('carol@example.com', 'ada@example.com', 'member')
  await home.getByRole('tab', { name: 'People' }).waitFor({ state: 'detached' })
  await home.getByRole('button', { name: 'Drafts' }).waitFor()
  await become('carol@example.com', 'ada@example.com', 'admin')
  await press('Admin')
  await home.getByRole('tab', { name: 'People' }).waitFor()
})

test('an admin verifies a domain, connects an identity provider and restricts network access', async () => {
  const home = await app.frame('files')
  const press = (name: string) => home.getByRole('button', { name, exact: true }).last().click()
  const ada = (method: string, path: string, body?: object) => sendAs('ada@example.com', method, path, body)
  const org = `/orgs/${(await ada('GET', '/orgs')).orgs[0].id}`
  await home.getByRole('tab', { name: 'Settings' }).click()

  await press('Change: Domains')
  const domain = home.getByRole('textbox', { name: 'Domain' })
  await domain.fill('https://Example.com/')
  // Enter in the field adds the line, as its button does, and leaves an empty line for the next domain
  await domain.press('Enter')
  await press('Verify')
  expect(await domain.inputValue()).toBe('')
  await home.getByText('The record wasn’t found.').waitFor()
  const [{ txtRecord }] = (await ada('GET', `${org}/admin/identity`)).domains
  names.records.set('example.com', [txtRecord])
  await press('Verify')
  await home.getByText('example.com verified').waitFor()
  await press('Done')

  await ada('PUT', `${org}/admin/identity/saml`, names.idp)
  await home.getByRole('tab', { name: 'People' }).click()
  await home.getByRole('tab', { name: 'Settings' }).click()
  await press('Change: SCIM provisioning')
  await press('Generate API token')
  const token = await home
    .getByText(/^mrlo_scim_/)
    .first()
    .innerText()
  const { baseUrl } = (await ada('GET', `${org}/admin/identity`)).scim
  const scim = async (method: string, path: string, body: object) => {
    const headers = { authorization: `Bearer ${token.trim()}`, 'content-type': 'application/scim+json' }
    const answer = await fetch(baseUrl + path, { method, headers, body: JSON.stringify(body) })
    expect(answer.ok, path).toBe(true)
    return answer.json()
  }
  await press('Done')
  const { id } = await scim('POST', '/Users', { userName: 'grace@example.com', displayName: 'Grace Hopper' })
  const area = (name: string) => home.getByRole('tab', { name }).click()
  const grace = home.locator('[data-row]', { hasText: 'Grace Hopper' })
  await area('People')
  await grace.waitFor()
  await scim('PATCH', `/Users/${id}`, { Operations: [{ op: 'replace', path: 'active', value: false }] })
  await area('Settings')
  await area('People')
  await grace.waitFor({ state: 'detached' })

  // a new policy blocks the parts of the console that show files until she has agreed to it there
  await ada('PUT', `${org}/admin/governance`, { governancePlus: true })
  const policy = { title: 'Care', text: 'Be careful.', audience: 'members', cadence: 'once' }
  await ada('POST', `${org}/admin/policies`, policy)
  await area('Fonts')
  await press('Review policies')
  // while the service is down, the dialog shows why nothing was recorded, and she can try again
  await cloud.kill()
  await press('Agree')
  await home.getByRole('dialog', { name: 'Care' }).getByRole('alert').waitFor()
  await cloud.start()
  await press('Agree')
  await home.locator('.admin-failure').waitFor({ state: 'detached' })

  // add an IP range and set the clock, so that it has been in test mode for more than a day
  const clock = (ahead: number) => ada('POST', '/dev/clock', { ahead })
  await clock(-25 * 3_600_000)
  await ada('POST', `${org}/admin/network-ranges`, { cidr: '127.0.0.0/16' })
  await clock(0)
  await home.getByRole('tab', { name: 'Settings' }).click()
  await press('Change: Network access')
  await home.getByRole('combobox', { name: 'State of 127.0.0.0/16' }).click()
  await home.getByRole('option', { name: 'Enforced' }).click()
  await home.getByText('Range changed').waitFor()
  const login = { method: 'POST', headers: { 'content-type': 'application/json' } }
  const body = JSON.stringify({ email: 'mallory@example.com' })
  const { token: hers } = await (await fetch(`${cloud.origin}/dev/token`, { ...login, body })).json()
  const refused = await fetch(`${cloud.origin}/me`, { headers: { authorization: `Bearer ${hers}` } })
  expect((await refused.json()).code).toBe('network_restricted')
  await ada('GET', '/me')
})

test('a removed member no longer sees the organisation', async () => {
  const home = await app.frame('files')
  const carol = (method: string, path: string, body?: object) =>
    sendAs('carol@example.com', method, path, body)
  const admin = `/orgs/${(await carol('GET', '/orgs')).orgs[0].id}/admin`
  const { items } = await carol('GET', `${admin}/people`)
  const ada = items.find(({ email }: { email: string }) => email === 'ada@example.com')
  // disable the network rules, which blocked other addresses
  await carol('PUT', `${admin}/governance`, { governancePlus: false })
  await carol('POST', `${admin}/people/remove`, { userIds: [ada.id] })
  await home.getByRole('button', { name: 'My team' }).waitFor()
})
