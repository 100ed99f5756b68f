import { readFile } from 'node:fs/promises'
import { AI_HUB, AI_MODELS, type AiCatalogue, type AiModel } from '../../../shared/ai/models.ts'

const DEFAULT_CATALOGUE: AiCatalogue = { hub: AI_HUB, models: AI_MODELS }

const isModelId = (value: unknown) => typeof value === 'string' && /^[a-z0-9][a-z0-9-]{0,60}$/.test(value)
/** Whether a file's path is safe to use on this device. It must not lead out of the model's folder. */
const isSafePath = (value: unknown) =>
  typeof value === 'string' && value.length < 200 && /^[\w-][\w.-]*(\/[\w-][\w.-]*)*$/.test(value)

function isModel(value: unknown): value is AiModel {
  const { id, label, use, license, repo, revision, files } = (value ?? {}) as AiModel
  return (
    isModelId(id) &&
    [label, use, license, repo, revision].every((text) => typeof text === 'string') &&
    Array.isArray(files) &&
    files.length > 0 &&
    files.every(
      ({ path, size, sha256 }) =>
        isSafePath(path) &&
        Number.isSafeInteger(size) &&
        size > 0 &&
        (sha256 === undefined || /^[0-9a-f]{64}$/.test(sha256)),
    )
  )
}

/**
 * Returns the list of available models. `pathOrUrl` is the path or URL of another list in the same format, for users
 * who can't access the public repository.
 */
export async function readCatalogue(pathOrUrl: string | undefined): Promise<AiCatalogue> {
  if (!pathOrUrl) return DEFAULT_CATALOGUE
  try {
    const text = /^https?:/.test(pathOrUrl)
      ? await fetch(pathOrUrl).then((response) => response.text())
      : await readFile(pathOrUrl, 'utf8')
    const { hub, models } = JSON.parse(text) as AiCatalogue
    if (!/^https?:/.test(hub) || !Array.isArray(models) || !models.every(isModel))
      throw new Error("it isn't a catalogue of models")
    return { hub: hub.replace(/\/+$/, ''), models }
  } catch (error) {
    console.warn(`[models] ${pathOrUrl} can't be used:`, error)
    throw error
  }
}
