import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { generateDocument } from '../scripts/generate-document.ts'
import { LocalStore } from '../src/store/root.ts'

/** A fresh user-data folder with so many files of so many layers; the caller removes it. */
export async function generateFiles(count: number, layers: number) {
  const userData = mkdtempSync(join(tmpdir(), 'mirelo-files-'))
  const store = await LocalStore.open({ workspaceDir: join(userData, 'workspace'), userDataDir: userData })
  const { workspace } = store.api({})
  const document = generateDocument({ layers })
  const files: string[] = []
  for (let i = 0; i < count; i++) {
    const { fileKey } = await workspace.createFile({ name: `File ${i + 1}` })
    await store.documents.files.create(fileKey, document)
    files.push(fileKey)
  }
  await store.shutdown()
  return { userData, files }
}
