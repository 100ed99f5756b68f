/*
 * Lets the user pick a destination for files, either on this computer or in an organisation, and
 * moves them there. readSections gathers the destinations for the dialog, and the kind of the
 * chosen row decides between the local move command and moveInto, which hands the files to an
 * organisation one by one.
 */
import { useEffect, useState } from 'react'
import { t, tp } from '../../../shared/i18n/index.ts'
import { type Browser, useBrowser } from '../browser.ts'
import { move } from '../commands.ts'
import { tell } from '../messages.ts'
import type { MoveProps } from '../slots.ts'
import { DestinationDialog } from './dialogs/DestinationDialog.tsx'
import { orgErrorText } from './errors.ts'
import { type DestinationRow, type DestinationSection, orgDestinations } from './pages.ts'

/**
 * Marks the ids of local folders and is cut off again before the move: “local:abc” becomes “abc”.
 */
const LOCAL = 'local:'
const here = () => ({ disabled: true, note: t('Current place') })

/** This computer's folders, then those of each organisation that the person may put files into. */
async function readSections(
  browser: Browser,
  current: string | null | undefined,
): Promise<DestinationSection[]> {
  const { index, live } = browser.shown
  const { org } = browser.backend
  // A current of null means that the files are in the drafts. With undefined, no row is marked as
  // the current place.
  const drafts: DestinationRow = {
    id: 'drafts',
    label: t('Drafts'),
    depth: 1,
    kind: 'drafts',
    ...(current === null && here()),
  }
  const folders = index.flatten().map(
    ({ folder, depth }): DestinationRow => ({
      id: `${LOCAL}${folder.id}`,
      label: folder.name,
      depth,
      kind: 'local-folder',
      color: folder.color,
      ...(folder.id === current && here()),
    }),
  )
  // Failures here cost just the part concerned: without the list of organisations the local
  // folders remain, and one organisation that can't be read gets an empty section.
  const orgs = await org.orgs.list().catch(() => [])
  const rows = await Promise.all(
    orgs.map(({ id, role }) => orgDestinations(org, id, { isAdmin: role === 'admin' }).catch(() => [])),
  )
  return [
    { title: live.data.workspace?.teamName || t('Drafts'), rows: [drafts, ...folders] },
    // an organisation's drafts begin there: nothing is moved among them
    ...orgs.map(({ name }, at) => ({
      title: name,
      rows: (rows[at] ?? []).filter(({ kind }) => kind !== 'drafts'),
    })),
  ]
}

/**
 * Moves the files one after another, and a failure does not stop the rest. If one of three fails,
 * the user sees an error for it and then “Moved 2 files to …”.
 */
async function moveInto(browser: Browser, files: readonly string[], { id, label }: DestinationRow) {
  const { org, workspace } = browser.backend
  let moved = 0
  for (const fileKey of files)
    try {
      // The snapshot is awaited first, so a file whose snapshot fails is not moved.
      await org.projects.moveLocalFile(fileKey, id, await org.snapshotOf(fileKey))
      moved++
    } catch (error) {
      const name = browser.known(fileKey)?.name ?? (await workspace.getFile(fileKey).catch(() => null))?.name
      const values = { name: name ?? t('File'), error: orgErrorText(error) }
      tell({ kind: 'error', message: t('Couldn’t move “{name}”: {error}', values) })
    }
  if (moved > 0)
    tell({ message: tp(moved, 'Moved to {place}', 'Moved {n} files to {place}', { place: label }) })
}

/** Moves files within this computer's folders, or into an organisation, where others find them. */
export function MoveAnywhere({ files, title, current, onClose }: MoveProps) {
  const browser = useBrowser()
  const [sections, setSections] = useState<DestinationSection[]>()
  useEffect(() => {
    // Ignores a result that arrives after the dialog has closed or current has changed, so that
    // old sections don't replace newer ones.
    let isWanted = true
    void readSections(browser, current).then((read) => isWanted && setSections(read))
    return () => {
      isWanted = false
    }
  }, [browser, current])
  return (
    <DestinationDialog
      title={title}
      sections={sections}
      onClose={onClose}
      onMove={(row) => {
        onClose()
        const isHere = row.kind === 'drafts' || row.kind === 'local-folder'
        // Null stands for the drafts. For an organisation's row the cut text has no meaning and is
        // not used.
        const folder = row.kind === 'drafts' ? null : row.id.slice(LOCAL.length)
        if (isHere) void move(browser, { files: [...files], folders: [] }, folder)
        else void moveInto(browser, files, row)
      }}
    />
  )
}
