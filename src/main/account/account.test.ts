/*
 * Runs the real shell on a fake platform, with `fetch` replaced by two simulated servers, and
 * checks what happens to sessions, open files and stored data when an account changes. `start`
 * builds a shell on a temporary folder, and `draws` also signs Ada in and opens a file. The tests
 * steer the servers and the browser through the variables below, which are read at each request or
 * call and reset before each test. What the store and the servers received is recorded in
 * `seated`, `asked` and `askedOf`. Much of the work goes on in the background, so many
 * expectations have to wait for it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { registerIpcHandlers } from '../ipc.ts'
import { openDeepLink } from '../lifecycle/links.ts'
import { createFakePlatform, type FakePlatform, type FakeView } from '../platform/memory-platform.ts'
import { Shell } from '../shell.ts'
import { openFile } from '../tabs/open-tabs.ts'

// Users keep their work when their session ends, whether they log out, are logged out, or change to another server.

const [HERE, THERE] = ['https://here.test', 'https://there.test']
/**
 * Must be taken before `beforeEach` replaces the global function. Requests to this machine's
 * loopback address still use it.
 */
const reach = fetch
/**
 * Holds the settings. A second `start` in the same test uses the same folder, and so acts like the
 * next start of the application.
 */
let folder: string
let memory: FakePlatform
/**
 * The shell started last. `afterEach` only cleans up this one.
 */
let shell: Shell
/** The requests that the servers received. */
let asked: string[]
// Tokens that the servers refuse, with the error code `refusal`.
let refused: Set<string>
/**
 * One code for all refused tokens. It tells the application why the session has ended.
 */
let refusal: string
/** The session that the store received last. */
let seated: unknown
/**
 * Whether the log-in in the browser succeeds. If false, the browser returns `access_denied`
 * instead of a code.
 */
let comesBack: boolean
/** Ids of the users whose files are on this device. */
let owners: string[]
// Ids of the users whose accounts the server reports as deleted.
let gone: string[]
/** The server and user ids of each request that asks for deleted accounts. */
let askedOf: unknown[]
/**
 * Makes each request to a server fail as it would without a network.
 */
