/*
 * Divides the known providers into agent programs and model servers and shows both groups as rows
 * that open the provider's page. The list and its loading flag are slices of the agents state, so
 * a refresh started anywhere updates the rows. While no provider is available, the section itself
 * keeps starting quiet refreshes. The status text of a provider decides how its row looks and
 * whether it offers an action.
 */
import type { ProviderInfo } from '../../../../../shared/agents/providers.ts'
import { AgentLogo, Button, hasAgentLogo, IconButton, Spinner, useT } from '../../../../design/index.ts'
import {
  isAddedByUser,
  isModelServer,
  providerStatusText,
} from '../../../../settings/agents/providers/status.ts'
import { usePolling } from '../../../../settings/agents/use-polling.ts'
import { agentsOf } from '../../../agents/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { useAgents, useAgentsState } from '../agents-context.ts'
import { SettingsGroup, SettingsRow } from './rows.tsx'

/** Lists the agents and local model servers on this device. */
export function AgentsSection() {
  const t = useT()
  const agents = useAgents()
  const providers = useAgentsState((state) => state.providers)
  const isLooking = useAgentsState((state) => state.providersLoading)
  useSearchForAgents()
  // The same check is used negated here and plainly below, so a provider lands in exactly one of
  // the two groups.
  const programs = providers.filter((one) => !isModelServer(one))
  const servers = providers.filter(isModelServer)
  return (
    <>
      <SettingsGroup
        title={t('On this computer')}
        note={t('Connected agents show up in the chat’s agent menu.')}
      >
        {programs.map((p) => (
          <ProviderRow key={p.id} p={p} />
        ))}
        {programs.length === 0 &&
          (isLooking ? (
            <p className="agent-note">
              <Spinner /> {t('Looking for agents…')}
            </p>
          ) : (
            <p className="agent-note">{t('No agent is connected.')}</p>
          ))}
      </SettingsGroup>
      <SettingsGroup
        title={t('Local models')}
        action={
          <IconButton
            icon="24.plus"
            label={t('Add a server')}
            onClick={() => agents.openSetting('add-server')}
          />
        }
      >
        {servers.map((p) => (
          <ProviderRow key={p.id} p={p} />
        ))}
        {servers.length === 0 && <p className="agent-note">{t('No servers yet.')}</p>}
      </SettingsGroup>
    </>
  )
}

const SEARCH_INTERVAL_MS = 3000

/**
 * Searches for agents every few seconds as long as none is available. The user may be starting a local server, which
 * then appears without reloading.
 */
function useSearchForAgents() {
  const agents = agentsOf(useEditor())
  // An empty list counts as nobody too, because some() returns false for it. A single available
  // provider is enough to turn this false.
  const hasNobody = useAgentsState(({ providers }) => !providers.some(({ available }) => available))
  usePolling(hasNobody, SEARCH_INTERVAL_MS, async () => {
    // A round is skipped while the window is hidden or while another load is running, so slow
    // searches don't overlap.
    const isSeen = document.visibilityState === 'visible' && !agents.get().providersLoading
    if (isSeen) await agents.refreshProviders({ fresh: true, quietly: true })
  })
}

/**
 * The keys must equal the untranslated texts of providerStatusText. A status without an entry
 * gives undefined, and its row then has no button.
 */
const ACTION_BY_STATUS: Readonly<Record<string, string>> = {
  'Not installed': 'Install',
  'Sign in needed': 'Sign in',
}

/**
 * A connected provider shows its plan instead of the word for its status, since the row is already
 * marked as on. For example, plan "Pro" without a place gives "Pro", and a status of "Not
 * installed" with a place gives both, joined by a dot. Rows are dimmed unless connected or waiting
 * for sign-in.
 */
function ProviderRow({ p }: { p: ProviderInfo }) {
  const t = useT()
  const agents = useAgents()
  const status = providerStatusText(p)
  // The comparison uses the text before translation; comparing the result of t() would fail in
  // other languages.
  const isOn = status === 'Connected'
  const plan = isOn && p.auth?.state === 'connected' ? p.auth.plan : undefined
  const place = isModelServer(p) || isAddedByUser(p) ? p.detail : undefined
  const action = ACTION_BY_STATUS[status]
  // The row and its button share this handler, so "Install" and "Sign in" lead to the provider's
  // page and don't start anything by themselves.
  const open = () => agents.openSetting(`provider:${p.id}`)
  return (
    <SettingsRow
      {...(hasAgentLogo(p.id)
        ? { mark: <AgentLogo id={p.id} size={16} className="agent-row-logo" /> }
        : { icon: isModelServer(p) ? ('24.laptop' as const) : ('24.agents' as const) })}
      title={p.label}
      on={isOn}
      about={[isOn ? plan : t(status), place].filter(Boolean).join(' · ')}
      dimmed={!isOn && status !== 'Sign in needed'}
      onOpen={open}
    >
      {action && (
        <Button variant="link" onClick={open}>
          {t(action)}
        </Button>
      )}
    </SettingsRow>
  )
}
