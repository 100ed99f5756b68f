import { createContext, useContext } from 'react'
import type { OrgFile, OrgInfo, OrgTeam } from '../../../shared/cloud/orgs/records.ts'
import type { OrgMember, OrgProject, WorkspacePrefs } from '../../../shared/store/index.ts'
import type { ToastOptions } from '../../design/index.ts'
import type { FileBrowserModel } from '../browser.ts'
import { showErrorMessage, showMessage } from '../messages.ts'
import { orgErrorMessage } from './errors.ts'
import type { DestinationRow, DestinationSection } from './pages.ts'

/** What the user may do with the fonts of a team. */
export interface TeamFontRights {
  canManage: boolean
}

export type OrgDialog =
  | { kind: 'ask-upgrade' }
  | {
      kind: 'move'
      title: string
      sections: Promise<DestinationSection[]>
      onMove: (row: DestinationRow) => void
    }
  | { kind: 'rename-file'; file: OrgFile }
  | { kind: 'rename-folder'; folder: OrgProject }
  | { kind: 'new-folder'; teamId: string; parentId: string | null }
  | { kind: 'create-team' }
  | { kind: 'rename-team' | 'team-icon' | 'leave-team' | 'delete-team'; team: OrgTeam }
  | { kind: 'libraries' }
  | { kind: 'library-analytics'; key: string; name: string }
  | { kind: 'team-settings'; team: OrgTeam; canAdmin: boolean; fonts: TeamFontRights | null }
  | { kind: 'team-fonts'; team: OrgTeam; canManage: boolean }
  | { kind: 'transfer'; team: OrgTeam; members: readonly OrgMember[] }
  | { kind: 'delete-files'; files: readonly OrgFile[] }
  | { kind: 'delete-folder'; folder: OrgProject }
  | { kind: 'rename-org' | 'org-icon' | 'delete-org' | 'leave-org' }

/** The organisation that is currently shown, with the data and functions that all its pages use. */
export interface OrgView {
  browser: FileBrowserModel
  orgId: string
  /** Details of the organisation. Undefined until they have been loaded. */
  info: OrgInfo | undefined
  name: string
  isAdmin: boolean
  userId: string | null
  /** URL of the cloud service, for links to files. Null while no user is logged in. */
  server: string | null
  /** Keys of the files that are published as libraries. */
  libraries: ReadonlySet<string>
  /** The user's display settings, such as the sort order, and their starred files. */
  prefs: WorkspacePrefs | null
  ask(dialog: OrgDialog): void
}

export const OrgContext = createContext<OrgView | null>(null)

export function useOrg(): OrgView {
  const view = useContext(OrgContext)
  if (!view) throw new Error('outside of an organisation')
  return view
}

export const showOrgError = (error: unknown): void => showErrorMessage(error, orgErrorMessage(error))

/**
 * Makes a change, and shows the message `done` when it has succeeded. If it fails, shows the error and returns null.
 */
export async function saveChange<T>(
  change: () => Promise<T>,
  done?: string | Pick<ToastOptions, 'message' | 'action'>,
): Promise<{ value: T } | null> {
  try {
    const value = await change()
    if (done) showMessage(typeof done === 'string' ? { message: done } : done)
    return { value }
  } catch (error) {
    showOrgError(error)
    return null
  }
}

/**
 * Makes a change like `saveChange`, but returns whether it has succeeded. Dialogs use this, because they close only
 * after a success.
 */
export const saveSucceeds = async (...change: Parameters<typeof saveChange>): Promise<boolean> =>
  (await saveChange(...change)) !== null
