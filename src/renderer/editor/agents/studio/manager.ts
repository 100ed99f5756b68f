import type {
  AgentChat,
  AnswerMessage,
  CardAnswer,
  QuestionCard,
  StudioTask,
} from '../../../../shared/agents/chats.ts'
import { managerNameOf } from '../../../../shared/agents/manager-settings.ts'
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import { listTeamMembers, type MemberWithOrigin } from '../../../../shared/agents/team-changes.ts'
import type { PageToolCall, ToolResult } from '../../../../shared/agents/tool-call.ts'
import type { TurnEvent } from '../../../../shared/agents/turns.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { isSocialFile } from '../../controller/modes.ts'
import { usableProviders } from '../chats/agent-choice.ts'
import {
  answerChangesOf,
  type ConversationParts,
  type Conversations,
  type TurnTarget,
} from '../chats/conversations.ts'
import type { ManagerPanelApi } from '../chats/manager-api.ts'
import type { SocialContext } from '../chats/social-prompt.ts'
import { agentPresenceOf } from '../presence/host.ts'
import type { AgentActor } from '../presence/presence.ts'
import { hasEnded, IMAGE_TASKS_AT_ONCE, TaskQueue } from '../tasks/queue.ts'
import { TaskAgents, type WorkerJob } from '../tasks/workers.ts'
import type { TurnRecord } from '../turns/turns.ts'
import type { ManagerAbilities } from './abilities.ts'
import type { ManagerContext, ManagerEnv } from './manager-env.ts'
import { OpenCards } from './open-cards.ts'

/** How long an agent stays on the canvas after its work, in ms, so that its last outline can be seen. */
export const AGENT_LINGER_MS = 4000

/** The chat message in which the manager responds. */
export type ManagerMessageRef = Pick<TurnTarget, 'chat' | 'message'>

/**
 * The manager agent of a file: its tasks and the agents that work on them, its questions to the user, and its tools.
 */
export class Manager implements ManagerPanelApi {
  readonly queue: TaskQueue
  readonly #cards = new OpenCards()
  readonly #workers: TaskAgents
  /** Controllers that cancel what a running response is still waiting for, such as the user's answer to a question. */
  readonly #abortControllers = new Map<string, AbortController>()
  /** Images of frames, by card and layer. */
  readonly #thumbnails = new Map<string, Promise<string | null>>()
  /** The settings and team that each chat's manager was last told about, as JSON. */
  readonly #told = new Map<string, string>()
  readonly #off: () => void

