import { isObject } from '../../../shared/json.ts'
import type { RestAnswer, RestAnswerGiven, RestJobRequest } from '../../../shared/store/rest.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { type RestHost, runRestJob } from './jobs.ts'

/** The part of the store's client that questions of outside programs come through. */
export interface RestStore {
  watch(listener: (event: unknown) => void): () => void
  restRender(fileKey: string, on: boolean, options?: { helper?: boolean }, token?: string): Promise<unknown>
  restAnswer(fileKey: string, id: string, answer: RestAnswerGiven): Promise<unknown>
}

const CLOSED: RestAnswer = { err: '503 The file was closed' }

/** Takes the questions that the store has for this editor, one after the other. Answers how to stop. */
export function startRestRunner(
  host: RestHost,
  store: RestStore,
  { helper = false, onJob }: { helper?: boolean; onJob?: (request: RestJobRequest) => void } = {},
): () => void {
  const { fileKey } = host
  let token: string | null = null
  let isStopped = false
  /** What came before the store said who this editor is. */
  let early: RestJobRequest[] = []
  let last: Promise<unknown> = Promise.resolve()

  function take(request: RestJobRequest) {
    if (request.to !== token) return
    onJob?.(request)
    last = last.then(async () => {
      const isOver = isStopped || host.engine.destroyed
      // whoever asked is told by the service when nothing comes
      const tell = (answer: RestAnswerGiven) => store.restAnswer(fileKey, request.id, answer).catch(() => {})
      const ahead = (answer: RestAnswer) => void tell({ ...answer, isAhead: true })
      await tell(isOver ? CLOSED : await runRestJob(host, request, ahead))
    })
  }
  const end = store.watch((event) => {
    if (isStopped || !isObject(event) || event.fileKey !== fileKey || !isObject(event.restJob)) return
    const request = event.restJob as unknown as RestJobRequest
    if (token === null) early.push(request)
    else take(request)
  })
  const leave = (own: string) => store.restRender(fileKey, false, {}, own).catch(() => {})
  store
    .restRender(fileKey, true, { helper })
    .then((own) => {
      if (typeof own !== 'string') return
      if (isStopped) return leave(own)
      token = own
      for (const request of early) take(request)
      early = []
    })
    .catch(() => {})

  return () => {
    if (isStopped) return
    isStopped = true
    end()
    const own = token
    // what it is at is still answered
    if (own !== null) void last.then(() => leave(own))
  }
}

/** Offers an open file's editor to outside programs that ask about the file. */
export function attachRestRunner(ed: EditorController): (() => void) | undefined {
  const { source } = ed
  const store = getStoreClient().multiplayer
  if (!source.fileKey || !store.restRender) return
  return startRestRunner(
    {
      engine: ed.engine,
      fileKey: source.fileKey,
      images: (hash) => ed.images.bytes(hash),
      flush: () => source.flush(),
      ...(source.openVersion && { openVersion: (id: string) => source.openVersion!(id) }),
    },
    store,
    { helper: new URLSearchParams(location.search).has('restHelper') },
  )
}
