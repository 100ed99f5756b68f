import type { CommentAttachment } from './records.ts'

const MB = 1024 * 1024
export const MAX_ATTACHMENTS = 10
export const MAX_ATTACHMENT_IMAGE_BYTES = 30 * MB
export const MAX_ATTACHMENT_VIDEO_BYTES = 100 * MB

/**
 * MIME types of images that can be attached to comments. SVG images aren't allowed, because they can contain scripts.
 */
export const ATTACHMENT_IMAGE_TYPES: ReadonlySet<string> = new Set([
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
])
const ATTACHMENT_VIDEO_TYPES: ReadonlySet<string> = new Set(['video/mp4', 'video/webm', 'video/quicktime'])
export const isAttachmentVideo = (mime: string): boolean => ATTACHMENT_VIDEO_TYPES.has(mime)

export type AttachmentError =
  | 'INVALID_FILE_TYPE'
  | 'DUPLICATE_FILE_UPLOAD'
  | 'MAX_VIDEO_SIZE_EXCEEDED'
  | 'MAX_IMAGE_SIZE_EXCEEDED'
  | 'MAX_UPLOADS_EXCEEDED'

type Picked = Pick<File, 'name' | 'type' | 'size' | 'lastModified'>
type Attached = Pick<CommentAttachment, 'name' | 'lastModified'>

/**
 * Checks which of the selected files can be attached to a comment. Returns these files as `ok`, and the names of all
 * others grouped by error.
 */
export function checkAttachments<F extends Picked>(
  existing: readonly Attached[],
  newFiles: readonly F[],
): { ok: F[]; errors: { error: AttachmentError; names: string[] }[] } {
  const ok: F[] = []
  const errors = new Map<AttachmentError, string[]>()
  for (const file of newFiles) {
    const error = attachmentErrorOf(file, [...existing, ...ok])
    if (error) errors.set(error, [...(errors.get(error) ?? []), file.name])
    else ok.push(file)
  }
  return { ok, errors: [...errors].map(([error, names]) => ({ error, names })) }
}

function attachmentErrorOf(file: Picked, attached: readonly Attached[]): AttachmentError | null {
  const video = isAttachmentVideo(file.type)
  if (!video && !ATTACHMENT_IMAGE_TYPES.has(file.type)) return 'INVALID_FILE_TYPE'
  if (attached.some(({ name, lastModified }) => name === file.name && lastModified === file.lastModified))
    return 'DUPLICATE_FILE_UPLOAD'
  if (video && file.size > MAX_ATTACHMENT_VIDEO_BYTES) return 'MAX_VIDEO_SIZE_EXCEEDED'
  if (!video && file.size > MAX_ATTACHMENT_IMAGE_BYTES) return 'MAX_IMAGE_SIZE_EXCEEDED'
  return attached.length >= MAX_ATTACHMENTS ? 'MAX_UPLOADS_EXCEEDED' : null
}
