import { type AiUsageEntry, creditsFor } from '../../../../shared/ai/actions.ts'
import { AiRunError } from '../../../../shared/ai/errors.ts'
import type { AiRunUsage } from '../../../../shared/ai/images.ts'
import { type AiSettings, DEFAULT_AI_SETTINGS, monthlyCreditLimit } from '../../../../shared/ai/settings.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { dismissToast, showToast } from '../../../design/index.ts'
import { openSettings } from '../../../settings/state.ts'
import type { ToolEnv } from '../../agents/calls/tool-env.ts'
import { agentsOf } from '../../agents/index.ts'
import type { AiAction } from '../../agents/turns/turns.ts'
import { runAiRequest } from '../../ai/run-once.ts'
import type { AiTextAction } from '../../ai/service.ts'
import type { EditorController } from '../../controller/controller.ts'
import { Store } from '../../controller/store.ts'
import { assertAiActionAllowed } from '../../image-tools/app-hooks.ts'
import type { PromptPair } from './asking/prompts.ts'
import { type AiBackend, createDefaultBackend } from './backend.ts'
import { AiActionError, type AiFailure, toAiFailure } from './failures.ts'
import type { LayerImage } from './reading/layer-images.ts'
import { type AiActionsState, runningLabel } from './state.ts'
import type { WriteStep } from './writing/text-stream.ts'

/** Optional parts of a request to a model. */
interface RequestOptions {
  /** Called with the complete text received so far, each time more of it has arrived. */
  onText?: (raw: string) => void
  timeoutMs?: number
  images?: readonly LayerImage[]
}

export interface StartOptions {
  fromPanel?: boolean
}

/**
 * The least time between two calls of `onText`, in ms. Reading the whole answer again after each character would be too
 * slow.
 */
const READ_INTERVAL_MS = 60

/** The errors that the user can resolve in the settings. */
const ERRORS_FOR_SETTINGS: readonly string[] = [
  'no-provider',
  'signed-out',
  'no-model',
  'unsupported',
  'disabled',
]
export const isSolvedInSettings = ({ code }: Pick<AiFailure, 'code'>): boolean =>
  ERRORS_FOR_SETTINGS.includes(code)
/** Opens the AI settings, where the user can see the remaining credits and connect an AI service. */
export const openAiSettings = (): void => openSettings('ai')

const DEFAULT_SETTINGS: AiSettings = { ...DEFAULT_AI_SETTINGS, stopAtLimit: true }

/** Runs the AI actions of an open file, one at a time, and writes their results to the document. */
export class AiRunner {
  readonly state: Store<AiActionsState>
  /** What the user has typed into each form. It is kept until the menu is closed. */
  readonly typedTexts = new Map<string, string>()
  #abort: AbortController | null = null
  #whenEnded: Promise<void> = Promise.resolve()
  #settings: AiSettings | null = null
  /** Id of the last error message. */
  #toast = 0

  constructor(
    readonly ed: EditorController,
    private readonly backend: AiBackend = createDefaultBackend(),
  ) {
    const available = backend.api !== null
    this.state = new Store<AiActionsState>({
      available,
      enabled: available,
      unavailable: null,
      outOfCredits: null,
      hasProvider: null,
      form: null,
      run: null,
      error: null,
      banner: null,
      draft: null,
    })
  }

  get = (): AiActionsState => this.state.get()
  subscribe = (listener: () => void): (() => void) => this.state.subscribe(listener)

  async refreshAvailability(): Promise<void> {
    const { api, policy, balance } = this.backend
    if (!api) return this.state.set({ available: false, enabled: false })
    this.#settings = await api.settings().catch(() => null)
    const settings = this.#settings ?? DEFAULT_SETTINGS
    const rules = await policy().catch(() => ({ disabled: false, limit: null }))
    const unavailable = !settings.enabled ? 'turned-off' : rules.disabled ? 'org-disabled' : null
    const allowance = unavailable ? null : monthlyCreditLimit(settings, rules)
    const left = allowance === null ? null : await balance(allowance).catch(() => null)
    const outOfCredits = left && left.remaining <= 0 ? { resetsAt: left.resetsAt } : null
    this.state.set({ available: true, enabled: !unavailable, unavailable, outOfCredits })
  }

  // ---------------------------------------------------------------- running an action

  stop(): void {
    this.#abort?.abort()
  }

  /**
   * Stops the running action, and waits until its incomplete texts and names have been replaced with the original ones.
   */
  async end(): Promise<void> {
    this.stop()
    await this.#whenEnded
  }

  /**
   * Runs an action and returns its result. Returns null if another action is running, or if this one fails or is
   * cancelled. Errors are shown to the user.
   */
  async runAction<T>(
    action: AiTextAction,
    fromPanel: boolean,
    body: (signal: AbortSignal) => Promise<T>,
  ): Promise<T | null> {
    if (this.get().run) return null
    dismissToast(this.#toast)
    let ended = () => {}
    this.#whenEnded = new Promise((done) => {
      ended = done
    })
    const abort = new AbortController()
    this.#abort = abort
    const run = { id: crypto.randomUUID(), action, label: runningLabel(action), fromPanel }
    this.state.set({ run, error: null, banner: null })
    try {
      await this.#requireAllowed(action)
      abort.signal.throwIfAborted()
      const result = await body(abort.signal)
      this.state.set({ run: null })
      return result
    } catch (error) {
      const isStopped = abort.signal.aborted || this.ed.engine.destroyed
      this.state.set({ run: null })
      const failure = isStopped ? null : toAiFailure(action, error)
      if (failure) this.showFailure(failure, fromPanel)
      return null
    } finally {
      if (this.#abort === abort) this.#abort = null
      ended()
    }
  }

