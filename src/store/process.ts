import { hasCatalogue, parseLocale, registerCatalogue, setLocale, t } from '../shared/i18n/index.ts'
import type { StoreChildMessage, StoreInit, StoreRole, StoreTransport } from '../shared/store/index.ts'
import { connectCloud } from './cloud/connect.ts'
import { workerCompactor } from './files/compactor.ts'
import { interchange } from './interchange.ts'
import { LocalStore } from './root.ts'
import { StoreServer } from './server.ts'

/** The store process's side of the channel to the main process. */
export interface StoreParent {
  /** Ports come ready to use, in the order they were handed over. */
  listen(handlers: {
    init(init: StoreInit, mainPort: StoreTransport): void
    port(role: Exclude<StoreRole, 'main'>, port: StoreTransport): void
    locale(locale: string): void
  }): void
  post(message: StoreChildMessage): void
}

/** Time for the last answer to leave the process. */
const EXIT_DELAY_MS = 20
/** A signal's sender doesn't wait longer. */
const SIGNAL_PATIENCE_MS = 1500

const exitSoon = (code: number) => setTimeout(() => process.exit(code), EXIT_DELAY_MS)

/** `opened` is called before anybody is served. */
export function runStoreProcess(parent: StoreParent, opened?: (store: LocalStore) => void): void {
  let server: StoreServer | null = null
  let starting = false
  const early: { role: Exclude<StoreRole, 'main'>; port: StoreTransport }[] = []

  const start = async (init: StoreInit, mainPort: StoreTransport) => {
    const worker = workerCompactor(init.entry)
    const store = await LocalStore.open({
      workspaceDir: init.workspaceDir,
      userDataDir: init.userDataDir,
      deviceOrdinal: init.deviceOrdinal,
      teamName: init.teamName ?? t('My team'),
      generation: init.generation,
      seedFigs: init.seedFigs,
      compactor: worker,
      interchange: { ...interchange, prepareImport: worker.prepareImport },
    })
    await connectCloud(store)
    // the main process says who is here
    store.ws.seat(null, null)
    opened?.(store)
    server = new StoreServer(store, {
      generation: init.generation,
      session: init.requireSession
        ? { signedIn: () => store.session !== null, known: store.sessionKnown }
        : undefined,
      onShutdown: () => exitSoon(0),
    })
    store.connections = () => server!.connections.size
    stopOnSignals(store)
    server.connect(mainPort, 'main')
    for (const { role, port } of early.splice(0)) server.connect(port, role)
    parent.post({ type: 'ready', wid: store.ws.workspace.wid, generation: init.generation })
  }

  parent.listen({
    locale: speak,
    port(role, port) {
      if (server) server.connect(port, role)
      else early.push({ role, port })
    },
    init(init, mainPort) {
      if (starting) return
      starting = true
      // a new workspace is named in the language of its person
      const begun = speak(init.locale).then(() => start(init, mainPort))
      begun.catch((error) => {
        const code = (error as { code?: unknown } | null)?.code
        const message = error instanceof Error ? error.message : String(error)
        parent.post({ type: 'error', message, ...(typeof code === 'string' ? { code } : {}) })
        exitSoon(1)
      })
    },
  })
}

/** Refusals reach people in the language of their screens. */
async function speak(code: string) {
  const locale = parseLocale(code)
  setLocale(locale)
  if (hasCatalogue(locale)) return
  const { TR } = await import('../shared/i18n/tr/index.ts')
  registerCatalogue(locale, TR)
}

/** Ends the store in order when the process is asked to go, but keeps nobody waiting. */
export function stopOnSignals(store: Pick<LocalStore, 'shutdown' | 'log'>): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.once(signal, () => {
      const patience = new Promise((resolve) => setTimeout(resolve, SIGNAL_PATIENCE_MS))
      const stopped = store
        .shutdown()
        .catch((error) => store.log('error', 'stopping the store failed', error))
      void Promise.race([stopped, patience]).then(() => process.exit(0))
    })
  }
}
