import type { AgentToolCall } from '../../shared/agents/tool-call.ts'
import { errorResult } from '../../shared/agents/tool-call.ts'
import { readWritten } from '../../shared/agents/written-args.ts'
import type { RunResult } from './server/host.ts'
import type { RunningTurn } from './turn.ts'

export interface RoutedCall extends AgentToolCall {
  /** Null when no file is open. */
  fileKey: string | null
  /** The answer that asks for it; null for somebody's own agent. */
  turn: RunningTurn | null
  /** Ends when nobody waits for the answer any more: nothing may be done for the call from then on. */
  signal: AbortSignal
}

/** Answers the calls that are its own, and null for the others: those go on to the next road. */
export type Road = (call: RoutedCall) => Promise<RunResult | null> | RunResult | null

/** In this order each road is asked; `owner` refuses what nobody allowed before anything runs that needs it. */
const ORDER = ['skills', 'owner', 'reach', 'connectors', 'manager', 'files', 'page'] as const
export type RoadName = (typeof ORDER)[number]

/** Every call of an agent passes here, and one road runs it. */
export class Router {
  readonly #turns: ReadonlyMap<string, RunningTurn>
  readonly #roads = new Map<RoadName, Road>()

  constructor(turns: ReadonlyMap<string, RunningTurn>) {
    this.#turns = turns
  }

  /** Whoever brings tools that the main process runs itself adds a road for them. */
  add(name: RoadName, road: Road): void {
    this.#roads.set(name, road)
  }

  async run(fileKey: string | null, call: AgentToolCall, signal: AbortSignal): Promise<RunResult> {
    const turn = call.turnId === null ? null : (this.#turns.get(call.turnId) ?? null)
    if (call.turnId !== null && !turn)
      return errorResult("This chat's answer is over: nothing runs between messages.")
    const args = readWritten(call.name, call.args)
    const ended = turn ? AbortSignal.any([signal, turn.signal]) : signal
    const routed = { ...call, args, fileKey, turn, signal: ended }
    for (const name of ORDER) {
      const answer = await this.#roads.get(name)?.(routed)
      if (answer) return answer
    }
    return errorResult(`Unknown tool ${call.name}`)
  }
}