  /** Throws if the action isn't allowed now, before the user waits or pays for an answer. */
  async #requireAllowed(action: AiTextAction) {
    const { api } = this.backend
    if (!api) throw new AiActionError('no-provider', 'AI actions run in the desktop app.')
    if (this.ed.ui.get().viewOnly) throw new AiActionError('apply', 'The file is read-only.')
    if (!this.get().enabled) await this.refreshAvailability()
    if (!this.get().enabled) throw new AiActionError('disabled')
    await assertAiActionAllowed(action, { ...this.backend, api })
  }

  /** Shows an error: in the menu if the action was started there, otherwise as a short message. */
  showFailure(failure: AiFailure, fromPanel: boolean): void {
    const isOverLimit = failure.code === 'over-limit'
    if (isOverLimit) openAiSettings()
    if (fromPanel) return this.state.set({ error: failure })
    const label = isOverLimit ? t('AI balance') : isSolvedInSettings(failure) ? t('Settings › AI') : null
    this.#toast = showToast({
      kind: 'error',
      message: t(failure.message),
      ...(label && { action: { label, onAction: openAiSettings } }),
    })
  }

  showStage(label: string): void {
    const { run } = this.get()
    if (run) this.state.set({ run: { ...run, label } })
  }

  /** Sends a request to a model and returns the JSON of its answer. */
  async ask(
    action: AiTextAction,
    { system, prompt }: PromptPair,
    schema: object,
    signal: AbortSignal,
    { onText, timeoutMs, images = [] }: RequestOptions = {},
  ): Promise<unknown> {
    let usage: AiRunUsage | undefined
    let ok = false
    let raw = ''
    let readAt = 0
    let timer: ReturnType<typeof setTimeout> | undefined
    const readOn = () => {
      timer = undefined
      readAt = Date.now()
      onText?.(raw)
    }
    try {
      const request = {
        runId: crypto.randomUUID(),
        action,
        system,
        prompt,
        schema,
        ...(timeoutMs && { timeoutMs }),
        ...(images.length > 0 && { images: [...images] }),
      }
      const result = await runAiRequest(this.backend.api!, request, {
        signal,
        onEvent(event) {
          if (event.type === 'usage') usage = event.usage
          // the request is being repeated, so discard the text received so far
          else if (event.type === 'status') raw = ''
          else if (event.type === 'delta') {
            raw += event.text
            timer ??= setTimeout(readOn, Math.max(0, readAt + READ_INTERVAL_MS - Date.now()))
          }
        },
      })
      usage = result.usage ?? usage
      const answer = result.json ?? parseJsonAnswer(result.text)
      ok = true
      return answer
    } finally {
      clearTimeout(timer)
      this.#record(action, usage, ok)
    }
  }

  #record(action: AiTextAction, usage: AiRunUsage | undefined, ok: boolean) {
    const route = this.#settings?.actions[action] ?? this.#settings?.text
    const model = usage?.model ?? route?.model
    const credits = usage ? (usage.credits ?? creditsFor(action, usage)) : ok ? creditsFor(action) : 0
    const entry: AiUsageEntry = {
      action,
      credits,
      ok,
      images: 0,
      local: false,
      orgId: null,
      input: usage?.input ?? 0,
      output: usage?.output ?? 0,
      providerId: usage?.providerId ?? route?.providerId ?? 'auto',
      ...(model && { model }),
      fileKey: this.ed.source.fileKey ?? null,
    }
    this.backend.record(entry).catch(() => {})
  }

  /**
   * Writes to the document as one undo step of the user. Several writes with the same `action` are joined into one
   * step. `refs` are the layers that the action is about.
   */
  writeAsUser<T>(label: string, fn: (env: ToolEnv) => T, refs: readonly string[] = [], action?: AiAction): T {
    // by default, each tool creates a separate undo step; with this `write`, the changes of all tools become part of
    // the current step
    const env: ToolEnv = { ed: this.ed, write: (_label, write) => write() }
    return agentsOf(this.ed).turns.writeAction(label, () => fn(env), refs, action)
  }

  /**
   * Returns a function with which an action writes texts or names while the answer is still arriving. All its writes
   * form one undo step. Writes with `aside` restore original values and create no undo step.
   */
  createUndoStepWriter(label: string): WriteStep {
    const { turns } = agentsOf(this.ed)
    const action = turns.newAction()
    return (write, aside) =>
      aside ? turns.discardAction(label, write, action) : this.writeAsUser(label, write, [], action)
  }

  selectedOrTopLevelLayers(): string[] {
    const { engine, selection, store } = this.ed
    if (selection.length > 0) return [...selection]
    return (engine.readNode(store.page, { fields: [], childIds: true })?.childIds ?? []).toReversed()
  }
}

function parseJsonAnswer(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new AiRunError('bad-output', "The answer isn't JSON.")
  }
}
