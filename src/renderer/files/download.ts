import { t, tp } from '../../shared/i18n/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { downloadBytes, figFileName } from '../boot/download.ts'
import { showToast } from '../design/index.ts'

/** Saves a file as a `.fig` download: for pages that have no dialog of the application to choose a place. */
export async function downloadFig(fileKey: string): Promise<void> {
  const { files, workspace } = getStoreClient()
  const missing = await files.missingImages(fileKey)
  const [bytes, { name }] = await Promise.all([files.exportFigBytes(fileKey), workspace.getFile(fileKey)])
  downloadBytes(bytes, figFileName(name))
  if (missing > 0) showToast({ message: savedCopyText(missing) })
}

/** What the user reads once a copy is written; one that lacks images must not pass for a whole one. */
export function savedCopyText(missing: number): string {
  const saved = t('Saved a local copy')
  if (!missing) return saved
  const lost = tp(
    missing,
    "An image couldn't be loaded and is missing.",
    "{n} images couldn't be loaded and are missing.",
  )
  return `${saved}. ${lost}`
}
