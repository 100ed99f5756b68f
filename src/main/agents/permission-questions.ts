import { isDeepStrictEqual } from 'node:util'
import { agentCalls } from '../../shared/agents/calls.ts'
import {
  type ConsentAnswer,
  type ConsentQuestion,
  QUESTION_PATIENCE_MS,
} from '../../shared/agents/questions.ts'
import { sendEventToPages } from '../calls.ts'
import type { View } from '../platform/types.ts'
import type { RunningTurn } from './running-turn.ts'

const MOST_WINDOW_ID = 200
/**
 * After this many refusals a turn can't ask for the same kind of access again. An agent misled by untrusted text would
 * only rephrase its request.
 */
const MAX_REFUSALS = 2

/** A permission question of a turn, kept to compare later questions with it. */
interface AskedQuestion {
  words: object
  kind: string | null
  things: readonly unknown[]
  /**
   * Whether the user has refused this question or an equal earlier one. Leaving a question unanswered isn't a refusal.
   */
  isRefused: boolean
  /** Set if the user has refused this very question, not only an equal earlier one. */
  saidNo?: true
  answer: Promise<ConsentAnswer>
}

interface Pending {
  view: View
  asked: AskedQuestion
  settle(answer: ConsentAnswer): void
}

const REFUSED: ConsentAnswer = { allow: false }

/** Returns the parts of a question that the user reads. Two questions with equal parts are the same question. */
function visiblePartsOf(question: ConsentQuestion): object {
  if (!('access' in question)) return question
  const { capability, action, target } = question.access
  return { tool: question.tool, capability, action, target }
}

/**
 * Returns the kind of access that a question asks for, such as the web or one tool of a connector. It stays the same if
 * an agent rephrases its request. Null for other questions.
 */
function accessKindOf(question: ConsentQuestion): string | null {
  if ('access' in question) return `access ${question.access.capability}`
  return 'connectorId' in question ? `tool ${question.connectorId} ${question.tool}` : null
}

/**
 * Whether a request to delete things includes everything that the user has already refused to delete. Compares ids,
 * because an agent could rename files or add others.
 */
const includesRefused = (things: readonly unknown[], refused: readonly unknown[]) =>
  refused.length > 0 && refused.every((thing) => things.includes(thing))

/**
 * Asks the user for permission on a card in the chat, and waits for the answer. No answer counts as "no". An explicit
 * "no" applies to the rest of the turn and its tasks, because a misled agent would ask until it gets a "yes".
 */
export class PermissionQuestions {
  readonly #turns: ReadonlyMap<string, RunningTurn>
  readonly #pending = new Map<number, Pending>()
  readonly #asked = new WeakMap<RunningTurn, AskedQuestion[]>()
  #count = 0

  constructor(turns: ReadonlyMap<string, RunningTurn>) {
    this.#turns = turns
  }

  /**
   * Asks the user for permission. `signal` aborts when the agent has given up, so that a late "yes" starts nothing.
   * `things` are the ids of the files or folders that would be deleted, and `along` the ids of the files in these
   * folders.
   */
  ask(
    turnId: string,
    question: ConsentQuestion,
    signal: AbortSignal,
    { things, along }: { things: readonly unknown[]; along: readonly unknown[] } = { things: [], along: [] },
  ): Promise<ConsentAnswer> {
    const turn = this.#turns.get(turnId)
    if (!turn) return Promise.resolve(REFUSED)
    const answering = turn.givenBy ?? turn
    const list = this.#asked.get(answering) ?? []
    this.#asked.set(answering, list)
    const words = visiblePartsOf(question)
    const kind = accessKindOf(question)
    if (kind && list.filter((one) => one.kind === kind && one.saidNo).length >= MAX_REFUSALS)
      return Promise.resolve(REFUSED)
    const gone = [...things, ...along]
    const before = list.filter(
      (one) => isDeepStrictEqual(one.words, words) || includesRefused(gone, one.things),
    )
    const asked: AskedQuestion = { words, kind, things, isRefused: false, answer: Promise.resolve(REFUSED) }
    list.push(asked)
    asked.answer = this.#askOnCard(turn, question, signal, asked, before)
    return asked.answer
  }

  async #askOnCard(
    turn: RunningTurn,
    question: ConsentQuestion,
    signal: AbortSignal,
    asked: AskedQuestion,
    equalQuestions: readonly AskedQuestion[],
  ): Promise<ConsentAnswer> {
    // wait for equal questions that are still open: a "no" to one of them also refuses this question, but a "yes"
    // allows only that one question
    await Promise.all(equalQuestions.map(({ answer }) => answer))
    asked.isRefused = equalQuestions.some(({ isRefused }) => isRefused)
    if (asked.isRefused || turn.view.destroyed || turn.view.state === 'gone' || signal.aborted) return REFUSED
    const reqId = ++this.#count
    return new Promise((done) => {
      const settle = (answer: ConsentAnswer) => {
        if (!this.#pending.delete(reqId)) return
        clearTimeout(timer)
        for (const off of watched) off()
        signal.removeEventListener('abort', end)
        done(answer)
      }
      const end = () => settle(REFUSED)
      const timer = setTimeout(end, QUESTION_PATIENCE_MS).unref()
      const watched = (['navigated', 'gone', 'destroyed'] as const).map((event) => turn.view.on(event, end))
      signal.addEventListener('abort', end)
      this.#pending.set(reqId, { view: turn.view, asked, settle })
      sendEventToPages([turn.view], agentCalls, 'onConsent', {
        reqId,
        chatId: turn.chatId,
        turnId: turn.id,
        ...question,
      })
    })
  }

  /** Receives the user's answer. Only the page that was asked can send it, and only once. */
  receiveAnswer(sender: View, { reqId, allow, remember, windowId }: ConsentAnswer & { reqId: number }): void {
    const question = this.#pending.get(reqId)
    if (question?.view !== sender) return
    question.asked.isRefused = !allow
    if (!allow) {
      question.asked.saidNo = true
      return question.settle(REFUSED)
    }
    question.settle({
      allow,
      ...(remember ? { remember } : {}),
      ...(windowId === undefined ? {} : { windowId: windowId.slice(0, MOST_WINDOW_ID) }),
    })
  }
}
