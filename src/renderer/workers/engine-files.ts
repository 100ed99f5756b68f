/** Worker that fetches and compiles the engine's files while the page is loading its code. */
import { type FetchedFile, fetchBytesOrWasmModule } from '../../shared/prefetched-files.ts'
import { warmUpLanguageData } from '../../shared/text-rules.ts'
import { readStartData } from './start-worker.ts'

/** A fetched file. Null if fetching failed: the page then tries again itself, to get the error. */
export type FileReply = [address: string, file: FetchedFile | null]

const post = self.postMessage.bind(self) as (reply: FileReply, transfer?: Transferable[]) => void

/**
 * Fetches a file and sends it to the page. Bypasses the browser's cache: for files of several megabytes, reading from
 * the cache takes twice as long as getting them from the main process.
 */
const fetchAndSend = (address: string) =>
  fetchBytesOrWasmModule(address, { cache: 'no-store' }).then(
    (file) => post([address, file], file instanceof Uint8Array ? [file.buffer] : []),
    () => post([address, null]),
  )

void Promise.all((readStartData() as string[]).map(fetchAndSend)).then(() => {
  warmUpLanguageData()
  self.close()
})
