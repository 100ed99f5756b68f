// Runs in a page and in its worker. Decodes a document that Node.js has encoded and encodes it again, to check that the
// result is the same everywhere.
import { decodeMessage, encodeMessage } from '../src/shared/schema/index.ts'

const reencode = (bytes: Uint8Array) => encodeMessage(decodeMessage(bytes))

if (typeof document === 'undefined') {
  addEventListener('message', ({ data }) => postMessage(reencode(data)))
} else {
  Object.assign(window, {
    async roundTrips(): Promise<{ page: number[]; worker: number[] }> {
      const bytes = new Uint8Array(await (await fetch('document')).arrayBuffer())
      const worker = new Worker('page.js', { type: 'module' })
      const answer = new Promise<MessageEvent>((done, failed) => {
        worker.onmessage = done
        worker.onerror = failed
      })
      worker.postMessage(bytes)
      return { page: Array.from(reencode(bytes)), worker: Array.from((await answer).data) }
    },
  })
}
