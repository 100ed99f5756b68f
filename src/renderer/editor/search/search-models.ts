/** The two models that the search by similarity needs. Users see them as one download. */
import type { AiCalls } from '../../../shared/ai/calls.ts'
import { type AiModelInfo, type AiModelState, totalModelBytes } from '../../../shared/ai/models.ts'
import { t } from '../../../shared/i18n/index.ts'
import { IMAGE_TEXT_MODEL, SENTENCE_MODEL } from '../../models/embedding.ts'

export const SEARCH_MODELS: readonly string[] = [IMAGE_TEXT_MODEL, SENTENCE_MODEL]

export interface SearchModelsState {
  state: 'unavailable' | 'absent' | 'downloading' | 'ready' | 'error'
  /** Total size of both models. */
  bytes: number
  missing: readonly string[]
  /** Number of bytes received so far, only during a download. */
  received?: number
  error?: string
}

export type ModelCalls = Pick<AiCalls, 'models' | 'modelDownload' | 'onModelState'>

const unfinishedDownloadText = () => t("The download didn't finish.")

export function combineModelStates(states: readonly AiModelState[]): SearchModelsState {
  const missing = states.filter(({ state }) => state !== 'ready').map(({ id }) => id)
  const all = { bytes: states.reduce((sum, { bytes }) => sum + bytes, 0), missing }
  const failed = states.find(({ state }) => state === 'error')
  if (failed) return { ...all, state: 'error', error: failed.error || unfinishedDownloadText() }
  if (!states.some(({ state }) => state === 'downloading'))
    return { ...all, state: missing.length > 0 ? 'absent' : 'ready' }
  const received = states.reduce(
    (sum, { state, bytes, received = 0 }) => sum + (state === 'ready' ? bytes : received),
    0,
  )
  return { ...all, state: 'downloading', received }
}

/** Returns the state of both models, or null if the catalogue lacks one of them. */
function selectSearchModelStates(
  models: readonly AiModelInfo[],
  knownStates: readonly AiModelState[],
): AiModelState[] | null {
  const states = SEARCH_MODELS.flatMap((id) => {
    const model = models.find((each) => each.id === id)
    if (!model) return []
    return (
      knownStates.find((each) => each.id === id) ?? {
        id,
        state: 'absent' as const,
        bytes: totalModelBytes(model),
      }
    )
  })
  return states.length === SEARCH_MODELS.length ? states : null
}

async function loadModelStates(api: ModelCalls | null): Promise<AiModelState[] | null> {
  const models = await api?.models().catch(() => null)
  return models ? selectSearchModelStates(models.info, models.state) : null
}

/** Returns the combined state of both models. They are unavailable outside the desktop application. */
export async function searchModelsState(api: ModelCalls | null): Promise<SearchModelsState> {
  const states = await loadModelStates(api)
  return states ? combineModelStates(states) : { state: 'unavailable', bytes: 0, missing: SEARCH_MODELS }
}

/** Downloads the missing models one after the other, and reports their combined progress. */
export async function downloadSearchModels(
  api: ModelCalls | null,
  onProgress: (state: SearchModelsState) => void,
): Promise<void> {
  const states = await loadModelStates(api)
  if (!api || !states) throw new Error(t("Local models aren't available in this version yet."))
  // don't report the failure of an earlier download again
  const latest = new Map(
    states.map((state) => [
      state.id,
      state.state === 'error' ? { ...state, state: 'absent' as const } : state,
    ]),
  )
  const hear = (state: AiModelState) => {
    if (!latest.has(state.id)) return
    latest.set(state.id, state)
    onProgress(combineModelStates([...latest.values()]))
  }
  const off = api.onModelState(hear)
  try {
    for (const id of states.filter(({ state }) => state !== 'ready').map((state) => state.id)) {
      const ended = await api.modelDownload({ id })
      hear(ended)
      if (ended.state === 'error') throw new Error(ended.error || unfinishedDownloadText())
    }
  } finally {
    off()
  }
}
