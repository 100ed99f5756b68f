import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { creditsFor } from '../../../shared/ai/actions.ts'
import { AiError, createCancelledError } from '../../../shared/ai/errors.ts'
import type { AiRunUsage } from '../../../shared/ai/images.ts'
import type { AiEvent, AiRunRequest } from '../../../shared/ai/runs.ts'
import type { AiRoute } from '../../../shared/ai/settings.ts'
import { type OneShotAnswer, type ProgramControl, runCliOneShot } from '../cli/one-shot.ts'
import { runServerOneShot } from '../servers/one-shot.ts'
import { type CheckedResponse, extractAndValidateJson } from './check-response.ts'
import type { ResolvedRoute } from './routes.ts'

export interface RunNeeds {
  /** Returns why an action may not run now, or null if it may. */
  refusal(action: string): Promise<AiError | null>
  resolve(action: AiRunRequest['action'], asked?: AiRoute): Promise<ResolvedRoute>
  programs: ProgramControl
  /** Whether an agent's program accepts a JSON schema for its response. */
  takesSchema(route: ResolvedRoute & { kind: 'cli' }): Promise<boolean>
  /** Folder in which a subfolder is created for each run. */
  workDir: string
  home: string
  timeoutMs?: number
}

const TIMEOUT_MS = 180_000
const MOST_REPEATED = 12_000
/**
 * Maximum length of a response, in characters. Small models sometimes repeat themselves endlessly, which costs money
 * too.
 */
const MAX_RESPONSE_LENGTH = 200_000

interface Totals {
  input: number
  output: number
}

export function createUsage(
  action: string,
  { input, output }: Totals,
  model: string | undefined,
  providerId: string,
): AiRunUsage {
  const credits = creditsFor(action, { input, output, model })
  return { input, output, credits, providerId, ...(model && { model }) }
}

/**
 * Asks a model a single question. If the response doesn't match the schema, the model is asked once to correct it.
 * Never throws: everything is reported through `emit`.
 */
export async function askModel(
  request: AiRunRequest,
  services: RunNeeds,
  emit: (event: AiEvent) => void,
  signal: AbortSignal,
): Promise<void> {
  const { action, schema, prompt } = request
  const totals: Totals = { input: 0, output: 0 }
  let [model, providerId]: (string | undefined)[] = []
  const usage = () => emit({ type: 'usage', usage: createUsage(action, totals, model, providerId!) })
  try {
    const refusal = await services.refusal(action)
    if (refusal) throw refusal
    const route = await services.resolve(action, request.route)
    providerId = route.providerId
    const schemaFlag = route.kind === 'cli' && schema !== undefined && (await services.takesSchema(route))
    if (signal.aborted) throw createCancelledError()
    emit({ type: 'status', text: `Asking ${route.kind === 'cli' ? route.spec.label : route.label}…` })
    const ask = async (words: string): Promise<OneShotAnswer & CheckedResponse> => {
      const answer = await askProviderOnce(
        route,
        { ...request, prompt: words },
        services,
        schemaFlag,
        emit,
        signal,
      )
      totals.input += answer.usage.input
      totals.output += answer.usage.output
      model ??= answer.model ?? route.model
      return { ...answer, ...extractAndValidateJson(answer.text, schema, answer.json) }
    }
    let answer = await ask(prompt)
    if (answer.errors.length > 0) {
      emit({ type: 'status', text: 'Fixing the answer…' })
      answer = await ask(createRepairPrompt(prompt, answer, schema!))
    }
    if (answer.errors.length > 0) {
      const problems = answer.errors.slice(0, 3).join('; ')
      throw new AiError('bad-output', `The answer didn't match what this action needs (${problems}).`)
    }
    usage()
    const { text, json } = answer
    emit({ type: 'result', text, ...(json !== undefined && { json }) })
    emit({ type: 'done' })
  } catch (error) {
    // report the used tokens also after an error
    if (totals.input + totals.output > 0) usage()
    const known = error instanceof AiError ? error : null
    if (known?.code === 'cancelled' || (signal.aborted && !known))
      return emit({ type: 'done', cancelled: true })
    emit({ type: 'error', code: known?.code ?? 'network', message: (error as Error).message })
    emit({ type: 'done' })
  }
}

const createRepairPrompt = (
  prompt: string,
  { text, errors }: OneShotAnswer & CheckedResponse,
  schema: object,
): string =>
  [
    ...[prompt, '', 'Your previous answer:', text.slice(0, MOST_REPEATED), ''],
    `It doesn't match the required JSON schema: ${errors.slice(0, 10).join('; ')}.`,
    'Answer again with only the corrected JSON object, matching this schema:',
    JSON.stringify(schema),
  ].join('\n')

/** Sends one question to a provider. The time limit applies to this question only, not to the whole run. */
async function askProviderOnce(
  route: ResolvedRoute,
  request: AiRunRequest,
  services: RunNeeds,
  supportsSchemaFlag: boolean,
  emit: (event: AiEvent) => void,
  signal: AbortSignal,
): Promise<OneShotAnswer> {
  const stop = new AbortController()
  const follow = () => stop.abort(signal.reason)
  if (signal.aborted) follow()
  signal.addEventListener('abort', follow)
  const limit = Math.min(services.timeoutMs ?? TIMEOUT_MS, request.timeoutMs ?? Number.POSITIVE_INFINITY)
  const timer = setTimeout(
    () => stop.abort(new AiError('timeout', `No answer in ${Math.round(limit / 1000)} s.`)),
    limit,
  )
  let said = 0
  const onDelta = (text: string) => {
    said += text.length
    if (said > MAX_RESPONSE_LENGTH) stop.abort(new AiError('bad-output', 'The answer had no end.'))
    if (!stop.signal.aborted) emit({ type: 'delta', text })
  }
  const { system, prompt, schema, images, maxOutputTokens, runId } = request
  try {
    if (route.kind === 'server')
      return await runServerOneShot({
        ...route,
        system,
        prompt,
        schema,
        images,
        maxOutputTokens,
        signal: stop.signal,
        onDelta,
      })
    const name = `${runId.replace(/[^\w-]/g, '_').slice(0, 60)}-${Date.now().toString(36)}`
    const cwd = join(services.workDir, name)
    const { model, effort, spec, path } = route
    return await withTemporaryFolder(cwd, async (uses) => {
      const pictures = (images ?? []).map(({ name: called = 'image.png', data }, i) => ({
        name: called,
        data,
        path: `image-${i + 1}.png`,
      }))
      for (const picture of pictures)
        await writeFile(join(cwd, picture.path), Buffer.from(picture.data, 'base64'), { mode: 0o600 })
      return runCliOneShot({
        spec,
        path,
        programs: services.programs,
        signal: stop.signal,
        onDelta,
        uses,
        input: {
          system,
          prompt,
          model,
          effort,
          cwd,
          home: services.home,
          ...(supportsSchemaFlag && { schema }),
          ...(pictures.length > 0 && { images: pictures }),
        },
      })
    })
  } catch (error) {
    throw stop.signal.reason instanceof AiError ? stop.signal.reason : error
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', follow)
  }
}

/** Runs the work in a new folder. The folder is deleted when all programs that use it have ended. */
async function withTemporaryFolder<T>(
  folder: string,
  work: (uses: (ended: Promise<unknown>) => void) => Promise<T>,
): Promise<T> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const busy: Promise<unknown>[] = []
  try {
    return await work((ended) => void busy.push(ended))
  } finally {
    void Promise.allSettled(busy)
      .then(() => rm(folder, { recursive: true, force: true }))
      .catch((error) => console.warn('[ai]', error))
  }
}
