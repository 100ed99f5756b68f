import { anything, as, number, oneOf, optional, text } from '../calls/args.ts'
import { type CallsOf, group, type } from '../calls/group.ts'
import type { AiAction } from './actions.ts'
import type { ImageEvent, ImageRequest, ImageRouteEntry } from './images.ts'
import type { AiModelInfo, AiModelState } from './models.ts'
import type { AiEvent } from './runs.ts'
import { type AiRoute, type AiSettingsView, IMAGE_KEY_PROVIDERS } from './settings.ts'

const given = <T>(about: string) => optional(as<T>(anything(about)))
const model = { id: text('of a model') }

/** What pages ask of the main process about AI. */
export const aiCalls = group('ai', ['editor', 'home'], {
  settings: { answers: type<AiSettingsView>() },
  /** Whichever page changed them. */
  onSettings: { tells: type<AiSettingsView>() },
  /** `patch`: what changes of the settings. */
  setSettings: { takes: { patch: anything() }, answers: type<AiSettingsView>() },
  /** Without a key the one that is kept is forgotten. */
  setImageKey: {
    takes: { provider: oneOf(...IMAGE_KEY_PROVIDERS), key: optional(text()) },
    answers: type<AiSettingsView>(),
  },

  // models on this computer
  models: { answers: type<{ info: AiModelInfo[]; state: AiModelState[] }>() },
  /** Answers when the download has ended, however it did; one that runs already is joined. */
  modelDownload: { takes: model, answers: type<AiModelState>() },
  /** What has come is kept, and the next download goes on from there. */
  modelStop: { takes: model },
  modelRemove: { takes: model },
  onModelState: { tells: type<AiModelState>() },

  // one question to a model
  /** An `AiRunRequest`. Answers when the run has begun; the rest comes as events. */
  run: {
    takes: {
      runId: text('at most 100 characters'),
      action: as<AiAction>(text()),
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

  // pictures that a provider makes
  imageRoutes: { answers: type<ImageRouteEntry[]>() },
  /** Answers when the run of an `ImageRequest` has begun; the rest comes as events. */
  image: { takes: { request: anything('an ImageRequest') } },
  cancel: { takes: { runId: text() } },
  /** Of both kinds of runs; each page knows its own by their ids. */
  onEvent: { tells: type<{ runId: string; event: AiEvent | ImageEvent }>() },
})
export type AiCalls = CallsOf<typeof aiCalls>
export type { ImageRequest }
