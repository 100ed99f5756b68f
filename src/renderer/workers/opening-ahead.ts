import { arraysOf, type DocumentIndex, indexDocument } from '../../../engine/ahead.ts'
import type { OpenedFile, OpenOptions, SnapshotAhead } from '../../shared/store/files.ts'
import type { StoreEvent, StoreRequest, StoreResponse } from '../../shared/store/protocol.ts'
import { inflateRaw } from '../../store/page/inflate.ts'
import type { GoBetween, Sides } from '../bridge/store-socket.ts'

/** A file whose document is unpacked and indexed. */
export interface FileOpenedAhead extends OpenedFile {
  index?: DocumentIndex | null
}

/** A page's own calls and openings count from 1. */
const OURS = -1

/** Opens a file before its page can, and answers the page's own call for it with the document ready to load. */
export function openAhead(fileKey: string, tabId: string | null, { toStore, toPage }: Sides): GoBetween {
  const options: OpenOptions = { mode: 'edit', tabId, ahead: OURS }
  toStore({ t: 'req', id: OURS, m: 'files.open', a: [fileKey, options] } satisfies StoreRequest)

  let unpacking: Promise<Pick<FileOpenedAhead, 'snapshot' | 'index'> | { packed: Uint8Array }> | undefined
  let answered: (response: StoreResponse) => void
  /** Null once the page has asked: the session is handed out once. */
  let answer: Promise<StoreResponse> | null = new Promise((done) => {
    answered = done
  })

  async function handOver(call: StoreRequest, coming: Promise<StoreResponse>) {
    const response = { ...(await coming), id: call.id }
    // it may have been too soon: the page before this one may still have had the file
    if (!response.ok) return toStore(call)
    const document = await unpacking
    if (!document) return toPage(response, [])
    if ('snapshot' in document) {
      const arrays = document.index ? arraysOf(document.index) : []
      const v = { ...(response.v as OpenedFile), ...document }
      return toPage({ ...response, v }, [document.snapshot, ...arrays])
    }
    // the page finds the damage too, ends the session and tells the user
    const d = { ahead: (call.a[1] as OpenOptions).ahead, bytes: document.packed }
    toPage({ t: 'evt', topic: 'file.snapshot', d } satisfies StoreEvent, [])
    toPage(response, [])
  }

  return {
    fromStore(value) {
      const message = value as StoreResponse | StoreEvent
      if (message.t === 'res' && message.id === OURS) answered(message)
      else if (message.t === 'evt' && message.topic === 'file.snapshot') {
        const { ahead, bytes } = message.d as SnapshotAhead
        if (ahead !== OURS) return false
        unpacking = inflateRaw(bytes).then(
          (snapshot) => ({ snapshot, index: indexOf(snapshot) }),
          () => ({ packed: bytes }),
        )
      } else return false
      return true
    },
    fromPage(value) {
      const call = value as StoreRequest
      const [key, asked] = (call.m === 'files.open' ? call.a : []) as [string?, OpenOptions?]
      if (!answer || key !== fileKey || asked?.mode !== 'edit') return false
      void handOver(call, answer)
      answer = null
      return true
    },
  }
}

/** Without one the page makes its own, and tells what is wrong. */
function indexOf(snapshot: Uint8Array): DocumentIndex | null {
  try {
    return indexDocument(snapshot)
  } catch {
    return null
  }
}
