import { t } from '../../shared/i18n/index.ts'
import type { MenuEntry } from '../design/index.ts'

export interface BranchRow {
  name: string
  status: string
  /** When the branch was created, in ms since 1970. */
  createdAt: number
  /** Key of the branch's file on this device, or an empty string if there is none. */
  branchFileKey: string
  /** Key of the branch's file at the cloud service. */
  branchKey: string
}

/** Returns the menu that opens a file's active branches, newest first. */
export function branchSwitchMenu(
  rows: readonly BranchRow[],
  { canManage }: { canManage: boolean },
): MenuEntry[] {
  const active = rows.filter(({ status }) => status === 'active').sort((a, b) => b.createdAt - a.createdAt)
  const branches = active.map(({ name, branchFileKey, branchKey }) => ({
    id: `branch:${branchFileKey || branchKey}`,
    label: name,
  }))
  return [
    { id: 'main', label: t('Main file'), checked: true },
    ...(branches.length > 0 ? (['-', { header: t('Branches') }, ...branches] as const) : []),
    '-',
    { id: 'create', label: t('Create branch…'), disabled: !canManage },
    { id: 'see-all', label: t('See all branches') },
  ]
}
