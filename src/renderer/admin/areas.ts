/** The console's places, in the order they are shown. */
import type { ComponentType } from 'react'
import type { IconName } from '../design/index.ts'
import type { AreaId } from './context.ts'
import { Dashboard } from './overview/Dashboard.tsx'
import { GuestRequestsPage, SeatRequestsPage } from './overview/requests.tsx'
import { PeopleTab } from './people/PeopleTab.tsx'
import { UserGroupsTab } from './people/UserGroupsTab.tsx'

export interface Area {
  id: AreaId
  /** English. */
  label: string
  icon: IconName
  page: ComponentType<{ onView: (area: AreaId) => void }>
}

interface AreaGroup {
  label: string
  areas: readonly Area[]
}

const GROUPS: readonly AreaGroup[] = [
  { label: '', areas: [{ id: 'dashboard', label: 'Dashboard', icon: '24.home', page: Dashboard }] },
  {
    label: 'People',
    areas: [
      { id: 'people', label: 'People', icon: '24.people', page: PeopleTab },
      { id: 'groups', label: 'User groups', icon: '24.list.bullet', page: UserGroupsTab },
      { id: 'seatRequests', label: 'Seat requests', icon: '24.key', page: SeatRequestsPage },
      { id: 'guestRequests', label: 'Guest requests', icon: '24.person', page: GuestRequestsPage },
    ],
  },
]

export const areasFor = (_workspaceOnly: boolean): readonly AreaGroup[] => GROUPS
