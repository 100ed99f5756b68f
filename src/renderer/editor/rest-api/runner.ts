import { isObject } from '../../../shared/json.ts'
import type { RestAnswer, RestAnswerGiven, RestJobRequest } from '../../../shared/store/rest.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { type RestHost, runRestJob } from './jobs.ts'

/** The functions of the store's client that deliver requests of the REST API and take the responses. */
export interface RestStore {
  watch(listener: (event: unknown) => void): () => void
  restRender(fileKey: string, on: boolean, options: { helper?: boolean }, token: string): Promise<unknown>
  restAnswer(fileKey: string, id: string, answer: RestAnswerGiven): Promise<unknown>
}

interface RunnerOptions {
  helper?: boolean
  /**
   * Calls the listener when the store is available again after a restart. The editor then has to register again,
   * because a restarted store doesn't know any editors.
   */
  onReconnect(listener: () => void): () => void
}

const FILE_CLOSED: RestAnswer = { err: '503 The file was closed' }

/**
 * Processes the REST API requests that the store sends to this editor, one after another. Returns a function that stops
 * this.
 */
export function startRestRunner(
  host: RestHost,
  store: RestStore,
  { helper = false, onReconnect }: RunnerOptions,
): () => void {
  const { fileKey } = host
  /** Identifies this editor, so that the store doesn't count it twice if it registers again. */
  const token = `r_${crypto.randomUUID()}`
  let isStopped = false
  let last: Promise<unknown> = Promise.resolve()

  const offer = (on: boolean) => void store.restRender(fileKey, on, { helper }, token).catch(() => {})
  const end = store.watch((event) => {
    if (!isObject(event) || event.fileKey !== fileKey || !isObject(event.restJob)) return
    const request = event.restJob as unknown as RestJobRequest
    if (request.to !== token) return
    last = last.then(async () => {
      const isOver = isStopped || host.engine.destroyed
      // Ignore errors. If a response doesn't reach the store, the service reports a failure to the client that sent the
      // request.
      const tell = (answer: RestAnswerGiven) => store.restAnswer(fileKey, request.id, answer).catch(() => {})
      const ahead = (answer: RestAnswer) => void tell({ ...answer, isAhead: true })
      await tell(isOver ? FILE_CLOSED : await runRestJob(host, request, ahead))
    })
  })
  const unfollow = onReconnect(() => offer(true))
  offer(true)

  return () => {
    if (isStopped) return
    isStopped = true
    end()
    unfollow()
    // Finish the current request first.
    void last.then(() => offer(false))
  }
}

/** Lets an open file's editor process requests of the REST API about this file. */
export function attachRestRunner(ed: EditorController): (() => void) | undefined {
  const { source } = ed
  const { multiplayer, connected } = getStoreClient()
  if (!source.fileKey || !multiplayer.restRender) return
  return startRestRunner(
    {
      engine: ed.engine,
      fileKey: source.fileKey,
      images: (hash) => ed.images.bytes(hash),
      flush: () => source.flush(),
      ...(source.openVersion && { openVersion: (id: string) => source.openVersion!(id) }),
    },
    multiplayer,
    {
      helper: new URLSearchParams(location.search).has('restHelper'),
      onReconnect: (listener) => connected.on(listener),
    },
  )
}
