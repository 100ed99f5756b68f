import { anything, oneOf, optional, text } from '../calls/args.ts'
import { type CallsOf, group, type } from '../calls/group.ts'
import type { ImageEvent, ImageRequest, ImageRouteEntry } from './images.ts'
import type { AiModelInfo, AiModelState } from './models.ts'
import { type AiSettingsView, IMAGE_KEY_PROVIDERS } from './settings.ts'

const model = { id: text('of a model') }

/** What pages ask of the main process about AI. */
export const aiCalls = group('ai', ['editor', 'home'], {
  settings: { answers: type<AiSettingsView>() },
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

  // pictures that a provider makes
  imageRoutes: { answers: type<ImageRouteEntry[]>() },
  /** Answers when the run of an `ImageRequest` has begun; the rest comes as events. */
  image: { takes: { request: anything('an ImageRequest') } },
  cancel: { takes: { runId: text() } },
  onEvent: { tells: type<{ runId: string; event: ImageEvent }>() },
})
export type AiCalls = CallsOf<typeof aiCalls>
export type { ImageRequest }
