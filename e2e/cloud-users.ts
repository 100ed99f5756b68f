/**
 * Helpers for tests with several users. They log in to a local cloud service through a browser, as the application's
 * users do.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from '../scripts/setup.mjs'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, waitForEditorOf } from './editor.ts'

/**
 * A cloud service process, as `npm run cloud` starts it, with a temporary data folder. It keeps its port when it is
 * restarted.
 */
export class CloudProcess {
  readonly #data = mkdtempSync(join(tmpdir(), 'mirelo-cloud-'))
  readonly #env: Record<string, string>
  #process: ChildProcess | null = null
  #port = 0
  #bundle = ''
  #said = ''

  constructor(env: Record<string, string> = {}) {
    this.#env = env
  }

  get origin(): string {
    return `http://127.0.0.1:${this.#port}`
  }

  /** Returns the set-up code. The user who signs up with it becomes the administrator of the service. */
  waitForSetupCode(): Promise<string> {
    return waitUntil('the set-up code', () => /Set-up code: (\S+)/.exec(this.#said)?.[1])
  }

  /**
   * Returns the link that follows this text in an email. Without a mail server, the service writes the links of its
   * emails to its output.
   */
  waitForEmailLink(text: string): Promise<string> {
    return waitUntil(`the letter with “${text}”`, () => this.#said.split(`${text}: `)[1]?.match(/^\S+/)?.[0])
  }

  async start(): Promise<void> {
    if (!this.#bundle) {
      // imported dynamically, because the service has its own packages and types
      const { bundleService } = await import(join(root, 'cloud/testing/service-process.ts'))
      this.#bundle = await bundleService()
    }
    const service = spawn(process.execPath, [join(this.#bundle, 'main.js')], {
      cwd: root,
      stdio: ['ignore', 'pipe', 'inherit'],
      env: {
        ...process.env,
        MIRELO_CLOUD_DATA: this.#data,
        MIRELO_CLOUD_PORT: String(this.#port),
        MIRELO_CLOUD_DEV: '1',
        ...this.#env,
      },
    })
    this.#process = service
    this.#said = ''
    service.stdout!.on('data', (text) => {
      this.#said += text
    })
    const port = await waitUntil('the cloud service', () => {
      if (service.exitCode !== null) throw new Error(`The service ended:\n${this.#said}`)
      return /cloud service is at http:\/\/[^:]+:(\d+)/.exec(this.#said)?.[1]
    })
    this.#port = Number(port)
  }

  /** Kills the process, as a crash would. */
  async kill(): Promise<void> {
    const service = this.#process
    if (!service) return
    this.#process = null
    if (service.exitCode !== null || service.signalCode !== null) return
    const gone = new Promise((done) => service.once('exit', done))
    service.kill('SIGKILL')
    await gone
  }

  async stop(): Promise<void> {
    await this.kill()
    for (const folder of [this.#data, this.#bundle])
      if (folder) rmSync(folder, { recursive: true, force: true })
  }
}

/**
 * Starts a local DNS server for organisations that verify a domain. Tests add the proof to `records`. `idp` has the
 * settings of a test identity provider, as an admin enters them.
 */
export async function startTestDnsServer() {
  // imported dynamically, because the service has its own packages and types
  const { startNameServer } = await import(join(root, 'cloud/testing/name-server.ts'))
  const { EXAMPLE_IDP } = await import(join(root, 'cloud/testing/example-provider.ts'))
  const records = new Map<string, string[]>()
  const { address, stop } = await startNameServer(records)
  return { records, address: address as string, stop: stop as () => void, idp: EXAMPLE_IDP as object }
}

/** Creates a fake browser for a user. The application opens its login page in this browser. */
export function createFakeBrowser() {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-browser-'))
  const opened = join(folder, 'opened')
  writeFileSync(opened, '')
  const program = join(folder, 'xdg-open')
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`)
  chmodSync(program, 0o755)
  let seen = 0
  const next = async () => {
    const address = await waitUntil('the page to log in on', () => {
      const lines = readFileSync(opened, 'utf8').split('\n').filter(Boolean)
      return lines[seen]
    })
    seen++
    return address
  }
  /**
   * Fills in and submits the login page that the application opens next. This also logs the user in to the application.
   */
  const fill = async (action: 'sign-up' | 'password', name: string, setup = '') => {
    const address = await next()
    const { origin, search } = new URL(address)
    if (!(await fetch(address)).ok) throw new Error(`${address} isn't there`)
    const email = `${name.toLowerCase()}@example.com`
    const body = new URLSearchParams({ name, email, password: 'correct horse', setup })
    const answer = await fetch(`${origin}/auth/${action}${search}`, { method: 'POST', body })
    const text = await answer.text()
    if (!answer.ok || !/signed in|Oturum açtın/.test(text))
      throw new Error(`${name} wasn't signed in: ${text}`)
  }
  return {
    folder,
    env: {
      PATH: `${folder}:${process.env.PATH}`,
      // a fixed encryption key, so that stored secrets can be read after a restart, as with the system's key store
      QUORIX_TEST_KEY: randomBytes(32).toString('hex'),
    },
    /** Waits for the next URL that the application opens, and returns it. */
    opened: next,
    /** Creates an account. */
    signUp: (name: string, setupCode?: string) => fill('sign-up', name, setupCode),
    logIn: (name: string) => fill('password', name),
  }
}

/**
 * Returns a function that sends requests to the service as the user with this email address, without the application.
 */
export function createApiCaller(origin: string, email: string) {
  let token = ''
  const send = async (method: string, path: string, body?: object) => {
    const headers = {
      authorization: `Bearer ${token}`,
      ...(body && { 'content-type': 'application/json' }),
    }
    const answer = await fetch(origin + path, { method, headers, body: body && JSON.stringify(body) })
    if (!answer.ok) throw new Error(`${method} ${path}: ${await answer.text()}`)
    return answer.json()
  }
  return async (method: string, path: string, body?: object) => {
    if (!token) token = (await send('POST', '/dev/token', { email })).token
    return send(method, path, body)
  }
}

/** Accepts all invitations to organisations that this user has received. */
export async function acceptOrgInvitations(origin: string, email: string): Promise<void> {
  const call = createApiCaller(origin, email)
  const { items } = await call('GET', '/notifications?filter=requests')
  for (const { id, kind } of items)
    if (kind === 'org_invite') await call('POST', `/notifications/${id}/answer`, { approve: true })
}

/** Creates the organisation "Studio" of Ada with Ben as a member, and returns its id. */
export async function createTestOrg(origin: string): Promise<string> {
  const ada = createApiCaller(origin, 'ada@example.com')
  const { org } = await ada('POST', '/orgs', { name: 'Studio' })
  const ben = { emails: ['ben@example.com'], role: 'member', seat: 'full' }
  await ada('POST', `/orgs/${org.id}/admin/people`, ben)
  await acceptOrgInvitations(origin, 'ben@example.com')
  return org.id
}

/** Waits until the application shows its file window instead of the welcome window. */
export async function waitForFileWindow(app: Application): Promise<void> {
  await waitUntil('the files', async () => {
    const { windows, welcome, loading } = await app.state()
    return windows.length > 0 && !welcome && loading === 0
  })
  await app.reconnect()
}

type FakeBrowser = ReturnType<typeof createFakeBrowser>

/** Creates an account through the welcome window. */
export async function signUpInWelcome(
  app: Application,
  browser: FakeBrowser,
  name: string,
  setupCode?: string,
): Promise<void> {
  const welcome = await app.frame('welcome')
  await welcome.getByRole('button', { name: 'Log in', exact: true }).click()
  await browser.signUp(name, setupCode)
  await waitForFileWindow(app)
}

interface StartAs {
  browser?: FakeBrowser
  userData?: string
  env?: Record<string, string>
  setupCode?: string
}

/** Starts an application and creates an account in it. */
export async function startApplicationAsUser(
  userName: string,
  serverUrl: string,
  { browser = createFakeBrowser(), userData, env, setupCode }: StartAs = {},
): Promise<Application> {
  const app = await startApplication({ userData, env: { ...browser.env, ...env, MIRELO_SERVER: serverUrl } })
  await signUpInWelcome(app, browser, userName, setupCode)
  return app
}

/**
 * Logs Ada in through the share dialog of her open file, lets anyone with the link open the file, and returns the
 * copied link.
 */
export async function signUpAndShareByLink(
  app: Application,
  editor: EditorControls,
  browser: FakeBrowser,
  serverUrl: string,
  role: 'can edit' | 'can view' = 'can edit',
): Promise<string> {
  const { page } = editor
  await page.getByRole('button', { name: 'Share', exact: true }).click()
  await page.getByRole('button', { name: 'Log in…' }).click()
  await page.getByRole('textbox', { name: 'Address of the service' }).fill(serverUrl)
  await page.getByRole('button', { name: 'Log in', exact: true }).click()
  await browser.signUp('Ada')
  return shareLinkWithAnyone(app, editor, role)
}

/**
 * Uses the share dialog to let anyone open the file by its link. Returns the copied link. The user must be logged in.
 */
export async function shareLinkWithAnyone(
  app: Application,
  { page }: EditorControls,
  role: 'can edit' | 'can view' = 'can edit',
): Promise<string> {
  await page.getByRole('button', { name: /People invited to file/ }).click()
  await page.getByRole('combobox', { name: 'Who can open the link' }).click()
  await page.getByRole('option', { name: 'Anyone' }).click()
  await page.getByRole('combobox', { name: 'They' }).click()
  await page.getByRole('option', { name: role }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Copy link' }).click()
  await page.getByRole('button', { name: 'Copied' }).waitFor()
  // allow the clipboard, to read the copied link. Permissions that aren't listed are revoked, so the microphone is
  // included
  await app.browser.contexts()[0]!.grantPermissions(['clipboard-read', 'clipboard-write', 'microphone'])
  const link = await page.evaluate(() => navigator.clipboard.readText())
  await app.window.keyboard.press('Escape')
  return link
}

/** Creates an account through the welcome window, and opens a shared file by its link. */
export async function signUpAndOpenLink(
  app: Application,
  browser: FakeBrowser,
  name: string,
  link: string,
): Promise<EditorControls> {
  await signUpInWelcome(app, browser, name)
  return followLink(app, link)
}

export async function followLink(app: Application, link: string): Promise<EditorControls> {
  const home = await app.frame('files')
  const known = ((await app.state()).windows[0].state.tabs as { fileKey: string }[]).map((tab) => tab.fileKey)
  await app.command('file.open-link')
  await home.getByRole('textbox', { name: 'File link' }).fill(link)
  await home.getByRole('button', { name: 'Open', exact: true }).click()
  const tab = await waitUntil('the shared file', async () =>
    ((await app.state()).windows[0].state.tabs as { fileKey: string }[]).find(
      ({ fileKey }) => !known.includes(fileKey),
    ),
  )
  return waitForEditorOf(app, tab.fileKey)
}