let isDown: boolean
/** If set, every request returns the log-in page of the network, such as a hotel's, with this status. */
let page: { status: number } | null

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'account-'))
  asked = []
  refused = new Set()
  refusal = 'session_ended'
  comesBack = true
  owners = []
  gone = []
  askedOf = []
  isDown = false
  page = null
  vi.stubEnv('MIRELO_SERVER', HERE)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // The order of the checks matters: the log-in callback on the loopback address works even if the
  // servers are down, and `asked` only lists requests that reached a server.
  vi.stubGlobal('fetch', async (address: string | URL, request: RequestInit = {}) => {
    const { host, origin, pathname } = new URL(address)
    if (host.startsWith('127.')) return reach(address, request)
    // The real `fetch` also rejects with a `TypeError` if the network fails.
    if (isDown) throw new TypeError('fetch failed')
    if (page) return new Response('<!doctype html>Welcome to our hotel', page)
    asked.push(`${request.method ?? 'GET'} ${origin}${pathname}`)
    if (pathname === '/health') return Response.json({ ok: true })
    if (pathname === '/accounts/deleted') {
      const { ids } = JSON.parse(String(request.body))
      askedOf.push([origin, ids])
      // The other server reports every id as deleted. An id sent to the wrong server would
      // therefore have visible consequences.
      return Response.json({ ids: origin === THERE ? ids : gone })
    }
    // The id and the token contain the host, so Ada is a different user on each server: "ada at
    // here.test" and "ada at there.test".
    const user = { id: `ada at ${host}`, email: 'ada@example.com', name: 'Ada', picture: null }
    const session = { token: `token of ${host}`, expiresAt: Date.now() + 60_000, user }
    if (pathname === '/auth/token') return Response.json(session)
    // Removes "Bearer ", which has 7 characters.
    const token = new Headers(request.headers).get('authorization')?.slice(7) ?? ''
    // Every other path gets the same answer, whatever its method, so deleting the account or
    // ending a session succeeds as long as the token isn't refused.
    return refused.has(token)
      ? Response.json({ code: refusal }, { status: 401 })
      : Response.json({ ...user, session: null })
  })
})
afterEach(() => {
  for (const { tabs } of shell.windows.controllers.values()) tabs.destroy()
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

/**
 * `setSession` plays the store's part: it receives each session that the shell passes on, and the
 * shell gets its return value as the answer. The other handlers return just enough to open a file.
 */
async function start(setSession: (given: unknown) => unknown): Promise<void> {
  memory = createFakePlatform(folder, {
    'workspace.getFile': (fileKey: string) => ({ fileKey, name: 'Plan', trashedAt: null, thumbnail: null }),
    'workspace.recordViewed': () => null,
    'multiplayer.setSession': setSession,
    'multiplayer.owners': () => owners,
    'multiplayer.uploads': () => [],
    'store.flushAll': () => null,
  })
  // Plays the user's browser: it takes the port and state from the log-in address and calls back
  // at once. The call isn't awaited, just as a real browser wouldn't hold up the application.
  memory.system.openExternal = (address: string) => {
    const { searchParams } = new URL(address)
    const back = `http://127.0.0.1:${searchParams.get('port')}/callback?state=${searchParams.get('state')}`
    void reach(`${back}&${comesBack ? 'code=1' : 'error=access_denied'}`)
  }
  shell = new Shell(memory)
  registerIpcHandlers(shell)
  shell.menu.install()
  shell.account.selectConfiguredServer()
  shell.store.start(() => {})
  await shell.gate.start()
}

/** Signs Ada in and opens a file. Returns the file's page. */
async function draws(setSession = (_: unknown): unknown => null): Promise<FakeView> {
  // Records the session before answering, so `seated` is up to date even if the given function
  // returns a promise that never resolves.
  await start((given) => {
    seated = given
    return setSession(given)
  })
  expect(await shell.account.signIn()).toMatchObject({ ok: true })
  // The window opens some time after the log-in has returned.
  await vi.waitFor(() => expect(shell.windows.front).toBeDefined())
  const { tabs } = shell.windows.front!
  openFile(tabs, { fileKey: 'a'.repeat(22), title: 'Plan' })
  return tabs.loadedTabs.get(tabs.front!.id)!.view as FakeView
}
/**
 * A harmless request with the current token. Tests use it to let the application notice that the
 * server refuses this token.
 */
const request = () => shell.account.request({ method: 'GET', path: '/me/profile' })

test('when the server ends a session, files close only after their work is saved or given up', async () => {
  const page = await draws()
  // A returned text is the reason why the page can't save. Undefined means that nothing prevents
  // closing it.
  page.saving = () => 'The disk is full'
  memory.answers = ['Cancel']
  refused.add('token of here.test')
  await request()
  await vi.waitFor(() => expect(memory.asked).toHaveLength(1))
  expect(memory.asked[0]!.detail).toContain('The disk is full')
  // the user frees disk space first; the next request to the server closes the window
  page.saving = () => undefined
  expect([page.destroyed, shell.windows.controllers.size]).toEqual([false, 1])
  await request()
  await vi.waitFor(() => expect(shell.windows.controllers.size).toBe(0))
  // The count of questions is still 1: once the work can be saved, the window closes without
  // asking again, and the welcome window appears.
  expect([page.destroyed, memory.asked.length, shell.gate.isWelcoming]).toEqual([true, 1, true])
})

// The second value is what the store must have received last: null for a user who left or was away
// too long, or the user's id without a token if the session was lost.
test.each([
  ['logs out', null],
  ['was away for too long', null],
  ['logs out elsewhere', null],
  ['lost their session', { userId: 'ada at here.test' }],
])('a user who %s can still open local files only if the session was lost', async (how, expected) => {
  await draws()
  // Only two cases have their own code. The first case never uses it, because it logs out by
  // itself instead of sending a request.
  refusal =
    { 'was away for too long': 'idle_timeout', 'logs out elsewhere': 'logged_out' }[how] ?? 'session_ended'
  refused.add('token of here.test')
  await (how === 'logs out' ? shell.account.signOut() : request())
  await vi.waitFor(() => expect(seated).toEqual(expected))
  // continuing without an account changes nothing about that, nor does the next start
  await shell.account.disconnect()
  await shell.account.sendSessionToStore()
  expect(seated).toEqual(expected)
  // "Log in" in a shared file that is still open connects to the server that shares it
  expect(await shell.account.signIn()).toMatchObject({ ok: true, state: { server: HERE } })
})

test.each(['here', 'elsewhere'])('an account deleted %s leaves its files without an owner', async (where) => {
  await draws()
  // Watches from here on, so the session sent during the log-in isn't among the recorded calls.
  const told = vi.spyOn(shell.store.client.multiplayer, 'setSession')
  if (where === 'here') {
    const body = { confirm: 'ada@example.com' }
    const answer = await shell.account.request({ method: 'DELETE', path: '/me', body })
    expect(answer).toMatchObject({ status: 200 })
  } else {
    // Here the deletion happened on another device, and this one only learns of it from the
    // refusal of its token.
    refusal = 'account_deleted'
    refused.add('token of here.test')
    await request()
  }
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith({ userId: 'ada at here.test', isDeleted: true }))
  // new files belong to no account either, because the files of a deleted account couldn't be opened
  await vi.waitFor(() => expect(seated).toBeNull())
  expect(shell.account.state.user).toBeNull()
})

test('takes over the files of an account deleted just before the application ended at the next start', async () => {
  // the store never finishes taking over the files
  await draws((given) => ((given as { isDeleted?: true } | null)?.isDeleted ? new Promise(() => {}) : null))
  // `draws` gave the store a promise that never resolves for this deletion, so it is still pending
  // when the application "ends".
  await shell.account.request({ method: 'DELETE', path: '/me', body: { confirm: 'ada@example.com' } })
  // the user can continue without waiting for the store
  await vi.waitFor(() => expect([shell.account.state.user, seated]).toEqual([null, null]))
  // `start` is about to replace `shell`, so `afterEach` could no longer reach these tabs.
  for (const { tabs } of shell.windows.controllers.values()) tabs.destroy()

  // `start` is used instead of `draws`, because nobody logs in this time. This store answers, so
  // the deletion can be completed.
  const told: unknown[] = []
  await start((given) => told.push(given))
  await shell.account.disconnect()
  await shell.account.sendSessionToStore()
  // The pending deletion comes before anything else, and the last message leaves the store without
  // a user. The setting that remembered the deletion is gone by then.
  expect(told[0]).toEqual({ userId: 'ada at here.test', isDeleted: true })
  expect(told.at(-1)).toBeNull()
  expect(shell.settings.read()).not.toHaveProperty('deleted')
})

test('takes over files of accounts deleted while logged out, and those of other accounts only when asked to', async () => {
  // Ada logs in, the settings name a home server for Bob and Carol, and nothing is known about
  // Dan's. The server is therefore asked about Bob and Carol only, and reports Bob.
  owners = ['ada at here.test', 'bob', 'carol', 'dan']
  gone = ['bob']
  const homes = { bob: HERE, carol: HERE }
  writeFileSync(join(folder, 'settings.json'), JSON.stringify({ homes }))
  const released = new Set<unknown>()
  await draws((given) => {
    const { userId, isDeleted } = (given ?? {}) as { userId?: string; isDeleted?: true }
    if (isDeleted) released.add(userId)
    // the store doesn't finish during this test
    return isDeleted ? new Promise(() => {}) : null
  })
  await vi.waitFor(() => expect([...released]).toEqual(['bob']))
  expect(askedOf).toEqual([[HERE, ['bob', 'carol']]])
  // Bob's files have been taken over. Of the three owners left, Ada is signed in, so 2 remain:
  // Carol and Dan.
  owners = ['ada at here.test', 'carol', 'dan']
  expect(await shell.account.releaseFilesOfSignedOutAccounts()).toBe(2)
  expect([...released]).toEqual(['bob', 'carol', 'dan'])
  // Releasing the files of others must not replace the session of the current user in the store.
  expect(seated).toMatchObject({ userId: 'ada at here.test', token: 'token of here.test' })

  // a user who can log in after all keeps the account, which no longer counts as deleted
  await shell.account.signOut()
  // Now Ada is signed out too, and she is the 1. Carol and Dan are still listed as owners, but
  // were released before and don't count again.
  expect(await shell.account.releaseFilesOfSignedOutAccounts()).toBe(1)
  expect(await shell.account.signIn()).toMatchObject({ ok: true })
  // Ada's log-in removed her from the list. The others stay in it, because the store never
  // confirmed them.
  expect(shell.settings.read()).toMatchObject({
    person: 'ada at here.test',
    deleted: ['bob', 'carol', 'dan'],
  })
})

test('asks only an account’s own server whether the account was deleted', async () => {
  // The second owner has no known server, so no server may be asked about them.
  owners = ['ada at here.test', 'somebody from before']
  await draws()
  await shell.account.signOut()
  const told = vi.spyOn(shell.store.client.multiplayer, 'setSession')
  expect(await shell.account.connect(THERE)).toMatchObject({ ok: true, state: { server: THERE } })
  // Ada's id goes to her own server although the application is now connected to the other one,
  // which would have called her deleted.
  await vi.waitFor(() => expect(askedOf).toEqual([[HERE, ['ada at here.test']]]))
  expect(told).not.toHaveBeenCalledWith(expect.objectContaining({ isDeleted: true }))
})

// Each status could mislead: 200 looks as if the account had been deleted, and 401 as if the
// session had ended.
test.each([200, 401])(
  'a network’s log-in page with status %s isn’t taken for a response of the server',
  async (status) => {
    await draws()
    page = { status }
    // Status 0 stands for no answer from the server.
    for (const [method, path] of [
      ['PATCH', '/me/profile'],
      ['DELETE', '/me'],
    ])
      expect(await shell.account.request({ method, path, body: {} })).toMatchObject({ status: 0 })
    page = null
    // The session has survived, and no deletion was noted for later.
    expect(await request()).toMatchObject({ status: 200 })
    expect(shell.settings.read()).not.toHaveProperty('deleted')
  },
)

test('warns before logging out while the server can’t be reached, since files open again only after a log-in', async () => {
  const page = await draws()
  isDown = true
  // One answer for each attempt to log out: the first keeps the user and the page, the second
  // closes both.
  memory.answers = ['Cancel', 'Log out']
  expect((await shell.account.signOut()).user).not.toBeNull()
  expect(page.destroyed).toBe(false)
  expect((await shell.account.signOut()).user).toBeNull()
  expect([page.destroyed, memory.asked.length]).toEqual([true, 2])
})

test('cancelling a log-in to another server keeps the current session and its open files', async () => {
  const page = await draws()
  comesBack = false
  expect(await shell.account.connect(THERE)).toMatchObject({ ok: false, error: 'cancelled' })
  expect([page.destroyed, shell.account.server]).toEqual([false, HERE])
  expect(shell.account.state.user?.id).toBe('ada at here.test')
  // The old session may only be ended once the change has succeeded. The same request is expected
  // at the end of this test.
  expect(asked).not.toContain(`DELETE ${HERE}/me/sessions/current`)

  // if the user stays because of work that can't be saved, the new session at the other server is ended
  comesBack = true
  // This time the log-in succeeds, but the open page can't be closed, so the change is undone
  // after the other server has already created a session.
  page.saving = () => 'The disk is full'
  memory.answers = ['Cancel']
  expect(await shell.account.connect(THERE)).toMatchObject({ ok: false, message: 'Log out first.' })
  expect([page.destroyed, shell.account.server]).toEqual([false, HERE])
  expect(asked).toContain(`DELETE ${THERE}/me/sessions/current`)

  // With nothing left to prevent closing, the same call goes through, and the session at the first
  // server is ended.
  page.saving = () => undefined
  expect(await shell.account.connect(THERE)).toMatchObject({ ok: true })
  expect([page.destroyed, shell.account.server]).toEqual([true, THERE])
  expect(shell.account.state.user?.id).toBe('ada at there.test')
  expect(asked).toContain(`DELETE ${HERE}/me/sessions/current`)
})

test('keeps unsent comments for their author and hides them from the next user', async () => {
  await draws()
  // The key ends with the key of the file that `draws` opened.
  const comment = `quorix.comments.unsent.${'a'.repeat(22)}`
  const { pageItems } = memory
  pageItems.write(comment, 'Ours')
  // An entry that belongs to no user. It must still be there after the change of user.
  pageItems.write('quorix.theme', 'dark')
  await shell.account.signOut()
  // The same user returns, so the comment is there again.
  expect(await shell.account.signIn()).toMatchObject({ ok: true })
  expect(pageItems.items()[comment]).toBe('Ours')

  expect(await shell.account.connect(THERE)).toMatchObject({ ok: true })
  expect(pageItems.items()).toMatchObject({ 'quorix.theme': 'dark' })
  expect(pageItems.items()[comment]).toBeUndefined()
  // Written under the same key by the other user. If entries weren't kept apart by user, this
  // would overwrite the first comment.
  pageItems.write(comment, 'Theirs')

  expect(await shell.account.connect(HERE)).toMatchObject({ ok: true })
  expect(pageItems.items()[comment]).toBe('Ours')
})

test('a single sign-on link asks before it starts to log in', async () => {
  await draws()
  const signIn = vi.spyOn(shell.account, 'signIn')
  memory.answers = ['Cancel', 'Log in']
  // The first link is answered with "Cancel" and the second with "Log in", so only the second may
  // lead to a log-in.
  for (const tenant of ['theirs', 'ours']) openDeepLink(shell, `quorix://sso?tenant=${tenant}`)
  await vi.waitFor(() => expect(signIn).toHaveBeenCalled())
  expect([memory.asked.length, signIn.mock.calls]).toEqual([2, [[{ tenant: 'ours' }]]])
  // Waits for the log-in to end, so that it doesn't go on while `afterEach` removes the fake
  // servers and the folder.
  await signIn.mock.results[0]!.value
})

test('after a browser crash while signed out, only the welcome window opens again', async () => {
  await draws()
  await shell.account.signOut()
  await vi.waitFor(() => expect(shell.windows.controllers.size).toBe(0))
  // Watches only from here on, so the windows opened earlier don't count.
  const openWindow = vi.spyOn(memory, 'openWindow')
  ;(memory.app as unknown as { emit(event: string): void }).emit('browserGone')
  // The crash takes the last window, here the welcome window, with it. The application must
  // neither exit because of that nor stay without a window.
  await memory.windows.at(-1)!.destroy()
  expect([shell.gate.isWelcoming, memory.exited]).toEqual([false, null])
  await vi.waitFor(() => expect(openWindow).toHaveBeenCalledTimes(1))
  // The welcome window isn't among the controllers, so 0 means that no window with files was
  // opened.
  expect([shell.gate.isWelcoming, shell.windows.controllers.size]).toEqual([true, 0])
})