  constructor(
    readonly parts: ConversationParts,
    readonly talk: Conversations,
    readonly abilities: Partial<ManagerAbilities>,
  ) {
    const { ed, api, state, ai, turns, calls, starting } = parts
    this.queue = new TaskQueue({
      limits: () => ({ agent: this.settings().parallel, image: IMAGE_TASKS_AT_ONCE }),
      onChange: (task) => this.#saveTask(task),
    })
    this.#workers = new TaskAgents({
      ed,
      api,
      state,
      ai,
      turns,
      calls,
      starting,
      note: (taskId, patch) => this.queue.addDetails(taskId, patch),
      joined: (task) => void agentPresenceOf(ed).join(this.#workerActor(task)),
      left: (taskId) => agentPresenceOf(ed).leave(`task:${taskId}`, AGENT_LINGER_MS),
    })
    let { parallel } = this.settings()
    this.#off = state.subscribe(() => {
      const now = this.settings().parallel
      if (now === parallel) return
      parallel = now
      this.queue.startReadyTasks()
    })
  }

  dispose(): void {
    this.#off()
    for (const abort of this.#abortControllers.values()) abort.abort()
  }

  settings = () => this.parts.managerSettings()
  team = (): MemberWithOrigin[] => listTeamMembers(this.parts.state.get().settings.team)
  /** Whether the manager is available. It needs its instructions and its tools. */
  get canManage(): boolean {
    return !!this.abilities.loadPrompts && !!this.abilities.tools
  }
  /** The agent that the manager uses, if it can run. */
  get provider(): ProviderInfo | undefined {
    if (!this.canManage) return undefined
    const { providerId } = this.settings().manager
    return usableProviders(this.parts.state.get()).find(({ id }) => id === providerId)
  }
  isSocial = (): boolean => isSocialFile(this.parts.ed)

  // ---------------------------------------------------------------- tasks

  #saveTask(task: StudioTask) {
    const isThis = ({ id }: StudioTask) => id === task.id
    const known = this.talk.chat(task.chatId)?.tasks?.find(isThis)
    const patch = ({ tasks = [] }: AgentChat) => ({
      tasks: known ? tasks.map((each) => (isThis(each) ? task : each)) : [...tasks, task],
    })
    this.talk.patchChat(task.chatId, patch, known?.state === 'running' && task.state === 'running')
  }

  /**
   * Restores the tasks of stored chats. Tasks that were running when the file was closed count as stopped. Images that
   * were generated but not added to their posts yet are added now.
   */
  restore(): void {
    for (const { id, tasks = [], posts = [] } of this.parts.state.get().chats) {
      this.queue.restore(tasks)
      if (posts.some(({ waitingBlob }) => waitingBlob))
        this.#placeWaitingImages(id).catch((error) =>
          console.error('agents: a picture isn’t in its post', error),
        )
    }
  }
  async #placeWaitingImages(chat: string) {
    const { placeWaitingImages } = await import('./posts/post-frame.ts')
    await placeWaitingImages(await this.createEnv(`waiting:${chat}`, { chat, message: '' }))
  }
  stopTasksOfChat(chatId: string): void {
    this.queue.stopWhere((task) => task.chatId === chatId)
  }

  /** Stops all agents that work on tasks. Resolves when they have reported how many tokens they used. */
  async stopWorkers(): Promise<void> {
    const ended = this.#workers.whenAllEnded()
    this.queue.stopWhere(({ kind }) => kind === 'agent')
    await ended
  }

  runWorker = (job: WorkerJob) => this.#workers.run(job)
  /** Handles an event from an agent that works on a task. Returns false if the event comes from another agent. */
  onEvent = (event: TurnEvent): boolean => this.#workers.onEvent(event)
  /** Updates a task when its changes were undone, redone, or overwritten by others. */
  updateTaskChanges(record: TurnRecord): void {
    const [task] = this.queue.list(({ worker }) => worker?.turnId === record.id)
    const changes = task?.worker?.changes && answerChangesOf(record, task.worker.changes.count)
    if (changes) this.queue.addDetails(task!.id, { worker: { ...task!.worker!, changes } })
  }
  isWorker = (turnId: string): boolean => this.#workers.taskOf(turnId) !== undefined
  stopTask = (taskId: string): void => this.queue.stop(taskId)

  /** Returns the agent that works on a task, as users see it. Returns null if the response doesn't belong to a task. */
  actorOf(turnId: string): AgentActor | null {
    const task = this.#workers.taskOf(turnId)
    return task ? this.#workerActor(task) : null
  }

  /** Names the agent by its number within the chat. The manager itself counts as number 1. */
  #workerActor({ id, chatId, title }: StudioTask): AgentActor {
    const others = this.queue.list((task) => task.chatId === chatId && task.kind === 'agent')
    const at = others.findIndex((task) => task.id === id)
    const name = `${managerNameOf(this.settings())} ${(at < 0 ? others.length : at) + 2}`
    return { key: `task:${id}`, name, kind: 'worker', detail: title }
  }

  async restartTask(taskId: string, prompt: string): Promise<string | null> {
    const task = this.queue.get(taskId)
    const tools = await this.abilities.tools?.()
    if (!task || !hasEnded(task) || !tools) return t("This task can't run again.")
    const { chatId: chat, messageId: message } = task
    try {
      await tools.runAgain(await this.createEnv(`again:${message}`, { chat, message }), task, prompt)
      return null
    } catch (error) {
      return error instanceof Error ? error.message : String(error)
    }
  }

  // ---------------------------------------------------------------- questions

  addCard(place: ManagerMessageRef, card: QuestionCard): void {
    this.talk.patchAnswer(place, ({ cards = [] }) => ({ cards: [...cards, card] }))
  }
  ask(messageRef: ManagerMessageRef, turnId: string, card: QuestionCard): Promise<CardAnswer> {
    const answer = this.#cards.waitForAnswer(card.id, turnId)
    this.addCard(messageRef, card)
    return answer
  }
  isCardOpen = (cardId: string): boolean => this.#cards.isOpen(cardId)

  #findCard(cardId: string): { place: ManagerMessageRef; card: QuestionCard } | null {
    for (const chat of this.parts.state.get().chats)
      for (const message of chat.messages) {
        const card = message.role === 'assistant' && message.cards?.find(({ id }) => id === cardId)
        if (card) return { place: { chat: chat.id, message: message.id }, card }
      }
    return null
  }

  answerCard(cardId: string, answer: CardAnswer): void {
    const found = this.#findCard(cardId)
    if (found && !found.card.answer) this.#recordAnswer(found.place, cardId, answer)
    this.#cards.resolveCard(cardId, answer)
  }
  #recordAnswer(place: ManagerMessageRef, cardId: string, answer: CardAnswer) {
    this.talk.patchAnswer(place, ({ cards }: AnswerMessage) => ({
      cards: cards?.map((card) => (card.id === cardId ? { ...card, answer } : card)),
    }))
  }

  sendSuggestion(cardId: string, optionId: string): void {
    const { state } = this.parts
    const { current, running } = state.get()
    const found = this.#findCard(cardId)
    if (found?.card.kind !== 'choice' || found.card.answer || found.place.chat !== current) return
    const option = found.card.options.find(({ id }) => id === optionId)
    if (!option || running[current] !== undefined) return
    this.#recordAnswer(found.place, cardId, { optionId, remember: false })
    void this.parts.sendAsUser(option.label)
  }

  // ---------------------------------------------------------------- the manager's responses

  /** Returns the controller that cancels what a response is waiting for. */
  getAbortController(abortKey: string): AbortController {
    const known = this.#abortControllers.get(abortKey) ?? new AbortController()
    this.#abortControllers.set(abortKey, known)
    return known
  }

  /** Ends the manager's response. Its tasks continue, unless the user has stopped the response. */
  endResponse(turnId: string, { message }: ManagerMessageRef, wasStopped: boolean): void {
    this.#abortControllers.get(turnId)?.abort()
    this.#abortControllers.delete(turnId)
    for (const card of this.#cards.openCardsOf(turnId)) this.answerCard(card, { cancelled: true })
    if (wasStopped) this.queue.stopWhere((task) => task.messageId === message)
  }

  /**
   * Creates the environment in which the manager's tools run. `key` is the id of the manager's response, or another
   * unique name for work that belongs to no response.
   */
  async createEnv(key: string, place: ManagerMessageRef): Promise<ManagerEnv> {
    const { createManagerEnv } = await import('./create-env.ts')
    return createManagerEnv(this, key, place)
  }

  /** Runs a tool that only the manager has. Returns null if all agents have the tool. */
  async runToolCall({ turnId, name, args }: PageToolCall, target: TurnTarget): Promise<ToolResult | null> {
    const tools = await this.abilities.tools?.()
    if (!turnId || !tools?.MANAGER_TOOLS.some((tool) => tool.name === name)) return null
    return tools.runManagerTool(await this.createEnv(turnId, target), name, args)
  }

  /**
   * Whether a chat's manager needs its full instructions: at the start of a conversation, and after the settings or the
   * team have changed.
   */
  needsFullInstructions(chatId: string, isContinued: boolean): boolean {
    const now = JSON.stringify([this.settings(), this.team()])
    const isKnown = isContinued && this.#told.get(chatId) === now
    this.#told.set(chatId, now)
    return !isKnown
  }

  createPromptContext(chatId: string, social?: SocialContext): ManagerContext {
    const settings = this.settings()
    const { allowed } = settings
    const { imageRoute, briefs = [] } = this.talk.chat(chatId) ?? {}
    return {
      settings,
      agents: usableProviders(this.parts.state.get())
        .filter(({ id }) => allowed.length === 0 || allowed.includes(id))
        .map(({ id, label, models }) => ({ id, label, models })),
      imageRoute: imageRoute ?? settings.image,
      briefs: briefs.map(({ id, request }) => ({ id, request })),
      team: this.team(),
      ...(social && { social }),
    }
  }

  // ---------------------------------------------------------------- images of frames

  /**
   * Returns the URL of a frame's image. It is created once for each card, so that a card keeps showing the frame as it
   * was.
   */
  thumbnail(nodeId: string, cardId: string): Promise<string | null> {
    const key = `${cardId} ${nodeId}`
    const known = this.#thumbnails.get(key)
    if (known) return known
    const made = import('./create-env.ts').then(({ renderThumbnail }) =>
      renderThumbnail(this.parts.ed, nodeId),
    )
    this.#thumbnails.set(key, made)
    const forget = () => this.#thumbnails.delete(key)
    made.then((picture) => picture ?? forget(), forget)
    return made
  }

  frameSize(nodeId: string): { width: number; height: number } | null {
    const { engine } = this.parts.ed
    const size = engine.destroyed ? null : engine.readNode(nodeId, { fields: ['size'] })?.size
    return size ? { width: size.x, height: size.y } : null
  }
}
