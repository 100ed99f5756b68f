import {
  type AttachResult,
  type ChatAttachment,
  MAX_ATTACHMENTS,
} from '../../../shared/agents/attachments.ts'
import type { AgentChat, ContextItem } from '../../../shared/agents/chats.ts'
import { type ManagerSettings, managerSettingsOrDefault } from '../../../shared/agents/manager-settings.ts'
import { QUESTION_PATIENCE_MS } from '../../../shared/agents/questions.ts'
import { layerTypeForAgents } from '../../../shared/agents/schema/layers/types.ts'
import type { PageToolCall, ToolResult } from '../../../shared/agents/tool-call.ts'
import { resolveModelOption } from '../../../shared/ai/model-menu.ts'
import { readPostWithProblems } from '../../../shared/social/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { haveServersChanged } from '../../settings/agents/service.ts'
import { getAi } from '../ai/service.ts'
import type { EditorController, FlushReason } from '../controller/controller.ts'
import { Store } from '../controller/store.ts'
import { formatName } from '../social/format-name.ts'
import { ToolCalls } from './calls/tool-calls.ts'
import {
  type AgentChoice,
  activeProvider,
  chosenEffort,
  chosenModel,
  mergeUsageLimits,
  readChoice,
  readResolvedModels,
  saveChoice,
  usableProviders,
} from './chats/agent-choice.ts'
import { type AgentsApi, getAgentsApi, type ProviderInfo } from './chats/api.ts'
import { ChatStore } from './chats/chat-store.ts'
import { type ConversationParts, Conversations, createId, type TurnTarget } from './chats/conversations.ts'
import { createChatTitle } from './chats/message-analysis.ts'
import { type AgentsState, INITIAL } from './chats/state.ts'
import { ImagePlaceholders } from './placeholders/placeholders.ts'
import { addPlaceholderToArgs } from './placeholders/position.ts'
import { agentPresenceOf } from './presence/host.ts'
import type { AgentActor } from './presence/presence.ts'
import { MANAGER_ABILITIES, type ManagerAbilities } from './studio/abilities.ts'
import { AGENT_LINGER_MS, Manager } from './studio/manager.ts'
import { PendingTurns } from './turns/pending-turns.ts'
import { AgentTurns } from './turns/turns.ts'

const USAGE_EVERY_MS = 30_000
const MAX_CONTEXT_LAYERS = 20
/** How long to wait for stopped agents to end, in ms. */
const STOP_PATIENCE_MS = 5000

/**
 * Manages the agents of an open file: their chats, their tool calls, their changes, and their positions on the canvas.
 */
export class AgentsService {
  readonly turns: AgentTurns
  readonly calls: ToolCalls
  readonly placeholders = new ImagePlaceholders()
  readonly state: Store<AgentsState>
  /** The manager agent, which gives tasks to other agents. */
  readonly studio: Manager
  readonly #starting = new PendingTurns()
  readonly #conversations: Conversations
  readonly #chatStore: ChatStore
  readonly #cleanups: (() => void)[] = []
  readonly #usageRequestedAt = new Map<string, number>()
  readonly #file: string
  #choice: AgentChoice | null
  #draftId = createId()
  #runningCalls = 0

