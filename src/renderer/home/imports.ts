/** Bringing `.fig` files in: from the system's dialog, or dropped. */
import { lackingText } from '../../shared/export/lacking.ts'
import { t, tp } from '../../shared/i18n/index.ts'
import { pickFiles } from '../boot/pick-files.ts'
import type { FilesBackend } from '../files/backend.ts'
import { desktopAs } from '../files/desktop.ts'
import { errorText, showError, tell } from './messages.ts'

type ImportBytes = (file: File, folderId: string | null) => ReturnType<FilesBackend['importFigBytes']>

function tellImported(names: readonly string[]): void {
  if (names.length === 0) return
  const message = tp(names.length, 'Imported “{name}”', 'Imported {n} files', { name: names[0] })
  tell({ kind: 'success', message })
}

/** Imports one after another; a file that fails is told and the next one still tried. */
export async function importFiles(
  importFigBytes: ImportBytes | undefined,
  files: readonly File[],
  folderId: string | null,
  textOf = errorText,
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
      if (missing > 0) showError(`${name}: ${lackingText({ images: missing, texts: 0 })}`)
    } catch (error) {
      showError(t('Couldn’t import “{name}”: {error}', { name: file.name, error: textOf(error) }))
    }
  }
  tellImported(imported)
}

/** Asks for files and imports them into the folder. */
export async function doImport(
  importFigBytes: ImportBytes | undefined,
  folderId: string | null,
): Promise<void> {
  try {
    const desktop = desktopAs.home()
    if (!desktop) return await importFiles(importFigBytes, await pickFiles('.fig', true), folderId)
    // the application tells what failed in a box of its own
    const { files } = await desktop.files.import(folderId ? { folderId } : {})
    tellImported(files.map(({ name }) => name))
  } catch (error) {
    showError(error)
  }
}
