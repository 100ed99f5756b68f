import { t } from '../../shared/i18n/index.ts'
import type { MenuEntry } from '../design/index.ts'

export interface BranchRow {
  name: string
  status: string
  /** In ms. */
  createdAt: number
  /** The branch's local file; empty when this computer has none. */
  branchFileKey: string
  branchKey: string
}

/** The menu that leads from a file to its branches, the newest first. */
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
