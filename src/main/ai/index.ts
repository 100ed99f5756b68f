import { homedir } from 'node:os'
import { join } from 'node:path'
import { aiCalls } from '../../shared/ai/calls.ts'
import type { AiError } from '../../shared/ai/errors.ts'
import type { ImageEvent } from '../../shared/ai/images.ts'
import type { AiEvent } from '../../shared/ai/runs.ts'
import type { AiSettingsView } from '../../shared/ai/settings.ts'
import { registerCallHandlers, sendEventToPages } from '../calls.ts'
import type { DataFolder } from '../data-folder.ts'
import type { Platform, View } from '../platform/types.ts'
import { Allowance, type AllowanceNeeds } from './allowance.ts'
import type { ProgramControl } from './cli/one-shot.ts'
import { helpMentions } from './cli/program-help.ts'
import { parseImageRequest } from './images/request.ts'
import { listImageProviders } from './images/routes.ts'
import { deleteInterruptedRuns, type ImageNeeds, runImageAction } from './images/run.ts'
import { openModelStore } from './models/index.ts'
import { parseAiRunRequest } from './runs/request.ts'
import { type ProviderInfoSource, resolveProviderAndModel } from './runs/routes.ts'
import { askModel, type RunNeeds } from './runs/run.ts'
import { AiSettingsFile } from './settings-file.ts'
import { TrackedRuns } from './tracked-runs.ts'

export interface AiNeeds {
  platform: Platform
  data: DataFolder
  /** Finds, starts and ends the user's own programs. */
  programs: ProgramControl & { which(name: string): Promise<string | null> }
  /** The agents' programs and model servers that can respond. Chats use the same ones. */
  answerers: ProviderInfoSource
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
export function startAi(services: AiNeeds): Ai {
  const { platform, data, programs, answerers, store, account, report, turnedOff } = services
  const { channels } = platform
  const settings = new AiSettingsFile(data, platform.keys)
  const allowance = new Allowance({ settings: () => settings.read(), store, account })
  const unfollow = store.orgs.watch(({ type }) => {
    if (type === 'org.updated' || type === 'orgs.changed') allowance.clearPolicy()
  })
  const refusal = (action: string) => allowance.findActionError(action)
  const runs = new TrackedRuns()
  const models = openModelStore(
    platform,
    (state) => sendEventToPages(platform.views(), aiCalls, 'onModelState', state),
    process.env.MIRELO_MODELS,
  )
  const places = { home: homedir(), workDir: join(platform.app.paths.userData, 'ai', 'work') }
  deleteInterruptedRuns(places).catch((error) => console.warn('[ai]', error))
  const needs: ImageNeeds = {
    ...places,
    settings: () => settings.read(),
    findActionError: refusal,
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
    resolve: (action, asked) => resolveProviderAndModel(action, asked, settings.read(), answerers),
    takesSchema: ({ path }) => helpMentions(path, '--json-schema', programs),
  }
  const follow = (view: View, runId: string) => {
    const { signal, end } = runs.register(view, runId)
    const emit = (event: AiEvent | ImageEvent) =>
      sendEventToPages([view], aiCalls, 'onEvent', { runId, event })
    return { signal, end, emit }
  }
  const told = (now: AiSettingsView) => {
    sendEventToPages(platform.views(), aiCalls, 'onSettings', now)
    return now
  }
  registerCallHandlers(channels, aiCalls, {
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
    modelStop: ({ id }) => models.cancelDownload(id),
    modelRemove: ({ id }) => models.remove(id),
    imageRoutes: () => listImageProviders(needs),
    run(given, view) {
      const request = parseAiRunRequest(given)
      const { runId, prompt, action } = request
      const { signal, end, emit } = follow(view, runId)
      report(view, prompt, action)
      void askModel(request, runNeeds, emit, signal).finally(end)
    },
    image({ request: given }, view) {
      const request = parseImageRequest(given)
      const { runId, prompt, action } = request
      const { signal, end, emit } = follow(view, runId)
      if (prompt) report(view, prompt, action)
      void runImageAction(request, needs, emit, signal).finally(end)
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
