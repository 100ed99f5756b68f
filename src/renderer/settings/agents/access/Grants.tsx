/*
 * Renders three sections of the access settings: local web addresses agents may open, folders they
 * may read, and the system's screen recording permission. The sections keep no state of their own
 * and draw what `view` holds. The two lists are edited through `changeAccessSettings`, where each
 * new list is computed from the settings current when the queued change runs, not from those on
 * screen. The permission can't be changed here, so its section only reports it and opens the
 * system settings.
 */
import type { AccessState } from '../../../../shared/agents/reach/access.ts'
import { normalizeAllowedHost } from '../../../../shared/agents/reach/hosts.ts'
import { Button, useT } from '../../../design/index.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { Field, RemovableEntry, Subsection } from '../rows.tsx'
import { AddEntryField } from './AddEntryField.tsx'
import { changeAccessSettings, getAccessCalls } from './access-settings.ts'

interface ViewProps {
  view: AccessState
}

export function AllowedWebHosts({ view }: ViewProps) {
  const t = useT()
  // `to` gets the latest hosts, so quick edits add up. With hosts a and b, removing a and then b
  // sends [b] and then []; starting both from the rendered list would send [a] second and bring a
  // back.
  const change = (to: (hosts: string[]) => string[]) =>
    void changeAccessSettings((calls, { settings }) =>
      calls.set({ allowedHosts: to(settings.web.allowedHosts) }),
    )
  return (
    <Subsection title={t('Allowed local addresses')}>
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
          <RemovableEntry
            key={host}
            text={host}
            onRemove={() => change((hosts) => hosts.filter((each) => each !== host))}
          />
        ))}
      </ul>
      <AddEntryField
        label={t('Address')}
        placeholder="localhost:5173"
        read={normalizeAllowedHost}
        onAdd={(host) => change((hosts) => [...hosts, host])}
      />
    </Subsection>
  )
}

/**
 * Adding passes no path: `addFolder` takes no argument, and the list then shows the state it
 * returns. Removing filters the latest folders by exact text, so a folder that is already gone
 * leaves the list as it was.
 */
export function ReadableFolders({ view }: ViewProps) {
  const t = useT()
  // Used for display only; the remove handler reads the folders again from the settings it is
  // given.
  const { folders } = view.settings.files
  return (
    <Subsection title={t('Folders agents can read')}>
      {folders.length === 0 && <p>{t("No folders yet: agents can't read any file.")}</p>}
      <ul className="agents-lines">
        {folders.map((folder) => (
          <RemovableEntry
            key={folder}
            text={folder}
            onRemove={() =>
              void changeAccessSettings((calls, { settings }) =>
                calls.set({ folders: settings.files.folders.filter((each) => each !== folder) }),
              )
            }
          />
        ))}
      </ul>
      <div className="settings-actions">
        <Button onClick={() => void changeAccessSettings((calls) => calls.addFolder())}>
          {t('Add folder…')}
        </Button>
      </div>
      <p>{t('Read-only. Pick a project’s folder, not your whole home folder.')}</p>
    </Subsection>
  )
}

/**
 * Opening the system settings changes no access setting, so it skips the change queue and uses
 * `runOrShowError` directly. The status shown here changes when a new `view` arrives.
 */
export function ScreenRecordingPermission({ view }: ViewProps) {
  const t = useT()
  const { screenPermission: permission } = view
  // 'unknown' counts as not missing and is shown as not needed on this computer. Any value besides
  // 'granted' and 'unknown' brings up the instructions and the button.
  const isMissing = permission !== 'granted' && permission !== 'unknown'
  return (
    <Subsection title={t('Screen Recording')}>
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
          <Button onClick={() => void runOrShowError(async () => getAccessCalls()?.openScreenSettings())}>
            {t('Open System Settings')}
          </Button>
        </div>
      )}
    </Subsection>
  )
}
