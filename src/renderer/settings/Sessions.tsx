/*
 * Loads the account's sessions and shows one row per device, with a button that ends that session
 * on the server. The loaded list is the single source for the rows: after a successful log out the
 * row is filtered out locally instead of loading the list again. The current session gets a badge
 * in place of the button, so it can't be ended from here.
 */
import { useState } from 'react'
import type { Answer } from '../../shared/cloud/routes.ts'
import { timeAgo } from '../../shared/i18n/times.ts'
import { requestAsUser } from '../account/account-request.ts'
import { Badge, Button, ignoreDoubleClick, useNow, useT } from '../design/index.ts'
import { runOrShowError, useLoadedData } from '../load-and-run.ts'
import { deviceName } from './device-name.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { SettingsSection } from './SettingsSection.tsx'

type Rows = Answer<'GET /me/sessions'>

/** Lists the devices on which the account is logged in, and lets the user log them out. */
export function Sessions() {
  const t = useT()
  const { data, error, setData, load } = useLoadedData(() => requestAsUser<Rows>('GET', '/me/sessions'))
  const [ending, setEnding] = useState<string | null>(null)
  // The argument is undefined while the list is loading and also when it is empty.
  const now = useNow(data?.sessions[0]?.activeAt)
  const end = async (id: string) => {
    setEnding(id)
    // The row goes only if the request succeeded; after a failure the session stays listed and can
    // be tried again. Filtering the latest list, not the one from this render, keeps two
    // overlapping removals correct: from a, b, c, ending b and then c leaves a.
    if (await runOrShowError(() => requestAsUser('DELETE', `/me/sessions/${id}`)))
      setData((last) => last && { sessions: last.sessions.filter((each) => each.id !== id) })
    setEnding(null)
  }
  return (
    <SettingsSection title={t('Sessions')}>
      {data ? (
        <ul className="settings-list" aria-label={t('Sessions')}>
          {data.sessions.map(({ id, client, ip, activeAt, current }) => (
            <li key={id} data-session={id}>
              <div>
                <b>{deviceName(client)}</b>
                <span>
                  {[ip, t('Active {time}', { time: timeAgo(activeAt, now) })].filter(Boolean).join(' · ')}
                </span>
              </div>
              {current ? (
                <Badge>{t('This session')}</Badge>
              ) : (
                <Button
                  aria-label={t('Log out {device}', { device: deviceName(client) })}
                  loading={ending === id}
                  onClick={ignoreDoubleClick(() => void end(id))}
                >
                  {t('Log out')}
                </Button>
              )}
            </li>
          ))}
        </ul>
      ) : (
        <LoadingOrError error={error} onRetry={load} />
      )}
    </SettingsSection>
  )
}
