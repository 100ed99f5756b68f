import { open, readFile, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, relative, resolve, sep } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import {
  createDevelopmentPluginId,
  type PluginBundle,
  type PluginManifest,
  parseManifest,
} from '../../shared/plugins/plugin-manifest.ts'

/** An error in a plugin's files. Its message is shown to the plugin's developer. */
export class PluginFileError extends Error {
  override name = 'PluginFileError'
}

const MAX_PLUGIN_FILE_BYTES = 20 * 1024 * 1024
const MAX_MANIFEST_BYTES = 1024 * 1024

/**
 * Returns the real path of a file in a plugin's folder. Throws if the path or a symbolic link leads out of that folder.
 */
async function resolveInFolder(folder: string, file: string): Promise<string> {
  const outside = () => new PluginFileError(t('“{file}” isn’t inside the plugin’s folder', { file }))
  if (isAbsolute(file) || file.includes('\0')) throw outside()
  const root = await realpath(folder)
  const path = await realpath(resolve(root, file)).catch(() => {
    throw new PluginFileError(t('Couldn’t find “{file}” in the plugin’s folder', { file }))
  })
  const inside = relative(root, path)
  if (!inside || isAbsolute(inside) || inside.split(sep).includes('..')) throw outside()
  return path
}

export async function readTextFile(path: string, maxBytes = MAX_PLUGIN_FILE_BYTES): Promise<string> {
  const file = await open(path, 'r')
  try {
    const { size } = await file.stat()
    if (size > maxBytes)
      throw new PluginFileError(
        t('“{file}” is larger than {mb} MB', { file: path, mb: Math.round(maxBytes / 2 ** 20) }),
      )
    return (await file.readFile()).subarray(0, maxBytes).toString('utf8')
  } finally {
    await file.close()
  }
}

/**
 * Reads and checks a plugin's manifest. A plugin that hasn't been published yet may have no ID. It then gets an ID that
 * is derived from the manifest's path.
 */
export async function loadManifest(
  manifestPath: string,
): Promise<{ manifest: PluginManifest; warnings: string[] }> {
  const text = await readTextFile(manifestPath, MAX_MANIFEST_BYTES).catch((error) => {
    throw error instanceof PluginFileError
      ? error
      : new PluginFileError(t('Couldn’t read {path}', { path: manifestPath }))
  })
  let raw: unknown
  try {
    raw = JSON.parse(text.replace(/^\ufeff/, ''))
  } catch {
    throw new PluginFileError(t('The manifest isn’t valid JSON'))
  }
  const parsed = parseManifest(raw, { development: true })
  if ('errors' in parsed)
    throw new PluginFileError(`${t('The manifest has errors:')}\n${parsed.errors.join('\n')}`)
  const { manifest, warnings } = parsed
  return {
    manifest: manifest.id ? manifest : { ...manifest, id: createDevelopmentPluginId(manifestPath) },
    warnings,
  }
}

const uiFiles = ({ ui }: PluginManifest): [key: string, file: string][] =>
  ui === undefined ? [] : typeof ui === 'string' ? [['', ui]] : Object.entries(ui)

/** Lists the files that are read when a plugin runs, relative to its manifest. */
export const listFilesToWatch = (manifest: PluginManifest): string[] => [
  'manifest.json',
  manifest.main,
  ...uiFiles(manifest).map(([, file]) => file),
]

export async function readBundle(manifestPath: string): Promise<PluginBundle> {
  const { manifest } = await loadManifest(manifestPath)
  const read = async (file: string) => readTextFile(await resolveInFolder(dirname(manifestPath), file))
  const ui: Record<string, string> = {}
  for (const [key, file] of uiFiles(manifest)) ui[key] = await read(file)
  return { manifest, code: await read(manifest.main), ui }
}

/**
 * Reads one of the application's own JSON files.
 * - Returns undefined if the file doesn't exist.
 * - Returns `broken` if it contains invalid JSON.
 * - Throws if it can't be read at the moment. The caller must not replace the file then.
 */
export async function readJsonFile(path: string): Promise<{ value: unknown } | { broken: true } | undefined> {
  const text = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return undefined
    throw error
  })
  if (text === undefined) return undefined
  try {
    return { value: JSON.parse(text) }
  } catch {
    return { broken: true }
  }
}
