import {
  type AttachmentError,
  checkAttachments,
  isAttachmentVideo,
  MAX_ATTACHMENT_IMAGE_BYTES,
  MAX_ATTACHMENT_VIDEO_BYTES,
  MAX_ATTACHMENTS,
} from '../../../../shared/comments/attachments.ts'
import type { CommentAttachment } from '../../../../shared/comments/records.ts'
import { t, tp } from '../../../../shared/i18n/index.ts'

interface Size {
  width: number
  height: number
}

/** The functions of the browser and of the file's storage that attachments need. Tests replace them. */
export interface AttachmentHost {
  /** Stores data with the file and returns its hash. */
  store(bytes: Uint8Array, mime: string): Promise<string>
  imageSize(file: File): Promise<Size>
  /** Returns a still image of a video, as PNG. */
  videoThumbnail(file: File): Promise<Size & { png: Uint8Array }>
  showError(message: string): void
}

function attachmentErrorText(error: AttachmentError | 'FAILED_TO_UPLOAD', fileNames: string[]): string {
  const files = { names: fileNames.join(', ') }
  const mb = (bytes: number) => ({ ...files, n: bytes / 2 ** 20 })
  switch (error) {
    case 'INVALID_FILE_TYPE':
      return t('Only images, GIFs and videos can be added: {names}', files)
    case 'DUPLICATE_FILE_UPLOAD':
      return t('Already added: {names}', files)
    case 'MAX_VIDEO_SIZE_EXCEEDED':
      return t('Videos can be up to {n} MB: {names}', mb(MAX_ATTACHMENT_VIDEO_BYTES))
    case 'MAX_IMAGE_SIZE_EXCEEDED':
      return t('Images can be up to {n} MB: {names}', mb(MAX_ATTACHMENT_IMAGE_BYTES))
    case 'MAX_UPLOADS_EXCEEDED':
      return tp(MAX_ATTACHMENTS, 'You can add up to {n} file', 'You can add up to {n} files')
  }
  return t("Couldn't upload {names}", files)
}

/**
 * Uploads files for a comment that may already have some (`existingAttachments`). If files can't be added, shows a
 * message with their names.
 */
export async function uploadAttachments(
  host: AttachmentHost,
  existingAttachments: readonly CommentAttachment[],
  files: readonly File[],
): Promise<CommentAttachment[]> {
  const { ok, errors } = checkAttachments(existingAttachments, files)
  const added: CommentAttachment[] = []
  const failed: string[] = []
  for (const file of ok) {
    try {
      added.push(await uploadAttachment(host, file))
    } catch (error) {
      console.warn("comments: couldn't add the file", error)
      failed.push(file.name)
    }
  }
  for (const { error, names } of errors) host.showError(attachmentErrorText(error, names))
  if (failed.length > 0) host.showError(attachmentErrorText('FAILED_TO_UPLOAD', failed))
  return added
}

async function uploadAttachment(host: AttachmentHost, file: File): Promise<CommentAttachment> {
  const { name, type: mime, size, lastModified } = file
  const sha1 = await host.store(new Uint8Array(await file.arrayBuffer()), mime)
  const record = { id: crypto.randomUUID(), name, mime, size, sha1, lastModified }
  if (!isAttachmentVideo(mime)) {
    const { width, height } = await host.imageSize(file)
    return { ...record, width, height }
  }
  const { png, width, height } = await host.videoThumbnail(file)
  return { ...record, width, height, thumb: await host.store(png, 'image/png') }
}

export const THUMB_FALLBACK: Size = { width: 640, height: 360 }
const VIEWER_MARGIN = 160

/**
 * Returns the size at which the viewer shows an image or video. Large ones are scaled down to fit into the window with
 * a margin.
 */
export function fitIntoWindow(media: Partial<Size>, window: Size): Size {
  const width = media.width || THUMB_FALLBACK.width
  const height = media.height || THUMB_FALLBACK.height
  const side = Math.max(1, Math.min(window.width, window.height) - VIEWER_MARGIN)
  const scale = Math.min(1, side / Math.max(width, height))
  return { width: width * scale, height: height * scale }
}
