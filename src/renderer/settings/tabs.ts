import type { ComponentType } from 'react'
import { AccountTab } from './AccountTab.tsx'
import { AgentsTab } from './agents/AgentsTab.tsx'
import { AiTab } from './ai/AiTab.tsx'
import { NotificationsTab } from './NotificationsTab.tsx'
import { OperatorTab } from './operator/OperatorTab.tsx'
import { SecurityTab } from './SecurityTab.tsx'
import type { SettingsTab } from './state.ts'

/** In the order of the strip. A tab shows once it has a page; each page loads what it shows. */
export const SETTINGS_TABS: readonly { id: SettingsTab; label: string; page: ComponentType }[] = [
  { id: 'account', label: 'Account', page: AccountTab },
  { id: 'notifications', label: 'Notifications', page: NotificationsTab },
  { id: 'security', label: 'Security', page: SecurityTab },
  { id: 'ai', label: 'AI', page: AiTab },
  { id: 'agents', label: 'Agents', page: AgentsTab },
  { id: 'operator', label: 'Operator', page: OperatorTab },
]
