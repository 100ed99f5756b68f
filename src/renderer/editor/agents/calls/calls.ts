import {
  errorResult,
  type PageToolCall,
  type ToolFile,
  type ToolResult,
} from '../../../../shared/agents/tool-call.ts'
import type { Box } from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import { applySelection, isMidEdit } from '../../controller/select.ts'
import { nextTask } from '../../session/idle.ts'
import type { AgentActor } from '../presence/presence.ts'
import type { AgentTurns } from '../turns/turns.ts'
import { KnownTexts, type ToolEnv } from './env.ts'

type Args = Record<string, unknown>

/** A call that is older waited for the page. */
const LATE_MS = 50

/** Whoever was silent for longer may be another by now, or has lost what was read. */
const FORGOTTEN_MS = 3600_000
/** The texts of one caller that are remembered. */
const MOST_TEXTS = 200

/** What the service around the calls knows of them, and hears. */
export interface CallsHost {
  /** Who calls, as people see it. */
  actorOf(call: PageToolCall): AgentActor
  /** A call ended: the layers that it was about. */
  activity(actor: AgentActor, touched: readonly string[]): void
  /** Files of a call that is being answered. */
  saveFiles(reqId: number, files: readonly ToolFile[]): Promise<string>
  /** The place that waits for a turn's picture. */
  reserve(turnId: string, args: Args): { args: Args; box?: Box; end(placed: ToolResult | null): void } | null
}

/** Where the person was when an answer began. */
interface TurnStart {
  page: string
  selection: readonly string[]
  select?: readonly string[]
}

/** Answers agents' calls in the open file. What runs the tools is loaded with the first of them. */
export class ToolCalls {
  readonly #starts = new Map<string, TurnStart>()
  readonly #outsidePages = new Map<string, string>()
  /** The long texts that an answer, or somebody's own agent, read to their end. */
  readonly #knownTexts = new Map<string, { texts: KnownTexts; at: number }>()
  readonly #touched = new Map<string, Set<string>>()
  /** Kept: an import that was made before still looks for all its files again, which takes longer than most tools. */
  #tools: typeof import('./run-tool.ts') | null = null

  constructor(
    private readonly ed: EditorController,
    private readonly turns: AgentTurns,
    private readonly host: CallsHost,
  ) {}

  async answer(call: PageToolCall, signal?: AbortSignal): Promise<ToolResult> {
    const { turnId, name } = call
    const env: ToolEnv = {
      ...this.env(call, signal),
      saveFiles: (files) => this.host.saveFiles(call.reqId, files),
    }
    // in the order of the calls, whichever of them has to load the tools
    const place = turnId && name === 'place_image' ? this.host.reserve(turnId, call.args) : null
    const { args = call.args, box } = place ?? {}
    let result: ToolResult = errorResult('The call was given up.')
    const { runWhenIdle, touchedNodes } = (this.#tools ??= await import('./run-tool.ts'))
    // a page that was busy finds a call and its end together, and whoever gave up has perhaps asked anew
    if (Date.now() - (call.at ?? 0) > LATE_MS) await nextTask()
    try {
      result = await runWhenIdle(env, () => this.turns.idle(), name, args, { box, signal })
    } finally {
      place?.end(result.isError ? null : result)
    }
    if (turnId) for (const id of result.touched ?? []) this.#touchedBy(turnId).add(id)
    if (!this.ed.engine.destroyed)
      this.host.activity(this.host.actorOf(call), touchedNodes(name, args, result))
    return result
  }

  #touchedBy(turnId: string): Set<string> {
    const touched = this.#touched.get(turnId) ?? new Set()
    this.#touched.set(turnId, touched)
    return touched
  }

  #textsOf(caller: string): KnownTexts {
    const at = Date.now()
    for (const [name, known] of this.#knownTexts)
      if (at - known.at > FORGOTTEN_MS) this.#knownTexts.delete(name)
    const texts = this.#knownTexts.get(caller)?.texts ?? new KnownTexts()
    this.#knownTexts.set(caller, { texts, at })
    for (const text of texts) if (texts.size > MOST_TEXTS) texts.delete(text)
    return texts
  }

  /** What the tools of a call work with. */
  env({ turnId, client }: Pick<PageToolCall, 'turnId' | 'client'>, signal?: AbortSignal): ToolEnv {
    const { ed, turns } = this
    if (turnId && !this.#starts.has(turnId))
      this.#starts.set(turnId, { page: ed.store.page, selection: [...ed.store.selection.refs] })
    const page = () => {
      const own = turnId ? turns.get(turnId)?.page : this.#outsidePages.get(client)
      // it may have been deleted since
      return own && ed.store.pages.some(({ guid }) => guid === own) ? own : null
    }
    return {
      ed,
      knownTexts: this.#textsOf(turnId ?? client),
      write: (_label, fn, refs) => turns.write(turnId, client, fn, { refs, page: page(), signal }),
      page,
      setPage: (chosen) => {
        if (turnId) turns.start(turnId, client).page = chosen
        else this.#outsidePages.set(client, chosen)
      },
      ...(turnId && {
        isOneStep: true,
        requestSelection: (refs: readonly string[]) => {
          const start = this.#starts.get(turnId)
          if (start) start.select = refs
        },
      }),
    }
  }

  /** An answer is over that nobody watched: the layers that it touched. */
  forget(turnId: string): string[] {
    const touched = this.#touched.get(turnId) ?? []
    this.#starts.delete(turnId)
    this.#touched.delete(turnId)
    this.#knownTexts.delete(turnId)
    return [...touched]
  }

  /** An answer is over: how many layers it touched. What it wanted selected is, unless the person moved on. */
  end(turnId: string): number {
    const start = this.#starts.get(turnId)
    const count = this.forget(turnId).length
    const { engine, store } = this.ed
    if (!start?.select || engine.destroyed || !engine.idle() || isMidEdit(this.ed)) return count
    const { refs } = store.selection
    const stayed =
      store.page === start.page &&
      refs.length === start.selection.length &&
      refs.every((ref, i) => ref === start.selection[i])
    if (stayed) applySelection(this.ed, start.select, true)
    return count
  }
}
