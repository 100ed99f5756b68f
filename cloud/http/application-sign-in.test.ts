/*
 * Runs the desktop application's account manager against a real test service, with functions in
 * place of its windows and browser. The browser function receives the address that the manager
 * wants to open and calls back to it over HTTP, as a real browser would after signing in. Tests
 * change the browser's behaviour between steps, then check the results, the order of the window
 * calls and the sessions reported. Both tests use the same temporary folder for the accounts file.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { Accounts } from '../../src/main/account/accounts.ts'
import { AccountsFile } from '../../src/main/account/accounts-file.ts'
import { DataFolder } from '../../src/main/data-folder.ts'
import { randomCharacters } from '../secrets.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let dir = ''
beforeAll(async () => {
  cloud = await startTestCloud()
  dir = await mkdtemp(join(tmpdir(), 'mirelo-accounts-'))
})
afterAll(async () => {
  await cloud.stop()
  await rm(dir, { recursive: true })
})

/**
 * Creates the account manager of the desktop application with a simulated browser, in which `browser.person` signs up.
 */
function application() {
  const { origin } = cloud.service
  const steps: string[] = []
  const sessions: (string | undefined)[] = []
  // The tests change this object while the manager is running. If "stays" is true, the user
  // refuses to leave the open tabs.
  const browser = { person: 'ada', stays: false, page: '', visit: (_: string): unknown => undefined }
  const step = (name: string) => async () => void steps.push(name)
  // Flipping the lowest bit of each byte is undone by doing it again: 97 becomes 96 and then 97.
  // That is enough to show whether tokens are written to the file as they are.
  const keys = {
    available: async () => true,
    encrypt: async (text: string) => Buffer.from(text).map((byte) => byte ^ 1),
    decrypt: async (bytes: Uint8Array) => String(Buffer.from(bytes.map((byte) => byte ^ 1))),
  }
  // Signs up directly with the query of the opened address, so the service can continue the same
  // sign-in. The random part of the email address lets one person sign up repeatedly.
  browser.visit = async (address: string) => {
    const { search } = new URL(address)
    const email = `${browser.person}-${randomCharacters(6)}@example.com`
    const answer = await fetch(`${origin}/auth/sign-up${search}`, {
      method: 'POST',
      redirect: 'manual',
      body: new URLSearchParams({ email, password: 'correct horse', name: browser.person }),
    })
    // The redirect is followed by hand. Fetching its target delivers the result to the application
    // and returns the page that the user would see.
    browser.page = await (await fetch(answer.headers.get('location')!)).text()
  }
  const accounts = new Accounts({
    server: origin,
    file: new AccountsFile(new DataFolder(dir), origin, { keys }),
    windows: {
      confirmOfflineLogOut: async () => true,
      async saveAllTabsBeforeClosing() {
        steps.push('settle')
        return !browser.stays
      },
      saveAndCloseAllTabs: step('leave'),
      reloadHome: step('arrived'),
    },
    userAgent: 'Mirelo test',
    // The manager doesn't wait for the visit. It learns the outcome only from the callback.
    openBrowser: (address) => void browser.visit(address),
    fetch,
    stateChanged() {},
    sessionChanged: (session) => sessions.push(session?.user.name ?? undefined),
    accountDeleted() {},
  })
  return { accounts, browser, steps, sessions }
}

