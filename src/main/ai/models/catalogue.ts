import { readFile } from 'node:fs/promises'
import { AI_HUB, AI_MODELS, type AiCatalogue, type AiModel } from '../../../shared/ai/models.ts'

const OWN: AiCatalogue = { hub: AI_HUB, models: AI_MODELS }

const isId = (value: unknown) => typeof value === 'string' && /^[a-z0-9][a-z0-9-]{0,60}$/.test(value)
/** Whether a file's path is safe. Its parts become folders on this device. */
const isPath = (value: unknown) =>
  typeof value === 'string' && value.length < 200 && /^[\w-][\w.-]*(\/[\w-][\w.-]*)*$/.test(value)

function isModel(value: unknown): value is AiModel {
  const { id, label, use, license, repo, revision, files } = (value ?? {}) as AiModel
  return (
    isId(id) &&
    [label, use, license, repo, revision].every((text) => typeof text === 'string') &&
    Array.isArray(files) &&
    files.length > 0 &&
    files.every(
      ({ path, size, sha256 }) =>
        isPath(path) &&
        Number.isSafeInteger(size) &&
        size > 0 &&
        (sha256 === undefined || /^[0-9a-f]{64}$/.test(sha256)),
    )
  )
}

/**
 * Returns the list of available models. `place` is the path or URL of another list in the same format, for users who
 * can't access the public repository.
 */
export async function readCatalogue(place: string | undefined): Promise<AiCatalogue> {
  if (!place) return OWN
  try {
    const text = /^https?:/.test(place)
      ? await fetch(place).then((response) => response.text())
      : await readFile(place, 'utf8')
    const { hub, models } = JSON.parse(text) as AiCatalogue
    if (!/^https?:/.test(hub) || !Array.isArray(models) || !models.every(isModel))
      throw new Error("it isn't a catalogue of models")
    return { hub: hub.replace(/\/+$/, ''), models }
  } catch (error) {
    console.warn(`[models] ${place} can't be used:`, error)
    throw error
  }
}
