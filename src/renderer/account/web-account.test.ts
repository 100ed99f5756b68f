/*
 * Runs the browser's account calls against a stubbed page and server. Each test calls `load`,
 * which imports a fresh module for a given URL, then reads what happened from the URL, the session
 * storage, the list of requests and `went`. The table `answers` decides what the server replies,
 * and a test may change it midway.
 */
import { beforeEach, expect, test, vi } from 'vitest'

vi.mock('../boot/web-version.ts', async (original) => ({
  ...(await original<object>()),
  // The rest of the module stays real, because `webPageFor` decides whether a page can ask about a
  // sign-in link.
  isWebApp: () => true,
}))

const SERVER = 'https://design.example.com'
const USER = { id: 'ada', email: 'ada@example.com', name: 'Ada', picture: null }

class Kept {
  readonly all = new Map<string, string>()
  getItem = (key: string) => this.all.get(key) ?? null
  setItem = (key: string, value: string) => void this.all.set(key, value)
  removeItem = (key: string) => void this.all.delete(key)
}

let went: string | null
let answers: Record<string, [number, object | string]>
async function load(address: string, pending?: object) {
  // The module caches the result of completing a log-in, so without a reset a second load would
  // get the first page's result.
  vi.resetModules()
  went = null
  const here = new URL(address, SERVER)
  const session = new Kept()
  // Plays the part of a sign-in that was started before the page was left, so the key must match
  // the one in `web-account.ts`.
  if (pending) session.setItem('mirelo-sign-in', JSON.stringify(pending))
  vi.stubGlobal('location', {
    get href() {
      return here.href
    },
    origin: SERVER,
    assign: (to: string) => {
      went = to
    },
  })
  vi.stubGlobal('history', {
    state: null,
    // Changes the same URL object that `location.href` reads, so later reads see the parameters
    // gone.
    replaceState: (_: unknown, __: string, to: URL) => (here.href = to.href),
  })
  vi.stubGlobal('localStorage', new Kept())
  vi.stubGlobal('sessionStorage', session)
  vi.stubGlobal('window', { addEventListener() {} })
  const asked: string[] = []
  vi.stubGlobal('fetch', async (to: URL, { method = 'GET' } = {}) => {
    asked.push(`${method} ${to.pathname}`)
    // A request that isn't in the table gets status 500.
    const [status, body] = answers[`${method} ${to.pathname}`] ?? [500, {}]
    return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status })
  })
  return { ...(await import('./web-account.ts')), here, session, asked }
}

beforeEach(() => {
  // Built anew for each test, because the first test adds entries to it.
  answers = {
    'POST /auth/token': [200, { token: 'secret', expiresAt: Date.now() + 1e6, user: USER }],
    'PATCH /me/profile': [200, { ...USER, name: 'Ada L.' }],
    'GET /me/profile': [401, { code: 'session_ended' }],
  }
})

test('a log-in code is exchanged once and removed from the URL', async () => {
  const page = await load('/?editor&file=a&auth_code=C&auth_state=S', { state: 'S', verifier: 'V' })
  const [first, again] = await Promise.all([page.completeWebSignIn(), page.completeWebSignIn()])
  expect(first).toBe(again)
  expect(first).toMatchObject({ ok: true, state: { user: USER } })
  // Deleting parameters serialises the query again, which turns `editor` into `editor=`.
  expect([page.asked, page.here.search]).toEqual([['POST /auth/token'], '?editor=&file=a'])

  await page.webAccount.request({ method: 'PATCH', path: '/me/profile', body: {} })
  expect((await page.webAccount.get()).user?.name).toBe('Ada L.')
  // a response from a hotel's log-in page neither deletes the account nor ends its session
  Object.assign(answers, { 'DELETE /me': [200, '<html>Welcome'], 'GET /me/usage': [401, '<html>Welcome'] })
  // The HTML body makes the request count as unanswered, with status 0, so neither the 401 nor the
  // successful DELETE takes effect.
  for (const [method, path] of [
    ['DELETE', '/me'],
    ['GET', '/me/usage'],
  ] as const)
    expect(await page.webAccount.request({ method, path })).toMatchObject({ status: 0 })
  expect((await page.webAccount.get()).user?.name).toBe('Ada L.')
  await page.webAccount.request({ method: 'GET', path: '/me/profile' })
  expect((await page.webAccount.get()).user).toBe(null)
  // The path is checked before the session, so this throws even though nobody is signed in by now.
  await expect(page.webAccount.request({ method: 'GET', path: '/files' })).rejects.toThrow('account path')
})

test.each([
  ['?auth_error=access_denied&auth_state=S', 'cancelled', 'Sign-in was cancelled.'],
  ['?auth_code=C&auth_state=other', 'failed', 'state mismatch'],
])('%s doesn’t sign the user in', async (address, error, message) => {
  const page = await load(`/${address}`, { state: 'S', verifier: 'V' })
  expect(await page.completeWebSignIn()).toMatchObject({ ok: false, error, message })
  // The pending entry is removed before the error and the state are checked, so a failed attempt
  // leaves nothing to reuse.
  expect([page.here.search, page.asked, page.session.all.size]).toEqual(['', [], 0])
})

test('signing in opens the server’s log-in page, which leads back to the current page', async () => {
  const page = await load('/?editor&file=a')
  expect(await page.webAccount.signIn({ tenant: 'no tenant' })).toMatchObject({ error: 'failed' })
  // Not awaited, because the promise never settles once the page is being left.
  void page.webAccount.signIn()
  await vi.waitFor(() => expect(went).not.toBe(null))
  const { origin, pathname, searchParams } = new URL(went!)
  expect([origin, pathname, searchParams.get('method')]).toEqual([SERVER, '/auth/login', 'google'])
  expect(searchParams.get('return')).toBe(`${SERVER}/?editor=&file=a`)
})

test('a link signs the user in only after they agree', async () => {
  for (const isWanted of [false, true]) {
    const page = await load('/?sso=acme')
    const result = page.completeWebSignIn()
    // The parameter is removed before the first wait, so it is gone while the question is still
    // open.
    expect([page.here.search, went]).toEqual(['', null])
    page.askBeforeSignIn(async () => isWanted)
    if (!isWanted) expect([await result, went]).toEqual([null, null])
    else await vi.waitFor(() => expect(went).toContain('tenant=acme'))
  }
  // a file's page can't ask the user, so it ignores the link; identity providers never lead there
  const file = await load('/?editor&file=a&sso=acme')
  // No answer function is set here, so this would hang if the page did ask.
  expect([await file.completeWebSignIn(), went]).toEqual([null, null])
})
