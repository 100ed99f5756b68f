/*
 * Lists the apps connected to the desktop app's agents' server and lets the user revoke each one.
 * The calls come from the desktop bridge; without them the list loads as empty and the text below
 * explains why. Revoking disconnects one app and then loads the list again, so no entry is removed
 * by a local edit.
 */
import { useState } from 'react'
import { Button, Icon, ignoreDoubleClick, showToast, useT } from '../design/index.ts'
import { getBridge } from '../files/desktop.ts'
import { useLoadedData } from '../load-and-run.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { SettingsSection } from './SettingsSection.tsx'

/**
 * Gives undefined both when there is no bridge and when the bridge has no agents calls.
 */
function agentsCalls() {
  const desktop = getBridge()
  return desktop && 'agents' in desktop ? desktop.agents : undefined
}

export function ConnectedApps() {
  const t = useT()
  const [agents] = useState(agentsCalls)
  const { data, error, load } = useLoadedData(async () => {
    // Without the agents calls nothing is requested: an empty client list and a null server lead
    // to no apps and an empty URL.
    const [clients, server] = agents ? await Promise.all([agents.clients(), agents.mcp()]) : [[], null]
    return { apps: clients.filter(({ connected }) => connected), url: server?.url ?? '' }
  })
  const revoke = async (id: string) => {
    // The `!` holds because a revoke button exists only for a listed app, and apps are listed only
    // when `agents` is set. A rejected call is turned into the shape of a reported failure, so
    // both end in the same toast.
    const { ok, error: failure } = await agents!
      .disconnect({ client: id })
      .catch((reason: Error) => ({ ok: false, error: reason.message }))
    if (!ok && failure) showToast({ kind: 'error', message: failure })
    // Runs after a failure too, so the list shows the state the server reports.
    load()
  }
  return (
    <SettingsSection title={t('Connected apps')} name="connected-apps">
      <p>
        {t(
          "The following apps have been given permission to access your files on your behalf. If you see any apps you're not expecting here, remove their permissions below.",
        )}
      </p>
      {!data && <LoadingOrError error={error} onRetry={load} />}
      {data?.apps.length === 0 && (
        <p>
          {agents
            ? t('No apps are connected. Connect them in Agents › Connect other apps.')
            : getBridge()
              ? t('No apps are connected.')
              : t('Apps connect to the desktop app’s agents’ server.')}
        </p>
      )}
      {data && data.apps.length > 0 && (
        <ul className="settings-list" aria-label={t('Connected apps')}>
          {data.apps.map(({ id, label }) => (
            <li key={id} data-connected-app={id}>
              <Icon name="24.plugin" />
              <div>
                <b>{label}</b>
                <span>{data.url}</span>
              </div>
              <Button
                aria-label={`${t('Revoke access')}: ${label}`}
                onClick={ignoreDoubleClick(() => void revoke(id))}
              >
                {t('Revoke access')}
              </Button>
            </li>
          ))}
        </ul>
      )}
    </SettingsSection>
  )
}
