import { EMPTY_TEAM, listTeamMembers } from '../../../../../shared/agents/team-changes.ts'
import { type AgentSettingsService, modelToUse, type SetupApi } from '../../../../settings/agents/service.ts'
import { type AgentsState, parentSettingsItemOf } from '../../../agents/chats/state.ts'
import { agentsOf } from '../../../agents/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { perFileService } from '../../../file-services.ts'

/**
 * The service behind the agent settings in the panel. It changes the state of the open file directly, so that the
 * file's chats use new settings immediately.
 */
export const agentSettingsOf = perFileService((ed: EditorController): AgentSettingsService => {
  const agents = agentsOf(ed)
  const { state } = agents
  const api: SetupApi | null = agents.api
  const change = async (
    patch: Partial<AgentsState['settings']>,
    sent: Parameters<SetupApi['setSettings']>[0],
  ) => {
    state.set({ settings: { ...state.get().settings, ...patch } })
    const settings = await api?.setSettings(sent)
    if (settings) state.set({ settings })
  }
  return {
    api,
    get: agents.get,
    subscribe: agents.subscribe,
    // `item` is null when the user leaves the page of a single item; the section that contains the item is then shown
    openSetting: (item) => agents.openSetting(item ?? parentSettingsItemOf(state.get().settingsItem)),
    async refreshProvidersAndSettings() {
      const settings = api?.settings().then((now) => state.set({ settings: now }))
      await Promise.all([agents.refreshProviders({ fresh: true }), settings])
    },
    async refreshMcpAndClients() {
      if (!api) return
      const [mcp, clients] = await Promise.all([api.mcp(), api.clients()])
      state.set({ mcp, clients })
    },
    modelOf: (provider, wanted) => modelToUse(state.get().settings, provider, wanted),
    setDefaultProvider: async (providerId, model) => void agents.chooseAgentForNewChats(providerId, model),
    setDefaultModel: (providerId, model) => change({}, { models: { [providerId]: model } }),
    managerSettings: agents.managerSettings,
    updateManagerSettings: (patch) =>
      change({ manager: { ...agents.managerSettings(), ...patch } }, { manager: patch }),
    team: () => listTeamMembers(state.get().settings.team),
    async changeTeam(to) {
      const stored = (await api?.settings()) ?? state.get().settings
      const team = to(stored.team ?? EMPTY_TEAM)
      await change({ team }, { team })
    },
    leave: agents.closeSettings,
  }
})
