/*
 * Lets the user switch libraries on or off for all drafts, in a dialog opened from a settings
 * section. A switch changes the shown list at once and then queues the real change, which writes
 * the workspace's default list and goes through the drafts one by one. The queue belongs to the
 * module and not to the dialog, so closing the dialog cancels nothing and changes made after
 * reopening it wait their turn.
 */
import { useState } from 'react'
import { getStoreClient } from '../../store/page/index.ts'
import { Button, Dialog, Switch, useT } from '../design/index.ts'
import { runOrShowError, useLoadedData } from '../load-and-run.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { SettingsSection } from './SettingsSection.tsx'

/** Lets the user choose which libraries are enabled in all drafts, new ones included. */
export function DraftLibraries() {
  const t = useT()
  const [isOpen, setOpen] = useState(false)
  return (
    <SettingsSection title={t('Libraries')} name="libraries">
      <p>{t('Enabled libraries are available in every file in your drafts, and in new files.')}</p>
      <div className="settings-actions">
        <Button onClick={() => setOpen(true)}>{t('Choose libraries…')}</Button>
      </div>
      {isOpen && <DraftLibrariesDialog onClose={() => setOpen(false)} />}
    </SettingsSection>
  )
}

/**
 * Settles when the last change of the enabled libraries has been applied. Each change updates all drafts, so changes
 * run one after another.
 */
let pendingChanges = Promise.resolve()

/**
 * Fetches the available libraries and the default list together, then looks up the file name of
 * each library in parallel. A failed name lookup gives null instead of rejecting, so one
 * unreadable file doesn't hide the whole list; the dialog shows it as untitled.
 */
async function loadDraftLibraryChoices() {
  const { workspace, libraries } = getStoreClient()
  const [found, { defaultLibraries }] = await Promise.all([
    libraries.listAvailable(),
    workspace.getWorkspace(),
  ])
  const named = found.map(async ({ libraryFileKey: key }) => ({
    key,
    name: await workspace.getFile(key).then(
      ({ name }) => name,
      () => null,
    ),
  }))
  return { libraries: await Promise.all(named), on: defaultLibraries as readonly string[] }
}

function DraftLibrariesDialog({ onClose }: { onClose: () => void }) {
  const t = useT()
  const { data, error, setData, load } = useLoadedData(loadDraftLibraryChoices)
  // Builds on the latest data and not on that of the last render, so two quick switches don't undo
  // each other. While nothing is loaded it changes nothing.
  const show = (key: string, isOn: boolean) =>
    setData((last) => last && { ...last, on: withLibraryKey(last.on, key, isOn) })

  const apply = async (key: string, isOn: boolean) => {
    const { workspace, libraries } = getStoreClient()
    const done = await runOrShowError(async () => {
      // Read the list again here, as an earlier change in the queue may have altered it since the
      // dialog loaded.
      const { defaultLibraries } = await workspace.getWorkspace()
      await workspace.updateWorkspace({ defaultLibraries: withLibraryKey(defaultLibraries, key, isOn) })
      const drafts = await workspace.listFiles({ in: 'drafts' })
      // continue with the other drafts when one can't be changed
      for (const { fileKey } of drafts)
        if (fileKey !== key) await libraries.setEnabled(fileKey, key, isOn).catch(() => {})
    })
    // Turn the switch back, since `change` has already shown the new value.
    if (!done) show(key, !isOn)
  }
  const change = (key: string, isOn: boolean) => {
    show(key, isOn)
    // `apply` reads the whole list and writes it back, so two overlapping runs could each drop the
    // other's key. The chain goes on after a failure because `runOrShowError` reports it through
    // its result.
    pendingChanges = pendingChanges.then(() => apply(key, isOn))
  }
  return (
    <Dialog
      open
      size="medium"
      title={t('Libraries')}
      onClose={onClose}
      footer={
        <Button variant="primary" onClick={onClose}>
          {t('Done')}
        </Button>
      }
    >
      <div className="settings-form">
        <p>{t('Enabled libraries are available in every file in your drafts, and in new files.')}</p>
        {!data && error !== null && <LoadingOrError error={error} onRetry={load} />}
        {data?.libraries.length === 0 && (
          <p>{t('No libraries yet. Publish one from a file in a folder (Assets › Libraries › Publish).')}</p>
        )}
        {data && data.libraries.length > 0 && (
          <ul className="settings-list" aria-label={t('Libraries')}>
            {data.libraries.map(({ key, name }) => (
              <li key={key}>
                <div>
                  <b>{name ?? t('Untitled')}</b>
                </div>
                <Switch
                  label={t('Enable {name}', { name: name ?? t('Untitled') })}
                  checked={data.on.includes(key)}
                  onChange={(isOn) => change(key, isOn)}
                />
              </li>
            ))}
          </ul>
        )}
      </div>
    </Dialog>
  )
}

/**
 * Removes the key before adding it at the end, so it never appears twice: for a and b, switching a
 * on gives b, a, and switching it off gives b. The input array stays unchanged.
 */
const withLibraryKey = (keys: readonly string[], key: string, isOn: boolean): string[] => [
  ...keys.filter((each) => each !== key),
  ...(isOn ? [key] : []),
]
