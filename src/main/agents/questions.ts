import { agentCalls } from '../../shared/agents/calls.ts'
import type { Confirmation, ConsentAnswer, ConsentQuestion } from '../../shared/agents/questions.ts'
import { tell } from '../calls.ts'
import type { View } from '../platform/types.ts'
import type { RunningTurn } from './turn.ts'

const PATIENCE_MS = 5 * 60_000
const MOST_WINDOW_ID = 200

interface Pending {
  view: View
  turnId: string
  settle(answer: ConsentAnswer): void
}

const NO: ConsentAnswer = { allow: false }

/** What agents want to do and their owner decides, on a card in the chat. Silence is a "no". */
export class ConsentQuestions {
  readonly #turns: ReadonlyMap<string, RunningTurn>
  readonly #pending = new Map<number, Pending>()
  #count = 0

  constructor(turns: ReadonlyMap<string, RunningTurn>) {
    this.#turns = turns
  }

  ask(turnId: string, question: ConsentQuestion): Promise<ConsentAnswer> {
    const turn = this.#turns.get(turnId)
    if (!turn || turn.view.destroyed || turn.view.state === 'gone') return Promise.resolve(NO)
    const reqId = ++this.#count
    return new Promise((done) => {
      const settle = (answer: ConsentAnswer) => {
        if (!this.#pending.delete(reqId)) return
        clearTimeout(timer)
        for (const off of watched) off()
        done(answer)
      }
      const timer = setTimeout(() => settle(NO), PATIENCE_MS).unref()
      const watched = (['navigated', 'gone', 'destroyed'] as const).map((end) =>
        turn.view.on(end, () => settle(NO)),
      )
      this.#pending.set(reqId, { view: turn.view, turnId, settle })
      tell([turn.view], agentCalls, 'onConsent', { reqId, chatId: turn.chatId, turnId, ...question })
    })
  }

  /** Only the page that was asked can answer, and once. */
  answer(sender: View, { reqId, allow, remember, windowId }: ConsentAnswer & { reqId: number }): void {
    const question = this.#pending.get(reqId)
    if (question?.view !== sender) return
    if (!allow) return question.settle(NO)
    question.settle({
      allow,
      ...(remember ? { remember } : {}),
      ...(windowId === undefined ? {} : { windowId: windowId.slice(0, MOST_WINDOW_ID) }),
    })
  }

  async confirm(turnId: string, tool: string, confirm: Confirmation): Promise<boolean> {
    return (await this.ask(turnId, { tool, confirm })).allow
  }

  /** The turn was stopped. */
  deny(turnId: string): void {
    for (const question of [...this.#pending.values()]) if (question.turnId === turnId) question.settle(NO)
  }
}
