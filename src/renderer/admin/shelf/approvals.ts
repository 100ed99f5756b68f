import type {
  ApprovalScope,
  ExtensionKind,
  PluginApproval,
} from '../../../shared/cloud/orgs/shelf-records.ts'

export interface GroupedApproval {
  pluginId: string
  kind: ExtensionKind
  name: string
  /** For everyone in the organisation. */
  org: boolean
  workspaceIds: string[]
  /** The first of its approvals. */
  addedAt: number
}

/** One line for each plugin, however many scopes it is approved for. */
export function groupApprovals(rows: readonly PluginApproval[]): GroupedApproval[] {
  const groups = new Map<string, GroupedApproval>()
  for (const { pluginId, kind, name, scope, addedAt } of rows) {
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

export function scopeOf({ org, ids }: ScopeChoice, workspaceId?: string): ApprovalScope {
  if (workspaceId) return { type: 'workspace', ids: [workspaceId] }
  return org ? { type: 'org' } : { type: 'workspace', ids: [...ids] }
}

/** What the "id" of a manifest looks like. */
export const isPluginId = (text: string): boolean => /^[\w.:-]{1,100}$/.test(text)
