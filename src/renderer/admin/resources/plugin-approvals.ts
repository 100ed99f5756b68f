import type {
  ApprovalScope,
  ExtensionKind,
  PluginApproval,
} from '../../../shared/cloud/orgs/library-plugin-records.ts'

export interface GroupedApproval {
  pluginId: string
  kind: ExtensionKind
  name: string
  /** Whether the plugin is approved for the whole organisation. */
  org: boolean
  workspaceIds: string[]
  /** When the plugin was first approved, in ms since 1970. */
  addedAt: number
}

/**
 * Combines all approvals of a plugin into one entry. A plugin has several if it was approved for several workspaces.
 */
export function groupApprovalsByPlugin(approvals: readonly PluginApproval[]): GroupedApproval[] {
  const groups = new Map<string, GroupedApproval>()
  for (const { pluginId, kind, name, scope, addedAt } of approvals) {
    const group = groups.get(pluginId) ?? { pluginId, kind, name, org: false, workspaceIds: [], addedAt }
    groups.set(pluginId, group)
    if (scope.type === 'org') group.org = true
    else group.workspaceIds.push(scope.id)
    group.addedAt = Math.min(group.addedAt, addedAt)
  }
  return [...groups.values()]
}

export interface ScopeChoice {
  org: boolean
  ids: readonly string[]
}
export const EVERYONE: ScopeChoice = { org: true, ids: [] }

export function toApprovalScope({ org, ids }: ScopeChoice, workspaceId?: string): ApprovalScope {
  if (workspaceId) return { type: 'workspace', ids: [workspaceId] }
  return org ? { type: 'org' } : { type: 'workspace', ids: [...ids] }
}

/** Whether a text can be the "id" in a plugin's manifest. */
export const isPluginId = (text: string): boolean => /^[\w.:-]{1,100}$/.test(text)
