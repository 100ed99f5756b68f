import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { creditsFor } from '../../../shared/ai/actions.ts'
import { AiError } from '../../../shared/ai/errors.ts'
import { type ImageEvent, type ImageRequest, selectImageRoute } from '../../../shared/ai/images.ts'
import type { AiRoute, AiSettings, ImageKeyProvider } from '../../../shared/ai/settings.ts'
import { createImageWithAntigravity, deleteProject } from './antigravity.ts'
import { createImageWithGemini } from './gemini.ts'
import { createImageWithGeminiCli } from './gemini-cli.ts'
import { createImageJob, type ImageAnswer, type ImageJob, megapixels } from './job.ts'
import { createImageWithOpenAi } from './openai.ts'
import type { ProgramOptions, Spawn } from './run-program.ts'

export interface ImageNeeds {
  settings(): AiSettings
  /** Returns why an action may not run now, for example because the credits are used up. Null if it may. */
  findActionError(action: string): Promise<AiError | null>
  imageKey(provider: ImageKeyProvider): Promise<string | null>
  /** Returns the path of one of the user's programs, or null if it isn't installed. */
  program(name: 'agy' | 'gemini'): Promise<string | null>
  spawn: Spawn
  env(): NodeJS.ProcessEnv
  /** The user's home folder. */
  home: string
  /** Folder in which a subfolder is created for each run. */
  workDir: string
  timeoutMs?: number
  fetch?: typeof fetch
  geminiBaseUrl?: string
  openaiBaseUrl?: string
}

const TIMEOUT_MS = 240_000

const folderName = (runId: string) =>
  `img-${runId.replace(/[^\w-]/g, '_').slice(0, 60)}-${Date.now().toString(36)}`

/**
 * Creates or edits an image. Never throws: everything is reported through `emit`, and the last event is always "done".
 */
export async function runImageAction(
  request: ImageRequest,
  services: ImageNeeds,
  emit: (event: ImageEvent) => void,
  signal: AbortSignal,
): Promise<void> {
  const stop = new AbortController()
  const follow = () => stop.abort(signal.reason)
  if (signal.aborted) follow()
  signal.addEventListener('abort', follow)
  const limit = services.timeoutMs ?? TIMEOUT_MS
  const timer = setTimeout(
    () => stop.abort(new AiError('timeout', `No picture in ${Math.round(limit / 1000)} s.`)),
    limit,
  )
  const folder = join(services.workDir, folderName(request.runId))
  const busy: Promise<void>[] = []
  try {
    const settings = services.settings()
    if (!settings.enabled) throw new AiError('disabled', 'AI is turned off in Settings › AI.')
    const refusal = await services.findActionError(request.action)
    if (refusal) throw refusal
    stop.signal.throwIfAborted()
    const route = selectImageRoute(settings, request)
    const job = createImageJob(request, route.model, stop.signal)
    const program = {
      spawn: services.spawn,
      env: services.env(),
      cwd: folder,
      home: services.home,
      uses: (ended: Promise<void>) => void busy.push(ended),
    }
    const answer = await createImageWithProvider(route, job, services, program, emit)
    // ignore an image that arrives after the run was cancelled or has timed out
    stop.signal.throwIfAborted()
    const { data, mime, width, height } = answer
    const model = answer.model ?? route.model
    emit({ type: 'image', data: Buffer.from(data).toString('base64'), mime, width, height })
    emit({
      type: 'usage',
      usage: {
        input: 0,
        output: 0,
        images: 1,
        credits: creditsFor(request.action, { model, megapixels: megapixels(answer) }),
        providerId: route.providerId,
        ...(model && { model }),
      },
    })
    emit({ type: 'done' })
  } catch (error) {
    const reason = stop.signal.aborted ? stop.signal.reason : error
    const failure = reason instanceof AiError ? reason : new AiError('network', (reason as Error).message)
    const left = failure.code === 'cancelled' || (signal.aborted && failure.code !== 'timeout')
    if (!left) emit({ type: 'error', code: failure.code, message: failure.message })
    emit(left ? { type: 'done', cancelled: true } : { type: 'done' })
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', follow)
    // wait for programs that are still ending, because they may write to the folder
    await Promise.all(busy)
    await rm(folder, { recursive: true, force: true }).catch((error) => console.warn('[ai]', error))
  }
}

/**
 * Deletes the folders of runs that were interrupted by the end of the application. Users' images would otherwise stay
 * there forever.
 */
export async function deleteInterruptedRuns({
  workDir,
  home,
}: Pick<ImageNeeds, 'workDir' | 'home'>): Promise<void> {
  for (const name of await readdir(workDir).catch(() => [])) {
    const folder = join(workDir, name)
    await deleteProject(home, folder)
    await rm(folder, { recursive: true, force: true })
  }
}

async function createImageWithProvider(
  { providerId }: AiRoute,
  job: ImageJob,
  services: ImageNeeds,
  programOptions: Omit<ProgramOptions, 'path'>,
  emit: (event: ImageEvent) => void,
): Promise<ImageAnswer> {
  const begin = (label: string) => emit({ type: 'status', text: `Asking ${label}…` })
  const missing = (message: string) => new AiError('no-provider', message)
  switch (providerId) {
    case 'antigravity': {
      const path = await services.program('agy')
      if (!path)
        throw missing(
          "Antigravity isn't installed on this computer. Set it up in Settings › Agents, or pick another image provider in Settings › AI.",
        )
      begin('Antigravity')
      return createImageWithAntigravity(job, { ...programOptions, path })
    }
    case 'gemini-cli': {
      const path = await services.program('gemini')
      if (!path)
        throw missing(
          "The Gemini CLI isn't installed on this computer. Install it with its nanobanana extension, or pick another image provider in Settings › AI.",
        )
      const key = await services.imageKey('gemini')
      begin('the Gemini CLI')
      return createImageWithGeminiCli(job, { ...programOptions, path, key })
    }
    case 'openai-images': {
      const key = await services.imageKey('openai')
      if (!key) throw missing('Add your OpenAI API key in Settings › AI.')
      begin('OpenAI')
      return createImageWithOpenAi(job, { key, fetch: services.fetch, baseUrl: services.openaiBaseUrl })
    }
    case 'gemini-images': {
      const key = await services.imageKey('gemini')
      if (!key) throw missing('Add your Gemini API key in Settings › AI.')
      begin('Gemini')
      return createImageWithGemini(job, { key, fetch: services.fetch, baseUrl: services.geminiBaseUrl })
    }
    default:
      throw new AiError(
        'unsupported',
        'Pick an image provider in Settings › AI: Antigravity, the Gemini CLI, OpenAI Images or the Gemini API.',
      )
  }
}
