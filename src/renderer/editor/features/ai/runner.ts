import { type AiUsageEntry, creditsFor } from '../../../../shared/ai/actions.ts'
import { AiRunError } from '../../../../shared/ai/errors.ts'
import type { AiRunUsage } from '../../../../shared/ai/images.ts'
import { type AiSettings, allowanceOf, DEFAULT_AI_SETTINGS } from '../../../../shared/ai/settings.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { dismissToast, showToast } from '../../../design/index.ts'
import { openSettings } from '../../../settings/state.ts'
import type { ToolEnv } from '../../agents/calls/env.ts'
import { agentsOf } from '../../agents/index.ts'
import type { Action } from '../../agents/turns/turns.ts'
import { runOnce } from '../../ai/run-once.ts'
import type { AiTextAction } from '../../ai/service.ts'
import type { EditorController } from '../../controller/controller.ts'
import { Store } from '../../controller/store.ts'
import { checkCredits } from '../../image-tools/hooks.ts'
import type { PromptPair } from './asking/prompts.ts'
import { type AiBackend, defaultBackend } from './backend.ts'
import { AiActionError, type AiFailure, failureOf } from './failures.ts'
import type { Picture } from './reading/pictures.ts'
import { type AiActionsState, runningLabel } from './state.ts'
import type { WriteStep } from './writing/text-stream.ts'

/** What a question may have besides its words. */
interface AskOptions {
  /** Hears all that was said so far, each time there is more. */
  onText?: (raw: string) => void
  timeoutMs?: number
  images?: readonly Picture[]
}

export interface Started {
  fromPanel?: boolean
}

/** An answer that comes letter by letter isn't read anew for each, in ms. */
const READ_EVERY_MS = 60

/** These have an answer in the settings. */
const FOR_SETTINGS: readonly string[] = ['no-provider', 'signed-out', 'no-model', 'unsupported', 'disabled']
export const isForSettings = ({ code }: Pick<AiFailure, 'code'>): boolean => FOR_SETTINGS.includes(code)
/** The month's credits stand there, and who answers. */
export const openAiSettings = (): void => openSettings('ai')

const NOTHING_KNOWN: AiSettings = { ...DEFAULT_AI_SETTINGS, stopAtLimit: true }

/** Runs what is asked of AI in an open file, one thing at a time, and writes what comes of it. */
export class AiRunner {
  readonly state: Store<AiActionsState>
  /** What was typed into the forms, as long as the menu is open. */
  readonly typed = new Map<string, string>()
  #abort: AbortController | null = null
  #ended: Promise<void> = Promise.resolve()
  #settings: AiSettings | null = null
  /** What went wrong last. */
  #toast = 0

  constructor(
    readonly ed: EditorController,
    private readonly backend: AiBackend = defaultBackend(),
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

  async refresh(): Promise<void> {
    const { api, policy, balance } = this.backend
    if (!api) return this.state.set({ available: false, enabled: false })
    this.#settings = await api.settings().catch(() => null)
    const settings = this.#settings ?? NOTHING_KNOWN
    const rules = await policy().catch(() => ({ disabled: false, limit: null }))
    const unavailable = !settings.enabled ? 'turned-off' : rules.disabled ? 'org-disabled' : null
    const allowance = unavailable ? null : allowanceOf(settings, rules)
    const left = allowance === null ? null : await balance(allowance).catch(() => null)
    const outOfCredits = left && left.remaining <= 0 ? { resetsAt: left.resetsAt } : null
    this.state.set({ available: true, enabled: !unavailable, unavailable, outOfCredits })
  }

  // ---------------------------------------------------------------- running

  stop(): void {
    this.#abort?.abort()
  }

  /** Stops what runs, and waits until its texts and names are put back. */
  async end(): Promise<void> {
    this.stop()
    await this.#ended
  }

  /** Null when another action runs, when this one failed, and when it was stopped. */
  async execute<T>(
    action: AiTextAction,
    fromPanel: boolean,
    body: (signal: AbortSignal) => Promise<T>,
  ): Promise<T | null> {
    if (this.get().run) return null
    dismissToast(this.#toast)
    let ended = () => {}
    this.#ended = new Promise((done) => {
      ended = done
    })
    const abort = new AbortController()
    this.#abort = abort
    const run = { id: crypto.randomUUID(), action, label: runningLabel(action), fromPanel }
    this.state.set({ run, error: null, banner: null })
    try {
      await this.#mayRun(action)
      abort.signal.throwIfAborted()
      const result = await body(abort.signal)
      this.state.set({ run: null })
      return result
    } catch (error) {
      const isStopped = abort.signal.aborted || this.ed.engine.destroyed
      this.state.set({ run: null })
      const failure = isStopped ? null : failureOf(action, error)
      if (failure) this.fail(failure, fromPanel)
      return null
    } finally {
      if (this.#abort === abort) this.#abort = null
      ended()
    }
  }

  /** Nobody should wait or pay for what is refused in the end. */
  async #mayRun(action: AiTextAction) {
    const { api } = this.backend
    if (!api) throw new AiActionError('no-provider', 'AI actions run in the desktop app.')
    if (this.ed.ui.get().viewOnly) throw new AiActionError('apply', 'The file is read-only.')
    if (!this.get().enabled) await this.refresh()
    if (!this.get().enabled) throw new AiActionError('disabled')
    await checkCredits(action, { ...this.backend, api })
  }

  /** Says what went wrong: in the menu when it was asked for there, else in passing. */
  fail(failure: AiFailure, fromPanel: boolean): void {
    const isOverLimit = failure.code === 'over-limit'
    if (isOverLimit) openAiSettings()
    if (fromPanel) return this.state.set({ error: failure })
    const label = isOverLimit ? t('AI balance') : isForSettings(failure) ? t('Settings › AI') : null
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

  /** One question to a model; answers the JSON that it gave. */
  async ask(
    action: AiTextAction,
    { system, prompt }: PromptPair,
    schema: object,
    signal: AbortSignal,
    { onText, timeoutMs, images = [] }: AskOptions = {},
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
      const result = await runOnce(this.backend.api!, request, {
        signal,
        onEvent(event) {
          if (event.type === 'usage') usage = event.usage
          // a new attempt says everything again
          else if (event.type === 'status') raw = ''
          else if (event.type === 'delta') {
            raw += event.text
            timer ??= setTimeout(readOn, Math.max(0, readAt + READ_EVERY_MS - Date.now()))
          }
        },
      })
      usage = result.usage ?? usage
      const answer = result.json ?? parsed(result.text)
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

  /** One step of the person's own; `action`: of several writes. `refs`: the layers that it is about. */
  apply<T>(label: string, fn: (env: ToolEnv) => T, refs: readonly string[] = [], action?: Action): T {
    // what is called within may open steps of its own: they are this one
    const env: ToolEnv = { ed: this.ed, write: (_label, write) => write() }
    return agentsOf(this.ed).turns.writeAction(label, () => fn(env), refs, action)
  }

  /** How texts and names are written while they come. */
  stepsOf(label: string): WriteStep {
    const { turns } = agentsOf(this.ed)
    const action = turns.newAction()
    return (write, aside) =>
      aside ? turns.putBack(label, write, action) : this.apply(label, write, [], action)
  }

  selectionOrPage(): string[] {
    const { engine, selection, store } = this.ed
    if (selection.length > 0) return [...selection]
    return (engine.readNode(store.page, { fields: [], childIds: true })?.childIds ?? []).toReversed()
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new AiRunError('bad-output', "The answer isn't JSON.")
  }
}
