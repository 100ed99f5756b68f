/** People who log in to a cloud service by the application's own way through a browser. */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from '../scripts/setup.mjs'
import { type Application, until } from './application.ts'

/** The service as `npm run cloud` starts it, with its data in a folder. Its port stays the same. */
export class CloudProcess {
  readonly #data = mkdtempSync(join(tmpdir(), 'mirelo-cloud-'))
  #process: ChildProcess | null = null
  #port = 0

  get origin(): string {
    return `http://127.0.0.1:${this.#port}`
  }

  async start(): Promise<void> {
    const service = spawn(process.execPath, ['--import', 'tsx', join(root, 'cloud/main.ts')], {
      cwd: root,
      stdio: ['ignore', 'pipe', 'inherit'],
      env: {
        ...process.env,
        MIRELO_CLOUD_DATA: this.#data,
        MIRELO_CLOUD_PORT: String(this.#port),
        MIRELO_CLOUD_DEV: '1',
      },
    })
    this.#process = service
    let said = ''
    service.stdout!.on('data', (text) => {
      said += text
    })
    const port = await until('the cloud service', () => {
      if (service.exitCode !== null) throw new Error(`The service ended:\n${said}`)
      return /cloud service is at http:\/\/[^:]+:(\d+)/.exec(said)?.[1]
    })
    this.#port = Number(port)
  }

  /** As a crash would. */
  async kill(): Promise<void> {
    const service = this.#process
    if (!service) return
    this.#process = null
    const gone = new Promise((done) => service.once('exit', done))
    service.kill('SIGKILL')
    await gone
  }

  async stop(): Promise<void> {
    await this.kill()
    rmSync(this.#data, { recursive: true, force: true })
  }
}

/** Stands for the browser of one person: the application hands it the page to log in on. */
export function ownBrowser() {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-browser-'))
  const opened = join(folder, 'opened')
  writeFileSync(opened, '')
  const program = join(folder, 'xdg-open')
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`)
  chmodSync(program, 0o755)
  let seen = 0
  return {
    env: {
      PATH: `${folder}:${process.env.PATH}`,
      // what was sealed opens again after a restart, as with the system's own key store
      QUORIX_TEST_KEY: randomBytes(32).toString('hex'),
    },
    /** Makes an account on the page that opens next, which leads back to the application. */
    async signUp(name: string): Promise<void> {
      const address = await until('the page to log in on', () => {
        const lines = readFileSync(opened, 'utf8').split('\n').filter(Boolean)
        return lines[seen]
      })
      seen++
      const { origin, search } = new URL(address)
      if (!(await fetch(address)).ok) throw new Error(`${address} isn't there`)
      const email = `${name.toLowerCase()}@example.com`
      const body = new URLSearchParams({ name, email, password: 'correct horse' })
      const answer = await fetch(`${origin}/auth/sign-up${search}`, { method: 'POST', body })
      const text = await answer.text()
      if (!answer.ok || !/signed in|Oturum açtın/.test(text))
        throw new Error(`${name} wasn't signed in: ${text}`)
    },
  }
}

/** The window with files took the place of the welcome window. */
export async function leftWelcome(app: Application): Promise<void> {
  await until('the files', async () => {
    const { windows, welcome, loading } = await app.state()
    return windows.length > 0 && !welcome && loading === 0
  })
  await app.reconnect()
}
