/** Operations on workspaces, billing groups, and the drafts that removed people left behind. */
import { t } from '../../i18n/index.ts'
import { isValidLinkHours, REQUIRES_GOVERNANCE_PLUS } from '../governance.ts'
import {
  adminScopeOf,
  isAdmin,
  logEvent,
  namedEntity,
  nextRecordNumber,
  type OrgContext,
  orgEntity,
  personRefOf,
  refuse,
  requireAdminScope,
  requirePerson,
  updateMemberAndTeamCounts,
} from './org-context.ts'
import type { OrgBillingGroup, OrgFile, OrgWorkspace, PersonRef, WorkspaceSharing } from './records.ts'

export const LINK_HOURS_REFUSED = 'Links must expire within 1 hour to 31 days'
const NEEDS_ADMIN = 'A workspace needs at least one workspace admin'

export interface MemberChange {
  add?: string[]
  remove?: string[]
}
export interface WorkspacePatch {
  name?: string
  hidden?: boolean
  adminIds?: string[]
  defaultTeamIds?: string[]
  sharing?: WorkspaceSharing | null
  members?: MemberChange
  teams?: MemberChange
}
export type DraftsDestination = { teamId?: string | null; projectId?: string | null; userId?: string }

/** Compares two lists of admins and returns the ids that were added and removed. */
function compareAdmins(currentAdmins: readonly PersonRef[], newAdminIds: readonly string[]) {
  const held = new Set(currentAdmins.map(({ id }) => id))
  return {
    added: newAdminIds.filter((id) => !held.has(id)),
    removed: [...held].filter((id) => !newAdminIds.includes(id)),
  }
}

const linkRulesKey = (sharing: WorkspaceSharing | null) => {
  const { publicLinks, passwordRequired, linkExpiryMaxHours } = sharing ?? {}
  return JSON.stringify([
    publicLinks ?? 'org',
    passwordRequired ?? 'org',
    linkExpiryMaxHours === undefined ? 'org' : linkExpiryMaxHours,
  ])
}

const fileEntity = ({ key, name, editorType }: OrgFile) => ({
  type: 'file',
  id: key,
  key,
  name,
  editor_type: editorType,
  link_access: 'inherit',
  proto_link_access: 'inherit',
})

