import type { SavedCopy } from '../../shared/calls/files.ts'
import { missingContentMessage, outdatedCopiesMessage } from '../../shared/export/loss-messages.ts'
import { t, tp } from '../../shared/i18n/index.ts'
import { NOTHING_CONVERTED } from '../../shared/store/plain-documents.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { downloadBytes, figFileName } from '../boot/download.ts'
import { showToast } from '../design/index.ts'

/**
 * Saves a file as a `.fig` file through the browser's download. Used where the desktop application's save dialog isn't
 * available.
 */
export async function downloadFig(fileKey: string, conversions = NOTHING_CONVERTED): Promise<void> {
  const { files, workspace } = getStoreClient()
  const [{ bytes, seenAt }, { name }] = await Promise.all([
    files.exportFigBytes(fileKey),
    workspace.getFile(fileKey),
  ])
  // `exportFigBytes` has already waited for images that were still being downloaded
  const missing = await files.missingImages(fileKey)
  downloadBytes(bytes, figFileName(name))
  if (missing > 0 || conversions !== NOTHING_CONVERTED || seenAt !== undefined)
    showToast({ message: savedCopyMessage({ missing, turned: conversions, seenAt }) })
}

/**
 * Returns the message to show after a local copy was saved. It says what the copy lacks, such as images or the latest
 * changes, so that the user doesn't take it for complete.
 */
export function savedCopyMessage({ missing, turned, unsaved, seenAt }: Omit<SavedCopy, 'path'>): string {
  const { brushes, paths, grids } = turned
  const sentences = [
    unsaved !== undefined &&
      t("The last changes couldn't be saved and aren't in it. {reason}", { reason: unsaved }),
    outdatedCopiesMessage([{ seenAt }]),
    missingContentMessage({ images: missing, texts: 0 }),
    brushes > 0 &&
      tp(brushes, 'A brush stroke is an outline in it.', '{n} brush strokes are outlines in it.'),
    paths > 0 && tp(paths, 'A text on a path is an outline in it.', '{n} texts on paths are outlines in it.'),
    grids > 0 &&
      tp(
        grids,
        'A grid with sized columns or rows is a plain frame in it.',
        '{n} grids with sized columns or rows are plain frames in it.',
      ),
  ].filter(Boolean)
  const saved = t('Saved a local copy')
  return sentences.length > 0 ? `${saved}. ${sentences.join(' ')}` : saved
}
