import type { ChatAttachment } from '../../../../shared/agents/attachments.ts'
import type {
  AgentChat,
  AnswerChanges,
  AnswerMessage,
  ChatMessage,
  ContextItem,
  ImageCard,
  UserMessage,
} from '../../../../shared/agents/chats.ts'
import type { ManagerSettings } from '../../../../shared/agents/manager-settings.ts'
import type { ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { AgentEvent, AgentTurnRequest, TurnEvent } from '../../../../shared/agents/turns.ts'
import { truncateText } from '../../../../shared/text/truncate.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Store } from '../../controller/store.ts'
import type { ToolCalls } from '../calls/tool-calls.ts'
import { createPlacementContext } from '../placeholders/editor-reader.ts'
import type { ImagePlaceholders } from '../placeholders/placeholders.ts'
import { changeTargetAspect, findPlaceholderTarget, targetAspect } from '../placeholders/position.ts'
import type { PendingTurns } from '../turns/pending-turns.ts'
import type { AgentTurns, TurnRecord } from '../turns/turns.ts'
import { saveResolvedModels, storeUsageLimits } from './agent-choice.ts'
import type { AgentsApi, ProviderInfo } from './api.ts'
import type { ChatStore } from './chat-store.ts'
import { asksForImage, createChatTitle, requestedAspectRatio } from './message-analysis.ts'
import {
  answerPreviewLine,
  applyAgentEvent,
  finishParts,
  markImagePlaced,
  messageText,
  readPlacedImage,
  removeCancelledImages,
} from './responses.ts'
import { type AgentsState, removeQuestionsOfTurn } from './state.ts'
import { type AiUsageStore, addTokens, recordResponseUsage, resolveSkills } from './usage-and-skills.ts'

/**
 * A response that an agent is writing, and the chat message that shows it. The code calls one response of an agent a
 * turn.
 */
export interface TurnTarget {
  chat: string
  message: string
  providerId: string
  providerLabel: string
  model?: string
  prompt: string
  role?: 'manager'
  sessionKey?: string
}

/** How many earlier messages are sent to an agent. */
const MAX_HISTORY = 20
const MAX_TITLE_PROMPT = 80

/** Returns an id of 12 characters: 8 random ones and 4 from the current time. */
export const createId = (): string => {
  const random = Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join('')
  return random + Date.now().toString(36).slice(-4)
}

/** Used instead of the number of messages in a conversation while the agent's response is still running. */
const STILL_RUNNING = -1

/**
 * Returns the id of an agent's earlier session, with which the agent can continue the conversation and remembers the
 * previous messages. Returns undefined if another agent has responded in the chat since then.
 */
export function resumableSessionId(chat: AgentChat, sessionKey: string): string | undefined {
  const session =
    chat.sessions && Object.hasOwn(chat.sessions, sessionKey) ? chat.sessions[sessionKey] : undefined
  return session?.upTo === chat.messages.length ? session.id : undefined
}

export interface ConversationParts {
  ed: EditorController
  api: AgentsApi | null
  state: Store<AgentsState>
  book: ChatStore
  ai: AiUsageStore
  turns: AgentTurns
  calls: ToolCalls
  placeholders: ImagePlaceholders
  starting: PendingTurns
  managerSettings(): ManagerSettings
  sendAsUser(text: string): Promise<unknown>
  /** Returns the open chat, or creates one with a title taken from this text. */
  openOrCreateChat(text: string): AgentChat
  contextOf(refs: readonly string[]): ContextItem[]
  /** Called when a response has ended. */
  left(turnId: string, target: TurnTarget, stopped: boolean): void
  refreshUsage(providerId: string): void
  onModelReported(providerId: string, model: string): void
}

export interface OutgoingMessage {
  chat: AgentChat
  provider: ProviderInfo
  model?: string
  effort?: string
  text: string
  context: ContextItem[]
  attachments: ChatAttachment[]
  /** Shown in the chat instead of a long prompt. */
  label?: string
  /**
   * Set if the manager or a team member responds. `provider` is then only the agent that writes the response for them.
   */
  as?: Responder
}

/**
 * The manager or a team member who responds in a chat. An ordinary agent writes the response, but keeps a separate
 * conversation for each of them.
 */
export interface Responder {
  sessionKey: string
  /** Name to show instead of the agent's. */
  name?: string
  request: Pick<AgentTurnRequest, 'role' | 'managerTools' | 'member' | 'instructions'>
  /** Returns a text to put before the message. `goesOn` is true if the agent remembers the earlier conversation. */
  opening?(goesOn: boolean): string
}

/** Sends messages to agents, and updates the chats with their responses. */
export class Conversations {
  readonly #targets = new Map<string, TurnTarget>()
  readonly #stopWaiters = new Map<string, () => void>()

  constructor(private readonly parts: ConversationParts) {}

  target = (turnId: string): TurnTarget | undefined => this.#targets.get(turnId)

  // ---------------------------------------------------------------- storing chats

  chat = (id: string): AgentChat | undefined => this.parts.state.get().chats.find((chat) => chat.id === id)

  /**
   * Changes a chat and saves it. If `hasMoreChanges` is true, saving waits a moment, so that changes that follow soon
   * are saved together.
   */
  patchChat(
    id: string,
    patch: Partial<AgentChat> | ((chat: AgentChat) => Partial<AgentChat>),
    hasMoreChanges = this.parts.state.get().running[id] !== undefined,
  ): void {
    const { state, book } = this.parts
    const chat = this.chat(id)
    if (!chat) return
    const next = { ...chat, ...(typeof patch === 'function' ? patch(chat) : patch) }
    state.set({ chats: state.get().chats.map((each) => (each.id === id ? next : each)) })
    book.save(next, hasMoreChanges)
  }

  patchAnswer(
    { chat, message }: Pick<TurnTarget, 'chat' | 'message'>,
    patch: (answer: AnswerMessage) => Partial<AnswerMessage>,
  ) {
    this.patchChat(chat, ({ messages }) => ({
      messages: messages.map((each) =>
        each.id === message && each.role === 'assistant' ? { ...each, ...patch(each) } : each,
      ),
    }))
  }

  // ---------------------------------------------------------------- sending messages

  async sendMessage(outgoing: OutgoingMessage): Promise<void> {
    const { ed, api, state, placeholders } = this.parts
    const { chat, provider, model, effort, text, context, attachments, label, as } = outgoing
    const resume = resumableSessionId(chat, as?.sessionKey ?? provider.id)
    const isManager = as?.request.role === 'manager'
    const history = chat.messages
      .map((message) => ({ role: message.role, text: messageText(message) }))
      .filter((message) => message.text)
      .slice(-MAX_HISTORY)
    const question: UserMessage = {
      id: createId(),
      role: 'user',
      text: label ?? text,
      ...(context.length > 0 && { context }),
      ...(attachments.length > 0 && { attachments }),
    }
    const answer: AnswerMessage = {
      id: createId(),
      role: 'assistant',
      parts: [],
      state: 'running',
      startedAt: Date.now(),
      provider: as?.name ?? provider.label,
      providerId: provider.id,
      ...(isManager && { manager: true }),
    }
    // Show a placeholder if the user asks for an image. The manager needs none, because it leaves images to other
    // agents, for posts that don't exist yet.
    const card = !isManager && asksForImage(text) && this.#addExpectedImage(answer.id)
    if (card) answer.parts = [card]
    const messages: ChatMessage[] = [...chat.messages, question, answer]
    this.patchChat(chat.id, { messages, updatedAt: Date.now(), ...(!as && { providerId: provider.id }) })
    const target: TurnTarget = {
      chat: chat.id,
      message: answer.id,
      prompt: text,
      providerId: provider.id,
      providerLabel: as?.name ?? provider.label,
      ...(model && { model }),
      ...(as && { sessionKey: as.sessionKey }),
      ...(isManager && { role: 'manager' }),
    }
    const page = ed.store.pages.find(({ guid }) => guid === ed.store.page)
    const request = {
      chatId: chat.id,
      providerId: provider.id,
      history,
      context: { fileName: ed.ui.get().fileName, pageName: page?.name ?? '', selection: context },
      attachments: attachments.map(({ path, name }) => ({ path, name })),
      connectors: chat.connectors ?? [],
      ...(model && { model }),
      ...(effort && { effort }),
      ...(resume && { resume }),
    }
    // Mark the chat as busy before the id of the response is known, because a chat has only one response at a time.
    state.set({ running: { ...state.get().running, [chat.id]: '' } })
    await this.parts.starting.run(async () => {
      try {
        if (!api) throw new Error('Agents answer in the app.')
        const asked = await resolveSkills(this.parts.ai, text)
        const opening = as?.opening?.(resume !== undefined)
        const prompt = opening ? `${opening}\n\n${asked.prompt}` : asked.prompt
        const { turnId } = await api.turn({ ...request, ...as?.request, ...asked, prompt })
        this.#onTurnStarted(turnId, target)
      } catch (error) {
        placeholders.end(answer.id)
        this.#endRunning(chat.id)
        this.patchAnswer(target, ({ parts }) => ({
          state: 'error',
          endedAt: Date.now(),
          error: error instanceof Error ? error.message : String(error),
          parts: removeCancelledImages(finishParts(parts, true)),
        }))
      }
    })
  }

  #onTurnStarted(turnId: string, target: TurnTarget) {
    const { state, placeholders } = this.parts
    placeholders.changeTurnId(target.message, turnId)
    this.#targets.set(turnId, target)
    // If the chat was deleted before the id of the response was known, stop the response now.
    if (!this.chat(target.chat)) void this.stop(turnId)
    state.set({ running: { ...state.get().running, [target.chat]: turnId } })
    this.patchAnswer(target, () => ({ turnId }))
    for (const event of this.parts.starting.takeEarlyEvents(turnId)) this.onEvent({ turnId, event })
  }

  /**
   * Shows a placeholder on the canvas for the image that the user has asked for, even before the agent starts. Returns
   * false if that isn't possible.
   */
  #addExpectedImage(turnId: string): ImageCard | false {
    const { ed, placeholders } = this.parts
    const target = findPlaceholderTarget(this.#createPlacementContext(), 1)
    if (!target || !placeholders.addPlaceholder(turnId, target) || ed.engine.destroyed) return false
    return {
      kind: 'image',
      id: createId(),
      state: 'generating',
      asked: true,
      aspect: targetAspect(target),
      ...(target.nodeId && { fill: true }),
    }
  }

  #createPlacementContext() {
    const { ed, placeholders } = this.parts
    const taken = placeholders
      .list()
      .flatMap(({ target }) => (target.page === ed.store.page ? [target.world] : []))
    return { ...createPlacementContext(ed), taken }
  }

  // ---------------------------------------------------------------- receiving responses

  onEvent({ turnId, event }: TurnEvent): void {
    const target = this.#targets.get(turnId)
    if (!target) return this.parts.starting.keepEvent({ turnId, event })
    const { state } = this.parts
    switch (event.type) {
      case 'session': {
        const session = { id: event.resume, upTo: STILL_RUNNING }
        this.patchChat(target.chat, ({ sessions }) => ({
          sessions: { ...sessions, [target.sessionKey ?? target.providerId]: session },
        }))
        if (event.model) this.#rememberModel(target, event.model)
        return
      }
      case 'usage':
        this.patchChat(target.chat, ({ tokens }) => ({ tokens: addTokens(tokens, event.usage) }))
        return this.patchAnswer(target, ({ usage }) => ({ usage: addTokens(usage, event.usage) }))
      case 'status':
        if (event.model) {
          target.model = event.model
          this.parts.onModelReported(target.providerId, event.model)
        }
        break
      case 'limits':
        return storeUsageLimits(state, target.providerId, event.windows)
      case 'done':
        return this.#onTurnEnded(turnId, target, event.stopped === true)
      case 'tool':
        if (event.name === 'generate_image') this.#onImageCall(turnId, event)
    }
    this.patchAnswer(target, (answer) => applyAgentEvent(answer, event))
  }

  #onImageCall(turnId: string, { id, state, args }: Extract<AgentEvent, { type: 'tool' }>) {
    const { placeholders } = this.parts
    if (state === 'error') return placeholders.removeFailed(turnId, id)
    if (placeholders.findByTool(turnId, id)) return
    const aspect = requestedAspectRatio(args)
    const reader = this.#createPlacementContext()
    if (!placeholders.assignTool(turnId, id, (target) => changeTargetAspect(target, aspect, reader.read)))
      placeholders.addPlaceholder(turnId, findPlaceholderTarget(reader, aspect), id)
  }

  /** Remembers which model the agent actually uses for a short name such as "sonnet". */
  #rememberModel({ providerId, model: alias = 'default' }: TurnTarget, real: string) {
    const { state } = this.parts
    const { resolved } = state.get()
    if (alias === real || resolved[providerId]?.[alias] === real) return
    const next = { ...resolved, [providerId]: { ...resolved[providerId], [alias]: real } }
    state.set({ resolved: next })
    saveResolvedModels(next)
  }

  /** Shows an image in the chat as well, after a tool has placed it on the canvas. */
  showPlacedImage(turnId: string, result: ToolResult): void {
    const target = this.#targets.get(turnId)
    const info = target && readPlacedImage(result)
    if (info) this.patchAnswer(target, ({ parts }) => ({ parts: markImagePlaced(parts, info) }))
  }

  #onTurnEnded(turnId: string, target: TurnTarget, stopped: boolean) {
    const { ed, state, turns, calls, placeholders } = this.parts
    const record = turns.finishTurn(turnId)
    this.parts.left(turnId, target, stopped)
    const count = calls.endTurn(turnId)
    placeholders.end(turnId)
    this.#endRunning(target.chat)
    removeQuestionsOfTurn(state, turnId)
    const changes = record && answerChangesOf(record, count)
    this.#recordUsage(target)
    this.patchAnswer(target, (answer) => ({
      state: answer.state === 'error' ? 'error' : stopped ? 'stopped' : 'done',
      endedAt: Date.now(),
      parts: removeCancelledImages(finishParts(answer.parts, stopped)),
      ...(changes && { changes }),
    }))
    this.patchChat(target.chat, (chat) => {
      const { messages, sessions = {}, status, title, renamed } = chat
      const key = target.sessionKey ?? target.providerId
      const answer = messages.find((message) => message.id === target.message)
      const [first] = messages.filter((message) => message.role === 'user')
      // Agents can lose earlier conversations. If this conversation couldn't be continued, don't use it again.
      // Otherwise every later message would fail, too.
      const isKnown = sessions[key]?.upTo === STILL_RUNNING || (answer as AnswerMessage)?.state === 'done'
      return {
        updatedAt: Date.now(),
        ...(isKnown &&
          sessions[key] && {
            sessions: { ...sessions, [key]: { ...sessions[key], upTo: messages.length } },
          }),
        status: (answer?.role === 'assistant' && answerPreviewLine(answer)) || status,
        title: renamed ? title : (first && createChatTitle(messageText(first))) || title,
      }
    })
    this.#targets.delete(turnId)
    this.parts.refreshUsage(target.providerId)
    if (changes)
      ed.source
        .saveVersion?.({
          title: `${target.providerLabel}: ${truncateText(target.prompt, MAX_TITLE_PROMPT)}`,
          description: 'Made in the Agents tab',
        })
        .catch(() => {})
    this.#stopWaiters.get(turnId)?.()
    this.#stopWaiters.delete(turnId)
  }

  #recordUsage(target: TurnTarget) {
    const { ed, ai, state } = this.parts
    const answer = this.chat(target.chat)?.messages.find(({ id }) => id === target.message)
    if (answer?.role !== 'assistant') return
    const provider = state.get().providers.find(({ id }) => id === target.providerId)
    const ok = answer.state !== 'error'
    recordResponseUsage(ai, target, answer.usage, { fileKey: ed.source.fileKey ?? null, provider, ok })
  }

  #endRunning(chat: string) {
    const { state } = this.parts
    const { [chat]: _, ...running } = state.get().running
    state.set({ running })
  }

  /** Updates a response when its changes were undone, redone, or overwritten by others. */
  updateAnswerChanges(record: TurnRecord): void {
    const of = ({ turnId }: { turnId?: string }) => turnId === record.id
    for (const chat of this.parts.state.get().chats) {
      const answer = chat.messages.find((each) => each.role === 'assistant' && each.changes && of(each))
      if (answer)
        this.patchAnswer({ chat: chat.id, message: answer.id }, ({ changes }) => {
          const now = answerChangesOf(record, changes?.count ?? 0)
          return now ? { changes: now } : {}
        })
    }
  }

  /** Stops a response, and waits until the main process reports its end. */
  async stop(turnId: string): Promise<void> {
    if (!this.#targets.has(turnId)) return
    const over = new Promise<void>((resolve) => this.#stopWaiters.set(turnId, resolve))
    await this.parts.api?.stop({ turnId })
    await over
  }
}

export function answerChangesOf({ state, overwritten }: TurnRecord, count: number): AnswerChanges | null {
  if (state === 'none' || state === 'running') return null
  return { count, state, ...(overwritten.length > 0 && { overwritten: overwritten.length }) }
}
