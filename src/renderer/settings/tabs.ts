import type { ComponentType } from 'react'
import { AccountTab } from './AccountTab.tsx'
import { AgentsTab } from './agents/AgentsTab.tsx'
import { AiTab } from './ai/AiTab.tsx'
import { NotificationsTab } from './NotificationsTab.tsx'
import { OperatorTab } from './operator/OperatorTab.tsx'
import { SecurityTab } from './SecurityTab.tsx'
import type { SettingsTab } from './state.ts'

/**
 * The tabs of the settings dialog, in the order in which they are shown. The labels are translated when they are shown.
 */
export const SETTINGS_TABS: readonly { id: SettingsTab; label: string; page: ComponentType }[] = [
  { id: 'account', label: 'Account', page: AccountTab },
  { id: 'notifications', label: 'Notifications', page: NotificationsTab },
  { id: 'security', label: 'Security', page: SecurityTab },
  { id: 'ai', label: 'AI', page: AiTab },
  { id: 'agents', label: 'Agents', page: AgentsTab },
  { id: 'operator', label: 'Operator', page: OperatorTab },
]
