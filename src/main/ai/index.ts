import { homedir } from 'node:os'
import { join } from 'node:path'
import { aiCalls } from '../../shared/ai/calls.ts'
import type { AiError } from '../../shared/ai/errors.ts'
import type { ImageEvent } from '../../shared/ai/images.ts'
import type { AiEvent } from '../../shared/ai/runs.ts'
import type { AiSettingsView } from '../../shared/ai/settings.ts'
import { serve, tell } from '../calls.ts'
import type { DataFolder } from '../files.ts'
import type { Platform, View } from '../platform/types.ts'
import { Allowance, type AllowanceNeeds } from './allowance.ts'
import { helpLists } from './cli/help.ts'
import type { Programs } from './cli/one-shot.ts'
import { cleanImageRequest } from './images/request.ts'
import { imageRoutes } from './images/routes.ts'
import { clearLeftRuns, type ImageNeeds, runImage } from './images/run.ts'
import { openModels } from './models/index.ts'
import { aiRunRequest } from './runs/request.ts'
import { type Answerers, resolveRoute } from './runs/routes.ts'
import { type RunNeeds, runAi } from './runs/run.ts'
import { AiSettingsFile } from './settings.ts'
import { TrackedRuns } from './tracked.ts'

export interface AiNeeds {
  platform: Platform
  data: DataFolder
  /** Finds, starts and ends the user's own programs. */
  programs: Programs & { which(name: string): Promise<string | null> }
  /** The agents' programs and model servers that can respond. Chats use the same ones. */
  answerers: Answerers
  store: AllowanceNeeds['store']
  /** Returns the id of the signed-in user, or null. */
  account(): string | null
  /** Reports a prompt to the organisation that the page's file belongs to. */
  report(view: View, prompt: string, action: string): void
  /** Called when the user has turned AI off, so that agents in chats end as well. */
  turnedOff(): void
}

export interface Ai {
  /** Returns why an action may not run now, or null if it may. */
  refusal(action: string): Promise<AiError | null>
  stop(): void
}

/** Starts the service for AI outside chats: single questions to models, images, and models that run on this device. */
export function startAi(given: AiNeeds): Ai {
  const { platform, data, programs, answerers, store, account, report, turnedOff } = given
  const { channels } = platform
  const settings = new AiSettingsFile(data, platform.keys)
  const allowance = new Allowance({ settings: () => settings.read(), store, account })
  const unfollow = store.orgs.watch(({ type }) => {
    if (type === 'org.updated' || type === 'orgs.changed') allowance.forget()
  })
  const refusal = (action: string) => allowance.refusal(action)
  const runs = new TrackedRuns()
  const models = openModels(
    platform,
    (state) => tell(platform.views(), aiCalls, 'onModelState', state),
    process.env.MIRELO_MODELS,
  )
  const places = { home: homedir(), workDir: join(platform.app.paths.userData, 'ai', 'work') }
  clearLeftRuns(places).catch((error) => console.warn('[ai]', error))
  const needs: ImageNeeds = {
    ...places,
    settings: () => settings.read(),
    overLimit: refusal,
    imageKey: (provider) => settings.imageKey(provider),
    program: (name) => programs.which(name),
    spawn: programs.spawn,
    env: programs.env,
    geminiBaseUrl: process.env.MIRELO_GEMINI,
    openaiBaseUrl: process.env.MIRELO_OPENAI,
  }
  const runNeeds: RunNeeds = {
    ...places,
    programs,
    refusal,
    resolve: (action, asked) => resolveRoute(action, asked, settings.read(), answerers),
    takesSchema: ({ path }) => helpLists(path, '--json-schema', programs),
  }
  const follow = (view: View, runId: string) => {
    const { signal, end } = runs.track(view, runId)
    const emit = (event: AiEvent | ImageEvent) => tell([view], aiCalls, 'onEvent', { runId, event })
    return { signal, end, emit }
  }
  const told = (now: AiSettingsView) => {
    tell(platform.views(), aiCalls, 'onSettings', now)
    return now
  }
  serve(channels, aiCalls, {
    settings: () => settings.read(),
    setSettings({ patch }) {
      const now = told(settings.change(patch))
      if (!now.enabled) {
        runs.cancelAll()
        turnedOff()
      }
      return now
    },
    setImageKey: async ({ provider, key }) => told(await settings.setImageKey(provider, key)),
    models: () => models.list(),
    modelDownload: ({ id }) => models.download(id),
    modelStop: ({ id }) => models.stop(id),
    modelRemove: ({ id }) => models.remove(id),
    imageRoutes: () => imageRoutes(needs),
    run(given, view) {
      const request = aiRunRequest(given)
      const { runId, prompt, action } = request
      const { signal, end, emit } = follow(view, runId)
      report(view, prompt, action)
      void runAi(request, runNeeds, emit, signal).finally(end)
    },
    image({ request: given }, view) {
      const request = cleanImageRequest(given)
      const { runId, prompt, action } = request
      const { signal, end, emit } = follow(view, runId)
      if (prompt) report(view, prompt, action)
      void runImage(request, needs, emit, signal).finally(end)
    },
    cancel: ({ runId }, view) => runs.cancel(view, runId),
  })
  return {
    refusal,
    stop() {
      unfollow()
      models.end()
      runs.cancelAll()
    },
  }
}
