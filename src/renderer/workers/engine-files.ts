/** Fetches and compiles the engine's files while the page's own thread loads its code. */
import { type Fetched, fetchFile } from '../../shared/ahead.ts'
import { readLanguageData } from '../../shared/text-rules.ts'
import { startFacts } from './start.ts'

/** Null for a failure: the page tries by itself then, and hears the reason. */
export type FileReply = [address: string, file: Fetched | null]

const post = self.postMessage.bind(self) as (reply: FileReply, transfer?: Transferable[]) => void

/** Megabytes come from the main process in half the time that the browser takes to read them from its own cache. */
const send = (address: string) =>
  fetchFile(address, { cache: 'no-store' }).then(
    (file) => post([address, file], file instanceof Uint8Array ? [file.buffer] : []),
    () => post([address, null]),
  )

void Promise.all((startFacts() as string[]).map(send)).then(() => {
  readLanguageData()
  self.close()
})
