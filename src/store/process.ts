import { parseLocale, setLocale, t } from '../shared/i18n/index.ts'
import { loadCatalogue } from '../shared/i18n/load-catalogue.ts'
import type { StoreChildMessage, StoreInit, StoreRole, StoreTransport } from '../shared/store/index.ts'
import { connectCloud } from './cloud/connect.ts'
import { createWorkerCompactor } from './files/compactor.ts'
import { interchange } from './interchange.ts'
import { LocalStore } from './root.ts'
import { StoreServer } from './server.ts'

/**
 * The store process's channel to the main process. The main process starts the store process, and passes it the
 * connections of pages.
 */
export interface StoreParent {
  /**
   * Registers the handlers of incoming messages. Connections arrive ready to use, in the order in which the main
   * process passed them on.
   */
  listen(handlers: {
    init(init: StoreInit, mainPort: StoreTransport): void
    port(role: Exclude<StoreRole, 'main'>, port: StoreTransport): void
    locale(locale: string): void
  }): void
  post(message: StoreChildMessage): void
}

/** How long the process waits before it exits, so that its last response is still sent. */
const EXIT_DELAY_MS = 20
/** How long the store may take to close after a termination signal. */
const SIGNAL_CLOSE_TIMEOUT_MS = 1500

const exitSoon = (code: number) => setTimeout(() => process.exit(code), EXIT_DELAY_MS)

/**
 * Runs the store process: opens the workspace and serves pages and the main process. `onOpened` is called before the
 * first request is served.
 */
export function runStoreProcess(parent: StoreParent, onOpened?: (store: LocalStore) => void): void {
  let server: StoreServer | null = null
  let starting = false
  const early: { role: Exclude<StoreRole, 'main'>; port: StoreTransport }[] = []

  const start = async (init: StoreInit, mainPort: StoreTransport) => {
    const worker = createWorkerCompactor(init.entry)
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
    // no user is signed in until the main process reports an account
    store.ws.setAccounts(null, null)
    onOpened?.(store)
    server = new StoreServer(store, {
      generation: init.generation,
      session: init.requireSession
        ? { isSignedIn: () => store.session !== null, known: store.sessionKnown }
        : undefined,
      onShutdown: () => exitSoon(0),
    })
    store.connections = () => server!.connections.size
    closeStoreOnSignals(store)
    server.connect(mainPort, 'main')
    for (const { role, port } of early.splice(0)) server.connect(port, role)
    parent.post({ type: 'ready', wid: store.ws.workspace.wid, generation: init.generation })
  }

  parent.listen({
    locale: setLanguage,
    port(role, port) {
      if (server) server.connect(port, role)
      else early.push({ role, port })
    },
    init(init, mainPort) {
      if (starting) return
      starting = true
      // the name of a new workspace is in the user's language, which has to be loaded first
      const begun = setLanguage(init.locale).then(() => start(init, mainPort))
      begun.catch((error) => {
        const code = (error as { code?: unknown } | null)?.code
        const message = error instanceof Error ? error.message : String(error)
        parent.post({ type: 'error', message, ...(typeof code === 'string' ? { code } : {}) })
        exitSoon(1)
      })
    },
  })
}

/** Sets the language of the store's error messages, which users see. */
async function setLanguage(localeCode: string) {
  const locale = parseLocale(localeCode)
  setLocale(locale)
  await loadCatalogue(locale)
}

/** Closes the store when the process gets a termination signal, and exits after 1.5 seconds even if that isn't done. */
export function closeStoreOnSignals(store: Pick<LocalStore, 'shutdown' | 'log'>): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.once(signal, () => {
      const patience = new Promise((resolve) => setTimeout(resolve, SIGNAL_CLOSE_TIMEOUT_MS))
      const stopped = store
        .shutdown()
        .catch((error) => store.log('error', 'stopping the store failed', error))
      void Promise.race([stopped, patience]).then(() => process.exit(0))
    })
  }
}
