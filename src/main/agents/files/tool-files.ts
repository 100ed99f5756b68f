import { mkdir, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { MAX_TOOL_FILE_BYTES, MAX_TOOL_FILES } from '../../../shared/agents/files.ts'
import type { ToolFile } from '../../../shared/agents/tool-call.ts'
import { numbered, safeFileName } from './names.ts'

/** Writes what tools made for their owner; answers where it lies. No file that is there is replaced. */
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
    const path = await writeNew(folder, safeFileName(name), data)
    if (path) paths.push(path)
  }
  return paths
}

/** Null when all its names are taken. */
async function writeNew(folder: string, wanted: string, data: Uint8Array): Promise<string | null> {
  for (const name of numbered(wanted)) {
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
