/*
 * Lets the user star a file, allow viewers to copy it and turn libraries on or off, and shows its
 * offline, thumbnail and library state. Two effects load the sharing information and the available
 * libraries when the tab is mounted, apart from the data in known. Changes go through change,
 * which reports errors and asks the dialog to reload after a success.
 */
import { useEffect, useState } from 'react'
import type { FileInfo } from '../../shared/cloud/records.ts'
import { tx } from '../../shared/i18n/index.ts'
import type { ListedFile } from '../../shared/store/index.ts'
import { Spinner, useT } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { runOrShowError } from '../load-and-run.ts'
import { LabelledSwitch, Row, Section } from './parts.tsx'
import type { KnownDetails } from './use-file-details.ts'

interface SettingsTabProps {
  known: KnownDetails
  backend: FilesBackend
  /**
   * Called after a successful change. The dialog passes the hook's reload here.
   */
  onChanged: () => void
}

export function SettingsTab({ known, backend, onChanged }: SettingsTabProps) {
  const t = useT()
  const { file, remote, details } = known
  const { workspace, fileSettings } = backend
  const { fileKey, thumbnail, library } = file
  // Read from the file just once, on mounting. After that, the switch follows this state and not a
  // reloaded file.
  const [starred, setStarred] = useState((file as ListedFile).starred ?? false)
  // Stays null until the information arrives, also if the request fails, and the sharing section
  // is hidden for that time.
  const [info, setInfo] = useState<FileInfo | null>(null)
  const [libraries, setLibraries] = useState<readonly { key: string; name: string }[] | null>(null)
  const isThere = remote.state === 'ok'
  useEffect(() => {
    // Cleared on cleanup, so that an answer for an earlier file or a closed tab doesn't set state.
    let isShown = true
    if (isThere)
      fileSettings.info(fileKey).then(
        (found) => isShown && setInfo(found),
        () => {},
      )
    return () => {
      isShown = false
    }
  }, [fileSettings, fileKey, isThere])
  useEffect(() => {
    let isShown = true
    const read = async () => {
      // A failed request counts as an empty list, so the spinner ends.
      const found = await fileSettings.libraries.listAvailable(fileKey).catch(() => [])
      // A published library file would otherwise be offered as a library for itself.
      const others = found.filter(({ libraryFileKey }) => libraryFileKey !== fileKey)
      // The name comes from the organization's entry if there is one, then from the file in the
      // workspace, and at last the key stands in for it. The lookup's rejection is handled here,
      // so one unknown file doesn't make Promise.all fail for the whole list.
      const named = others.map(async ({ libraryFileKey: key, org }) => ({
        key,
        name:
          org?.name ??
          (await workspace.getFile(key).then(
            ({ name }) => name,
            () => key,
          )),
      }))
      const list = await Promise.all(named)
      if (isShown) setLibraries(list)
    }
    void read()
    return () => {
      isShown = false
    }
  }, [fileSettings, workspace, fileKey])

  // The library switches read file.enabledLibraries and keep no state of their own, so they depend
  // on the reload that onChanged starts.
  const change = async (run: () => Promise<unknown>) => {
    const as = (error: string) => t('Couldn’t change the setting: {error}', { error })
    if (await runOrShowError(run, { as })) onChanged()
  }
  // The first text needs all three signs to be absent: cloud, space and a report. Any one of them
  // means that the file may have to be downloaded.
  const offline =
    !file.cloud && !file.space && !isThere
      ? t('Always — the file is only on this computer')
      : details?.documentHere
        ? t('Downloaded — opens offline')
        : t('Not downloaded — opens when you’re online')
  return (
    <>
      <Section title={t('General')}>
        <LabelledSwitch
          label={tx('file', 'Starred')}
          checked={starred}
          onChange={(on) =>
            void change(async () => {
              // Saved before the state is set, so the switch keeps its old position if saving
              // fails.
              await workspace.setStarred({ fileKey }, on)
              setStarred(on)
            })
          }
        />
        <dl className="file-rows">
          <Row label={t('Available offline')}>{offline}</Row>
          <Row label={t('Thumbnail')}>
            {thumbnail
              ? `${thumbnail.width} × ${thumbnail.height}`
              : t('None yet — made when the file is next opened')}
          </Row>
          <Row label={t('Library')}>
            {library.status === 'published'
              ? t('Published (version {n})', { n: library.latestVersion ?? 1 })
              : library.status === 'unpublished'
                ? t('Unpublished')
                : t('Not published')}
          </Row>
        </dl>
      </Section>
      {info && (
        <Section title={t('Sharing')}>
          <LabelledSwitch
            label={t('Viewers can copy, save, and export from this file')}
            checked={info.viewersCanCopy}
            disabled={!info.access.canManage}
            onChange={(on) =>
              void change(async () => setInfo(await fileSettings.setViewersCanCopy(fileKey, on)))
            }
          />
        </Section>
      )}
      <Section
        title={t('Libraries in this file')}
        hint={t('Components, styles and variables from these libraries can be used here.')}
      >
        {!libraries && <Spinner />}
        {libraries?.length === 0 && <p>{t('No libraries are published yet.')}</p>}
        {libraries?.map(({ key, name }) => (
          <LabelledSwitch
            key={key}
            label={name}
            checked={file.enabledLibraries.includes(key)}
            onChange={(on) => void change(() => fileSettings.libraries.setEnabled(fileKey, key, on))}
          />
        ))}
      </Section>
    </>
  )
}
