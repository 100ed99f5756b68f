import { type DocumentIndex, indexDocument, transferableArraysOf } from '../../../engine/document-index.ts'
import type { OpenedFile, OpenOptions, SnapshotAhead } from '../../shared/store/files.ts'
import type { StoreEvent, StoreRequest, StoreResponse } from '../../shared/store/protocol.ts'
import { inflateRaw } from '../../store/page/inflate.ts'
import type { MessageInterceptor, StoreConnection } from '../bridge/store-socket.ts'

/** An opened file whose document is already unpacked and indexed. */
export interface FileOpenedAhead extends OpenedFile {
  index?: DocumentIndex | null
}

/**
 * Id of this worker's own request to the store. It can't be the id of a request from the page, because those are
 * numbered from 1.
 */
const OWN_REQUEST_ID = -1

/**
 * Requests a file from the store while the page is still loading its code. When the page then opens the file, it gets
 * the response from here, with the document ready to load.
 */
export function preloadFile(
  fileKey: string,
  tabId: string | null,
  { toStore, toPage }: StoreConnection,
): MessageInterceptor {
  const options: OpenOptions = { mode: 'edit', tabId, ahead: OWN_REQUEST_ID }
  toStore({ t: 'req', id: OWN_REQUEST_ID, m: 'files.open', a: [fileKey, options] } satisfies StoreRequest)

  let unpacking: Promise<Pick<FileOpenedAhead, 'snapshot' | 'index'> | { packed: Uint8Array }> | undefined
  let answered: (response: StoreResponse) => void
  /**
   * The store's response to this worker's request. Null after the page has received it, because the session that it
   * opened can be used only once.
   */
  let answer: Promise<StoreResponse> | null = new Promise((done) => {
    answered = done
  })

  async function answerPage(call: StoreRequest, coming: Promise<StoreResponse>) {
    const response = { ...(await coming), id: call.id }
    // The request may have failed because it was sent too early, for example while the previous page still had the file
    // open. Let the store handle the page's own request.
    if (!response.ok) return toStore(call)
    const document = await unpacking
    if (!document) return toPage(response, [])
    if ('snapshot' in document) {
      const arrays = document.index ? transferableArraysOf(document.index) : []
      const v = { ...(response.v as OpenedFile), ...document }
      return toPage({ ...response, v }, [document.snapshot, ...arrays])
    }
    // the document is damaged: send it unchanged, so that the page finds the error itself, closes the session and tells
    // the user
    const d = { ahead: (call.a[1] as OpenOptions).ahead, bytes: document.packed }
    toPage({ t: 'evt', topic: 'file.snapshot', d } satisfies StoreEvent, [])
    toPage(response, [])
  }

  return {
    fromStore(value) {
      const message = value as StoreResponse | StoreEvent
      if (message.t === 'res' && message.id === OWN_REQUEST_ID) answered(message)
      else if (message.t === 'evt' && message.topic === 'file.snapshot') {
        const { ahead, bytes } = message.d as SnapshotAhead
        if (ahead !== OWN_REQUEST_ID) return false
        unpacking = inflateRaw(bytes).then(
          (snapshot) => ({ snapshot, index: tryIndexDocument(snapshot) }),
          () => ({ packed: bytes }),
        )
      } else return false
      return true
    },
    fromPage(value) {
      const call = value as StoreRequest
      const [key, asked] = (call.m === 'files.open' ? call.a : []) as [string?, OpenOptions?]
      if (!answer || key !== fileKey || asked?.mode !== 'edit') return false
      void answerPage(call, answer)
      answer = null
      return true
    },
  }
}

/** Indexes a document. Returns null if that fails: the page then tries again and reports the error. */
function tryIndexDocument(snapshot: Uint8Array): DocumentIndex | null {
  try {
    return indexDocument(snapshot)
  } catch {
    return null
  }
}
