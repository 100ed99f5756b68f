import { t } from '../../../../shared/i18n/index.ts'
import { errorMessageForUsers } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { isWebApp } from '../../../boot/web-version.ts'
import { dismissToast, showToast, updateToast } from '../../../design/index.ts'
import { downloadFig, savedCopyMessage } from '../../../files/download.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isExportAllowed } from '../../controller/permissions.ts'
import { openFile } from '../../links/open-file.ts'
import { editorBridge } from '../../route/spare-page.ts'
import { saveStatusOf } from '../../save-status/tracker.ts'

/** How long to wait for missing images before offering to save the copy without them, in ms. */
const OFFER_PARTIAL_AFTER_MS = 10_000
const IMAGES_POLL_MS = 1000

const showError = (text: string, error: unknown) =>
  showToast({
    kind: 'error',
    message: t(text, { error: errorMessageForUsers(error) ?? '' }),
  })

export async function duplicateAndOpenFile(ed: EditorController): Promise<void> {
  const { fileOps } = ed.source
  if (!fileOps || !isExportAllowed(ed)) return
  try {
    await ed.flush()
    const { fileKey, name } = await fileOps.duplicate()
    if (editorBridge() || isWebApp()) await openFile(fileKey)
    else showToast({ message: t('Duplicated as “{name}”', { name }) })
  } catch (error) {
    showError('Couldn’t duplicate the file: {error}', error)
  }
}

export async function saveLocalCopy(ed: EditorController): Promise<void> {
  const { fileOps } = ed.source
  if (!fileOps || !isExportAllowed(ed)) return
  const files = editorBridge()?.files
  try {
    await ed.flush()
    if (!files) {
      const { storeCompatibleDocument } = await import('../../export/compatible-document.ts')
      return await downloadFig(fileOps.fileKey, await storeCompatibleDocument(ed))
    }
    const outcome = await waitForMissingImages(ed, fileOps.fileKey)
    if (outcome === 'cancel') return
    // if writing the copy fails, the desktop application itself shows the error
    const answer = await files
      .saveLocalCopy({ fileKey: fileOps.fileKey, partial: outcome === 'partial' })
      .catch(() => null)
    if (answer && 'path' in answer) showToast({ message: savedCopyMessage(answer) })
  } catch (error) {
    showError('Couldn’t save a local copy: {error}', error)
  }
}

/**
 * Waits until all images of a file have been downloaded, so that a local copy contains them. The user can choose to
 * save without them, or cancel. Throws if the store can't tell which images are missing, because the user would
 * otherwise take an incomplete copy for a complete one.
 */
export async function waitForMissingImages(
  ed: EditorController,
  fileKey: string,
  countMissingImages = (key: string) => getStoreClient().files.missingImages(key),
): Promise<'ready' | 'partial' | 'cancel'> {
  if ((await countMissingImages(fileKey)) === 0) return 'ready'
  const offline = !saveStatusOf(ed).state.online
  return new Promise((resolve, reject) => {
    const end = (settle: () => void) => {
      clearInterval(poll)
      clearTimeout(offer)
      dismissToast(toast)
      settle()
    }
    const goOn = { label: t('Save without images'), onAction: () => end(() => resolve('partial')) }
    const toast = showToast({
      message: offline ? t("Can't download images while offline") : t('Downloading images…'),
      duration: 0,
      action: offline ? goOn : { label: t('Cancel'), onAction: () => end(() => resolve('cancel')) },
      onDismiss: () => end(() => resolve('cancel')),
    })
    const offer = setTimeout(() => updateToast(toast, { action: goOn }), offline ? 0 : OFFER_PARTIAL_AFTER_MS)
    const poll = setInterval(() => {
      countMissingImages(fileKey).then(
        (left) => left === 0 && end(() => resolve('ready')),
        (error) => end(() => reject(error)),
      )
    }, IMAGES_POLL_MS)
  })
}
