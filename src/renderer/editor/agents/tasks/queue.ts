import type { StudioTask } from '../../../../shared/agents/chats.ts'
import { t } from '../../../../shared/i18n/index.ts'

/** Runs the tasks of agents and image models. A task starts when the tasks that it depends on are done. */

export interface TaskOutcome {
  summary?: string
  nodeIds?: readonly string[]
  credits?: number
}
/** Additional data about a task: how to run it again, which agent works on it, and its response so far. */
export type TaskDetails = Partial<Pick<StudioTask, 'prompt' | 'post' | 'again' | 'worker' | 'route'>>
export type TaskRun = (signal: AbortSignal, task: StudioTask) => Promise<TaskOutcome>

/** How many images are generated at the same time. */
export const IMAGE_TASKS_AT_ONCE = 2

export interface QueueOptions {
  /** How many agents, and how many image tasks, may run at the same time. */
  limits(): { agent: number; image: number }
  onChange(task: StudioTask): void
  now?(): number
}

interface Entry {
  task: StudioTask
  run: TaskRun | null
  ended: Promise<StudioTask>
  settle(task: StudioTask): void
  abort: AbortController | null
}

export const hasEnded = ({ state }: Pick<StudioTask, 'state'>): boolean =>
  state === 'done' || state === 'failed' || state === 'stopped'

export class TaskQueue {
  readonly #entries = new Map<string, Entry>()
  readonly #options: QueueOptions

  constructor(options: QueueOptions) {
    this.#options = options
  }

  #now = () => (this.#options.now ?? Date.now)()

