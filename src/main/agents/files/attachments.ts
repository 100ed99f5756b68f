import { randomUUID } from 'node:crypto'
import { open, readdir, readFile, realpath, rm, stat } from 'node:fs/promises'
import { basename, isAbsolute, join, relative, sep } from 'node:path'
import {
  type AttachResult,
  attachmentTooLargeMessage,
  type ChatAttachment,
  detectAttachmentType,
  findAttachmentProblem,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENTS,
  PREVIEW_SIDE,
  THUMB_SIDE,
  type TurnAttachment,
} from '../../../shared/agents/attachments.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { detectImageType } from '../../../shared/media/detect-file-type.ts'
import { writeFileAtomically } from '../../fonts/file-access.ts'
import type { ImageProcessor, ImageRequest } from '../../pictures/index.ts'
import { isChatId, nameWithoutExtension, toPlainFileName } from './file-names.ts'

/** Name of the folder for attachments in each chat's folder. */
export const ATTACHMENTS_DIR = 'attachments'
const MOST_NAME = 200
const HEAD_BYTES = 16

export interface GivenFile {
  name: string
  bytes: Uint8Array
}

const EXTENSION: Readonly<Record<string, string>> = {
  'application/pdf': '.pdf',
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/webp': '.webp',
  'image/gif': '.gif',
}

const createId = () => randomUUID().replaceAll('-', '').slice(0, 8)

/**
 * Saves the files that the user attaches to a chat message. Files that can't be saved are reported in `errors`, and the
 * others are saved anyway.
 */
export async function saveAttachments(
  folder: string,
  files: readonly GivenFile[],
  imageProcessor: Pick<ImageProcessor, 'make'>,
): Promise<AttachResult> {
  const attachments: ChatAttachment[] = []
  const errors: string[] = []
  for (const { name: given, bytes } of files) {
    const name = basename((given || 'file').slice(0, MOST_NAME)) || 'file'
    if (attachments.length >= MAX_ATTACHMENTS) {
      errors.push(t('Up to {n} files a message', { n: MAX_ATTACHMENTS }))
      break
    }
    const problem = findAttachmentProblem(name, bytes)
    if (problem) {
      errors.push(problem)
      continue
    }
    const mime = detectAttachmentType(bytes)!
    const id = createId()
    // replace the extension by that of the detected type, because agents' programs rely on it
    const path = join(
      folder,
      ATTACHMENTS_DIR,
      `${id}-${nameWithoutExtension(toPlainFileName(name))}${EXTENSION[mime]}`,
    )
    await writeFileAtomically(path, bytes)
    const thumb =
      detectImageType(bytes) && (await toDataUrl(imageProcessor, { bytes, side: THUMB_SIDE, enlarge: true }))
    attachments.push({ id, name, mime, size: bytes.length, path, ...(thumb ? { thumb } : {}) })
  }
  return { attachments, errors }
}

async function toDataUrl(pictures: Pick<ImageProcessor, 'make'>, work: ImageRequest): Promise<string | null> {
  const picture = await pictures.make(work)
  return picture && `data:image/png;base64,${Buffer.from(picture.bytes).toString('base64')}`
}

/** Reads files that the user has picked or copied. Files that are too large or unreadable are reported in `errors`. */
export async function readAttachmentFiles(
  paths: readonly string[],
): Promise<{ files: GivenFile[]; errors: string[] }> {
  const files: GivenFile[] = []
  const errors: string[] = []
  for (const path of paths.slice(0, MAX_ATTACHMENTS + 1)) {
    const name = basename(path)
    try {
      if ((await stat(path)).size > MAX_ATTACHMENT_BYTES) errors.push(attachmentTooLargeMessage(name))
      else files.push({ name, bytes: await readFile(path) })
    } catch {
      errors.push(t('“{name}” couldn’t be read', { name }))
    }
  }
  return { files, errors }
}

async function readFirstBytes(path: string): Promise<Uint8Array> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(new Uint8Array(HEAD_BYTES), 0, HEAD_BYTES, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/**
 * Returns the attachments that a message may pass to its agent: only files that really are in the chat's attachments
 * folder.
 */
export async function filterValidAttachments(
  chatFolder: string,
  attachments: unknown,
): Promise<TurnAttachment[]> {
  const own = await realpath(join(chatFolder, ATTACHMENTS_DIR)).catch(() => null)
  if (!Array.isArray(attachments) || own === null) return []
  const found = await Promise.all(
    attachments
      .slice(0, MAX_ATTACHMENTS)
      .map(async (given): Promise<TurnAttachment[]> => {
        if (!isObject(given) || typeof given.path !== 'string' || !isAbsolute(given.path)) return []
        const path = await realpath(given.path)
        const mime = path.startsWith(own + sep) && detectAttachmentType(await readFirstBytes(path))
        if (!mime) return []
        const name = typeof given.name === 'string' ? given.name : basename(path)
        return [{ path, name: name.slice(0, MOST_NAME), mime }]
      })
      .map((attachment) => attachment.catch(() => [])),
  )
  return found.flat()
}

/** Returns the real path of an attachment, or null if the path leads to any other file on the disk. */
async function resolveAttachmentPath(workFolder: string, path: string): Promise<string | null> {
  if (!isAbsolute(path)) return null
  try {
    const real = await realpath(path)
    const steps = relative(await realpath(workFolder), real).split(sep)
    return steps.length === 3 && steps[0] !== '..' && steps[1] === ATTACHMENTS_DIR ? real : null
  } catch {
    return null
  }
}

async function resolveImagePath(workFolder: string, path: string): Promise<string | null> {
  const real = await resolveAttachmentPath(workFolder, path)
  const head = real && (await readFirstBytes(real).catch(() => null))
  return head && detectImageType(head) ? real : null
}

/** Deletes a file that the user has removed from a message. Otherwise agents would still find it in the folder. */
export async function removeAttachment(work: string, path: string): Promise<void> {
  const real = await resolveAttachmentPath(work, path)
  if (real) await rm(real, { force: true })
}

/**
 * Deletes old attachments that belong to no message, because the message was never sent or its chat was deleted.
 * `modifiedBeforeMs` is the age limit, in ms since 1970. `findUnused` receives the file names of each chat, and returns
 * the names of the files that can be deleted.
 */
export async function deleteUnusedAttachments(
  workFolder: string,
  modifiedBeforeMs: number,
  findUnused: (kept: Record<string, string[]>) => Promise<Record<string, string[]>>,
): Promise<void> {
  const kept: Record<string, string[]> = {}
  const folderOf = (chat: string) => join(workFolder, chat, ATTACHMENTS_DIR)
  for (const chat of (await readdir(workFolder)).filter(isChatId)) {
    const names = await readdir(folderOf(chat)).catch(() => [])
    const old = await Promise.all(
      names.map(async (name) => (await stat(join(folderOf(chat), name))).mtimeMs < modifiedBeforeMs),
    )
    if (old.includes(true)) kept[chat] = names.filter((_, i) => old[i])
  }
  if (Object.keys(kept).length === 0) return
  for (const [chat, names] of Object.entries(await findUnused(kept)))
    for (const name of names) await rm(join(folderOf(chat), name), { force: true })
}

export async function createAttachmentPreview(
  workFolder: string,
  path: string,
  imageProcessor: Pick<ImageProcessor, 'make'>,
): Promise<string | null> {
  const real = await resolveImagePath(workFolder, path)
  return real && toDataUrl(imageProcessor, { bytes: await readFile(real), side: PREVIEW_SIDE })
}
