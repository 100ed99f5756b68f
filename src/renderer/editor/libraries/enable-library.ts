import { OK } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { librariesOf } from './library-index.ts'
import { writeWithoutUndo } from './published-marks.ts'

/**
 * Adds a library to the file or removes it from there. This is stored in both the workspace and the document. Assets
 * that were copied from the library remain in the file.
 */
export async function setLibraryEnabled(
  ed: EditorController,
  library: string,
  isEnabled: boolean,
  { refresh = true } = {},
): Promise<void> {
  const access = ed.source.libraries
  if (!access) return
  await access.setEnabled(library, isEnabled)
  const name = (isEnabled && (await access.fileName(library).catch(() => null))) || ''
  if (await ed.whenFree()) {
    const { engine } = ed
    const listed = engine.readNode('0:0', { fields: ['librarySubscriptions'] })?.librarySubscriptions ?? []
    const librarySubscriptions = listed.filter(({ libraryKey }) => libraryKey !== library)
    if (isEnabled) librarySubscriptions.push({ libraryKey: library, name })
    if (writeWithoutUndo(engine, [{ guid: '0:0', librarySubscriptions }]) !== OK) {
      await access.setEnabled(library, !isEnabled).catch(() => {})
      throw new Error(isEnabled ? t("The library couldn't be added") : t("The library couldn't be removed"))
    }
  }
  if (refresh) await librariesOf(ed).refresh()
}
