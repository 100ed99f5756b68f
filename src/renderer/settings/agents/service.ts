import type {
  AgentSettings,
  AgentSetupCalls,
  ConnectableApp,
  McpState,
} from '../../../shared/agents/calls.ts'
import { type ManagerSettings, managerSettingsOrDefault } from '../../../shared/agents/manager-settings.ts'
import type { ProviderInfo } from '../../../shared/agents/providers.ts'
import type { ReachCalls } from '../../../shared/agents/reach/calls.ts'
import type { Team } from '../../../shared/agents/team.ts'
import { EMPTY_TEAM, listTeamMembers, type MemberWithOrigin } from '../../../shared/agents/team-changes.ts'
import { selectModel } from '../../../shared/ai/default-provider.ts'
import { Emitter } from '../../../shared/store/index.ts'
import { getBridge } from '../../files/desktop.ts'

export type SetupApi = AgentSetupCalls & { reach?: ReachCalls }

export interface AgentSetupState {
  /** The open settings page, such as "provider:ollama". Null if the list of all agent settings is shown. */
  settingsItem: string | null
  providers: ProviderInfo[]
  providersLoading: boolean
  settings: AgentSettings
  mcp: McpState
  clients: ConnectableApp[]
}

/**
 * The data and actions behind the agent settings pages. There are two implementations: one for the settings dialog, and
 * one for the agents panel of an open file.
 */
export interface AgentSettingsService {
  readonly api: SetupApi | null
  get(): AgentSetupState
  subscribe(listener: () => void): () => void
  openSetting(item: string | null): void
  refreshProvidersAndSettings(): Promise<void>
  refreshMcpAndClients(): Promise<void>
  /**
   * Returns the model that a provider uses: `wanted` if it can run that one, otherwise the model last chosen for its
   * chats, otherwise its default.
   */
  modelOf(provider: ProviderInfo, wanted?: string): string | undefined
  /** Sets the provider for new chats, and optionally its model. */
  setDefaultProvider(providerId: string, model?: string): Promise<void>
  /** Sets the model with which a provider's new chats start. */
  setDefaultModel(providerId: string, model: string): Promise<void>
  managerSettings(): ManagerSettings
  updateManagerSettings(patch: Partial<ManagerSettings>): Promise<void>
  team(): MemberWithOrigin[]
  /**
   * Changes the team of agents. The whole team is saved at once, so `change` gets the latest stored team. The team that
   * the page shows may be outdated.
   */
  changeTeam(change: (team: Team) => Team): Promise<void>
  /** Closes the settings. Undefined where the settings have no button to close them. */
  leave?(): void
}

/**
 * Returns the model that a provider uses: `preferredModel` if it can run that one, otherwise the model last chosen for
 * its chats, otherwise its default.
 */
export const modelToUse = (
  { models }: Pick<AgentSettings, 'models'>,
  provider: ProviderInfo,
  preferredModel?: string,
): string | undefined =>
  selectModel(provider, [
    preferredModel,
    Object.hasOwn(models, provider.id) ? models[provider.id] : undefined,
  ])

/** Whether model servers were added or removed, so that the list of providers has to be read again. */
export const haveServersChanged = (before: AgentSettings, now: AgentSettings): boolean =>
  JSON.stringify(before.custom) !== JSON.stringify(now.custom)

export const getSetupApi = (): SetupApi | null => {
  const desktop = getBridge()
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

  constructor(readonly api: SetupApi | null = getSetupApi()) {}

  get = (): AgentSetupState => this.#state
  subscribe = (listener: () => void): (() => void) => this.#changed.on(listener)
  #set(patch: Partial<AgentSetupState>) {
    this.#state = { ...this.#state, ...patch }
    this.#changed.emit()
  }

  /** Subscribes to changes in the main process and reads the providers. Returns a function that unsubscribes. */
  start(): () => void {
    if (!this.api) return () => {}
    const offs = [
      this.api.onMcpState((mcp) => this.#set({ mcp })),
      this.api.onSettings((settings) => this.#follow(settings)),
      this.api.onProviders((answered) => this.#showEarlyProviders(answered)),
    ]
    this.refreshProvidersAndSettings().catch(() => {})
    return () => {
      for (const off of offs) off()
    }
  }

  #follow(settings: AgentSettings) {
    const hasOthers = haveServersChanged(this.#state.settings, settings)
    this.#set({ settings })
    if (hasOthers)
      this.api!.providers({}).then(
        (providers) => this.#set({ providers }),
        () => {},
      )
  }

  /** Shows providers as soon as they respond, so that slow ones don't delay the others. */
  #showEarlyProviders(answered: ProviderInfo[]) {
    const { providers, providersLoading } = this.#state
    if (!providersLoading) return
    const others = providers.filter(({ id }) => !answered.some((each) => each.id === id))
    // providers that are already listed keep their positions
    const known = providers.map((each) => answered.find(({ id }) => id === each.id) ?? each)
    this.#set({ providers: others.length > 0 ? known : answered })
  }

  openSetting = (settingsItem: string | null): void => this.#set({ settingsItem })

  /** Checks again which providers are available. The user may have just started one. */
  async refreshProvidersAndSettings(): Promise<void> {
    const { api } = this
    if (!api) return
    this.#set({ providersLoading: true })
    try {
      // apply the settings immediately, without waiting for the providers: checking those takes long, and changes that
      // the user makes in the meantime would be overwritten
      const settings = api.settings().then((now) => this.#set({ settings: now }))
      const [providers] = await Promise.all([api.providers({ fresh: true }), settings])
      this.#set({ providers })
    } finally {
      this.#set({ providersLoading: false })
    }
  }

  async refreshMcpAndClients(): Promise<void> {
    const { api } = this
    if (!api) return
    const [mcp, clients] = await Promise.all([api.mcp(), api.clients()])
    this.#set({ mcp, clients })
  }

  modelOf = (provider: ProviderInfo, wanted?: string): string | undefined =>
    modelToUse(this.#state.settings, provider, wanted)

  async setDefaultProvider(providerId: string, model?: string): Promise<void> {
    await this.#save({ providerId, ...(model && { models: { [providerId]: model } }) })
  }

  setDefaultModel = (providerId: string, model: string): Promise<void> =>
    this.#save({ models: { [providerId]: model } })

  managerSettings = (): ManagerSettings => managerSettingsOrDefault(this.#state)

  async updateManagerSettings(patch: Partial<ManagerSettings>): Promise<void> {
    const manager = { ...this.managerSettings(), ...patch }
    this.#set({ settings: { ...this.#state.settings, manager } })
    await this.#save({ manager: patch })
  }

  team = (): MemberWithOrigin[] => listTeamMembers(this.#state.settings.team)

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
