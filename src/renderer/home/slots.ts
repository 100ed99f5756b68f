import type { ComponentType } from 'react'
import type { ListedFile } from '../../shared/store/index.ts'
import type { NotificationItem, NotificationsService } from './account/bell.ts'

/**
 * Room for features that bring screens of their own into the file browser. What isn't there is neither shown
 * nor offered: no menu has its entry and no card its button.
 */
interface HomeSlots {
  /** A file's details, people and libraries. */
  FileSettings?: ComponentType<{ file: ListedFile; onClose: () => void }>
  /** On the card of a file with branches. */
  BranchSwitcher?: ComponentType<{ file: ListedFile }>
  /** The pages of an organisation, in place of the list of files. */
  OrganizationArea?: ComponentType
  /** The editor can turn a design file into a Social file. */
  convertToSocial?: true
  /** The signed-in person; without one there is no bell. */
  useAccount?: () => { userId?: string; isOperator: boolean }
  signOut?: () => Promise<void>
  /** What the bell opens. */
  Notifications?: ComponentType<{
    service: NotificationsService
    onOpen: (item: NotificationItem) => void
    onClose: () => void
    onSettings: () => void
  }>
  openSettings?: (page: 'account' | 'notifications') => void
}

export const slots: HomeSlots = {}
