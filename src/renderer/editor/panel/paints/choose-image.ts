/*
 * Lets the user pick a file, imports it through the editor and describes the result as a patch for
 * a paint. The outer function checks that images can be stored and opens the file dialog, and the
 * inner one imports and builds the patch. Neither changes the paint itself: `apply` runs once
 * after a successful import and otherwise not at all.
 */
import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Paint } from '../../images/paints.ts'
import { pickImageFiles } from '../../images/pick-files.ts'
import { hashToBytes, placeholderFields } from '../../images/thumb-hash.ts'

type ApplyImage = (patch: Paint, drop: readonly (keyof Paint)[]) => void

/**
 * Lets the user choose an image, video or GIF for a paint. `apply` receives the fields to write and the names of the
 * fields to remove.
 */
export async function chooseImageForPaint(ed: EditorController, apply: ApplyImage): Promise<void> {
  if (!ed.images.store) return void showToast({ message: t("Images can't be added to this file") })
  const files = await pickImageFiles(false)
  // The editor may have been destroyed while the dialog was open. An empty selection ends here
  // without a message.
  if (files.length > 0 && !ed.engine.destroyed) await ed.trackLoading(importAndApplyImage(ed, files, apply))
}

async function importAndApplyImage(
  ed: EditorController,
  files: readonly File[],
  apply: ApplyImage,
): Promise<void> {
  const { images, failed } = await ed.images.importFiles(files)
  // Waits again after the import, before `apply` may change anything. A falsy result ends the
  // process silently.
  if (!(await ed.whenFree())) return
  const [image] = images
  // Only the first imported image is used. Without one, the first failure's reason is appended to
  // the message if there is any.
  if (!image) {
    const reason = failed[0]?.reason
    const message = t("Couldn't read that file")
    return void showToast({ kind: 'error', message: reason ? `${message}: ${reason}` : message })
  }
  const still = {
    image: { hash: hashToBytes(image.hash), name: image.name },
    originalImageWidth: image.width,
    originalImageHeight: image.height,
    ...placeholderFields(image),
  } as Paint
  // Each branch lists the fields of the other kinds for removal, so a video paint that becomes a
  // GIF loses its `video`.
  if (image.video)
    apply({ ...still, type: 'VIDEO', video: { hash: hashToBytes(image.video) } } as Paint, [
      'animatedImage',
      'animationFrame',
    ])
  else if (image.animated)
    apply(
      {
        ...still,
        type: 'IMAGE',
        animatedImage: { hash: hashToBytes(image.animated) },
        animationFrame: 0,
      } as Paint,
      ['video'],
    )
  else apply({ ...still, type: 'IMAGE' }, ['video', 'animatedImage', 'animationFrame'])
}
