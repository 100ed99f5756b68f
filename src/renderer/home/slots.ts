import type { ComponentType } from 'react'
import type { ListedFile, WorkspacePrefs } from '../../shared/store/index.ts'
import type { FileCardProps } from '../design/files/cards.tsx'
import type { MainFile } from './branch-switcher.tsx'

export interface SpaceProps {
  orgId: string
  /** What the person's own files stand under. */
  teamName: string
  prefs: WorkspacePrefs | null
}

/**
 * Room for features that bring screens of their own into the file browser. What isn't there is neither shown
 * nor offered: no menu has its entry and no card its button.
 */
interface HomeSlots {
  /** A file's details, people and libraries. */
  FileSettings?: ComponentType<{ file: ListedFile; onClose: () => void }>
  /** A hook: how many branches a file has, and what a click on the number does; null for a folder. */
  useBranches?: (file: ListedFile | null) => FileCardProps['branches']
  /** The menu that leads from a file to its branches. */
  openBranches?: (main: MainFile, at: { x: number; y: number }) => Promise<void>
  /** A hook: of a branch, the name of the file that it came from. */
  useMainName?: (file: ListedFile | null) => string | undefined
  /** An organisation, in place of the person's own files. */
  OrganizationSpace?: ComponentType<SpaceProps>
  /** The editor can turn a design file into a Social file. */
  convertToSocial?: true
  signOut?: () => Promise<void>
  openSettings?: (page: 'account' | 'notifications') => void
}

export const slots: HomeSlots = {}
