import { agentCalls } from '../../shared/agents/calls.ts'
import {
  type ConsentAnswer,
  type ConsentQuestion,
  QUESTION_PATIENCE_MS,
} from '../../shared/agents/questions.ts'
import { tell } from '../calls.ts'
import type { View } from '../platform/types.ts'
import type { RunningTurn } from './turn.ts'

const MOST_WINDOW_ID = 200

interface Pending {
  view: View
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

  /** The signal ends when nobody waits for the answer any more: a late "yes" must start nothing. */
  ask(turnId: string, question: ConsentQuestion, signal: AbortSignal): Promise<ConsentAnswer> {
    const turn = this.#turns.get(turnId)
    if (!turn || turn.view.destroyed || turn.view.state === 'gone' || signal.aborted)
      return Promise.resolve(NO)
    const reqId = ++this.#count
    return new Promise((done) => {
      const settle = (answer: ConsentAnswer) => {
        if (!this.#pending.delete(reqId)) return
        clearTimeout(timer)
        for (const off of watched) off()
        signal.removeEventListener('abort', end)
        done(answer)
      }
      const end = () => settle(NO)
      const timer = setTimeout(end, QUESTION_PATIENCE_MS).unref()
      const watched = (['navigated', 'gone', 'destroyed'] as const).map((event) => turn.view.on(event, end))
      signal.addEventListener('abort', end)
      this.#pending.set(reqId, { view: turn.view, settle })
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
}
