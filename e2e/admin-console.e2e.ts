import { readFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { setUpWebBuild } from './web.ts'

const web = setUpWebBuild()

const rows = (page: Page, list: string) => page.getByRole('grid', { name: list }).locator('[data-row]')
const row = (page: Page, text: string) => page.locator('[data-row]', { hasText: text }).first()
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click()
const openArea = (page: Page, name: string) => page.getByRole('tab', { name }).click()
/** Waits for a toast, the short message at the bottom of the window. */
const waitForToast = (page: Page, message: string) =>
  page.locator('[data-ds="Toast"]', { hasText: message }).waitFor()
async function chooseInRowMenu(page: Page, person: string, entry: string) {
  await row(page, person).hover()
  await row(page, person).locator('.admin-row-menu').click()
  await page.getByRole('menuitem', { name: entry }).click()
}
const searchPeople = async (page: Page, text: string) => {
  await page.getByPlaceholder('Search people').fill(text)
  await expect.poll(() => rows(page, 'People').count()).toBeLessThan(12)
}

test('an admin manages seats, people and drafts, and every list is updated', async () => {
  const page = await web.open('admin')
  const errors: string[] = []
  page.on('pageerror', (error) => errors.push(error.message))

  // an admin approves a seat request directly in the list of requests
  await row(page, 'Lin Chen').getByRole('button', { name: 'Approve' }).click()
  await waitForToast(page, 'Approved Full seat for Lin Chen')
  await expect.poll(() => page.getByRole('tab', { name: 'Seat requests' }).innerText()).toMatch(/5$/)

  // Invite three people. If one email address is invalid, the dialog stays open with everything that was typed
  await openArea(page, 'People')
  await press(page, 'Add people')
  const emails = page.getByRole('textbox', { name: 'Emails' })
  await emails.fill('ada@studio.test, bo@studio.test; cy')
  await press(page, 'Add people')
  await waitForToast(page, '"cy" isn\'t an email address')
  expect(await emails.inputValue()).toContain('bo@studio.test')
  await emails.fill('Ada Lovelace <ada@studio.test>, "Berg, Bo" <bo@studio.test>;\n cy@studio.test')
  await press(page, 'Add people')
  await waitForToast(page, 'Invited 3 people')
  await searchPeople(page, 'cy@studio.test')
  expect(await row(page, 'cy@studio.test').innerText()).toContain('Invited')

  // one of two admins can become a member, but the last admin can't
  await searchPeople(page, 'ayse.yildiz')
  await chooseInRowMenu(page, 'Ayşe Yıldız', 'Make member')
  await waitForToast(page, 'Ayşe Yıldız is now a member')
  await searchPeople(page, 'deniz.aydin')
  await chooseInRowMenu(page, 'Deniz Aydın', 'Make member')
  await waitForToast(page, 'An organization needs at least one admin')

  // a removed member's drafts are listed as unassigned, so that an admin can give them to another user
  await searchPeople(page, 'maya.lindqvist')
  await chooseInRowMenu(page, 'Maya Lindqvist', 'Remove from organization')
  await press(page, 'Remove')
  await waitForToast(page, 'Removed Maya Lindqvist')
  await expect.poll(() => rows(page, 'People').count()).toBe(0)

  // the exported CSV file has one line for each person in the filtered list
  await searchPeople(page, '@partner.test')
  const saved = page.waitForEvent('download')
  await press(page, 'Export')
  const file = await saved
  expect(file.suggestedFilename()).toMatch(/^people-\d{4}-\d\d-\d\d\.csv$/)
  const lines = (await readFile(await file.path(), 'utf8')).trim().split('\r\n')
  expect(lines).toHaveLength(1 + (await rows(page, 'People').count()))

  await openArea(page, 'Unassigned drafts')
  await row(page, 'Maya Lindqvist').waitFor()
  await openArea(page, 'Activity')
  const log = await Promise.all([0, 1, 2].map((at) => rows(page, 'Activity').nth(at).innerText()))
  expect(log.join('\n')).toMatch(/Exported the people[^]*Removed a member[^]*Changed a role/)
  expect(errors).toEqual([])
  await page.context().close()
})

test('settings are found, changed and saved with mouse and keyboard', async () => {
  const page = await web.open('admin&area=settings')
  const setting = (name: string) => page.getByRole('button', { name: `Change: ${name}`, exact: true })

  // long lists scroll inside the page, and the page itself never scrolls
  await setting('Authentication').waitFor()
  expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0)

  // SAML login can't be required before an identity provider has been added and tested
  await setting('Authentication').click()
  expect(await page.getByRole('radio', { name: /SAML/ }).isDisabled()).toBe(true)
  await press(page, 'Cancel')
  await setting('Identity providers').click()
  await press(page, 'Add identity provider')
  await page.getByRole('textbox', { name: 'Metadata URL' }).fill('https://login.idp.test/metadata')
  await press(page, 'Save')
  await waitForToast(page, 'Identity provider added')
  await press(page, 'Test')
  await waitForToast(page, 'SAML SSO works')
  await press(page, 'Done')
  await setting('Authentication').click()
  await page.getByRole('radio', { name: /SAML/ }).click()
  await page.keyboard.press('Enter')
  await waitForToast(page, 'Settings saved')

  // the new token is shown only once, so the dialog closes with Done only, and not with Escape
  await press(page, 'Generate new token')
  await page.getByRole('textbox', { name: 'Token name' }).fill('Report')
  await page.getByRole('checkbox', { name: 'org:activity_log_read' }).check()
  await press(page, 'Generate token')
  const secret = page.getByText(/^mrlo_plan_/)
  await secret.waitFor()
  await page.keyboard.press('Escape')
  expect(await secret.isVisible()).toBe(true)
  await press(page, 'Done')
  await row(page, 'Report').waitFor()

  // the Tab key reaches the list of sections as one stop, and arrow keys switch between the sections
  await page.getByRole('tab', { name: 'Settings' }).focus()
  await page.keyboard.press('ArrowDown')
  await page.getByRole('heading', { name: 'Activity' }).waitFor()
  expect(await rows(page, 'Activity').first().innerText()).toContain('plan access token')

  // the first Escape clears the search field, and the second one closes the dialog
  await openArea(page, 'Workspaces')
  await page.locator('[data-row]').first().click()
  await press(page, 'Add people')
  await page.getByRole('dialog').getByRole('searchbox').waitFor()
  await page.keyboard.type('a')
  await page.keyboard.press('Escape')
  expect(await page.getByRole('dialog').count()).toBe(1)
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.context().close()
})

test('a list of ten thousand people renders only the visible rows', async () => {
  const page = await web.open('admin&area=people&people=10000')
  await row(page, 'Aino').waitFor()
  const list = rows(page, 'People')
  await list.first().focus()
  await page.keyboard.press('End')
  // Turkish names are sorted by the Turkish alphabet, so the last row is known
  await expect
    .poll(() => page.locator('[data-row="9999"]').evaluate((end) => end === document.activeElement))
    .toBe(true)
  expect(await list.count()).toBeLessThan(60)
  // “Select all” also selects the rows that aren't rendered. A search reduces the selection to the people that it finds
  const all = page.getByRole('checkbox', { name: 'Select all' })
  await all.click()
  await page.getByText('10,000 selected').waitFor()
  await page.getByRole('checkbox', { name: 'Select', exact: true }).last().click()
  await page.getByText('9,999 selected').waitFor()
  expect(await all.evaluate((box: HTMLInputElement) => box.indeterminate)).toBe(true)
  await page.getByPlaceholder('Search people').fill('virtanen1')
  await expect
    .poll(async () => Number.parseInt(await page.getByText(/ selected$/).innerText(), 10))
    .toBeLessThan(200)
  await page.context().close()
})
