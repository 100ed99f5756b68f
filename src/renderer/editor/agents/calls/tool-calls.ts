import {
  createErrorResult,
  type PageToolCall,
  type ToolFile,
  type ToolResult,
} from '../../../../shared/agents/tool-call.ts'
import type { Box } from '../../../../shared/geometry/matrix.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isEditingContent, selectOnTheirPage } from '../../controller/select.ts'
import { nextTask } from '../../session/scheduling.ts'
import type { AgentActor } from '../presence/presence.ts'
import type { AgentTurns } from '../turns/turns.ts'
import { KnownTexts, type ToolEnv } from './tool-env.ts'

type Args = Record<string, unknown>

/** If a tool call arrives later than this, in ms, the page was busy. */
const BUSY_PAGE_MS = 50

/**
 * How long to remember which texts an agent outside the application has read, in ms after its last tool call. After
 * that, the agent may have been replaced by another one or may have forgotten the texts.
 */
const OUTSIDE_AGENT_IDLE_MS = 3600_000
/** For how many long texts to remember that an agent has read them. */
const MAX_KNOWN_TEXTS = 200

/** What `ToolCalls` needs from the service that owns it. */
export interface CallsHost {
  /** Returns the agent that makes a call, with the name that the user sees. */
  actorOf(call: PageToolCall): AgentActor
  /** Called when a tool call has ended, with the layers that it was about. */
  activity(actor: AgentActor, touched: readonly string[]): void
  /** Saves the files that a running tool call has created. Returns a text that tells the agent where they are. */
  saveFiles(reqId: number, files: readonly ToolFile[]): Promise<string>
  /**
   * Reserves the placeholder on the canvas for an image that an agent is about to place. Returns the tool's arguments
   * with the placeholder's position. Call `end` afterwards, with null if no image was placed.
   */
  reservePlaceholder(
    turnId: string,
    args: Args,
  ): { args: Args; box?: Box; end(placed: ToolResult | null): void } | null
}

/**
 * The user's page and selection at the start of a response, and the layers that the agent wants to select at its end.
 */
interface TurnStart {
  page: string
  selection: readonly string[]
  select?: readonly string[]
}

/** Runs the tool calls of agents in the open file. The code of the tools is loaded with the first call. */
export class ToolCalls {
  readonly #starts = new Map<string, TurnStart>()
  readonly #outsidePages = new Map<string, string>()
  /**
   * The long texts that each agent has read to the end, by the id of the response, or by the agent's name if it runs
   * outside the application.
   */
  readonly #knownTexts = new Map<string, { texts: KnownTexts; at: number }>()
  readonly #touched = new Map<string, Set<string>>()
  /**
   * The module that runs the tools, once it is loaded. Importing it again for each call would check all its files
   * again, which takes longer than most tools.
   */
  #tools: typeof import('./run-tool.ts') | null = null

  constructor(
    private readonly ed: EditorController,
    private readonly turns: AgentTurns,
    private readonly host: CallsHost,
  ) {}

  async runToolCall(call: PageToolCall, signal?: AbortSignal): Promise<ToolResult> {
    const { turnId, name } = call
    const env: ToolEnv = {
      ...this.createEnv(call, signal),
      saveFiles: (files) => this.host.saveFiles(call.reqId, files),
    }
    // Reserve the placeholder before loading the tools, so that placeholders are used in the order of the calls.
    const place = turnId && name === 'place_image' ? this.host.reservePlaceholder(turnId, call.args) : null
    const { args = call.args, box } = place ?? {}
    let result: ToolResult = createErrorResult('The call was given up.')
    const { runToolWhenIdle, layerIdsOfCall } = (this.#tools ??= await import('./run-tool.ts'))
    // If the page was busy, the agent may have cancelled this call and repeated it already. The cancellation is then
    // waiting right behind the call, so process it before running the tool.
    if (Date.now() - (call.at ?? 0) > BUSY_PAGE_MS) await nextTask()
    try {
      result = await runToolWhenIdle(env, () => this.turns.idle(), name, args, { box, signal })
    } finally {
      place?.end(result.isError ? null : result)
    }
    if (turnId) for (const id of result.touched ?? []) this.#touchedLayersOf(turnId).add(id)
    if (!this.ed.engine.destroyed)
      this.host.activity(this.host.actorOf(call), layerIdsOfCall(name, args, result))
    return result
  }

  #touchedLayersOf(turnId: string): Set<string> {
    const touched = this.#touched.get(turnId) ?? new Set()
    this.#touched.set(turnId, touched)
    return touched
  }

  #knownTextsOf(caller: string): KnownTexts {
    const at = Date.now()
    for (const [name, known] of this.#knownTexts)
      if (at - known.at > OUTSIDE_AGENT_IDLE_MS) this.#knownTexts.delete(name)
    const texts = this.#knownTexts.get(caller)?.texts ?? new KnownTexts()
    this.#knownTexts.set(caller, { texts, at })
    for (const text of texts) if (texts.size > MAX_KNOWN_TEXTS) texts.delete(text)
    return texts
  }

  /** Returns what the tools need to run a call. */
  createEnv({ turnId, client }: Pick<PageToolCall, 'turnId' | 'client'>, signal?: AbortSignal): ToolEnv {
    const { ed, turns } = this
    if (turnId && !this.#starts.has(turnId))
      this.#starts.set(turnId, { page: ed.store.page, selection: [...ed.store.selection.refs] })
    const page = () => {
      const own = turnId ? turns.get(turnId)?.page : this.#outsidePages.get(client)
      // The page may have been deleted since the agent chose it.
      return own && ed.store.pages.some(({ guid }) => guid === own) ? own : null
    }
    return {
      ed,
      knownTexts: this.#knownTextsOf(turnId ?? client),
      write: (_label, fn, refs) => turns.write(turnId, client, fn, { refs, page: page(), signal }),
      page,
      setPage: (chosen) => {
        if (turnId) turns.getOrStartTurn(turnId, client).page = chosen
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

  /** Deletes the data about a response that has ended. Returns the ids of the layers that it touched. */
  forgetTurn(turnId: string): string[] {
    const touched = this.#touched.get(turnId) ?? []
    this.#starts.delete(turnId)
    this.#touched.delete(turnId)
    this.#knownTexts.delete(turnId)
    return [...touched]
  }

  /**
   * Ends a response in a chat and returns how many layers it touched. Selects the layers that the agent asked for,
   * unless the user has moved on to another page or selection.
   */
  endTurn(turnId: string): number {
    const start = this.#starts.get(turnId)
    const count = this.forgetTurn(turnId).length
    const { engine, store } = this.ed
    if (!start?.select || engine.destroyed || !engine.idle() || isEditingContent(this.ed)) return count
    const { refs } = store.selection
    const stayed =
      store.page === start.page &&
      refs.length === start.selection.length &&
      refs.every((ref, i) => ref === start.selection[i])
    if (stayed) selectOnTheirPage(this.ed, start.select, true)
    return count
  }
}
