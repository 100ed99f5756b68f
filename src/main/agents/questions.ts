import { isDeepStrictEqual } from 'node:util'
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
/** After so many a misled agent only looks for other words. */
const MOST_REFUSALS = 2

/** A question that was put to the owner. */
interface Asked {
  words: object
  kind: string | null
  things: readonly unknown[]
  /** The owner said no, which holds longer than silence does. */
  isRefused: boolean
  /** On a card of its own. */
  saidNo?: true
  answer: Promise<ConsentAnswer>
}

interface Pending {
  view: View
  asked: Asked
  settle(answer: ConsentAnswer): void
}

const NO: ConsentAnswer = { allow: false }

/** Whoever reads two cards with the same words is asked the same thing twice. */
function wordsOf(question: ConsentQuestion): object {
  if (!('access' in question)) return question
  const { capability, action, target } = question.access
  return { tool: question.tool, capability, action, target }
}

/** A blank more, or another page of the same site, makes other words of the same wish. */
function kindOf(question: ConsentQuestion): string | null {
  if ('access' in question) return `access ${question.access.capability}`
  return 'connectorId' in question ? `tool ${question.connectorId} ${question.tool}` : null
}

/** Names can be changed, and something added: who said no to a thing is asked about it no more, whatever it is called. */
const holds = (things: readonly unknown[], refused: readonly unknown[]) =>
  refused.length > 0 && refused.every((thing) => things.includes(thing))

/**
 * What agents want to do and their owner decides, on a card in the chat. Silence is a "no". One that the owner said goes
 * for the rest of the answer and the tasks that it gives out: a misled agent would ask until it hears a "yes".
 */
export class ConsentQuestions {
  readonly #turns: ReadonlyMap<string, RunningTurn>
  readonly #pending = new Map<number, Pending>()
  readonly #asked = new WeakMap<RunningTurn, Asked[]>()
  #count = 0

  constructor(turns: ReadonlyMap<string, RunningTurn>) {
    this.#turns = turns
  }

  /**
   * The signal ends when nobody waits for the answer any more: a late "yes" must start nothing. `things` are the ids of
   * what would be gone, `along` those of what lies in them.
   */
  ask(
    turnId: string,
    question: ConsentQuestion,
    signal: AbortSignal,
    { things, along }: { things: readonly unknown[]; along: readonly unknown[] } = { things: [], along: [] },
  ): Promise<ConsentAnswer> {
    const turn = this.#turns.get(turnId)
    if (!turn) return Promise.resolve(NO)
    const answering = turn.givenBy ?? turn
    const list = this.#asked.get(answering) ?? []
    this.#asked.set(answering, list)
    const words = wordsOf(question)
    const kind = kindOf(question)
    if (kind && list.filter((one) => one.kind === kind && one.saidNo).length >= MOST_REFUSALS)
      return Promise.resolve(NO)
    const gone = [...things, ...along]
    const before = list.filter((one) => isDeepStrictEqual(one.words, words) || holds(gone, one.things))
    const asked: Asked = { words, kind, things, isRefused: false, answer: Promise.resolve(NO) }
    list.push(asked)
    asked.answer = this.#put(turn, question, signal, asked, before)
    return asked.answer
  }

  async #put(
    turn: RunningTurn,
    question: ConsentQuestion,
    signal: AbortSignal,
    asked: Asked,
    before: readonly Asked[],
  ): Promise<ConsentAnswer> {
    // the same call several times at once: each is a deed of its own, but one "no" is enough
    await Promise.all(before.map(({ answer }) => answer))
    asked.isRefused = before.some(({ isRefused }) => isRefused)
    if (asked.isRefused || turn.view.destroyed || turn.view.state === 'gone' || signal.aborted) return NO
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
      this.#pending.set(reqId, { view: turn.view, asked, settle })
      tell([turn.view], agentCalls, 'onConsent', {
        reqId,
        chatId: turn.chatId,
        turnId: turn.id,
        ...question,
      })
    })
  }

  /** Only the page that was asked can answer, and once. */
  answer(sender: View, { reqId, allow, remember, windowId }: ConsentAnswer & { reqId: number }): void {
    const question = this.#pending.get(reqId)
    if (question?.view !== sender) return
    question.asked.isRefused = !allow
    if (!allow) {
      question.asked.saidNo = true
      return question.settle(NO)
    }
    question.settle({
      allow,
      ...(remember ? { remember } : {}),
      ...(windowId === undefined ? {} : { windowId: windowId.slice(0, MOST_WINDOW_ID) }),
    })
  }
}
