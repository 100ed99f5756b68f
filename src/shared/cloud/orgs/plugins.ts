/** Which plugins and widgets may run, and what members ask for. */
import { type Desk, log, refuse } from './desk.ts'
import type { ApprovalScope, ExtensionKind, PluginApproval, PluginRequest } from './shelf-records.ts'

export interface ApprovalInput {
  pluginId: string
  kind: ExtensionKind
  name: string
  scope: ApprovalScope
}
export interface PluginAnswer {
  approve: boolean
  reason?: string
  workspaceIds?: string[]
}

const placeOf = ({ scope }: PluginApproval) => (scope.type === 'org' ? null : scope.id)

export const pluginOperations = (desk: Desk) => {
  const { org } = desk
  function approve({ pluginId, kind, name, scope }: ApprovalInput): void {
    const places = scope.type === 'org' ? [null] : [...new Set(scope.ids)]
    for (const id of places)
      if (id !== null && !org.workspaces.some((workspace) => workspace.id === id))
        refuse('not-found', `workspace ${id}`)
    for (const id of places) {
      if (org.approvals.some((one) => one.pluginId === pluginId && placeOf(one) === id)) continue
      org.approvals.push({
        orgId: org.id,
        pluginId,
        kind,
        name,
        scope: id === null ? { type: 'org' } : { type: 'workspace', id },
        addedBy: desk.me,
        addedAt: desk.now(),
      })
      const entity = { type: kind, id: pluginId, name }
      log(desk, `${kind}_approvelist_add`, entity, id === null ? {} : { workspace_id: id })
    }
  }

  return {
    admin: (_org: string, kind: ExtensionKind) => ({
      approved: org.approvals.filter((one) => one.kind === kind),
      requests: org.pluginRequests.filter((one) => one.kind === kind),
      private: org.privatePlugins.filter((one) => one.kind === kind),
    }),

    approve(_org: string, input: ApprovalInput): void {
      if (!input.pluginId) refuse('invalid', 'an approval is {pluginId, kind, name, scope}')
      approve(input)
    },

    unapprove(_org: string, pluginId: string, workspaceId?: string): void {
      if (!pluginId || pluginId.length > 200) refuse('invalid', 'bad plugin id')
      const ends = (one: PluginApproval) =>
        one.pluginId === pluginId && placeOf(one) === (workspaceId ?? null)
      for (const { kind, name } of org.approvals.filter(ends)) {
        const details = workspaceId ? { workspace_id: workspaceId } : {}
        log(desk, `${kind}_approvelist_remove`, { type: kind, id: pluginId, name }, details)
      }
      org.approvals = org.approvals.filter((one) => !ends(one))
    },

    answer(_org: string, id: string, answer: PluginAnswer): PluginRequest {
      const request =
        org.pluginRequests.find((one) => one.id === id) ?? refuse('not-found', `plugin request ${id}`)
      if (request.state !== 'pending') refuse('conflict', 'This request was already answered')
      const { pluginId, kind, name } = request
      const { workspaceIds: ids } = answer
      if (answer.approve)
        approve({ pluginId, kind, name, scope: ids ? { type: 'workspace', ids } : { type: 'org' } })
      else log(desk, `${kind}_request_decline`, { type: kind, id: pluginId, name }, { request_id: id })
      return Object.assign(request, {
        state: answer.approve ? 'approved' : 'declined',
        declineReason: answer.approve ? '' : (answer.reason ?? ''),
        answeredAt: desk.now(),
      })
    },
  }
}