it('signs in through the browser, keeps several accounts, and saves all work before switching between them', async () => {
  const { accounts, browser, steps, sessions } = application()
  expect(await accounts.signIn()).toMatchObject({
    ok: true,
    state: { user: { name: 'ada' }, signingIn: false },
  })
  expect(browser.page).toContain("You're signed in")
  // Nobody was signed in before, so there were no tabs to save.
  expect(steps).toEqual([])
  browser.person = 'bob'
  browser.stays = true
  // Bob's sign-in succeeds, but because the tabs stay open, his account is only added and Ada
  // remains the current user.
  expect(await accounts.signIn()).toMatchObject({ ok: true, state: { user: { name: 'ada' } } })
  browser.stays = false
  const bob = accounts.state.accounts[1]!
  expect(await accounts.switchTo(bob.id)).toBe('switched')
  // The first "settle" belongs to the refused change during Bob's sign-in. The other three steps
  // are the actual switch: save, close, then load the new home.
  expect(steps).toEqual(['settle', 'settle', 'leave', 'arrived'])
  expect(await accounts.refreshCurrentSession()).toMatchObject({ activeAt: expect.any(Number) })
  const { token } = accounts.session!

  // A second manager on the same folder must find both accounts and the current user in the saved
  // file.
  const again = application()
  await again.accounts.load()
  expect(again.accounts.state).toMatchObject({
    user: { name: 'bob' },
    accounts: [{ name: 'ada' }, { name: 'bob' }],
  })
  expect(await readFile(join(dir, 'accounts.json'), 'utf8')).not.toContain(token)

  // The service ends the session of the account that is in use.
  await cloud.call(null, 'DELETE /me/sessions/current', { headers: { authorization: `Bearer ${token}` } })
  // Empties the array in place, because the window functions keep adding to this same one.
  steps.length = 0
  expect(await accounts.request({ method: 'GET', path: '/me/sessions' })).toMatchObject({ status: 401 })
  // The change to the remaining account follows the 401 in its own time, so the steps are polled.
  await expect.poll(() => steps).toEqual(['settle', 'leave', 'arrived'])
  expect(accounts.state.user?.name).toBe('ada')
  await expect(
    accounts.request({ method: 'GET', path: '/me/sessions/current?reason=idle' }),
  ).rejects.toThrow()
  await accounts.signOut()
  // Bob's refused change and the refreshed session add no entries. Signing out adds the final
  // undefined.
  expect(sessions).toEqual(['ada', 'bob', 'ada', undefined])
})

it('rejects sign-in codes that it didn’t request, and reports each failed or cancelled sign-in once', async () => {
  const { accounts, browser } = application()
  const answers: string[] = []
  // Plays the browser's return to the application's local port. "query" is spread after the real
  // state, so a test can replace it with a wrong one.
  const back = async (address: string, query: object) => {
    const { port, state } = Object.fromEntries(new URL(address).searchParams)
    const all = new URLSearchParams({ state: state!, ...query })
    const answer = await fetch(`http://127.0.0.1:${port}/callback?${all}`)
    answers.push(`${answer.status} ${/<p>([^<]*)/.exec(await answer.text())![1]}`)
  }
  browser.visit = async (address) => {
    // A wrong state is answered with 400 but must not end the sign-in, which still waits for the
    // next callback.
    await back(address, { state: 'guessed', code: 'stolen' })
    await back(address, { error: 'signup_closed' })
  }
  expect(await accounts.signIn()).toMatchObject({
    error: 'failed',
    message: 'This server takes no new accounts.',
  })
  browser.visit = (address) => back(address, { error: 'access_denied' })
  expect(await accounts.signIn()).toMatchObject({ error: 'cancelled' })
  // The state is right, so the page reports success. The service then rejects the code, which
  // shows only in the result of "signIn".
  browser.visit = (address) => back(address, { code: 'made up' })
  expect(await accounts.signIn()).toMatchObject({ error: 'failed', message: 'token exchange 400' })
  expect(answers).toEqual([
    '400 This sign-in link is out of date. Start again from Mirelo.',
    '200 This server takes no new accounts. You can close this tab.',
    '200 Sign-in was cancelled. You can close this tab.',
    "200 You're signed in. You can close this tab and go back to Mirelo.",
  ])
  // Without a callback, a sign-in stays open. Starting the second one cancels the first, and the
  // second ends only through "cancelSignIn".
  browser.visit = () => {}
  const first = accounts.signIn()
  const second = accounts.signIn()
  expect(await first).toMatchObject({ error: 'cancelled' })
  accounts.cancelSignIn()
  expect(await second).toMatchObject({ error: 'cancelled', state: { signingIn: false } })
  // The browser still does nothing, so "failed" can't come from a callback: the tenant itself is
  // refused.
  expect(await accounts.signIn({ tenant: '../x' })).toMatchObject({ error: 'failed' })
})
