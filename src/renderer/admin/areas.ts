/** The areas of the admin console, in the order in which its sidebar lists them. */
import type { ComponentType } from 'react'
import type { IconName } from '../design/index.ts'
import type { AdminInputs, AreaId, ConsoleStore } from './admin-state.ts'
import { ActivityTab } from './logs/ActivityTab.tsx'
import { DeveloperLogsTab } from './logs/DeveloperLogsTab.tsx'
import { Dashboard } from './overview/Dashboard.tsx'
import { GuestRequestsPage, SeatRequestsPage } from './overview/requests.tsx'
import { PeopleTab } from './people/PeopleTab.tsx'
import { UserGroupsTab } from './people/UserGroupsTab.tsx'
import { BillingTab } from './places/BillingTab.tsx'
import { TeamsTab } from './places/TeamsTab.tsx'
import { UnassignedDraftsTab } from './places/UnassignedDraftsTab.tsx'
import { WorkspaceSettings, WorkspacesTab } from './places/WorkspacesTab.tsx'
import { FontsTab } from './resources/FontsTab.tsx'
import { LibrariesTab } from './resources/LibrariesTab.tsx'
import { PluginsTab } from './resources/PluginsTab.tsx'
import { SettingsTab } from './settings/SettingsTab.tsx'

/**
 * Areas are plain data, so an id can stand for different pages in different lists: `workspaces`
 * opens `WorkspacesTab` for an organisation admin but `WorkspaceSettings` for somebody who manages
 * one workspace. Within one list, each id occurs once.
 */
export interface Area {
  id: AreaId
  /** English name, translated when it is shown. */
  label: string
  icon: IconName
  /**
   * `onView` is the only prop a page is given. Whatever else it shows, such as the organisation or
   * the store, has to come from shared state like `useAdmin`.
   */
  page: ComponentType<{ onView: (area: AreaId) => void }>
  /** The part of the store that this area needs. If the store doesn't have it, the area is hidden. */
  needs?: keyof ConsoleStore
}

interface AreaGroup {
  label: string
  areas: readonly Area[]
}

/**
 * Shared by the organisation and workspace lists, so an edit here changes both. `orgLibraries` is
 * an optional part of `ConsoleStore`; without it, this area disappears from both lists.
 */
const LIBRARIES: Area = {
  id: 'libraries',
  label: 'Libraries',
  icon: '24.book',
  page: LibrariesTab,
  needs: 'orgLibraries',
}
const PLUGINS: Area = {
  id: 'plugins',
  label: 'Plugins and widgets',
  icon: '24.plugin',
  page: PluginsTab,
  needs: 'plugins',
}

/**
 * Has no `needs`, so it is shown with every store. The list for billing group managers spreads
 * this object and replaces only the label, which keeps id, icon and page the same in both places.
 */
const BILLING: Area = {
  id: 'billing',
  label: 'Plan and billing groups',
  icon: '24.credit-card',
  page: BillingTab,
}

/**
 * Every group here has at least one area without `needs`, so filtering can't leave a heading with
 * nothing under it. Keep that true when adding a group, because `areaGroupsFor` doesn't drop empty
 * ones.
 */
const ORGANISATION_AREAS: readonly AreaGroup[] = [
  { label: '', areas: [{ id: 'dashboard', label: 'Dashboard', icon: '24.home', page: Dashboard }] },
  {
    label: 'People',
    areas: [
      { id: 'people', label: 'People', icon: '24.people', page: PeopleTab },
      { id: 'groups', label: 'User groups', icon: '24.list.bullet', page: UserGroupsTab },
      { id: 'seatRequests', label: 'Seat requests', icon: '24.key', page: SeatRequestsPage },
      { id: 'guestRequests', label: 'Guest requests', icon: '24.person', page: GuestRequestsPage },
      BILLING,
    ],
  },
  {
    label: 'Content',
    areas: [
      { id: 'teams', label: 'Teams', icon: '24.folder', page: TeamsTab },
      { id: 'workspaces', label: 'Workspaces', icon: '24.building', page: WorkspacesTab },
      { id: 'drafts', label: 'Unassigned drafts', icon: '24.file', page: UnassignedDraftsTab },
      LIBRARIES,
      { id: 'fonts', label: 'Fonts', icon: '24.text', page: FontsTab },
      PLUGINS,
    ],
  },
  {
    label: 'Organization',
    areas: [
      { id: 'settings', label: 'Settings', icon: '24.settings', page: SettingsTab },
      { id: 'activity', label: 'Activity', icon: '24.table', page: ActivityTab },
      { id: 'logs', label: 'Developer logs', icon: '24.code', page: DeveloperLogsTab },
    ],
  },
]

/** The areas for a user who manages only one workspace. */
const WORKSPACE_AREAS: readonly AreaGroup[] = [
  {
    label: '',
    areas: [
      { id: 'workspaces', label: 'Workspace', icon: '24.building', page: WorkspaceSettings },
      LIBRARIES,
      PLUGINS,
    ],
  },
]

/** The areas for a user who manages only billing groups. */
const BILLING_GROUP_AREAS: readonly AreaGroup[] = [
  { label: '', areas: [{ ...BILLING, label: 'Billing groups' }] },
]

/**
 * `workspace` is tested first and wins if `groupsOnly` is set too. Groups are copied before
 * filtering, so the shared tables stay intact, but each call returns new arrays. For example, a
 * workspace admin whose store has `plugins` but no `orgLibraries` gets one group with `workspaces`
 * and `plugins`.
 */
export const areaGroupsFor = ({ workspace, groupsOnly, store }: AdminInputs): readonly AreaGroup[] =>
  (workspace ? WORKSPACE_AREAS : groupsOnly ? BILLING_GROUP_AREAS : ORGANISATION_AREAS).map((group) => ({
    ...group,
    areas: group.areas.filter(({ needs }) => !needs || store[needs]),
  }))
