import { constants } from 'node:fs'
import { copyFile, mkdir, open, readdir, rm } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { MAX_TOOL_FILE_BYTES, MAX_TOOL_FILES } from '../../../shared/agents/attachments.ts'
import type { ToolFile } from '../../../shared/agents/tool-call.ts'
import { numberedNames, toSafeFileName } from './file-names.ts'

/** Name of the folder in each chat's folder for files that were exported for the user. */
export const EXPORTS_DIR = 'exports'

/**
 * Extensions of exported files. Earlier versions saved exports directly in the chat's folder. The extension
 * distinguishes them from the settings there, which must stay private.
 */
const EXPORT_EXTENSIONS = /^\.(png|jpe?g|webp|gif|svg|pdf|mp4|webm|mov|lottie|zip)$/i

/** Saves files that a tool has created for the user, and returns their paths. Existing files aren't replaced. */
export async function saveToolFiles(folder: string, files: readonly ToolFile[]): Promise<string[]> {
  const sound = files
    .slice(0, MAX_TOOL_FILES)
    .filter(
      (file) =>
        typeof file?.name === 'string' &&
        file.data instanceof Uint8Array &&
        file.data.length > 0 &&
        file.data.length <= MAX_TOOL_FILE_BYTES,
    )
  if (sound.length > 0) await mkdir(folder, { recursive: true })
  const paths: string[] = []
  for (const { name, data } of sound) {
    const path = await writeWithUniqueName(folder, toSafeFileName(name), data)
    if (path) paths.push(path)
  }
  return paths
}

/** Returns the paths of all files that were exported in a chat. */
export async function listExports(chatFolder: string): Promise<string[]> {
  const exports = join(chatFolder, EXPORTS_DIR)
  return [
    ...(await listFileNames(exports)).map((name) => join(exports, name)),
    ...(await listFileNames(chatFolder))
      .filter((name) => EXPORT_EXTENSIONS.test(extname(name)))
      .map((name) => join(chatFolder, name)),
  ]
}

/** Copies the files that were exported in a chat to another folder. Existing files aren't replaced. */
export async function copyExports(chatFolder: string, targetFolder: string): Promise<void> {
  const files = await listExports(chatFolder)
  if (files.length > 0) await mkdir(targetFolder, { recursive: true })
  for (const file of files) await copyWithUniqueName(file, targetFolder)
}

/**
 * Returns the names of a folder's files. Symbolic links and hidden files are left out: tools create neither, and links
 * may lead anywhere.
 */
async function listFileNames(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return []
    throw error
  })
  return entries.flatMap((entry) => (entry.isFile() && !entry.name.startsWith('.') ? entry.name : []))
}

async function copyWithUniqueName(file: string, folder: string): Promise<void> {
  for (const name of numberedNames(basename(file))) {
    const path = join(folder, name)
    try {
      return await copyFile(file, path, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue
      await rm(path, { force: true })
      throw error
    }
  }
  throw new Error(`agents: no free name for ${basename(file)}`)
}

/** Writes a new file, with a number in its name if the name is taken. Returns null if all numbers are taken. */
async function writeWithUniqueName(
  folder: string,
  wantedName: string,
  data: Uint8Array,
): Promise<string | null> {
  for (const name of numberedNames(wantedName)) {
    const path = join(folder, name)
    const file = await open(path, 'wx').catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'EEXIST') return null
      throw error
    })
    if (!file) continue
    try {
      await file.writeFile(data)
      return path
    } catch (error) {
      await rm(path, { force: true })
      throw error
    } finally {
      await file.close()
    }
  }
  return null
}
