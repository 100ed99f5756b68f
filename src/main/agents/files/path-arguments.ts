import { readFile, realpath, stat } from 'node:fs/promises'
import { isAbsolute, resolve, sep } from 'node:path'
import {
  type ImageArg,
  isImageArg,
  MAX_AUDIO_ARG_BYTES,
  MAX_IMAGE_BYTES,
  toMegabytes,
} from '../../../shared/agents/attachments.ts'
import type { AgentToolCall } from '../../../shared/agents/tool-call.ts'
import { TOOL_BY_NAME } from '../../../shared/agents/tools/index.ts'
import { detectAudioType, detectImageType } from '../../../shared/media/detect-file-type.ts'
import { nameWithoutExtension } from './file-names.ts'

type Args = Record<string, unknown>

/** Thrown if an agent gives a path that it may not use. The message is meant for the agent. */
export class FilePathError extends Error {}

const MOST_LEVELS = 24

/** Replaces file paths in the arguments of a tool call by the files' content, because pages can't read the disk. */
export async function replacePathsWithContent(
  { name, args, turn }: Pick<AgentToolCall, 'name' | 'args'> & { turn: { role?: string } | null },
  allowedFolders: string[],
): Promise<Args> {
  const file = TOOL_BY_NAME.get(name)?.file
  if (!file || (file.only && turn?.role !== file.only)) return args
  if (file.in) return replaceImagePaths(args, file.in, allowedFolders)
  if (file.type === 'audio')
    return typeof args.path === 'string' ? loadAudioArgument(args, args.path, allowedFolders) : args
  return isImageArg(args) ? { ...(await loadImageArgument(args, allowedFolders)) } : args
}

async function replaceImagePaths(args: Args, argumentName: string, allowedFolders: string[]): Promise<Args> {
  const read = new Map<unknown, ImageArg>()
  for (const image of findImagePaths(args, argumentName))
    read.set(image, await loadImageArgument(image, allowedFolders))
  return read.size === 0 ? args : (replaceValues(args, read) as Args)
}

/** Yields all images in a tool call's arguments that are given by a file path, at any depth. */
function* findImagePaths(value: unknown, argument: string, level = 0): Generator<ImageArg> {
  if (typeof value !== 'object' || value === null || level > MOST_LEVELS) return
  for (const [key, member] of Object.entries(value))
    if (key !== argument || !isImageArg(member)) yield* findImagePaths(member, argument, level + 1)
    else if (typeof member.path === 'string') yield member
}

/** Returns a copy of the arguments with some values replaced. Objects that contain none of these values are reused. */
function replaceValues(value: unknown, replacements: ReadonlyMap<unknown, unknown>, level = 0): unknown {
  if (replacements.has(value)) return replacements.get(value)
  if (typeof value !== 'object' || value === null || level > MOST_LEVELS) return value
  const members = Object.entries(value).map(
    ([key, member]) => [key, replaceValues(member, replacements, level + 1)] as const,
  )
  if (members.every(([key, member]) => member === (value as Args)[key])) return value
  return Array.isArray(value) ? members.map(([, member]) => member) : Object.fromEntries(members)
}

async function loadImageArgument(image: ImageArg, allowedFolders: string[]): Promise<ImageArg> {
  if (typeof image.path !== 'string') return image
  const { path, ...rest } = image
  const { bytes, file } = await readAllowedFile(path, allowedFolders, 'image', MAX_IMAGE_BYTES)
  if (!detectImageType(bytes))
    throw new FilePathError(`image ${JSON.stringify(path)}: not a PNG, JPEG, WebP or GIF`)
  return { ...rest, data: bytes.toString('base64'), name: rest.name ?? nameWithoutExtension(file) }
}

async function loadAudioArgument(
  { path: _, ...rest }: Args,
  path: string,
  allowedFolders: string[],
): Promise<Args> {
  const { bytes, file } = await readAllowedFile(path, allowedFolders, 'audio', MAX_AUDIO_ARG_BYTES)
  const mime = detectAudioType(bytes)
  if (!mime) throw new FilePathError(`audio ${JSON.stringify(path)}: not an AAC, MP3, WAV or M4A file`)
  const name = typeof rest.name === 'string' ? rest.name : nameWithoutExtension(file)
  return { ...rest, data: bytes.toString('base64'), name, mime }
}

async function readAllowedFile(
  path: string,
  allowedFolders: string[],
  mediaKind: 'image' | 'audio',
  maxBytes: number,
) {
  const file = await resolveAllowedPath(path, allowedFolders, mediaKind)
  const { size } = await stat(file)
  if (size > maxBytes)
    throw new FilePathError(`${mediaKind} ${JSON.stringify(path)}: larger than ${toMegabytes(maxBytes)} MB`)
  return { file, bytes: await readFile(file) }
}

/**
 * Returns the real path of a file. Throws if the file is outside the allowed folders, even if a symbolic link inside
 * them leads to it.
 */
async function resolveAllowedPath(
  path: string,
  allowedFolders: string[],
  mediaKind: 'image' | 'audio',
): Promise<string> {
  const found = await Promise.all(allowedFolders.map((root) => realpath(root).catch(() => null)))
  const existing = found.filter((root) => root !== null)
  const first = existing[0] ?? allowedFolders[0] ?? sep
  const plain = path.replace(/^file:\/\//, '')
  // agents often give just the name of a file that they have exported: search all allowed folders for it
  const places = isAbsolute(plain) ? [plain] : [first, ...existing].map((root) => resolve(root, plain))
  const files = await Promise.all(places.map((place) => realpath(place).catch(() => null)))
  const file = files.find((each) => each !== null)
  if (!file) throw new FilePathError(`${mediaKind} ${JSON.stringify(path)}: no such file`)
  if (existing.some((root) => file === root || file.startsWith(root.endsWith(sep) ? root : root + sep)))
    return file
  throw new FilePathError(
    `${mediaKind} ${JSON.stringify(path)}: only files in your working folder (${first}) can be placed`,
  )
}
