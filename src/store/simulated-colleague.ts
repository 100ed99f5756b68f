import { mkdirSync, readdirSync, readFileSync, renameSync, watch } from 'node:fs'
import { join } from 'node:path'
import type { LocalStore } from './root.ts'

/**
 * Lets tests simulate another user's edits. Files named `NAME.FILEKEY` in the folder `colleague` are added to the
 * journal of that document, in the order of their names.
 */
export function simulateRemoteEdits(store: LocalStore, userDataDir: string): void {
  const folder = join(userDataDir, 'colleague')
  mkdirSync(folder, { recursive: true })
  let working = Promise.resolve()
  const take = async () => {
    for (const name of readdirSync(folder).sort()) {
      const fileKey = name.split('.')[1]
      if (!fileKey || name.endsWith('.done')) continue
      const message = new Uint8Array(readFileSync(join(folder, name)))
      renameSync(join(folder, name), join(folder, `${name}.done`))
      await store.documents.journal.appendStoreChange(fileKey, message, { kind: 'remote' })
    }
  }
  watch(folder, { persistent: false }, () => {
    working = working.then(take).catch((error) => console.error('[store] a colleague was refused:', error))
  })
}
