/** Imports `.fig` files, which the user chooses in a dialog or drops onto the page. */
import { missingContentMessage } from '../../shared/export/loss-messages.ts'
import { t, tp } from '../../shared/i18n/index.ts'
import { pickFiles } from '../boot/pick-files.ts'
import type { FilesBackend } from '../files/backend.ts'
import { bridgeFor } from '../files/desktop.ts'
import { errorText, showError, showMessage } from './messages.ts'

type ImportBytes = (file: File, folderId: string | null) => ReturnType<FilesBackend['importFigBytes']>

function showImportedMessage(names: readonly string[]): void {
  if (names.length === 0) return
  const message = tp(names.length, 'Imported “{name}”', 'Imported {n} files', { name: names[0] })
  showMessage({ kind: 'success', message })
}

/** Imports files one after another. If a file fails, shows the error and continues with the next one. */
export async function importFigFiles(
  importFigBytes: ImportBytes | undefined,
  files: readonly File[],
  folderId: string | null,
  formatError = errorText,
): Promise<void> {
  if (files.length === 0) return
  if (!importFigBytes) return showError(t('Importing .fig files needs the desktop app'))
  const usable = files.filter(({ name }) => name.toLowerCase().endsWith('.fig'))
  if (usable.length < files.length) showError(t('Only .fig files can be imported'))
  const imported: string[] = []
  for (const file of usable) {
    try {
      const { name, missing } = await importFigBytes(file, folderId)
      imported.push(name)
      if (missing > 0) showError(`${name}: ${missingContentMessage({ images: missing, texts: 0 })}`)
    } catch (error) {
      showError(t('Couldn’t import “{name}”: {error}', { name: file.name, error: formatError(error) }))
    }
  }
  showImportedMessage(imported)
}

/** Lets the user choose files, and imports them into a folder, or into Drafts if `folderId` is null. */
export async function chooseAndImportFiles(
  importFigBytes: ImportBytes | undefined,
  folderId: string | null,
): Promise<void> {
  try {
    const desktop = bridgeFor.home()
    if (!desktop) return await importFigFiles(importFigBytes, await pickFiles('.fig', true), folderId)
    // if a file can't be imported, the desktop application shows the error in a dialog
    const { files } = await desktop.files.import(folderId ? { folderId } : {})
    showImportedMessage(files.map(({ name }) => name))
  } catch (error) {
    showError(error)
  }
}
