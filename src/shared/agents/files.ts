import { t } from '../i18n/index.ts'
import { isObject } from '../json.ts'
import { sniffImage } from '../media/sniff.ts'

/** What may be handed between people, agents and the editor, and how much of it. */

const MB = 2 ** 20
export const MAX_ATTACHMENTS = 10
export const MAX_ATTACHMENT_BYTES = 20 * MB
export const MAX_IMAGE_BYTES = 20 * MB
export const MAX_AUDIO_ARG_BYTES = 100 * MB
export const MAX_TOOL_FILES = 10
export const MAX_TOOL_FILE_BYTES = 200 * MB
/** Longer sides in pixels. */
export const THUMB_SIDE = 112
export const PREVIEW_SIDE = 1600

/** Limits are whole numbers of these. */
export const inMegabytes = (bytes: number): number => bytes / MB

/** A file of a chat's message, kept in the chat's folder. */
export interface ChatAttachment {
  id: string
  name: string
  mime: string
  size: number
  path: string
  /** The address of a small PNG. */
  thumb?: string
}
export interface AttachAnswer {
  attachments: ChatAttachment[]
  /** Sentences for the person. */
  errors: string[]
}
/** What a turn learns of a file of its message. */
export interface TurnAttachment {
  path: string
  name: string
  mime: string
}

/** How tools are given a picture: by its path on disk or as base64. */
export interface ImageArg {
  path?: string
  data?: string
  name?: string
  scaleMode?: string
}
export const isImageArg = (value: unknown): value is ImageArg =>
  isObject(value) && (typeof value.path === 'string' || typeof value.data === 'string')

const PDF = [0x25, 0x50, 0x44, 0x46, 0x2d]

export const sniffAttachment = (bytes: Uint8Array): string | null =>
  sniffImage(bytes) ?? (PDF.every((byte, at) => bytes[at] === byte) ? 'application/pdf' : null)

export const tooLarge = (name: string): string =>
  t('“{name}” is larger than {mb} MB', { name, mb: inMegabytes(MAX_ATTACHMENT_BYTES) })

/** Why a file can't be attached to a message. */
export function attachmentProblem(name: string, bytes: Uint8Array): string | null {
  if (bytes.length > MAX_ATTACHMENT_BYTES) return tooLarge(name)
  if (bytes.length === 0) return t('“{name}” is empty', { name })
  return sniffAttachment(bytes) ? null : t('“{name}” isn’t a PDF, PNG, JPEG, WebP or GIF', { name })
}
