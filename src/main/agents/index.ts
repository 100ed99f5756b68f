import { chmod, mkdir, readdir, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { agentCalls, type ConnectResult, type McpState } from '../../shared/agents/calls.ts'
import { createErrorResult } from '../../shared/agents/tool-call.ts'
import { TOOLS } from '../../shared/agents/tools/index.ts'
import type { ToolDescription } from '../../shared/agents/turns.ts'
import type { AiRepository, ChatsRepository, WorkspaceRepository } from '../../shared/store/index.ts'
import { sendEventToPages } from '../calls.ts'
import type { FileDialogs } from '../file-dialogs.ts'
import { ImageProcessor } from '../pictures/index.ts'
import type { Platform, View } from '../platform/types.ts'
import type { QuestionDialogs } from '../question-dialogs.ts'
import { decryptSecret, encryptSecret } from '../secrets.ts'
import type { Windows } from '../windows/windows.ts'
import { createPermissionHandler } from './ask-permission.ts'
import { Connectors } from './connectors/connectors.ts'
import { EncryptedKeys } from './encrypted-keys.ts'
import { createFileToolsHandler } from './file-tools.ts'
import { ATTACHMENTS_DIR, deleteUnusedAttachments } from './files/attachments.ts'
import { isChatId } from './files/file-names.ts'
import { copyExports, EXPORTS_DIR, listExports } from './files/tool-files.ts'
import { OpenFiles } from './open-files.ts'
import {
  createConnectCommand,
  registerAppTokens,
  validTokensOf,
  withRevocationCounted,
} from './outside-apps/access.ts'
import { thisDevice } from './outside-apps/apps.ts'
import { addServerToSettings, findTokensInSettings } from './outside-apps/settings-files.ts'
import { registerAgentCalls } from './page-calls.ts'
import { PageToolCalls } from './page-tool-calls.ts'
import { PermissionQuestions } from './permission-questions.ts'
import { PrivateFile } from './private-file.ts'
import { Providers } from './providers.ts'
import { Reach, type ReachParts } from './reach/index.ts'
import { ToolCallRouter } from './router.ts'
import type { RunningTurn } from './running-turn.ts'
import { McpServer } from './server/mcp-server.ts'
import type { Session } from './server/sessions.ts'
import { createToken, isOurServer } from './server/tokens.ts'
import { ServerFile } from './server-file.ts'
import { toAgentSettings } from './settings.ts'
import { Skills } from './skills/index.ts'
import { ChatTurns } from './turns/chat-turns.ts'

export interface AgentsNeeds extends Pick<ReachParts, 'orgs' | 'account' | 'github' | 'web'> {
  platform: Platform
  windows: Pick<Windows, 'controllers' | 'front'>
  workspace: WorkspaceRepository
  /** Stores the user's skills for agents. */
  ai: AiRepository
  chatsOfFiles: Pick<ChatsRepository, 'unusedAttachments' | 'gone'>
  dialogs: Pick<FileDialogs, 'open' | 'folder'>
  questions: Pick<QuestionDialogs, 'ask'>
  /** Whether the user may copy a file that others have shared. */
  mayCopy(fileKey: string): Promise<boolean>
  /** Returns the key of the file that a page shows. */
  fileOf(view: View): string | null
  /** Reports a tool call to the organisation that the file belongs to. */
  report(fileKey: string, tool: string): void
  /** Reports a prompt to the organisation that the file belongs to. */
  reportPrompt(fileKey: string, prompt: string): void
}

/**
 * First of the ports from which the server chooses one at its first start. It then keeps that port, because users may
 * have copied the server's URL to other programs' settings.
 */
const FIRST_PORT = 3900
/** Number of ports from which the server chooses. */
const PORT_COUNT = 900
/** Ports in this range that browsers and Node.js refuse to connect to. */
const BLOCKED_PORTS = [4045, 4190]
/** How long to wait for a previous instance of the application to end and free the port, in ms. */
const ENDING_MS = 1500
/** Number of random ports to try before the operating system chooses a free one. */
const MAX_PORT_ATTEMPTS = 20
/** Delay before cleaning up after a deleted file, in ms. Files that are deleted together are then handled at once. */
const CLEANUP_DELAY_MS = 500

function randomPort(): number {
  const port = FIRST_PORT + Math.floor(Math.random() * PORT_COUNT)
  return BLOCKED_PORTS.includes(port) ? port + 1 : port
}

/** Lets agents use the application's tools: runs the server that they connect to, and the agents of chats. */
export class Agents {
  readonly folder: string
  /** Folder in which agents' programs run. Each chat has a subfolder. */
  readonly work: string
  readonly settings: PrivateFile
  readonly keys: EncryptedKeys
  readonly providers: Providers
  readonly connectors: Connectors
  readonly pictures: ImageProcessor
  /** The running turns by id. A turn is an agent's response to a chat message. `chats` adds and removes them. */
  readonly turns = new Map<string, RunningTurn>()
  readonly chats = new ChatTurns(this)
  readonly consent = new PermissionQuestions(this.turns)
  readonly discovery: ServerFile
  readonly router = new ToolCallRouter(this.turns)
  readonly reach: Reach
  readonly skills: Skills
  readonly calls: PageToolCalls
  /** Names of tools that only a manager's chat may call. */
  readonly managerNames = new Set<string>()
  /** Functions that return additional tools for a session, for example those of connectors. */
  readonly toolSources: ((session: Session) => Promise<ToolDescription[]>)[] = []
  readonly needs: AgentsNeeds
  server: McpServer | null = null
  /**
   * Files changed before this time are from earlier runs. A second is subtracted, because file systems store times less
   * precisely than the clock.
   */
  readonly #since = Date.now() - 1000
  #stopped = false
  #cleanupTimer: NodeJS.Timeout | undefined
  #cleanup = Promise.resolve()

  constructor(needs: AgentsNeeds) {
    this.needs = needs
    const { platform, windows, workspace } = needs
    const { paths } = platform.app
    this.folder = join(paths.userData, 'agents')
    this.work = join(this.folder, 'work')
    this.discovery = new ServerFile(this.folder)
    this.settings = new PrivateFile(join(this.folder, 'settings.json'))
    this.settings.changed.on((now) =>
      sendEventToPages(platform.views(), agentCalls, 'onSettings', toAgentSettings(now)),
    )
    this.keys = new EncryptedKeys(new PrivateFile(join(this.folder, 'keys.json')), platform.keys)
    this.providers = new Providers({
      folder: this.folder,
      work: this.work,
      settings: this.settings,
      keys: this.keys,
      openPage: (url) => platform.system.openExternal(url),
      onFound: (list) => sendEventToPages(platform.views(), agentCalls, 'onProviders', list),
    })
    this.connectors = new Connectors({
      file: join(this.folder, 'connectors.json'),
      keys: this.keys,
      work: this.work,
      ask: (turnId, question, signal) => this.consent.ask(turnId, question, signal),
      openBrowser: (url) => platform.system.openExternal(url),
      changed: () => sendEventToPages(platform.views(), agentCalls, 'onConnectors', null),
    })
    this.toolSources.push(async ({ chat }) => this.connectors.listToolsOf(chat?.connectors ?? []))
    this.pictures = new ImageProcessor(paths.resources)
    this.reach = new Reach({
      ...needs,
      folder: this.folder,
      keys: this.keys,
      consent: this.consent,
      pictures: this.pictures,
      ownPorts: () => [
        ...platform.ports,
        ...(this.server?.url ? [Number(new URL(this.server.url).port)] : []),
      ],
      runInFile: (call, { turn, agent, signal }) =>
        this.router.run(turn.fileKey, { ...call, turnId: turn.id, client: agent }, signal),
    })
    this.toolSources.push(async ({ chat }) =>
      chat ? this.reach.hub.listAvailableTools().catch(() => []) : [],
    )
    this.chats.messageNote = this.reach.messageNote
    this.skills = new Skills({
      store: needs.ai,
      consent: this.consent,
      on: () => this.reach.hub.on(),
      read: (call) => this.reach.readSkill(call),
    })
    this.toolSources.push(async ({ chat }) => this.skills.tools(chat !== null))
    this.chats.skills = this.skills.offered
    const editors = new OpenFiles(windows)
    const chatFolder = (chatId: string) => this.chatFolder(chatId)
    this.calls = new PageToolCalls(editors, {
      readableFolders({ turn }) {
        if (!turn) return [homedir()]
        const chat = chatFolder(turn.chatId)
        return [...new Set([chat, turn.cwd, join(chat, EXPORTS_DIR), ...turn.imageDirs])]
      },
      saveFolder: ({ turn }) => (turn ? join(chatFolder(turn.chatId), EXPORTS_DIR) : paths.downloads),
    })
    this.router.addHandler('skills', this.skills.handleToolCall)
    this.router.addHandler(
      'owner',
      createPermissionHandler(this.consent, { workspace, page: (call) => this.calls.run(call) }),
    )
    this.router.addHandler('reach', this.reach.handleToolCall)
    this.router.addHandler('connectors', async ({ name, args, turn, signal }) =>
      turn && (await this.connectors.has(turn.connectors, name))
        ? this.connectors.call(turn.connectors, name, args, { turnId: turn.id, signal })
        : null,
    )
    this.router.addHandler('manager', ({ name, turn }) =>
      this.managerNames.has(name) && turn?.role !== 'manager'
        ? createErrorResult(`${name} is the manager's tool: a task can't call it.`)
        : null,
    )
    this.router.addHandler(
      'files',
      createFileToolsHandler({ workspace, open: (file) => editors.open(file), mayCopy: needs.mayCopy }),
    )
    this.router.addHandler('page', (call) => this.calls.run(call))
    registerAgentCalls(this)
    this.#createServer = (token) =>
      new McpServer(
        {
          version: platform.app.version,
          tools: TOOLS,
          activeFileKey: () => editors.frontFileKey(),
          isOpen: (fileKey) => editors.isOpen(fileKey),
          runTool: (fileKey, call, signal) => this.router.run(fileKey, call, signal),
          isManagerTool: (name) => this.managerNames.has(name),
          isGated: (name) => this.reach.hub.has(name),
          extraTools: async (session) =>
            (await Promise.all(this.toolSources.map((source) => source(session)))).flat(),
          report: needs.report,
          onConnections: () => this.sendServerState(),
        },
        token,
      )
  }
  readonly #createServer: (token: string) => McpServer

  /** Returns a chat's folder. Throws for an invalid id, which could lead out of the `work` folder. */
  chatFolder(chatId: string): string {
    if (!isChatId(chatId)) throw new Error('agents: not a chat’s id')
    return join(this.work, chatId)
  }

  /**
   * Deletes the folder of a deleted chat. Files that were exported in the chat are copied to the user's downloads
   * folder first.
   */
  async deleteChatKeepingExports(chatId: string): Promise<void> {
    const folder = this.chatFolder(chatId)
    this.chats.forgetChat(chatId)
    await copyExports(folder, this.needs.platform.app.paths.downloads)
    await rm(folder, { recursive: true, force: true })
  }

  /**
   * Deletes the folders of chats that no longer exist, shortly after the design file that contained the chats was
   * deleted permanently.
   */
  scheduleChatCleanup(): void {
    clearTimeout(this.#cleanupTimer)
    this.#cleanupTimer = setTimeout(() => {
      this.#cleanup = this.#cleanup
        .then(() => this.#deleteUnusedChatFolders())
        .catch((error: Error) => console.warn(`[agents] old chats’ folders stay: ${error.message}`))
    }, CLEANUP_DELAY_MS).unref()
  }

  async #deleteUnusedChatFolders(): Promise<void> {
    const asked: string[] = []
    for (const id of (await readdir(this.work)).filter(isChatId))
      if ((await listExports(this.chatFolder(id))).length > 0 || (await this.#isLeftOver(id))) asked.push(id)
    const gone = asked.length > 0 ? await this.needs.chatsOfFiles.gone(asked) : []
    const answering = new Set([...this.turns.values()].map(({ chatId }) => chatId))
    for (const id of gone) if (!answering.has(id)) await this.deleteChatKeepingExports(id)
  }

  /**
   * Whether a chat's folder is left over from an earlier run. A newer folder, or one with attachments, may belong to a
   * new chat. Such a chat isn't stored in any file until its first message is sent.
   */
  async #isLeftOver(chatId: string): Promise<boolean> {
    const folder = this.chatFolder(chatId)
    const attached = await readdir(join(folder, ATTACHMENTS_DIR)).catch(() => [])
    return attached.length === 0 && (await stat(folder)).mtimeMs < this.#since
  }

  getServerState(): McpState {
    const { server } = this
    return {
      running: Boolean(server?.url),
      url: server?.url ?? null,
      connections: server?.connections() ?? [],
    }
  }

  sendServerState(): void {
    sendEventToPages(this.needs.platform.views(), agentCalls, 'onMcpState', this.getServerState())
  }

  async start(): Promise<void> {
    await mkdir(this.work, { recursive: true })
    await chmod(this.folder, 0o700)
    const server = (await this.#startOnPreviousPort()) ?? (await this.#startOnNewPort())
    if (this.#stopped) return server.stop()
    this.server = server
    await this.discovery.writeBridge()
    await this.#publishAccess()
    this.sendServerState()
    const unused = (kept: Record<string, string[]>) => this.needs.chatsOfFiles.unusedAttachments(kept)
    deleteUnusedAttachments(this.work, this.#since, unused)
      .catch((error: Error) => console.warn(`[agents] old attachments stay: ${error.message}`))
      // the previous run may have ended before it could clean up after a deleted file
      .then(() => this.#stopped || this.scheduleChatCleanup())
  }

  /** Starts the server with its previous port and token. Returns null if that isn't possible. */
  async #startOnPreviousPort(): Promise<McpServer | null> {
    const { port, token } = await this.settings.read()
    if (!Number.isInteger(port) || BLOCKED_PORTS.includes(Number(port))) return null
    const known = await decryptSecret(token, { keys: this.needs.platform.keys })
    const server = this.#createServer(known ?? (await this.#createToken()))
    if (await server.start(Number(port))) return server
    // The port is in use. Wait for it only if our own previous instance still has it. Any other program there may have
    // received the token, so the server must then start with a new port and token.
    if (!(await isOurServer(Number(port), server.token, ENDING_MS))) return null
    await sleep(ENDING_MS)
    return (await server.start(Number(port))) ? server : null
  }

  /**
   * Starts the server with a new port and token, because the program that now uses the old port may have received the
   * old token.
   */
  async #startOnNewPort(): Promise<McpServer> {
    await this.settings.change(({ token: _, ...others }) => others)
    const server = this.#createServer(await this.#createToken())
    let port: number | null = null
    for (let left = MAX_PORT_ATTEMPTS; port === null; left--)
      port = await server.start(left > 0 ? randomPort() : 0)
    await this.settings.change((now) => ({ ...now, port }))
    return server
  }

  /**
   * Registers the tokens of connected programs. Writes them and the server's URL to a file that only this user's
   * programs can read.
   */
  async #publishAccess(): Promise<void> {
    const { server } = this
    const stored = await this.settings.read()
    if (!server?.url) return
    const { url, token } = server
    await this.discovery.publish({ url, token, apps: registerAppTokens(server, stored) })
  }

  /**
   * Adds our server to another program's settings. If the settings already contained an access token, that token is
   * revoked.
   */
  async connectApp(appId: string): Promise<ConnectResult> {
    const held = await this.#tokensInSettingsOf(appId)
    const stored = await this.settings.read()
    const next = held.length > 0 ? withRevocationCounted(stored, appId) : stored
    const answer = await addServerToSettings(
      appId,
      createConnectCommand(this.discovery, appId, next),
      thisDevice(),
    )
    if (answer.ok && held.length > 0) await this.#revokeAccess(appId, held)
    return answer
  }

  /** Revokes the tokens of a connected program. Its running processes lose access too. */
  async disconnectApp(app: string): Promise<void> {
    await this.#revokeAccess(app, await this.#tokensInSettingsOf(app))
  }

  #tokensInSettingsOf = (app: string): Promise<string[]> =>
    findTokensInSettings(app, thisDevice(), validTokensOf(this.server, app))

  async #revokeAccess(app: string, heldTokens: readonly string[]): Promise<void> {
    await this.settings.change((now) => withRevocationCounted(now, app))
    // the program knew the shared token: replace it, although this also disconnects all other programs that use it
    if (this.server && heldTokens.includes(this.server.token))
      this.server.replaceSharedToken(await this.#createToken())
    await this.#publishAccess()
    this.server?.reportConnectionsIfChanged()
  }

  /**
   * Creates the server's access token and stores it encrypted. If the system has no key store, the token isn't stored
   * and is only valid until the application ends.
   */
  async #createToken(): Promise<string> {
    const token = createToken()
    try {
      const sealed = await encryptSecret(token, { keys: this.needs.platform.keys })
      await this.settings.change((now) => ({ ...now, token: sealed }))
    } catch {
      // go on without storing it: the next start creates another token, which connected programs look up by themselves
    }
    return token
  }

  stop(): void {
    this.#stopped = true
    clearTimeout(this.#cleanupTimer)
    this.chats.stopAll()
    this.providers.stop()
    this.connectors.close()
    this.discovery.remove()
    this.pictures.stop()
    void this.server?.stop()
  }
}

/** Creates the service for agents. Its server starts after the first window has opened, to show that window sooner. */
export function startAgents(dependencies: AgentsNeeds, windowsOpened: Promise<unknown>): Agents {
  const agents = new Agents(dependencies)
  windowsOpened
    .then(() => agents.start())
    .catch((error) => console.error('[agents] the MCP server didn’t start:', error))
  return agents
}
