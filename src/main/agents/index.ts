import { chmod, mkdir, readdir, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { agentCalls, type ConnectAnswer, type McpState } from '../../shared/agents/calls.ts'
import { errorResult } from '../../shared/agents/tool-call.ts'
import { TOOLS } from '../../shared/agents/tools/index.ts'
import type { GivenTool } from '../../shared/agents/turns.ts'
import type { AiRepository, ChatsRepository, WorkspaceRepository } from '../../shared/store/index.ts'
import type { Questions } from '../ask.ts'
import { tell } from '../calls.ts'
import type { FileDialogs } from '../file-dialogs.ts'
import { Pictures } from '../pictures/index.ts'
import type { Platform, View } from '../platform/types.ts'
import { sealAsync, unsealAsync } from '../secrets.ts'
import type { Windows } from '../windows/windows.ts'
import { answerPages } from './channels.ts'
import { ConnectorHub } from './connectors/hub.ts'
import { Discovery } from './discovery.ts'
import { Editors } from './editors.ts'
import { ATTACHMENTS_DIR, sweepAttachments } from './files/attachments.ts'
import { isChatId } from './files/names.ts'
import { EXPORTS_DIR, exportsOf, rescueExports } from './files/tool-files.ts'
import { filesRoad } from './home-tools.ts'
import { SealedKeys } from './keys.ts'
import { admitApps, commandOf, tokensOf, withRevoked } from './outside-apps/access.ts'
import { here } from './outside-apps/apps.ts'
import { connectClient, tokensHeld } from './outside-apps/files.ts'
import { ownersRoad } from './owner.ts'
import { PageCalls } from './pages.ts'
import { PrivateFile } from './private-file.ts'
import { Providers } from './providers.ts'
import { ConsentQuestions } from './questions.ts'
import { Reach, type ReachParts } from './reach/index.ts'
import { Router } from './router.ts'
import { McpServer } from './server/server.ts'
import type { Session } from './server/sessions.ts'
import { givesProof, newToken } from './server/tokens.ts'
import { settingsOf } from './settings.ts'
import { Skills } from './skills/index.ts'
import type { RunningTurn } from './turn.ts'
import { ChatTurns } from './turns/turns.ts'

export interface AgentsNeeds extends Pick<ReachParts, 'orgs' | 'account' | 'github' | 'web'> {
  platform: Platform
  windows: Pick<Windows, 'controllers' | 'front'>
  workspace: WorkspaceRepository
  /** Where skills are. */
  ai: AiRepository
  chatsOfFiles: Pick<ChatsRepository, 'unusedAttachments' | 'gone'>
  dialogs: Pick<FileDialogs, 'open' | 'folder'>
  questions: Pick<Questions, 'ask'>
  /** Whether the person may copy a file that others share. */
  mayCopy(fileKey: string): Promise<boolean>
  /** Which file a page shows. */
  fileOf(view: View): string | null
  /** These tell the file's organisation. */
  report(fileKey: string, tool: string): void
  reportPrompt(fileKey: string, prompt: string): void
}

/** The port is one of these, and stays: people may have pasted it into other programs' settings. */
const FIRST_PORT = 3900
const PORTS = 900
/** Browsers and Node.js ask nobody on these, so no agent would get through. */
const BARRED = [4045, 4190]
/** An application that ends just now may still hold the port. */
const ENDING_MS = 1500
/** Of other ports, before any will do. */
const MOST_PORTS = 20
/** Files that are deleted together are looked after together. */
const DELETED_MS = 500

function anyPort(): number {
  const port = FIRST_PORT + Math.floor(Math.random() * PORTS)
  return BARRED.includes(port) ? port + 1 : port
}

/** What agents reach in this application, and what they are kept from. */
export class Agents {
  readonly folder: string
  /** Where agents' programs work; a chat's folder lies within. */
  readonly work: string
  readonly settings: PrivateFile
  readonly keys: SealedKeys
  readonly providers: Providers
  readonly connectors: ConnectorHub
  readonly pictures: Pictures
  /** The answers that are being given, by their ids. Whoever runs turns keeps them here. */
  readonly turns = new Map<string, RunningTurn>()
  readonly chats = new ChatTurns(this)
  readonly consent = new ConsentQuestions(this.turns)
  readonly discovery: Discovery
  readonly router = new Router(this.turns)
  readonly reach: Reach
  readonly skills: Skills
  readonly calls: PageCalls
  /** Names of tools that only a manager's chat may call. */
  readonly managerNames = new Set<string>()
  /** What gives sessions more than the list of tools. */
  readonly toolSources: ((session: Session) => Promise<GivenTool[]>)[] = []
  readonly needs: AgentsNeeds
  server: McpServer | null = null
  /** Disks note a file's time less exactly than clocks tell it. */
  readonly #since = Date.now() - 1000
  #stopped = false
  #deletion: NodeJS.Timeout | undefined
  #forgetting = Promise.resolve()

  constructor(needs: AgentsNeeds) {
    this.needs = needs
    const { platform, windows, workspace } = needs
    const { paths } = platform.app
    this.folder = join(paths.userData, 'agents')
    this.work = join(this.folder, 'work')
    this.discovery = new Discovery(this.folder)
    this.settings = new PrivateFile(join(this.folder, 'settings.json'))
    this.settings.changed.on((now) => tell(platform.views(), agentCalls, 'onSettings', settingsOf(now)))
    this.keys = new SealedKeys(new PrivateFile(join(this.folder, 'keys.json')), platform.keys)
    this.providers = new Providers({
      folder: this.folder,
      work: this.work,
      settings: this.settings,
      keys: this.keys,
      openPage: (url) => platform.system.openExternal(url),
      found: (list) => tell(platform.views(), agentCalls, 'onProviders', list),
    })
    this.connectors = new ConnectorHub({
      file: join(this.folder, 'connectors.json'),
      keys: this.keys,
      work: this.work,
      ask: (turnId, question, signal) => this.consent.ask(turnId, question, signal),
      openBrowser: (url) => platform.system.openExternal(url),
      changed: () => tell(platform.views(), agentCalls, 'onConnectors', null),
    })
    this.toolSources.push(async ({ chat }) => this.connectors.toolsFor(chat?.connectors ?? []))
    this.pictures = new Pictures(paths.resources)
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
    this.toolSources.push(async ({ chat }) => (chat ? this.reach.hub.tools().catch(() => []) : []))
    this.chats.note = this.reach.note
    this.skills = new Skills({
      store: needs.ai,
      consent: this.consent,
      on: () => this.reach.hub.on(),
      read: (call) => this.reach.readSkill(call),
    })
    this.toolSources.push(async ({ chat }) => this.skills.tools(chat !== null))
    this.chats.skills = this.skills.offered
    const editors = new Editors(windows)
    const chatFolder = (chatId: string) => this.chatFolder(chatId)
    this.calls = new PageCalls(editors, {
      roots({ turn }) {
        if (!turn) return [homedir()]
        const chat = chatFolder(turn.chatId)
        return [...new Set([chat, turn.cwd, join(chat, EXPORTS_DIR), ...turn.imageDirs])]
      },
      saveDir: ({ turn }) => (turn ? join(chatFolder(turn.chatId), EXPORTS_DIR) : paths.downloads),
    })
    this.router.add('skills', this.skills.road)
    this.router.add('owner', ownersRoad(this.consent, { workspace, page: (call) => this.calls.run(call) }))
    this.router.add('reach', this.reach.road)
    this.router.add('connectors', async ({ name, args, turn, signal }) =>
      turn && (await this.connectors.has(turn.connectors, name))
        ? this.connectors.call(turn.connectors, name, args, { turnId: turn.id, signal })
        : null,
    )
    this.router.add('manager', ({ name, turn }) =>
      this.managerNames.has(name) && turn?.role !== 'manager'
        ? errorResult(`${name} is the manager's tool: a task can't call it.`)
        : null,
    )
    this.router.add(
      'files',
      filesRoad({ workspace, open: (file) => editors.open(file), mayCopy: needs.mayCopy }),
    )
    this.router.add('page', (call) => this.calls.run(call))
    answerPages(this)
    this.#makeServer = (token) =>
      new McpServer(
        {
          version: platform.app.version,
          tools: TOOLS,
          activeFileKey: () => editors.front(),
          isOpen: (fileKey) => editors.isOpen(fileKey),
          runTool: (fileKey, call, signal) => this.router.run(fileKey, call, signal),
          isManagers: (name) => this.managerNames.has(name),
          isGated: (name) => this.reach.hub.has(name),
          extraTools: async (session) =>
            (await Promise.all(this.toolSources.map((source) => source(session)))).flat(),
          report: needs.report,
          onConnections: () => this.tellState(),
        },
        token,
      )
  }
  readonly #makeServer: (token: string) => McpServer

  /** Another id would lead out of the folder of all chats. */
  chatFolder(chatId: string): string {
    if (!isChatId(chatId)) throw new Error('agents: not a chat’s id')
    return join(this.work, chatId)
  }

  /** The chat was deleted, and nothing of it is needed any more but what its owner had exported. */
  async forgetChat(chatId: string): Promise<void> {
    const folder = this.chatFolder(chatId)
    this.chats.forgetChat(chatId)
    await rescueExports(folder, this.needs.platform.app.paths.downloads)
    await rm(folder, { recursive: true, force: true })
  }

  /** A file was deleted for good, and its chats with it. */
  fileDeleted(): void {
    clearTimeout(this.#deletion)
    this.#deletion = setTimeout(() => {
      this.#forgetting = this.#forgetting
        .then(() => this.#forgetGone())
        .catch((error: Error) => console.warn(`[agents] old chats’ folders stay: ${error.message}`))
    }, DELETED_MS).unref()
  }

  async #forgetGone(): Promise<void> {
    const asked: string[] = []
    for (const id of (await readdir(this.work)).filter(isChatId))
      if ((await exportsOf(this.chatFolder(id))).length > 0 || (await this.#isLeft(id))) asked.push(id)
    const gone = asked.length > 0 ? await this.needs.chatsOfFiles.gone(asked) : []
    const answering = new Set([...this.turns.values()].map(({ chatId }) => chatId))
    for (const id of gone) if (!answering.has(id)) await this.forgetChat(id)
  }

  /** Not used since the start, nor by a message that is still to be sent: no file has such a chat yet. */
  async #isLeft(chatId: string): Promise<boolean> {
    const folder = this.chatFolder(chatId)
    const attached = await readdir(join(folder, ATTACHMENTS_DIR)).catch(() => [])
    return attached.length === 0 && (await stat(folder)).mtimeMs < this.#since
  }

  state(): McpState {
    const { server } = this
    return {
      running: Boolean(server?.url),
      url: server?.url ?? null,
      connections: server?.connections() ?? [],
    }
  }

  tellState(): void {
    tell(this.needs.platform.views(), agentCalls, 'onMcpState', this.state())
  }

  async start(): Promise<void> {
    await mkdir(this.work, { recursive: true })
    await chmod(this.folder, 0o700)
    const server = (await this.#startAgain()) ?? (await this.#startAnew())
    if (this.#stopped) return server.stop()
    this.server = server
    await this.discovery.writeBridge()
    await this.#admitApps()
    this.tellState()
    const unused = (kept: Record<string, string[]>) => this.needs.chatsOfFiles.unusedAttachments(kept)
    sweepAttachments(this.work, this.#since, unused)
      .catch((error: Error) => console.warn(`[agents] old attachments stay: ${error.message}`))
      // it may have ended just after a deletion
      .then(() => this.#stopped || this.fileDeleted())
  }

  /** Where it was last time. Null when that can't be. */
  async #startAgain(): Promise<McpServer | null> {
    const { port, token } = await this.settings.read()
    if (!Number.isInteger(port) || BARRED.includes(Number(port))) return null
    const known = await unsealAsync(token, { keys: this.needs.platform.keys })
    const server = this.#makeServer(known ?? (await this.#newToken()))
    if (await server.start(Number(port))) return server
    // a stranger who lets go in a moment may have heard the token
    if (!(await givesProof(Number(port), server.token, ENDING_MS))) return null
    await sleep(ENDING_MS)
    return (await server.start(Number(port))) ? server : null
  }

  /** With a new token: whoever has taken the port may have been told the old one. */
  async #startAnew(): Promise<McpServer> {
    await this.settings.change(({ token: _, ...others }) => others)
    const server = this.#makeServer(await this.#newToken())
    let port: number | null = null
    for (let left = MOST_PORTS; port === null; left--) port = await server.start(left > 0 ? anyPort() : 0)
    await this.settings.change((now) => ({ ...now, port }))
    return server
  }

  /** Lets connected programs in, and tells this user's programs where. */
  async #admitApps(): Promise<void> {
    const { server } = this
    const stored = await this.settings.read()
    if (!server?.url) return
    const { url, token } = server
    await this.discovery.announce({ url, token, apps: admitApps(server, stored) })
  }

  /** Tokens that its file has held until now end with that. */
  async connectApp(app: string): Promise<ConnectAnswer> {
    const held = await this.#tokensHeld(app)
    const stored = await this.settings.read()
    const next = held.length > 0 ? withRevoked(stored, app) : stored
    const answer = await connectClient(app, commandOf(this.discovery, app, next), here())
    if (answer.ok && held.length > 0) await this.#shutOut(app, held)
    return answer
  }

  /** What a connected program still runs with is refused from now on. */
  async disconnectApp(app: string): Promise<void> {
    await this.#shutOut(app, await this.#tokensHeld(app))
  }

  #tokensHeld = (app: string): Promise<string[]> => tokensHeld(app, here(), tokensOf(this.server, app))

  async #shutOut(app: string, held: readonly string[]): Promise<void> {
    await this.settings.change((now) => withRevoked(now, app))
    // others that came with it by an address have to be connected again
    if (this.server && held.includes(this.server.token)) this.server.renewToken(await this.#newToken())
    await this.#admitApps()
    this.server?.announce()
  }

  /** Without a key store it serves this run alone: in clear it isn't kept. */
  async #newToken(): Promise<string> {
    const token = newToken()
    try {
      const sealed = await sealAsync(token, { keys: this.needs.platform.keys })
      await this.settings.change((now) => ({ ...now, token: sealed }))
    } catch {
      // connected programs find the next one by themselves
    }
    return token
  }

  stop(): void {
    this.#stopped = true
    clearTimeout(this.#deletion)
    this.chats.stopAll()
    this.providers.stop()
    this.connectors.close()
    this.discovery.leave()
    this.pictures.stop()
    void this.server?.stop()
  }
}

/** Its server starts when the first window is open: people wait for that, not for agents. */
export function startAgents(needs: AgentsNeeds, opened: Promise<unknown>): Agents {
  const agents = new Agents(needs)
  opened
    .then(() => agents.start())
    .catch((error) => console.error('[agents] the MCP server didn’t start:', error))
  return agents
}
