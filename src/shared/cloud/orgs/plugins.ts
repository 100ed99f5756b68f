/** Operations on the approval of plugins and widgets, and on members' requests for them. */

import type {
  ApprovalScope,
  ExtensionKind,
  ExtensionManifest,
  PluginApproval,
  PluginRequest,
} from './library-plugin-records.ts'
import {
  adminScopeOf,
  logEvent,
  nextRecordNumber,
  type OrgContext,
  refuse,
  requireAdminScope,
  requirePerson,
} from './org-context.ts'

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
export interface PluginWish {
  pluginId: string
  kind: ExtensionKind
  name: string
  manifest: ExtensionManifest | null
  reason: string
  workspaceId?: string
}

/**
 * Maximum length of one person's unanswered requests as JSON, in characters. All requests of an organisation are stored
 * in one record. It must not get too large, because every operation reads it.
 */
const MOST_WAITING = 1_000_000

const workspaceIdOf = ({ scope }: PluginApproval) => (scope.type === 'org' ? null : scope.id)
const REQUESTS = { plugin: 'pluginRequests', widget: 'widgetRequests' } as const

export const createPluginOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  /**
   * Throws unless the acting user may decide about plugins in all these workspaces. Null means the whole organisation,
   * for which only admins of the organisation may decide.
   */
  function decidesFor(places: readonly (string | null)[]): void {
    const { orgAdmin, workspaces } = adminScopeOf(orgContext)
    if (!orgAdmin && !places.every((id) => id !== null && workspaces.has(id)))
      refuse('forbidden', 'Only admins can change this')
  }

  function approve({ pluginId, kind, name, scope }: ApprovalInput): void {
    const places = scope.type === 'org' ? [null] : [...new Set(scope.ids)]
    if (places.length === 0) refuse('invalid', 'Choose a workspace')
    decidesFor(places)
    for (const id of places)
      if (id !== null && !org.workspaces.some((workspace) => workspace.id === id))
        refuse('not-found', "This workspace isn't there any more")
    for (const id of places) {
      const isSame = (one: PluginApproval) =>
        one.pluginId === pluginId && one.kind === kind && workspaceIdOf(one) === id
      if (org.approvals.some(isSame)) continue
      org.approvals.push({
        orgId: org.id,
        pluginId,
        kind,
        name,
        scope: id === null ? { type: 'org' } : { type: 'workspace', id },
        addedBy: orgContext.me,
        addedAt: orgContext.now(),
      })
      const entity = { type: kind, id: pluginId, name }
      logEvent(orgContext, `${kind}_approvelist_add`, entity, id === null ? {} : { workspace_id: id })
    }
  }

  return {
    admin(_org: string, kind: ExtensionKind) {
      const { orgAdmin, workspaces } = requireAdminScope(orgContext)
      const isNear = (place: string | null) => orgAdmin || (place !== null && workspaces.has(place))
      return {
        approved: org.approvals.filter(
          (one) => one.kind === kind && (workspaceIdOf(one) === null || isNear(workspaceIdOf(one))),
        ),
        requests: org.pluginRequests.filter((one) => one.kind === kind && isNear(one.workspaceId)),
        private: org.privatePlugins.filter((one) => one.kind === kind),
      }
    },

    approve(_org: string, input: ApprovalInput): void {
      if (!input.pluginId) refuse('invalid', 'an approval is {pluginId, kind, name, scope}')
      approve(input)
    },

    /**
     * Withdraws the approval of a plugin or widget. If a plugin and a widget have the same id, `kind` selects one of
     * them. Without it, both lose their approval.
     */
    unapprove(_org: string, pluginId: string, workspaceId?: string, kind?: ExtensionKind): void {
      if (!pluginId || pluginId.length > 200) refuse('invalid', 'bad plugin id')
      decidesFor([workspaceId ?? null])
      const ends = (one: PluginApproval) =>
        one.pluginId === pluginId &&
        workspaceIdOf(one) === (workspaceId ?? null) &&
        (!kind || one.kind === kind)
      for (const { kind, name } of org.approvals.filter(ends)) {
        const details = workspaceId ? { workspace_id: workspaceId } : {}
        logEvent(orgContext, `${kind}_approvelist_remove`, { type: kind, id: pluginId, name }, details)
      }
      org.approvals = org.approvals.filter((one) => !ends(one))
    },

    answer(_org: string, id: string, answer: PluginAnswer): PluginRequest {
      requireAdminScope(orgContext)
      const request =
        org.pluginRequests.find((one) => one.id === id) ??
        refuse('not-found', "This request isn't there any more")
      decidesFor([request.workspaceId])
      if (request.state !== 'pending') refuse('conflict', 'This request was already answered')
      const { pluginId, kind, name } = request
      const { workspaceIds: ids } = answer
      if (answer.approve)
        approve({ pluginId, kind, name, scope: ids ? { type: 'workspace', ids } : { type: 'org' } })
      else
        logEvent(
          orgContext,
          `${kind}_request_decline`,
          { type: kind, id: pluginId, name },
          { request_id: id },
        )
      return Object.assign(request, {
        state: answer.approve ? 'approved' : 'declined',
        declineReason: answer.approve ? '' : (answer.reason ?? ''),
        answeredAt: orgContext.now(),
      })
    },

    /**
     * Deletes a private plugin, which is published only within the organisation. Its members can't use the plugin any
     * more.
     */
    removePrivate(id: string): void {
      const plugin =
        org.privatePlugins.find((one) => one.id === id) ??
        refuse('not-found', "This plugin isn't there any more")
      if (!plugin.canManage) refuse('forbidden', 'Only admins can change this')
      org.privatePlugins = org.privatePlugins.filter((one) => one !== plugin)
    },

    /**
     * Requests the approval of a plugin for the acting user. If such a request is already pending, it is
     * returned instead.
     */
    request(_org: string, { workspaceId, ...wish }: PluginWish): PluginRequest {
      const { id, email, name, role, workspaceId: own } = requirePerson(orgContext, orgContext.me)
      if (role === 'guest' || !org.settings[REQUESTS[wish.kind]])
        refuse('forbidden', "Members can't request plugins here")
      const waiting = org.pluginRequests.filter((one) => one.state === 'pending' && one.requestedBy.id === id)
      const known = waiting.find((one) => one.pluginId === wish.pluginId && one.kind === wish.kind)
      if (known) return known
      if (JSON.stringify([...waiting, wish]).length > MOST_WAITING)
        refuse('invalid', 'An admin has to answer your other requests first')
      const request: PluginRequest = {
        id: `pr${nextRecordNumber(orgContext)}`,
        orgId: org.id,
        ...wish,
        reason: wish.reason.trim(),
        requestedBy: { id, email, name },
        workspaceId: org.workspaces.some((one) => one.id === workspaceId) ? (workspaceId ?? null) : own,
        state: 'pending',
        declineReason: '',
        createdAt: orgContext.now(),
        answeredAt: null,
      }
      org.pluginRequests = [request, ...org.pluginRequests]
      return request
    },
  }
}