  constructor(
    private readonly ed: EditorController,
    readonly api: AgentsApi | null = getAgentsApi(),
    abilities: Partial<ManagerAbilities> = MANAGER_ABILITIES,
  ) {
    const { fileKey, fileName } = ed.source
    this.#file = fileKey ?? fileName
    this.#choice = readChoice(this.#file)
    this.state = new Store<AgentsState>({
      ...INITIAL,
      available: api !== null,
      resolved: readResolvedModels(),
    })
    this.#chatStore = new ChatStore(fileKey ? getStoreClient().chats : null, this.#file)
    this.turns = new AgentTurns(ed)
    this.calls = new ToolCalls(ed, this.turns, {
      actorOf: (call) => this.#actorOf(call),
      activity: (actor, touched) => agentPresenceOf(ed).recordActivity(actor, touched),
      saveFiles: async (reqId, files) => {
        if (!api) throw new Error('Files can’t be saved from here.')
        return api.saveFiles({ reqId, files: [...files] })
      },
      reservePlaceholder: (turnId, args) => this.#reservePlaceholder(turnId, args),
    })
    const parts: ConversationParts = {
      ed,
      api,
      state: this.state,
      book: this.#chatStore,
      starting: this.#starting,
      ai: fileKey ? getStoreClient().ai : null,
      turns: this.turns,
      calls: this.calls,
      placeholders: this.placeholders,
      left: (turnId, target, stopped) => {
        agentPresenceOf(ed).leave(presenceKeyOf(target), AGENT_LINGER_MS)
        if (target.role === 'manager') this.studio.endResponse(turnId, target, stopped)
      },
      refreshUsage: (providerId) => void this.refreshUsage(providerId, true),
      onModelReported: (providerId, model) => {
        const { models } = this.get().providers.find(({ id }) => id === providerId) ?? {}
        // The agent uses a model that isn't in the list, so the list is outdated.
        if (models && !models.includes(model)) void this.refreshProviders({ fresh: true, quietly: true })
      },
      managerSettings: () => this.managerSettings(),
      sendAsUser: (text) => this.send(text, []),
      openOrCreateChat: (text) => this.currentChat() ?? this.#newChat(text, null),
      contextOf: (refs) => this.contextItemsOf(refs),
    }
    this.#conversations = new Conversations(parts)
    this.studio = new Manager(parts, this.#conversations, abilities)
    const works = () =>
      this.#runningCalls > 0 ||
      Object.keys(this.state.get().running).length > 0 ||
      this.studio.queue.list(({ state }) => state === 'running').length > 0
    const flush = async (why: FlushReason) => {
      // Stop running responses before the page closes. Agents report their use of tokens at the end of a response, and
      // only to this page.
      if (why === 'leave') await this.#stopAll()
      await this.#chatStore.saveAllPending()
    }
    ed.backgroundWork.add(works)
    ed.beforeFlush.add(flush)
    this.#cleanups.push(
      this.turns.onChange((record) => {
        this.#conversations.updateAnswerChanges(record)
        this.studio.updateTaskChanges(record)
      }),
      () => ed.backgroundWork.delete(works),
      () => ed.beforeFlush.delete(flush),
    )
    void this.#load()
    if (api) this.#listen(api)
  }