  #enter(task: StudioTask, run: TaskRun | null): Entry {
    let settle: Entry['settle'] = () => {}
    const ended = new Promise<StudioTask>((resolve) => {
      settle = resolve
    })
    const entry: Entry = { task, run, ended, settle, abort: null }
    this.#entries.set(task.id, entry)
    return entry
  }

  add(task: Omit<StudioTask, 'state'>, run: TaskRun): StudioTask {
    const entry = this.#enter({ ...task, state: 'queued', dependsOn: [...(task.dependsOn ?? [])] }, run)
    const queued = entry.task
    this.#options.onChange(queued)
    this.startReadyTasks()
    return queued
  }

  /**
   * Adds the tasks from an earlier session. Unfinished ones count as stopped, because no agent works on them anymore.
   */
  restore(tasks: readonly StudioTask[]): void {
    for (const task of tasks) {
      if (this.#entries.has(task.id)) continue
      const entry = this.#enter(task, null)
      if (hasEnded(task)) entry.settle(task)
      else this.#changeTask(entry, { state: 'stopped', endedAt: task.endedAt ?? this.#now() })
    }
  }

  get = (id: string): StudioTask | undefined => this.#entries.get(id)?.task
  list = (filter: (task: StudioTask) => boolean = () => true): StudioTask[] =>
    [...this.#entries.values()].map(({ task }) => task).filter(filter)

  whenEnded(id: string): Promise<StudioTask> {
    return this.#entries.get(id)?.ended ?? Promise.reject(new Error(`No task ${id}`))
  }

  /**
   * Changes a task. When the task ends, everything that waits for it receives its final state, so the state must not
   * change afterwards.
   */
  #changeTask(entry: Entry, patch: Partial<StudioTask>) {
    entry.task = { ...entry.task, ...patch }
    this.#options.onChange(entry.task)
    if (hasEnded(entry.task)) entry.settle(entry.task)
  }

  /** Adds data to a task's record. Unlike its state, this may still change after the task has ended. */
  addDetails(id: string, details: TaskDetails): void {
    const entry = this.#entries.get(id)
    if (!entry) return
    entry.task = { ...entry.task, ...details }
    this.#options.onChange(entry.task)
  }

  /** Starts all tasks that can run now. Call this after the limits have changed, too. */
  startReadyTasks(): void {
    // Repeat this until no more tasks fail, because a failed task also fails all tasks that depend on it.
    while (this.#pass());
  }

  #pass(): boolean {
    let failed = false
    for (const entry of this.#entries.values()) {
      const { task } = entry
      if (task.state !== 'queued') continue
      const needed = (task.dependsOn ?? []).map((id) => ({ id, task: this.get(id) }))
      const broken = needed.find((each) => !each.task || ['failed', 'stopped'].includes(each.task.state))
      if (broken) {
        const { title = '', state } = broken.task ?? {}
        const error = !broken.task
          ? `It depends on a task that doesn't exist (${broken.id}).`
          : state === 'stopped'
            ? t('“{title}” was stopped.', { title })
            : t('“{title}” failed.', { title })
        this.#changeTask(entry, { state: 'failed', error, endedAt: this.#now() })
        failed = true
      } else if (needed.every((each) => each.task?.state === 'done') && this.#isBelowLimit(task))
        void this.#start(entry)
    }
    return failed
  }

  /** Whether another task of this kind may run now. Reviews only wait for other tasks, so they aren't limited. */
  #isBelowLimit({ kind }: StudioTask): boolean {
    if (kind === 'review') return true
    const running = this.list((task) => task.kind === kind && task.state === 'running').length
    return running < Math.max(1, this.#options.limits()[kind])
  }

  async #start(entry: Entry): Promise<void> {
    const abort = new AbortController()
    entry.abort = abort
    this.#changeTask(entry, { state: 'running', startedAt: this.#now() })
    const isRunning = () => entry.task.state === 'running'
    try {
      // Wait for a microtask, so that a task that is stopped immediately never starts.
      await Promise.resolve()
      if (!isRunning() || !entry.run) return
      const { summary, nodeIds, credits } = await entry.run(abort.signal, entry.task)
      if (isRunning())
        this.#changeTask(entry, {
          state: 'done',
          endedAt: this.#now(),
          ...(summary !== undefined && { summary }),
          ...(nodeIds && { nodeIds }),
          ...(credits !== undefined && { credits }),
        })
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      const end = abort.signal.aborted
        ? ({ state: 'stopped' } as const)
        : ({ state: 'failed', error: message } as const)
      if (isRunning()) this.#changeTask(entry, { ...end, endedAt: this.#now() })
    } finally {
      entry.abort = null
      // Free the memory, because the function may hold images.
      entry.run = null
      this.startReadyTasks()
    }
  }

  #stopEntry(entry: Entry | undefined): boolean {
    if (!entry || hasEnded(entry.task)) return false
    this.#changeTask(entry, { state: 'stopped', endedAt: this.#now() })
    entry.abort?.abort()
    return true
  }

  stop(id: string): void {
    if (this.#stopEntry(this.#entries.get(id))) this.startReadyTasks()
  }

  stopWhere(test: (task: StudioTask) => boolean): void {
    const halted = [...this.#entries.values()].filter((entry) => test(entry.task) && this.#stopEntry(entry))
    if (halted.length > 0) this.startReadyTasks()
  }

  /**
   * Waits until the tasks have ended, but no longer than `timeoutMs`. Returns their current state; unknown ids are left
   * out.
   */
  async waitFor(ids: readonly string[], timeoutMs: number, signal?: AbortSignal): Promise<StudioTask[]> {
    const entries = ids.flatMap((id) => this.#entries.get(id) ?? [])
    let give = () => {}
    const over = new Promise<void>((resolve) => {
      give = resolve
    })
    const timer = setTimeout(give, Math.max(0, timeoutMs))
    signal?.addEventListener('abort', give, { once: true })
    if (signal?.aborted) give()
    await Promise.race([Promise.all(entries.map(({ ended }) => ended)), over])
    clearTimeout(timer)
    signal?.removeEventListener('abort', give)
    return entries.map(({ task }) => task)
  }
}