export const createWorkspaceOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  const workspaceOf = (id: string): OrgWorkspace =>
    org.workspaces.find((workspace) => workspace.id === id) ??
    refuse('not-found', "This workspace isn't there any more")
  const groupOf = (id: string): OrgBillingGroup =>
    org.billingGroups.find((group) => group.id === id) ??
    refuse('not-found', "This billing group isn't there any more")
  /**
   * Whether the acting user can see a billing group. Admins of the organisation see all groups, other users only the
   * groups that they manage.
   */
  const isOwn = ({ admins }: OrgBillingGroup) =>
    isAdmin(orgContext) || admins.some(({ id }) => id === orgContext.me)
  const refsOf = (ids: readonly string[]) => [...new Set(ids)].map((id) => personRefOf(orgContext, id))
  const checkName = (name: string, except?: OrgWorkspace) => {
    if (!name) refuse('invalid', 'A workspace needs a name')
    const taken = org.workspaces.some(
      (workspace) => workspace !== except && workspace.name.toLowerCase() === name.toLowerCase(),
    )
    if (taken) refuse('conflict', t('A workspace named "{name}" already exists', { name }))
  }

  function share(workspace: OrgWorkspace, next: WorkspaceSharing | null): void {
    const before = workspace.sharing ?? null
    if (linkRulesKey(before) !== linkRulesKey(next))
      logEvent(orgContext, 'workspace_public_link_setting_change', namedEntity('workspace', workspace), {
        from: before,
        to: next,
      })
    if (before?.fileExporting !== next?.fileExporting)
      logEvent(
        orgContext,
        'workspace_file_export_controls_setting_change',
        namedEntity('workspace', workspace),
        {
          from: before?.fileExporting ?? null,
          to: next?.fileExporting ?? null,
        },
      )
    workspace.sharing = next && Object.keys(next).length > 0 ? { ...next } : null
  }

  function checkPatch(workspace: OrgWorkspace, patch: WorkspacePatch): void {
    if (patch.name?.trim()) checkName(patch.name.trim(), workspace)
    if (patch.adminIds?.length === 0) refuse('invalid', NEEDS_ADMIN)
    for (const id of [...(patch.adminIds ?? []), ...(patch.members?.add ?? [])]) requirePerson(orgContext, id)
    const sharing = patch.sharing
    if (!isValidLinkHours(sharing?.linkExpiryMaxHours)) refuse('invalid', LINK_HOURS_REFUSED)
    const exporting = sharing?.fileExporting
    if (exporting && exporting !== workspace.sharing?.fileExporting && !org.governance.governancePlus)
      refuse('forbidden', REQUIRES_GOVERNANCE_PLUS)
  }

  /**
   * Throws if the acting user may not make these changes. A workspace's own admins may change its name,
   * members, teams and default teams, but can't take people or teams from another workspace.
   */
  function checkReach(workspace: OrgWorkspace, { members, teams, ...patch }: WorkspacePatch): void {
    const { orgAdmin, workspaces } = adminScopeOf(orgContext)
    if (orgAdmin) return
    const isFree = (id: string) =>
      [...org.people, ...org.teams].every(
        (one) => one.id !== id || (one.workspaceId ?? workspace.id) === workspace.id,
      )
    const { name: _, defaultTeamIds: __, ...others } = patch
    const added = [...(members?.add ?? []), ...(teams?.add ?? [])]
    if (!workspaces.has(workspace.id) || Object.keys(others).length > 0 || !added.every(isFree))
      refuse('forbidden', 'Only admins of the organization can do this')
  }

  function changeMembers(workspace: OrgWorkspace, { add = [], remove = [] }: MemberChange): void {
    const entity = namedEntity('workspace', workspace)
    for (const id of add) {
      requirePerson(orgContext, id).workspaceId = workspace.id
      logEvent(orgContext, 'workspace_member_add', entity, { user_id: id })
    }
    for (const id of remove) {
      const person = org.people.find((one) => one.id === id)
      if (person?.workspaceId === workspace.id) person.workspaceId = null
      logEvent(orgContext, 'workspace_member_remove', entity, { user_id: id })
    }
  }

  function changeTeams(workspace: OrgWorkspace, { add = [], remove = [] }: MemberChange): void {
    const move = (id: string, to: string | null) => {
      const team = org.teams.find((one) => one.id === id)
      if (!team || (to === null && team.workspaceId !== workspace.id)) return
      team.workspaceId = to
      logEvent(orgContext, 'team_workspace_change', namedEntity('team', team), { workspace_id: to }, team.id)
    }
    for (const id of add) move(id, workspace.id)
    for (const id of remove) move(id, null)
    const here = new Set(org.teams.filter((team) => team.workspaceId === workspace.id).map(({ id }) => id))
    workspace.defaultTeamIds = workspace.defaultTeamIds.filter((id) => here.has(id))
  }

  /** Removes matching files from the drafts that removed people left behind, and calls `tell` for each removed file. */
  function takeDrafts(
    wanted: (file: OrgFile, ownerId: string) => boolean,
    tell: (file: OrgFile) => void,
  ): void {
    for (const entry of org.unassigned) {
      const taken = entry.files.filter((file) => wanted(file, entry.owner.id))
      entry.files = entry.files.filter((file) => !taken.includes(file))
      taken.forEach(tell)
    }
    org.unassigned = org.unassigned.filter(({ files }) => files.length > 0)
  }

  return {
    /** Returns the workspaces that the acting user manages. Admins of the organisation get all workspaces. */
    workspaces(_org: string): OrgWorkspace[] {
      const { orgAdmin, workspaces } = requireAdminScope(orgContext)
      return org.workspaces.filter(({ id }) => orgAdmin || workspaces.has(id))
    },

    createWorkspace(
      _org: string,
      input: { name: string; adminIds: string[]; hidden?: boolean },
    ): OrgWorkspace {
      const name = input.name.trim()
      if (!name) refuse('invalid', 'A workspace needs a name')
      if (input.adminIds.length === 0) refuse('invalid', NEEDS_ADMIN)
      checkName(name)
      const workspace: OrgWorkspace = {
        id: `ws${nextRecordNumber(orgContext)}`,
        name,
        hidden: input.hidden ?? false,
        admins: refsOf(input.adminIds),
        defaultTeamIds: [],
        memberCount: 0,
        teamCount: 0,
        createdAt: orgContext.now(),
      }
      org.workspaces.push(workspace)
      logEvent(orgContext, 'workspace_create', namedEntity('workspace', workspace))
      return workspace
    },

    updateWorkspace(id: string, patch: WorkspacePatch): OrgWorkspace {
      requireAdminScope(orgContext)
      const workspace = workspaceOf(id)
      checkReach(workspace, patch)
      checkPatch(workspace, patch)
      const tell = (type: string, details?: Record<string, unknown>) =>
        logEvent(orgContext, type, namedEntity('workspace', workspace), details)
      const name = patch.name?.trim()
      if (name && name !== workspace.name) {
        workspace.name = name
        tell('workspace_rename')
      }
      if (patch.hidden !== undefined && patch.hidden !== workspace.hidden) {
        workspace.hidden = patch.hidden
        tell('workspace_visibility_setting_change', { hidden: patch.hidden })
      }
      if (patch.adminIds) {
        const { added, removed } = compareAdmins(workspace.admins, patch.adminIds)
        for (const user_id of added) tell('workspace_admins_add', { user_id })
        for (const user_id of removed) tell('workspace_admins_remove', { user_id })
        workspace.admins = refsOf(patch.adminIds)
      }
      if (patch.defaultTeamIds) workspace.defaultTeamIds = [...patch.defaultTeamIds]
      if (patch.sharing !== undefined) share(workspace, patch.sharing)
      if (patch.members) changeMembers(workspace, patch.members)
      if (patch.teams) changeTeams(workspace, patch.teams)
      updateMemberAndTeamCounts(orgContext)
      return workspace
    },

    deleteWorkspace(id: string): void {
      const workspace = workspaceOf(id)
      for (const one of [...org.people, ...org.teams]) if (one.workspaceId === id) one.workspaceId = null
      org.workspaces = org.workspaces.filter((one) => one !== workspace)
      org.approvals = org.approvals.filter(({ scope }) => scope.type === 'org' || scope.id !== id)
      // plugin requests of the workspace's members now have to be answered by admins of the organisation
      for (const request of org.pluginRequests) if (request.workspaceId === id) request.workspaceId = null
      logEvent(orgContext, 'workspace_delete', namedEntity('workspace', workspace))
    },

    billingGroups(_org: string): OrgBillingGroup[] {
      const own = org.billingGroups.filter(isOwn)
      if (own.length === 0 && !isAdmin(orgContext)) refuse('forbidden', 'Only admins can change this')
      return own
    },

    createBillingGroup(_org: string, input: { name: string; adminIds?: string[] }): OrgBillingGroup {
      const name = input.name.trim()
      if (!name) refuse('invalid', 'A billing group needs a name')
      const admins = refsOf(input.adminIds ?? [])
      const group: OrgBillingGroup = { id: `bg${nextRecordNumber(orgContext)}`, name, admins, memberCount: 0 }
      org.billingGroups.push(group)
      logEvent(orgContext, 'license_group_create', orgEntity(orgContext), { billing_group: name })
      return group
    },

    updateBillingGroup(id: string, patch: { name?: string; adminIds?: string[] }): OrgBillingGroup {
      const isTheirs = org.billingGroups.some((one) => one.id === id && isOwn(one))
      if (!isAdmin(orgContext) && (!isTheirs || patch.adminIds))
        refuse('forbidden', 'Only admins of the organization can do this')
      const group = groupOf(id)
      const admins = patch.adminIds && refsOf(patch.adminIds)
      const name = patch.name?.trim()
      if (name && name !== group.name) {
        logEvent(orgContext, 'license_group_rename', orgEntity(orgContext), { from: group.name, to: name })
        group.name = name
      }
      if (admins) {
        const { added, removed } = compareAdmins(group.admins, patch.adminIds ?? [])
        const tell = (type: string, user_id: string) =>
          logEvent(orgContext, type, orgEntity(orgContext), { billing_group: group.name, user_id })
        for (const user of added) tell('license_group_admins_add', user)
        for (const user of removed) tell('license_group_admins_remove', user)
        group.admins = admins
      }
      return group
    },

    deleteBillingGroup(id: string): void {
      const group = groupOf(id)
      for (const person of org.people) if (person.billingGroupId === id) person.billingGroupId = null
      org.billingGroups = org.billingGroups.filter((one) => one !== group)
      logEvent(orgContext, 'license_group_delete', orgEntity(orgContext), { billing_group: group.name })
    },

    unassignedDrafts: (_org: string) => org.unassigned,

    moveUnassigned(
      _org: string,
      input: { to: DraftsDestination; ownerId?: string; fileKeys?: string[] },
    ): void {
      takeDrafts(
        (file, owner) => owner === input.ownerId || Boolean(input.fileKeys?.includes(file.key)),
        (file) =>
          logEvent(orgContext, 'fig_file_move', fileEntity(file), { to: input.to }, input.to.teamId ?? null),
      )
    },

    deleteUnassigned(_org: string, keys: string[]): void {
      takeDrafts(
        (file) => keys.includes(file.key),
        (file) => logEvent(orgContext, 'fig_file_permanent_delete', fileEntity(file)),
      )
    },
  }
}
