import type { AccessState } from '../../../../shared/agents/reach/access.ts'
import { normalizeAllowedHost } from '../../../../shared/agents/reach/hosts.ts'
import { Button, useT } from '../../../design/index.ts'
import { attempt } from '../../../reads.ts'
import { Field, ListLine, Part } from '../rows.tsx'
import { AddLine } from './AddLine.tsx'
import { changeReach, reachCalls } from './box.ts'

interface ViewProps {
  view: AccessState
}

export function WebHosts({ view }: ViewProps) {
  const t = useT()
  const change = (to: (hosts: string[]) => string[]) =>
    void changeReach((calls, { settings }) => calls.set({ allowedHosts: to(settings.web.allowedHosts) }))
  return (
    <Part title={t('Allowed local addresses')}>
      <p>
        {t(
          'Agents can’t open local or private addresses — this computer, your network, cloud metadata. Add one here to let them, such as your dev server ({example}).',
          { example: 'localhost:5173' },
        )}
      </p>
      {view.behindProxy && (
        <p>
          {t(
            'This computer goes online through a proxy: agents can also open sites inside your company whose names only the proxy can look up.',
          )}
        </p>
      )}
      <ul className="agents-lines">
        {view.settings.web.allowedHosts.map((host) => (
          <ListLine
            key={host}
            text={host}
            onRemove={() => change((hosts) => hosts.filter((each) => each !== host))}
          />
        ))}
      </ul>
      <AddLine
        label={t('Address')}
        placeholder="localhost:5173"
        read={normalizeAllowedHost}
        onAdd={(host) => change((hosts) => [...hosts, host])}
      />
    </Part>
  )
}

export function Folders({ view }: ViewProps) {
  const t = useT()
  const { folders } = view.settings.files
  return (
    <Part title={t('Folders agents can read')}>
      {folders.length === 0 && <p>{t("No folders yet: agents can't read any file.")}</p>}
      <ul className="agents-lines">
        {folders.map((folder) => (
          <ListLine
            key={folder}
            text={folder}
            onRemove={() =>
              void changeReach((calls, { settings }) =>
                calls.set({ folders: settings.files.folders.filter((each) => each !== folder) }),
              )
            }
          />
        ))}
      </ul>
      <div className="settings-actions">
        <Button onClick={() => void changeReach((calls) => calls.addFolder())}>{t('Add folder…')}</Button>
      </div>
      <p>{t('Read-only. Pick a project’s folder, not your whole home folder.')}</p>
    </Part>
  )
}

export function AppsPermission({ view }: ViewProps) {
  const t = useT()
  const { screenPermission: permission } = view
  const isMissing = permission !== 'granted' && permission !== 'unknown'
  return (
    <Part title={t('Screen Recording')}>
      <Field label={t('Status')}>
        {permission === 'granted'
          ? t('Allowed')
          : isMissing
            ? t('Not allowed yet')
            : t('Not needed on this computer')}
      </Field>
      {isMissing && (
        <p>
          {t(
            'macOS asks before an app can see other windows. Allow Mirelo in System Settings › Privacy & Security › Screen & System Audio Recording, then quit and reopen Mirelo.',
          )}
        </p>
      )}
      {isMissing && (
        <div className="settings-actions">
          <Button onClick={() => void attempt(async () => reachCalls()?.openScreenSettings())}>
            {t('Open System Settings')}
          </Button>
        </div>
      )}
    </Part>
  )
}
