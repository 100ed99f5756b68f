import { homedir } from 'node:os'
import { join } from 'node:path'
import { aiCalls } from '../../shared/ai/calls.ts'
import type { AiError } from '../../shared/ai/errors.ts'
import { serve, tell } from '../calls.ts'
import type { DataFolder } from '../files.ts'
import type { Platform, View } from '../platform/types.ts'
import type { Spawn } from './images/program.ts'
import { cleanImageRequest } from './images/request.ts'
import { imageRoutes } from './images/routes.ts'
import { type ImageNeeds, runImage } from './images/run.ts'
import { openModels } from './models/index.ts'
import { AiSettingsFile } from './settings.ts'
import { TrackedRuns } from './tracked.ts'

export interface AiNeeds {
  platform: Platform
  data: DataFolder
  /** How the user's own programs are found and started. */
  programs: { which(name: string): Promise<string | null>; spawn: Spawn; env(): NodeJS.ProcessEnv }
  /** Why an action may not run now, for want of credits. */
  overLimit(action: string): Promise<AiError | null>
  /** Tells the organisation of the page's file what was asked there. */
  report(view: View, prompt: string, action: string): void
}

/** Models on this computer, and providers who make pictures. */
export function startAi({ platform, data, programs, overLimit, report }: AiNeeds): { stop(): void } {
  const { channels } = platform
  const settings = new AiSettingsFile(data, platform.keys)
  const runs = new TrackedRuns()
  const models = openModels(
    platform,
    (state) => tell(platform.views(), aiCalls, 'onModelState', state),
    process.env.MIRELO_MODELS,
  )
  const needs: ImageNeeds = {
    settings: () => settings.read(),
    overLimit,
    imageKey: (provider) => settings.imageKey(provider),
    program: (name) => programs.which(name),
    spawn: programs.spawn,
    env: programs.env,
    home: homedir(),
    workDir: join(platform.app.paths.userData, 'ai', 'work'),
    geminiBaseUrl: process.env.MIRELO_GEMINI,
    openaiBaseUrl: process.env.MIRELO_OPENAI,
  }
  serve(channels, aiCalls, {
    settings: () => settings.read(),
    setSettings: ({ patch }) => settings.change(patch),
    setImageKey: ({ provider, key }) => settings.setImageKey(provider, key),
    models: () => models.list(),
    modelDownload: ({ id }) => models.download(id),
    modelStop: ({ id }) => models.stop(id),
    modelRemove: ({ id }) => models.remove(id),
    imageRoutes: () => imageRoutes(needs),
    image({ request: given }, view) {
      const request = cleanImageRequest(given)
      const { runId, prompt, action } = request
      const { signal, end } = runs.track(view, runId)
      if (prompt) report(view, prompt, action)
      void runImage(
        request,
        needs,
        (event) => tell([view], aiCalls, 'onEvent', { runId, event }),
        signal,
      ).finally(end)
    },
    cancel: ({ runId }, view) => runs.cancel(view, runId),
  })
  return {
    stop() {
      models.end()
      runs.cancelAll()
    },
  }
}