  #listen(api: AgentsApi) {
    const mcp = (state: AgentsState['mcp']) => {
      this.state.set({ mcp: state })
      const here = state.connections.filter(
        ({ chat, fileKey }) => !chat && fileKey === this.ed.source.fileKey,
      )
      const clients = new Map(
        here.map(({ client }) => [`client:${client}`, { key: `client:${client}`, name: client }]),
      )
      agentPresenceOf(this.ed).syncClients([...clients.values()])
    }
    this.#cleanups.push(
      api.onEvent((event) => void (this.studio.onEvent(event) || this.#conversations.onEvent(event))),
      api.onMcpState(mcp),
      api.onSettings((settings) => {
        const hasOthers = haveServersChanged(this.get().settings, settings)
        this.state.set({ settings })
        // Update the list of agents only if it was loaded before. Otherwise the first load includes the new servers
        // anyway.
        if (hasOthers && this.get().providers.length > 0) void this.refreshProviders({ quietly: true })
      }),
      api.onConsent((question) => {
        const others = this.state.get().consents.filter(({ reqId }) => reqId !== question.reqId)
        this.state.set({ consents: [...others, question] })
        // Remove the question once it has expired. Answering "yes" would do nothing then, but look as if it had worked.
        const late = setTimeout(() => this.#removeQuestion(question.reqId), QUESTION_PATIENCE_MS)
        this.#cleanups.push(() => clearTimeout(late))
      }),
    )
    api.mcp().then(mcp, () => {})
    api.settings().then(
      (settings) => this.state.set({ settings }),
      () => {},
    )
  }

  async #load() {
    const stored = await this.#chatStore.load().catch((error) => {
      console.error('agents: the chats can’t be read', error)
      return []
    })
    const { chats, view } = this.state.get()
    const known = new Set(chats.map(({ id }) => id))
    const all = [...chats, ...stored.filter(({ id }) => !known.has(id))]
    // If the user has already begun a chat, keep showing it.
    if (stored.length > 0) this.state.set({ chats: all, ...(chats.length === 0 && { view: 'list' }) })
    else this.state.set({ view })
    this.studio.restore()
  }

  // ---------------------------------------------------------------- tool calls

  /** Runs an agent's tool call, which the main process has sent to this page. */
  async runToolCall(call: PageToolCall, signal?: AbortSignal): Promise<ToolResult> {
    this.#runningCalls++
    try {
      const { turnId } = call
      if (turnId)
        await this.#starting.waitUntilKnown(
          () => !!this.#conversations.target(turnId) || this.studio.isWorker(turnId),
        )
      const target = turnId && this.#conversations.target(turnId)
      if (target && target.role === 'manager') {
        agentPresenceOf(this.ed).join(this.#actorOf(call))
        const own = await this.studio.runToolCall(call, target)
        if (own) return own
      }
      return await this.calls.runToolCall(call, signal)
    } finally {
      this.#runningCalls--
    }
  }

  #actorOf({ turnId, client }: PageToolCall): AgentActor {
    const worker = turnId && this.studio.actorOf(turnId)
    if (worker) return worker
    const target = turnId ? this.#conversations.target(turnId) : undefined
    if (!target) return { key: `client:${client}`, name: client, kind: 'client' }
    return { key: presenceKeyOf(target), name: target.providerLabel, kind: target.role ?? 'chat' }
  }

  #reservePlaceholder(turnId: string, args: Record<string, unknown>) {
    const placeholder = this.placeholders.reserveOldest(turnId)
    const landing = addPlaceholderToArgs(args, placeholder?.target)
    return {
      args: landing.args as Record<string, unknown>,
      box: landing.box,
      end: (placed: ToolResult | null) => {
        if (placed) this.#conversations.showPlacedImage(turnId, placed)
        if (placeholder) this.placeholders[placed ? 'placed' : 'release'](placeholder.id)
      },
    }
  }

  undoTurn = (turnId: string) => this.turns.undo(turnId)
  applyTurn = (turnId: string) => this.turns.redo(turnId)

  // ---------------------------------------------------------------- chats

  get = (): AgentsState => this.state.get()
  subscribe = (listener: () => void): (() => void) => this.state.subscribe(listener)

  currentChat = (): AgentChat | undefined => this.#conversations.chat(this.get().current ?? '')
  /** Shows an empty chat. It is only created when the user sends the first message. */
  startChat = (): void => this.state.set({ current: null, view: 'chat' })
  openChat = (id: string): void => this.state.set({ current: id, view: 'chat' })
  setView = (view: AgentsState['view']): void =>
    this.state.set({ view, ...(view === 'list' && { current: null }) })

  renameChat(id: string, title: string): void {
    if (title.trim()) this.#conversations.patchChat(id, { title: title.trim(), renamed: true })
  }

  async deleteChat(id: string): Promise<void> {
    const chat = this.#conversations.chat(id)
    if (!chat) return
    const { chats, current, running } = this.get()
    this.state.set({
      chats: chats.filter((each) => each !== chat),
      ...(current === id && { current: null, view: 'list' }),
    })
    // Stop the chat's agents. Otherwise they would continue to work without being visible anywhere.
    this.studio.stopTasksOfChat(id)
    if (running[id]) await waitBriefly(this.#conversations.stop(running[id]))
    for (const message of chat.messages)
      if (message.role === 'assistant' && message.turnId) this.turns.forgetTurn(message.turnId)
    for (const { worker } of chat.tasks ?? []) if (worker) this.turns.forgetTurn(worker.turnId)
    this.#chatStore.remove(id)
    await this.api?.forgetChat({ chatId: id }).catch(() => {})
  }

  async #stopAll(): Promise<void> {
    const answers = Object.values(this.get().running).map((turnId) => this.#conversations.stop(turnId))
    await waitBriefly(Promise.all([...answers, this.studio.stopWorkers()]))
  }

  usableProviders = (): ProviderInfo[] => usableProviders(this.get())
  activeProvider = () => activeProvider(this.get(), this.currentChat(), this.#choice)
  modelOf = (provider: ProviderInfo) => chosenModel(this.get(), provider, this.currentChat(), this.#choice)
  effortOf = (provider: ProviderInfo) => chosenEffort(provider, this.currentChat(), this.#choice)

  /** Returns the model and effort of the open chat, as the menus show them. */
  currentModel = (provider: ProviderInfo) =>
    resolveModelOption(provider, this.modelOf(provider), this.effortOf(provider), this.get().resolved)
  managerSettings = (): ManagerSettings => managerSettingsOrDefault(this.get())

  /** Sets the agent, model and effort for the open chat and for new ones. */
  chooseAgent(providerId: string, model?: string, effort?: string): void {
    const chosen = this.chooseAgentForNewChats(providerId, model, effort)
    const chat = this.currentChat()
    if (chat)
      this.#conversations.patchChat(chat.id, { providerId, model: chosen.model, effort: chosen.effort })
  }

  /** Sets the agent, model and effort for new chats. Existing chats keep their agent. */
  chooseAgentForNewChats(providerId: string, model?: string, effort?: string): AgentChoice {
    const provider = this.get().providers.find(({ id }) => id === providerId)
    const chosen = model ?? (provider && this.modelOf(provider))
    const effortNow = effort ?? (provider && this.effortOf(provider))
    this.#choice = { providerId, ...(chosen && { model: chosen }), ...(effortNow && { effort: effortNow }) }
    saveChoice(this.#file, this.#choice)
    this.state.set({ chats: [...this.get().chats] })
    void this.refreshUsage(providerId)
    const models = chosen ? { [providerId]: chosen } : undefined
    this.api?.setSettings({ providerId, ...(models && { models }) }).then(
      (settings) => this.state.set({ settings }),
      () => {},
    )
    return this.#choice
  }

  /** Lets an agent respond directly in a Social file, instead of the manager. Null returns the chat to the manager. */
  chooseInSocial(choice: AgentChoice | null): void {
    this.state.set({ socialDirect: choice !== null })
    if (choice) this.chooseAgent(choice.providerId, choice.model, choice.effort)
  }

  /**
   * Loads the list of agents. `fresh` looks again for agents that the user may have just started. `quietly` shows no
   * loading state, because the user didn't ask for the update.
   */
  async refreshProviders({ fresh = false, quietly = false } = {}): Promise<void> {
    if (!this.api) return
    if (!quietly) this.state.set({ providersLoading: true })
    // Looking for agents starts their programs and sends the user's API keys to their servers. Don't do that while AI
    // is turned off.
    if (!fresh && (await this.#isAiOff())) return this.state.set({ providersLoading: false })
    const providers = await this.api.providers({ fresh }).catch(() => this.get().providers)
    this.state.set({ providers, providersLoading: false })
  }

  async #isAiOff(): Promise<boolean> {
    const actions = getAi()?.of(this.ed)
    await actions?.refreshAvailability()
    return !!actions?.get().unavailable
  }

  async refreshUsage(providerId: string, force = false): Promise<void> {
    const since = Date.now() - (this.#usageRequestedAt.get(providerId) ?? Number.NEGATIVE_INFINITY)
    if (!this.api || (!force && since < USAGE_EVERY_MS)) return
    this.#usageRequestedAt.set(providerId, Date.now())
    const now = await this.api.usage({ providerId, fresh: force }).catch(() => null)
    const { usage } = this.get()
    const known = usage[providerId]
    // Keep the previous values if the request has failed.
    if (now || !known)
      this.state.set({ usage: { ...usage, [providerId]: now && mergeUsageLimits(known, now) } })
  }

  // ---------------------------------------------------------------- messages

  contextItemsOf(layerIds: readonly string[]): ContextItem[] {
    return this.ed.engine
      .readNodes(layerIds.slice(0, MAX_CONTEXT_LAYERS), {
        fields: ['name', 'size', 'isStateGroup', 'resizeToFit', 'pluginData'],
      })
      .map((node) => {
        const formatId = readPostWithProblems(node.pluginData)?.formatId
        return {
          id: node.guid,
          name: node.name ?? '',
          type: layerTypeForAgents(node),
          width: node.size?.x ?? 0,
          height: node.size?.y ?? 0,
          ...(formatId && { format: formatName(formatId) ?? formatId }),
        }
      })
  }

  /**
   * Sends a message to the agent of the open chat. `label` is shown in the chat instead of a long prompt. Returns false
   * if no agent can respond now.
   */
  async send(
    text: string,
    contextIds: readonly string[] = this.ed.selection,
    attachments: readonly ChatAttachment[] = [],
    label?: string,
  ): Promise<boolean> {
    if (!text.trim()) return false
    const chatId = this.draftChatId
    // Look for agents only when the user needs one, because that starts their programs.
    if (this.get().providers.length === 0) await this.refreshProviders()
    // Choose the responding agent before reading the chat. This loads files, and the chat may change while they are
    // loading.
    const { chooseResponder } = await import('./studio/speaker.ts')
    const speaking = await chooseResponder(this.studio, text, chatId)
    const provider = speaking?.provider ?? this.activeProvider()
    if (!provider) return false
    const chat = this.#conversations.chat(chatId) ?? this.#newChat(label ?? text, provider.id)
    if (this.get().running[chat.id] !== undefined) return false
    const { model, effort } = speaking?.provider
      ? speaking
      : { model: this.modelOf(provider), effort: this.effortOf(provider) }
    await this.#conversations.sendMessage({
      chat,
      provider,
      text,
      context: this.contextItemsOf(contextIds),
      attachments: [...attachments],
      ...(model && { model }),
      ...(effort && { effort }),
      ...(label && { label }),
      ...(speaking && { as: speaking.as }),
    })
    return true
  }

  #newChat(text: string, providerId: string | null): AgentChat {
    const { chats, draftConnectors } = this.get()
    const chat: AgentChat = {
      id: this.#draftId,
      title: createChatTitle(text),
      updatedAt: Date.now(),
      providerId,
      messages: [],
      ...(draftConnectors.length > 0 && { connectors: [...draftConnectors] }),
    }
    this.#draftId = createId()
    this.state.set({ chats: [chat, ...chats], current: chat.id, view: 'chat', draftConnectors: [] })
    return chat
  }

  /** Stops the response that is running in the open chat. */
  stop(): void {
    const turnId = this.get().running[this.get().current ?? '']
    if (turnId) void this.#conversations.stop(turnId)
  }

  toggleConnector(chatId: string | null, connector: string): void {
    const toggled = (list: readonly string[] = []) =>
      list.includes(connector) ? list.filter((each) => each !== connector) : [...list, connector]
    const chat = chatId && this.#conversations.chat(chatId)
    if (chat) this.#conversations.patchChat(chat.id, { connectors: toggled(chat.connectors) })
    else this.state.set({ draftConnectors: toggled(this.get().draftConnectors) })
  }

  answerConsent(reqId: number, allow: boolean, remember = false, windowId?: string): void {
    this.api?.answerConsent({ reqId, allow, remember, ...(windowId && { windowId }) })
    this.#removeQuestion(reqId)
  }

  #removeQuestion(reqId: number) {
    this.state.set({ consents: this.get().consents.filter((question) => question.reqId !== reqId) })
  }

  openSetting = (item: string | null): void => this.state.set({ settingsOpen: true, settingsItem: item })
  closeSettings = (): void => this.state.set({ settingsOpen: false, settingsItem: null })

  // ---------------------------------------------------------------- attachments

  get draftChatId(): string {
    return this.get().current ?? this.#draftId
  }

  /** The id that the next new chat will get. */
  get nextChatId(): string {
    return this.#draftId
  }

  async attachFiles(files: readonly File[]): Promise<AttachResult> {
    if (!this.api) return NO_ATTACHMENTS
    // Pass on one file more than allowed, so that the main process reports that there are too many.
    const read = files.slice(0, MAX_ATTACHMENTS + 1).map(async (file) => ({
      name: file.name || 'Pasted image.png',
      bytes: new Uint8Array(await file.arrayBuffer()),
    }))
    return this.api.attach({ chatId: this.draftChatId, files: await Promise.all(read) })
  }

  /**
   * Attaches pasted files. For copied files, browsers give the page only their icons, so the main process first looks
   * at the system's clipboard.
   */
  async attachFromClipboard(fallbackFiles: readonly File[]): Promise<AttachResult> {
    const found = await this.api?.attachClipboard({ chatId: this.draftChatId }).catch(() => NO_ATTACHMENTS)
    const isAnswer = found && (found.attachments.length > 0 || found.errors.length > 0)
    return isAnswer || fallbackFiles.length === 0
      ? (found ?? NO_ATTACHMENTS)
      : this.attachFiles(fallbackFiles)
  }

  pickAttachments = async (): Promise<AttachResult> =>
    (await this.api?.pickAttachments({ chatId: this.draftChatId })) ?? NO_ATTACHMENTS
  /** Deletes the copy of a file that the user has removed from an unsent message. */
  deleteAttachment = ({ path }: ChatAttachment): void => void this.api?.detach({ path }).catch(() => {})
  attachmentPreview = async ({ path }: ChatAttachment): Promise<string | null> =>
    (await this.api?.attachmentPreview({ path })) ?? null

  dispose(): void {
    for (const off of this.#cleanups.splice(0)) off()
    void this.#chatStore.saveAllPending()
    this.studio.dispose()
    this.turns.dispose()
    this.placeholders.dispose()
  }
}

const waitBriefly = (ending: Promise<unknown>) =>
  Promise.race([ending, new Promise((done) => setTimeout(done, STOP_PATIENCE_MS))])

const NO_ATTACHMENTS: AttachResult = { attachments: [], errors: [] }
const presenceKeyOf = ({ role, chat }: TurnTarget) => `${role ?? 'chat'}:${chat}`
