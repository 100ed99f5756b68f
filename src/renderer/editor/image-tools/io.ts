import { AiRunError } from '../../../shared/ai/errors.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { EditorController } from '../controller/controller.ts'
import type { ImportedImage } from '../images/import-media.ts'
import type { FileBytes, ImageFileWithPreviews } from './worker/image-files.ts'

/** Gives image tools access to the images of the open file. `put` adds a new image. */
export interface ImageAccess {
  read(hash: string): Promise<FileBytes>
  put(picture: ImageFileWithPreviews, name: string): Promise<ImportedImage>
}

export const createEditorImageAccess = ({ images }: Pick<EditorController, 'images'>): ImageAccess => ({
  async read(hash) {
    const bytes = await images.bytes(hash)
    if (!bytes) throw new AiRunError('unsupported', t("This image isn't available on this computer."))
    // Other code may use the same byte array. This is safe, because the worker receives a copy.
    return bytes as FileBytes
  },
  async put(picture, name) {
    const image = await images.addGeneratedImage(picture, name).catch(() => null)
    if (!image) throw new AiRunError('bad-output', t("The new picture couldn't be added to the file."))
    return image
  },
})
