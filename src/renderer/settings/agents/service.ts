import type { AgentSettings, AgentSetupCalls, McpState, OutsideApp } from '../../../shared/agents/calls.ts'
import { type ManagerSettings, managerSettingsOf } from '../../../shared/agents/manager.ts'
import type { ProviderInfo } from '../../../shared/agents/providers.ts'
import type { ReachCalls } from '../../../shared/agents/reach/calls.ts'
import type { Team } from '../../../shared/agents/team.ts'
import { EMPTY_TEAM, type ShownMember, teamOf } from '../../../shared/agents/team-changes.ts'
import { modelFor } from '../../../shared/ai/automatic.ts'
import { Emitter } from '../../../shared/store/index.ts'
import { bridge } from '../../files/desktop.ts'

export type SetupApi = AgentSetupCalls & { reach?: ReachCalls }

export interface AgentSetupState {
  /** "provider:ollama": a page and whose it is. Null: the list of all. */
  settingsItem: string | null
  providers: ProviderInfo[]
  providersLoading: boolean
  settings: AgentSettings
  mcp: McpState
  clients: OutsideApp[]
}

/** All that the pages about agents ask for: in the settings, and wherever else they stand. */
export interface AgentSettingsService {
  readonly api: SetupApi | null
  get(): AgentSetupState
  subscribe(listener: () => void): () => void
  openSetting(item: string | null): void
  refreshProviders(): Promise<void>
  refreshSetup(): Promise<void>
  /** The model that a provider runs where nobody wants another, or one that it can't. */
  modelOf(provider: ProviderInfo, wanted?: string): string | undefined
  /** Who answers in new chats. */
  choose(providerId: string, model?: string): Promise<void>
  /** The model that a provider's chats begin with. */
  keepModel(providerId: string, model: string): Promise<void>
  managerSettings(): ManagerSettings
  setManager(patch: Partial<ManagerSettings>): Promise<void>
  team(): ShownMember[]
  /** The whole team is written at once: `change` gets it as it is then, and not as it was shown. */
  changeTeam(change: (team: Team) => Team): Promise<void>
  /** Leads out of the settings, where there is a way. */
  leave?(): void
}

/** Where nobody wants one, it is the one that was chosen for chats last. */
export const keptModel = (
  { models }: Pick<AgentSettings, 'models'>,
  provider: ProviderInfo,
  wanted?: string,
): string | undefined =>
  modelFor(provider, [wanted, Object.hasOwn(models, provider.id) ? models[provider.id] : undefined])

/** Whether model servers were added or removed: those who can answer have to be asked for anew. */
export const hasOtherServers = (before: AgentSettings, now: AgentSettings): boolean =>
  JSON.stringify(before.custom) !== JSON.stringify(now.custom)

export const setupApi = (): SetupApi | null => {
  const desktop = bridge()
  if (!desktop || !('agents' in desktop)) return null
  return { ...desktop.agents, ...('reach' in desktop && { reach: desktop.reach as ReachCalls }) }
}

export class AgentSetupService implements AgentSettingsService {
  #state: AgentSetupState = {
    settingsItem: null,
    providers: [],
    providersLoading: false,
    clients: [],
    settings: { providerId: null, models: {}, custom: [] },
    mcp: { running: false, url: null, connections: [] },
  }
  readonly #changed = new Emitter<void>()

  constructor(readonly api: SetupApi | null = setupApi()) {}

  get = (): AgentSetupState => this.#state
  subscribe = (listener: () => void): (() => void) => this.#changed.on(listener)
  #set(patch: Partial<AgentSetupState>) {
    this.#state = { ...this.#state, ...patch }
    this.#changed.emit()
  }

  /** Follows the agents' server until it is told to stop. */
  start(): () => void {
    if (!this.api) return () => {}
    const offs = [
      this.api.onMcpState((mcp) => this.#set({ mcp })),
      this.api.onSettings((settings) => this.#follow(settings)),
      this.api.onProviders((answered) => this.#answered(answered)),
    ]
    this.refreshProviders().catch(() => {})
    return () => {
      for (const off of offs) off()
    }
  }

  #follow(settings: AgentSettings) {
    const hasOthers = hasOtherServers(this.#state.settings, settings)
    this.#set({ settings })
    if (hasOthers)
      this.api!.providers({}).then(
        (providers) => this.#set({ providers }),
        () => {},
      )
  }

  /** One that takes long keeps nobody from seeing the others. */
  #answered(answered: ProviderInfo[]) {
    const { providers, providersLoading } = this.#state
    if (!providersLoading) return
    const others = providers.filter(({ id }) => !answered.some((each) => each.id === id))
    // those that were there before keep their places
    const known = providers.map((each) => answered.find(({ id }) => id === each.id) ?? each)
    this.#set({ providers: others.length > 0 ? known : answered })
  }

  openSetting = (settingsItem: string | null): void => this.#set({ settingsItem })

  /** Asks them anew: whoever looks has perhaps just started one. */
  async refreshProviders(): Promise<void> {
    const { api } = this
    if (!api) return
    this.#set({ providersLoading: true })
    try {
      // those who answer take long: what is chosen meanwhile isn't to come back as it was
      const settings = api.settings().then((now) => this.#set({ settings: now }))
      const [providers] = await Promise.all([api.providers({ fresh: true }), settings])
      this.#set({ providers })
    } finally {
      this.#set({ providersLoading: false })
    }
  }

  async refreshSetup(): Promise<void> {
    const { api } = this
    if (!api) return
    const [mcp, clients] = await Promise.all([api.mcp(), api.clients()])
    this.#set({ mcp, clients })
  }

  modelOf = (provider: ProviderInfo, wanted?: string): string | undefined =>
    keptModel(this.#state.settings, provider, wanted)

  async choose(providerId: string, model?: string): Promise<void> {
    await this.#save({ providerId, ...(model && { models: { [providerId]: model } }) })
  }

  keepModel = (providerId: string, model: string): Promise<void> =>
    this.#save({ models: { [providerId]: model } })

  managerSettings = (): ManagerSettings => managerSettingsOf(this.#state)

  async setManager(patch: Partial<ManagerSettings>): Promise<void> {
    const manager = { ...this.managerSettings(), ...patch }
    this.#set({ settings: { ...this.#state.settings, manager } })
    await this.#save({ manager: patch })
  }

  team = (): ShownMember[] => teamOf(this.#state.settings.team)

  async changeTeam(change: (team: Team) => Team): Promise<void> {
    const settings = (await this.api?.settings()) ?? this.#state.settings
    const team = change(settings.team ?? EMPTY_TEAM)
    this.#set({ settings: { ...settings, team } })
    await this.#save({ team })
  }

  async #save(patch: Parameters<AgentSetupCalls['setSettings']>[0]): Promise<void> {
    const settings = await this.api?.setSettings(patch)
    if (settings) this.#set({ settings })
  }
}
