/**
 * Starts the store process, which reads and writes all files on disk. Restarts it when it crashes, and reports when it
 * keeps crashing.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { t } from '../shared/i18n/index.ts'
import {
  Emitter,
  StoreClient,
  type StoreInit,
  type StoreTransport,
  type WorkspaceEvent,
} from '../shared/store/index.ts'
import type { StoreToMain } from '../shared/store-process-messages.ts'
import type { DataFolder } from './data-folder.ts'
import type { Platform, Port, StoreProcess, View } from './platform/types.ts'
import type { Appearance } from './settings/appearance.ts'
import type { ProxyEnv } from './settings/policy.ts'
import { waitAtMost } from './wait-at-most.ts'

const RESTART_WINDOW_MS = 60_000
const MOST_RESTARTS = 3
const START_AGAIN_MS = 600
const SHUTDOWN_MS = 3000
const EXIT_MS = 1000

function createTransport(port: Port): StoreTransport & { end(): void } {
  let closed = () => {}
  return {
    send: (message) => port.post(message),
    listen(onMessage, onClose) {
      closed = onClose
      port.listen(onMessage)
    },
    close: () => port.close(),
    end: () => closed(),
  }
}

interface StoreNeeds {
  platform: Platform
  data: DataFolder
  look: Appearance
}

export class StoreHost {
  readonly client = new StoreClient()
  readonly workspaceEvents = new Emitter<WorkspaceEvent>()
  /** Whether files open only while a user is signed in. The store process receives this value when it starts. */
  requireSession = false
  #needs: StoreNeeds
  #proxy: ProxyEnv = { env: {}, warning: null }
  #process: StoreProcess | null = null
  #generation = 0
  #restarts: number[] = []
  #lastError: string | null = null
  /**
   * The error message that the store process itself has sent, if any. `#lastError` contains the same message with an
   * introduction, for the log.
   */
  #reason: string | null = null
  #views = new Set<View>()
  #stopping = false
  #onGiveUp: (reason: string | null) => void = () => {}
  #ready = false

  constructor(needs: StoreNeeds) {
    this.#needs = needs
    this.client.workspace.watch((event) => this.workspaceEvents.emit(event))
    needs.look.changes.on((what) => {
      if (what === 'locale') this.#process?.post({ type: 'locale', locale: needs.look.locale() })
    })
  }

  get workspace(): string {
    return join(this.#needs.data.path, 'workspace')
  }

  /**
   * Starts the store process. `onGiveUp` is called when it has crashed too often, with the store's own error message if
   * there is one.
   */
  start(onGiveUp: (reason: string | null) => void, proxyEnv = this.#proxy) {
    this.#proxy = proxyEnv
    this.#onGiveUp = onGiveUp
    this.#spawn()
  }

  /**
   * Restarts the store process. Call this after changing `requireSession`, which the process only reads when it starts.
   */
  async restart() {
    await waitAtMost(this.flush(), SHUTDOWN_MS)
    this.#process?.kill()
  }

  /**
   * Starts the store process again at the user's request, after it has crashed so often that it was no longer restarted
   * automatically.
   */
  startAfterGivingUp() {
    this.#restarts = []
    if (!this.#process && !this.#stopping) this.#spawn()
  }

  #spawn() {
    const generation = ++this.#generation
    const { platform, data, look } = this.#needs
    const script = join(platform.app.paths.resources, 'store.js')
    const { env, warning } = this.#proxy
    if (warning) console.warn(warning)
    const store = platform.startStore({ script, env })
    this.#process = store
    this.#ready = false
    const transport = createTransport(store.port)
    this.client.attach(transport)

    store.on('message', (message) => {
      const answer = message as StoreToMain
      if (this.#process !== store) return
      if (answer.type === 'ready') {
        this.#lastError = null
        this.#reason = null
        this.#ready = true
      } else if (answer.type === 'error') {
        this.#reason = answer.message
        this.#failed(t('The store couldn’t start: {reason}', { reason: answer.message }))
      }
    })
    store.on('exit', (code) => {
      transport.end()
      if (this.#stopping || this.#process !== store) return
      if (!this.#ready && !this.#lastError) {
        this.#failed(t('The store exited ({code}) before it was ready', { code: code ?? '' }))
      }
      console.warn(`[store] exited (${code})`)
      const wasReady = this.#ready
      this.#process = null
      this.#ready = false
      const now = Date.now()
      this.#restarts = [...this.#restarts.filter((at) => now - at < RESTART_WINDOW_MS), now]
      const again = () => {
        if (!this.#process && !this.#stopping) this.#spawn()
      }
      if (this.#restarts.length > MOST_RESTARTS) this.#onGiveUp(this.#reason)
      else if (wasReady) again()
      // after a crash of the application, its old store process may still be saving: give it time to release the files
      else setTimeout(again, START_AGAIN_MS)
    })

    const init: StoreInit = {
      type: 'init',
      workspaceDir: this.workspace,
      userDataDir: data.path,
      entry: script,
      generation,
      requireSession: this.requireSession,
      locale: look.locale(),
      ...(process.env.QUORIX_SEED === 'demo' ? { seedFigs: this.#sampleFiles() } : {}),
    }
    store.post(init)
    for (const view of this.#views) store.connect(view, generation)
  }

  #failed(message: string) {
    this.#lastError = message
    console.warn(`[store] ${message}`)
  }

  /** Returns the paths of the sample files, which are added to a demonstration workspace. */
  #sampleFiles(): string[] | undefined {
    const folder = join(this.#needs.platform.app.paths.resources, 'samples')
    if (!existsSync(folder)) return undefined
    return readdirSync(folder)
      .filter((name) => name.endsWith('.fig'))
      .map((name) => join(folder, name))
  }

  get running(): boolean {
    return this.#ready
  }

  connectView(view: View) {
    this.#views.add(view)
    view.on('destroyed', () => this.#views.delete(view))
    this.#process?.connect(view, this.#generation)
  }

  async flush() {
    if (this.#ready) await this.client.store.flushAll()
  }

  async shutdown() {
    this.#stopping = true
    const store = this.#process
    if (!store) return
    const exited = new Promise<void>((done) => store.on('exit', () => done()))
    await waitAtMost(this.client.store.shutdown(), SHUTDOWN_MS)
    let gone = false
    await waitAtMost(
      exited.then(() => {
        gone = true
      }),
      EXIT_MS,
    )
    if (!gone) store.kill()
    this.client.close()
  }

  describeState() {
    return {
      running: this.#process !== null,
      generation: this.#process ? this.#generation : 0,
      pid: this.#process?.pid ?? null,
      workspaceDir: this.workspace,
      restarts: this.#restarts.length,
      lastError: this.#lastError,
      views: [...this.#views].map((view) => ({ id: view.id, role: view.role })),
    }
  }
}
