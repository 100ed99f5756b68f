import { randomUUID } from 'node:crypto'
import { open, readFile, realpath, stat } from 'node:fs/promises'
import { basename, isAbsolute, join, relative, sep } from 'node:path'
import {
  type AttachAnswer,
  attachmentProblem,
  type ChatAttachment,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENTS,
  PREVIEW_SIDE,
  sniffAttachment,
  THUMB_SIDE,
  type TurnAttachment,
  tooLarge,
} from '../../../shared/agents/files.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { sniffImage } from '../../../shared/media/sniff.ts'
import { writeWhole } from '../../fonts/disk.ts'
import type { Pictures, PictureWork } from '../../pictures/index.ts'
import { plainName, stemOf } from './names.ts'

/** In a chat's folder. */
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

const newId = () => randomUUID().replaceAll('-', '').slice(0, 8)

/** Keeps files for a message of a chat. What can't be kept is said, and the rest goes on. */
export async function saveAttachments(
  folder: string,
  files: readonly GivenFile[],
  pictures: Pick<Pictures, 'make'>,
): Promise<AttachAnswer> {
  const attachments: ChatAttachment[] = []
  const errors: string[] = []
  for (const { name: given, bytes } of files) {
    const name = basename((given || 'file').slice(0, MOST_NAME)) || 'file'
    if (attachments.length >= MAX_ATTACHMENTS) {
      errors.push(t('Up to {n} files a message', { n: MAX_ATTACHMENTS }))
      break
    }
    const problem = attachmentProblem(name, bytes)
    if (problem) {
      errors.push(problem)
      continue
    }
    const mime = sniffAttachment(bytes)!
    const id = newId()
    // programs go by the extension
    const path = join(folder, ATTACHMENTS_DIR, `${id}-${stemOf(plainName(name))}${EXTENSION[mime]}`)
    await writeWhole(path, bytes)
    const thumb = sniffImage(bytes) && (await asAddress(pictures, { bytes, side: THUMB_SIDE, enlarge: true }))
    attachments.push({ id, name, mime, size: bytes.length, path, ...(thumb ? { thumb } : {}) })
  }
  return { attachments, errors }
}

async function asAddress(pictures: Pick<Pictures, 'make'>, work: PictureWork): Promise<string | null> {
  const picture = await pictures.make(work)
  return picture && `data:image/png;base64,${Buffer.from(picture.bytes).toString('base64')}`
}

/** Files that somebody picked or copied. */
export async function readFiles(paths: readonly string[]): Promise<{ files: GivenFile[]; errors: string[] }> {
  const files: GivenFile[] = []
  const errors: string[] = []
  for (const path of paths.slice(0, MAX_ATTACHMENTS + 1)) {
    const name = basename(path)
    try {
      if ((await stat(path)).size > MAX_ATTACHMENT_BYTES) errors.push(tooLarge(name))
      else files.push({ name, bytes: await readFile(path) })
    } catch {
      errors.push(t('“{name}” couldn’t be read', { name }))
    }
  }
  return { files, errors }
}

async function headOf(path: string): Promise<Uint8Array> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(new Uint8Array(HEAD_BYTES), 0, HEAD_BYTES, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/** What a turn may be told of its message's files: only what really lies among the chat's attachments. */
export async function turnAttachments(folder: string, list: unknown): Promise<TurnAttachment[]> {
  const own = await realpath(join(folder, ATTACHMENTS_DIR)).catch(() => null)
  if (!Array.isArray(list) || own === null) return []
  const found = await Promise.all(
    list
      .slice(0, MAX_ATTACHMENTS)
      .map(async (given): Promise<TurnAttachment[]> => {
        if (!isObject(given) || typeof given.path !== 'string' || !isAbsolute(given.path)) return []
        const path = await realpath(given.path)
        const mime = path.startsWith(own + sep) && sniffAttachment(await headOf(path))
        if (!mime) return []
        const name = typeof given.name === 'string' ? given.name : basename(path)
        return [{ path, name: name.slice(0, MOST_NAME), mime }]
      })
      .map((attachment) => attachment.catch(() => [])),
  )
  return found.flat()
}

/** The real path of a picture among some chat's attachments; null for anything else on the disk. */
export async function previewablePath(work: string, path: string): Promise<string | null> {
  if (!isAbsolute(path)) return null
  try {
    const real = await realpath(path)
    const steps = relative(await realpath(work), real).split(sep)
    if (steps.length !== 3 || steps[0] === '..' || steps[1] !== ATTACHMENTS_DIR) return null
    return sniffImage(await headOf(real)) && real
  } catch {
    return null
  }
}

export async function attachmentPreview(
  work: string,
  path: string,
  pictures: Pick<Pictures, 'make'>,
): Promise<string | null> {
  const real = await previewablePath(work, path)
  return real && asAddress(pictures, { bytes: await readFile(real), side: PREVIEW_SIDE })
}
