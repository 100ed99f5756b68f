/*
 * Maps the page's AI calls onto channels of the line: requests return the line's answer, and the
 * `on…` members subscribe to pushes. Most arguments are converted with `text` or `plain` before
 * they are sent.
 */
import type { AiCalls } from '../../shared/ai/calls.ts'
import type { Line } from './line.ts'
import { plain, text } from './plain.ts'

export const aiMembers = (line: Line): AiCalls => ({
  settings: () => line.request('ai:settings'),
  setSettings: (patch) => line.request('ai:set-settings', plain(patch) ?? {}),
  // A null key is passed on as null, because `text` is meant for real keys only.
  setImageKey: (provider, key) =>
    line.request('ai:set-image-key', { provider: text(provider), key: key === null ? null : text(key) }),
  models: () => line.request('ai:models'),
  modelDownload: (id) => line.request('ai:model-download', { id: text(id) }),
  modelStop: (id) => line.request('ai:model-stop', { id: text(id) }),
  modelRemove: (id) => line.request('ai:model-remove', { id: text(id) }),
  onModelState: (run) => line.onPush('ai:model-state', run),
  imageRoutes: () => line.request('ai:image-routes'),
  // main checks each member
  image: (request) => line.request('ai:image', request),
  cancel: (runId) => line.request('ai:cancel', { runId: text(runId) }),
  onEvent: (run) => line.onPush('ai:event', run),
})
