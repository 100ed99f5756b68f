import { t } from '../i18n/index.ts'
import { isObject } from '../json.ts'
import { detectImageType } from '../media/detect-file-type.ts'

/** Types and size limits of files that users, agents and the editor exchange. */

const MB = 2 ** 20
export const MAX_ATTACHMENTS = 10
export const MAX_ATTACHMENT_BYTES = 20 * MB
export const MAX_IMAGE_BYTES = 20 * MB
export const MAX_AUDIO_ARG_BYTES = 100 * MB
export const MAX_TOOL_FILES = 10
export const MAX_TOOL_FILE_BYTES = 200 * MB
/** Longer side of a thumbnail, in pixels. */
export const THUMB_SIDE = 112
/** Longer side of a preview, in pixels. */
export const PREVIEW_SIDE = 1600

/** Converts a size limit to megabytes, to show it to users. All limits are whole megabytes. */
export const toMegabytes = (bytes: number): number => bytes / MB

/** A file attached to a chat message. It is stored in the chat's folder. */
export interface ChatAttachment {
  id: string
  name: string
  mime: string
  size: number
  path: string
  /** Data URL of a small PNG. */
  thumb?: string
}
export interface AttachResult {
  attachments: ChatAttachment[]
  /** Messages for the user about files that couldn't be attached. */
  errors: string[]
}
/** The description of an attached file that an agent receives. */
export interface TurnAttachment {
  path: string
  name: string
  mime: string
}

/** An image argument of a tool: a path on disk or base64 data. */
export interface ImageArg {
  path?: string
  data?: string
  name?: string
  scaleMode?: string
}
export const isImageArg = (value: unknown): value is ImageArg =>
  isObject(value) && (typeof value.path === 'string' || typeof value.data === 'string')

const PDF = [0x25, 0x50, 0x44, 0x46, 0x2d]

export const detectAttachmentType = (bytes: Uint8Array): string | null =>
  detectImageType(bytes) ?? (PDF.every((byte, at) => bytes[at] === byte) ? 'application/pdf' : null)

export const attachmentTooLargeMessage = (name: string): string =>
  t('“{name}” is larger than {mb} MB', { name, mb: toMegabytes(MAX_ATTACHMENT_BYTES) })

/** Returns a message for the user if a file can't be attached, otherwise null. */
export function findAttachmentProblem(name: string, bytes: Uint8Array): string | null {
  if (bytes.length > MAX_ATTACHMENT_BYTES) return attachmentTooLargeMessage(name)
  if (bytes.length === 0) return t('“{name}” is empty', { name })
  return detectAttachmentType(bytes) ? null : t('“{name}” isn’t a PDF, PNG, JPEG, WebP or GIF', { name })
}
