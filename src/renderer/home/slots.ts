import type { ComponentType } from 'react'
import type { ListedFile, WorkspacePrefs } from '../../shared/store/index.ts'
import type { FileCardProps } from '../design/files/cards.tsx'
import type { MainFile } from './branch-switcher.tsx'

export interface SpaceProps {
  orgId: string
  /** The name for the user's own files in the menu that lists the organisations. */
  teamName: string
  prefs: WorkspacePrefs | null
}

/**
 * Features that add their own screens to the file browser. Menus and cards offer only features that are registered
 * here.
 */
interface HomeSlots {
  /** The dialog with a file's details, members and libraries. */
  FileSettings?: ComponentType<{ file: ListedFile; onClose: () => void }>
  /**
   * A React hook that returns the number of a file's branches, and a function that opens their menu. Pass null for a
   * folder.
   */
  useBranches?: (file: ListedFile | null) => FileCardProps['branches']
  /** Opens the menu of a file's branches at a position on the page. */
  openBranches?: (main: MainFile, at: { x: number; y: number }) => Promise<void>
  /** A React hook that returns the name of a branch's main file. For other files it returns undefined. */
  useMainName?: (file: ListedFile | null) => string | undefined
  /** The pages of an organisation, which are shown instead of the user's own files. */
  OrganizationSpace?: ComponentType<SpaceProps>
  /** Whether the editor can convert design files to Social files. */
  convertToSocial?: true
  openSettings?: (page: 'account' | 'notifications') => void
}

export const homeSlots: HomeSlots = {}
