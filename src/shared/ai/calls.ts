import { anything, number, oneOf, optional, text, typedAs } from '../calls/arguments.ts'
import { type CallsOf, defineCallGroup, typed } from '../calls/call-group.ts'
import type { AiAction } from './actions.ts'
import type { ImageEvent, ImageRequest, ImageRouteEntry } from './images.ts'
import type { AiModelInfo, AiModelState } from './models.ts'
import type { AiEvent } from './runs.ts'
import { type AiRoute, type AiSettingsView, IMAGE_KEY_PROVIDERS } from './settings.ts'

const given = <T>(about: string) => optional(typedAs<T>(anything(about)))
const model = { id: text('of a model') }

/** Calls from pages to the main process about AI. */
export const aiCalls = defineCallGroup('ai', ['editor', 'home'], {
  settings: { result: typed<AiSettingsView>() },
  /** Sends the new settings after every change, whichever page made it. */
  onSettings: { event: typed<AiSettingsView>() },
  /** Changes the settings given in `patch` and keeps the others. */
  setSettings: { args: { patch: anything() }, result: typed<AiSettingsView>() },
  /** Stores a provider's API key. Without `key`, the stored one is deleted. */
  setImageKey: {
    args: { provider: oneOf(...IMAGE_KEY_PROVIDERS), key: optional(text()) },
    result: typed<AiSettingsView>(),
  },

  // models that run on this device
  models: { result: typed<{ info: AiModelInfo[]; state: AiModelState[] }>() },
  /**
   * Downloads a model. Returns when the download has succeeded, failed or stopped. If the model is already being
   * downloaded, waits for that download instead of starting another one.
   */
  modelDownload: { args: model, result: typed<AiModelState>() },
  /** Stops a download. The received part is kept, and the next download continues from there. */
  modelStop: { args: model },
  modelRemove: { args: model },
  onModelState: { event: typed<AiModelState>() },

  // runs: one prompt to a model, and its response
  /**
   * Starts a run with the arguments of an `AiRunRequest`. Returns when it has started; the results arrive as events.
   */
  run: {
    args: {
      runId: text('at most 100 characters'),
      action: typedAs<AiAction>(text()),
      system: text(),
      prompt: text(),
      route: given<AiRoute>('{providerId, model, effort}'),
      schema: given<object>('JSON Schema'),
      images: given<{ name?: string; data: string }[]>('PNGs as base64'),
      maxOutputTokens: optional(number()),
      timeoutMs: optional(number()),
    },
    from: ['editor'],
  },

  // images that a provider generates
  imageRoutes: { result: typed<ImageRouteEntry[]>() },
  /** Starts generating an image. Returns when the run has started; the results arrive as events. */
  image: { args: { request: anything('an ImageRequest') } },
  cancel: { args: { runId: text() } },
  /**
   * Sends the events of all text and image runs. Each page uses the run's id to recognise the runs that it has started.
   */
  onEvent: { event: typed<{ runId: string; event: AiEvent | ImageEvent }>() },
})
export type AiCalls = CallsOf<typeof aiCalls>
export type { ImageRequest }
