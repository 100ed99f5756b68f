import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Application, startApplication, waitUntil } from './application.ts'
import { CloudProcess, createFakeBrowser, signUpAndOpenLink, signUpAndShareByLink } from './cloud-users.ts'
import { type EditorControls, openEditor } from './editor.ts'

// Two users edit one file while connections and processes fail. Each test continues where the previous one ended, and
// ends with the same document on both sides.

/** A proxy between one user and the service, which can cut the connection. */
class ConnectionProxy {
  readonly #sockets = new Set<Socket>()
  #isCut = false
  origin = ''

  async open(to: string): Promise<void> {
    const server = createServer((near) => {
      if (this.#isCut) return near.destroy()
      const far = connect(Number(new URL(to).port), '127.0.0.1')
      near.pipe(far).pipe(near)
      for (const [one, other] of [
        [near, far],
        [far, near],
      ] as const) {
        this.#sockets.add(one)
        one.on('error', () => {})
        one.on('close', () => {
          this.#sockets.delete(one)
          other.destroy()
        })
      }
    }).unref()
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
    this.origin = `http://127.0.0.1:${(server.address() as { port: number }).port}`
  }

  cut(isCut: boolean): void {
    this.#isCut = isCut
    if (isCut) for (const socket of this.#sockets) socket.destroy()
  }
}

const cloud = new CloudProcess()
const line = new ConnectionProxy()
let ada: Application
let ben: Application
const [adasBrowser, bensBrowser] = [createFakeBrowser(), createFakeBrowser()]
const bensFolder = mkdtempSync(join(tmpdir(), 'mirelo-ben-'))
let bensWorld: Record<string, string>
let first: EditorControls
let second: EditorControls
const controlService = (path: string, body: object) =>
  fetch(`${cloud.origin}/dev/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  })

beforeAll(async () => {
  await cloud.start()
  await line.open(cloud.origin)
  // No clock is right: the service is an hour behind, and Ben's application is a day ahead
  await controlService('clock', { ahead: -3_600_000 })
  const clock = join(bensBrowser.folder, 'clock.cjs')
  writeFileSync(
    clock,
    `const Real = Date, ahead = 86400000
globalThis.Date = class Date extends Real {
  constructor(...given) { given.length ? super(...given) : super(Real.now() + ahead) }
  static now() { return Real.now() + ahead }
}`,
  )
  ada = await startApplication({ env: adasBrowser.env })
  first = await openEditor(ada, 'Plan')
  const link = await signUpAndShareByLink(ada, first, adasBrowser, cloud.origin)
  bensWorld = { ...bensBrowser.env, MIRELO_SERVER: line.origin, NODE_OPTIONS: `--require ${clock}` }
  ben = await startApplication({ userData: bensFolder, env: bensWorld })
  second = await signUpAndOpenLink(ben, bensBrowser, 'Ben', link.replace(cloud.origin, line.origin))
})
afterAll(async () => {
  await Promise.all([ada?.stop(), ben?.stop()])
  await cloud.stop()
  rmSync(bensFolder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

const names = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const nodes = engine.readNodes(
      engine.pages().map(({ guid }) => guid),
      { subtree: true },
    )
    return nodes
      .flatMap(({ type, name }) => (type === 'ROUNDED_RECTANGLE' ? [name!.slice(0, 20).trim()] : []))
      .sort()
  })

async function drawNamedRectangle(
  app: Application,
  editor: EditorControls,
  name: string,
  at: [number, number],
) {
  await app.window.keyboard.press('r')
  await editor.drag(at, [at[0] + 40, at[1] + 30])
  await rename(editor, name)
  // make sure that the rectangle was drawn, since a busy machine can miss the drag, which isn't the fault that these
  // tests look for
  expect(await names(editor)).toContain(name.slice(0, 20).trim())
}
const rename = ({ page }: EditorControls, name: string) =>
  page.evaluate((name) => {
    const { engine } = window.__quorixEditor!
    engine.setProps(engine.getSelection().refs, { name })
  }, name)

const patience = { timeout: 60_000 }
async function waitForSameDocument(...expected: string[]) {
  for (const each of [first, second]) await expect.poll(() => names(each), patience).toEqual(expected.sort())
  const areAlike = async () => isDeepStrictEqual(await first.readDocument(), await second.readDocument())
  await expect.poll(areAlike, patience).toBe(true)
}

test('repeated crashes of the service lose no change', async () => {
  const drawn: string[] = []
  for (let round = 0; round < 3; round++) {
    const y = 250 + round * 60
    // in one round the service crashes after it has stored a change, but before it has confirmed it to anybody
    if (round === 1) await controlService('fault', { dieUntold: true })
    await drawNamedRectangle(ada, first, `A${round}`, [400, y])
    await cloud.kill()
    await drawNamedRectangle(ben, second, `B${round}`, [600, y])
    drawn.push(`A${round}`, `B${round}`)
    await cloud.start()
  }
  await controlService('clock', { ahead: -3_600_000 })
  // Ada deletes a layer and restores it while Ben draws
  await ada.window.keyboard.press('Delete')
  await drawNamedRectangle(ben, second, 'C', [700, 250])
  await ada.window.keyboard.press('Control+z')
  await waitForSameDocument(...drawn, 'C')
})

test('after an interrupted connection both users get each other’s changes', async () => {
  const before = await names(first)
  await drawNamedRectangle(ada, first, 'Both', [400, 480])
  await waitForSameDocument(...before, 'Both')
  line.cut(true)
  await second.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const nodes = engine.readNodes([engine.pages()[0]!.guid], { subtree: true })
    engine.setSelection([nodes.find(({ name }) => name === 'Both')!.guid])
  })
  await rename(second, 'By Ben')
  await rename(first, 'By Ada')
  await drawNamedRectangle(ben, second, 'Offline', [600, 480])
  await drawNamedRectangle(ada, first, 'Online', [700, 480])
  line.cut(false)
  // if both changed the same value, the change that reached the service last wins
  await waitForSameDocument(...before, 'By Ben', 'Offline', 'Online')
})

test('while its disk is full the service loses nothing, and stores everything when there is space again', async () => {
  const before = await names(first)
  await controlService('fault', { full: true })
  // a change that is larger than the remaining space on the disk
  await drawNamedRectangle(ada, first, 'Waits'.padEnd(500_000), [400, 540])
  await drawNamedRectangle(ben, second, 'Waits too', [600, 540])
  await second.page.waitForTimeout(2000)
  expect(await names(second)).not.toContain('Waits')
  await controlService('fault', { full: false })
  await waitForSameDocument(...before, 'Waits', 'Waits too')
})

test('a colleague’s text appears exactly once, although the application is killed while it arrives', async () => {
  const textOf = ({ page }: EditorControls) =>
    page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      const nodes = engine.readNodes([engine.pages()[0]!.guid], { subtree: true })
      const text = nodes.find(({ type }) => type === 'TEXT')
      return { words: text?.textData?.characters, name: text?.name }
    })
  const { keyboard } = ada.window
  await keyboard.press('t')
  await first.click(400, 600)
  await keyboard.type('Hello wonderful world')
  await expect.poll(() => textOf(second), patience).toMatchObject({ words: 'Hello wonderful world' })
  const written = ['Hello wonderful world']
  for (const round of ['online', 'offline']) {
    line.cut(round === 'offline')
    if (round === 'offline') {
      await keyboard.type(' and moon')
      await second.page.evaluate(() => {
        const { engine } = window.__quorixEditor!
        const nodes = engine.readNodes([engine.pages()[0]!.guid], { subtree: true })
        const { guid, textData } = nodes.find(({ type }) => type === 'TEXT')!
        const characters = textData!.characters!.replace('Hello wonderful', 'Good morning')
        engine.setProps([guid], { textData: { characters } })
      })
      await second.waitUntilSaved()
      line.cut(false)
    }
    const typing = keyboard.type(`, ${round} `.repeat(6), { delay: 60 })
    // wait until the other user has received part of the text
    await expect.poll(async () => (await textOf(second)).words, patience).toContain(round)
    process.kill((await ben.state()).store.pid, 'SIGKILL')
    await ben.end('kill')
    await typing
    ben = await startApplication({ userData: bensFolder, env: bensWorld })
    second = await openEditor(ben, 'Plan', second.fileKey)
    written.push(round)
    const words = (await textOf(first)).words!
    expect(words.match(/, (on|off)line /g)).toHaveLength(6 * (written.length - 1))
    await expect.poll(() => textOf(second), patience).toEqual(await textOf(first))
  }
  await keyboard.press('Escape')
  const { words, name } = await textOf(first)
  expect(words).toMatch(/^Good morning world/)
  expect(name).toBe(words!.slice(0, 40).trim())
})

test('revoking a session in the middle of a drag loses no changes', async () => {
  const before = await names(first)
  const ask = async (method: string, path: string, token: string) =>
    (await fetch(cloud.origin + path, { method, headers: { authorization: `Bearer ${token}` } })).json()
  const { token } = await (await controlService('token', { email: 'ben@example.com' })).json()
  const { sessions } = await ask('GET', '/me/sessions', token)
  await ben.window.keyboard.press('r')
  const { mouse } = ben.window
  const box = (await (await second.page.frameElement()).boundingBox())!
  await mouse.move(box.x + 700, box.y + 540)
  await mouse.down()
  await mouse.move(box.x + 740, box.y + 570, { steps: 4 })
  for (const { id, current } of sessions) if (!current) await ask('DELETE', `/me/sessions/${id}`, token)
  await mouse.up()
  await waitUntil('the welcome window', async () => {
    const { windows, welcome, loading } = await ben.state()
    return welcome && windows.length === 0 && loading === 0
  })
  await ben.reconnect()
  const welcome = await ben.frame('welcome')
  await welcome.getByRole('button', { name: 'Log in', exact: true }).click()
  await bensBrowser.logIn('Ben')
  await expect.poll(() => names(first), patience).toHaveLength(before.length + 1)
})
