/** Lists the members of a team or folder. Users with sufficient permission can also invite people and change roles. */
import type { ReactNode } from 'react'
import type { OrgTeam } from '../../../shared/cloud/orgs/records.ts'
import { t, tp, tx } from '../../../shared/i18n/index.ts'
import type { MemberRole, OrgMember, OrgProject, TeamRequest } from '../../../shared/store/index.ts'
import { Avatar, Button, Select, useT } from '../../design/index.ts'
import { saveChange, useOrg } from './context.ts'
import { InviteRow, roleOptions } from './InviteRow.tsx'
import { teamAccessOf, teamAccessOptions, teamAccessPatch } from './team-access.ts'

/**
 * The part of a member that a cell needs. It is narrower than OrgMember so that someone who merely
 * asks to join, and has no member record yet, can be shown in the same way.
 */
type Cell = Pick<OrgMember, 'group' | 'email' | 'pending'> & {
  person: Pick<NonNullable<OrgMember['person']>, 'name' | 'email' | 'picture'> | null
}

/**
 * Uses || rather than ??, so that an empty name also falls through to the next choice. A person
 * without a name is called by their address, and so is someone invited who has no person record.
 * The result can be empty, and callers supply their own fallback.
 */
const memberName = ({ person, group, email }: Cell): string =>
  person?.name || group?.name || person?.email || email || ''

function MemberCell(member: Cell) {
  const { person, group, email, pending } = member
  const name = memberName(member)
  const address = person?.email ?? email ?? ''
  // The first match wins: a group shows its size, then an open invitation shows “Invited”, and
  // otherwise the address appears. The address is left out when it already serves as the name, so
  // that a person without a name does not show it twice.
  const second = group
    ? tp(group.memberCount, '1 member', '{n} members')
    : pending
      ? t('Invited')
      : address === name
        ? ''
        : address
  return (
    <span className="org-person">
      <Avatar name={name || '?'} src={person?.picture} size={32} />
      <span>
        <strong>{name}</strong>
        {second && <small>{second}</small>}
      </span>
    </span>
  )
}

/**
 * The order matters, because admins have a role as well. TeamAccessAndMembers stores a new admin
 * with the role “editor”, so testing the role first would show “can edit” instead of “admin”.
 */
const roleText = ({ owner, admin, role }: Pick<OrgMember, 'owner' | 'admin' | 'role'>): string =>
  owner ? t('owner') : admin ? t('admin') : role === 'editor' ? t('can edit') : t('can view')

const MemberRow = ({ children }: { children: ReactNode }) => <li className="org-member">{children}</li>

/**
 * canEdit shows the row for inviting people, while canAdmin shows the access setting and makes
 * permissions selectable. Neither flag affects the requests: that section appears whenever the
 * list is not empty, so the caller decides who gets to see it.
 */
interface TeamMembersProps {
  team: OrgTeam
  members: readonly OrgMember[]
  requests: readonly TeamRequest[]
  canEdit: boolean
  canAdmin: boolean
}

export function TeamAccessAndMembers({ team, members, requests, canEdit, canAdmin }: TeamMembersProps) {
  const t = useT()
  const { browser, name: orgName } = useOrg()
  const { teams } = browser.backend.org
  // “remove” is an action and not a state. It shares the list with the permissions, but the
  // selected value is either “admin” or the member's role.
  const permissions = [
    { value: 'admin' as const, label: t('admin') },
    ...roleOptions(),
    '-' as const,
    { value: 'remove' as const, label: tx('member', 'Remove') },
  ]
  // The select offers one choice where the backend takes two values, a role and an admin flag.
  // “admin” becomes role “editor” with admin true, and “viewer” becomes role “viewer” with admin
  // false. Choosing a plain role therefore also takes away the admin right. Owners get no select,
  // so this is not reached for them.
  const changeMember = ({ principal }: OrgMember, to: 'admin' | MemberRole | 'remove') =>
    void saveChange(() =>
      to === 'remove'
        ? teams.removeMember(team.id, principal)
        : teams.setMember(team.id, principal, {
            role: to === 'admin' ? 'editor' : to,
            admin: to === 'admin',
          }),
    )
  return (
    <div className="org-members">
      {canAdmin && (
        <div className="org-setting">
          <span>{t('Who has access')}</span>
          <Select
            label={t('Who has access')}
            size="large"
            value={teamAccessOf(team)}
            options={teamAccessOptions(orgName)}
            onChange={(choice) => void saveChange(() => teams.update(team.id, teamAccessPatch(choice)))}
          />
        </div>
      )}
      {canEdit && (
        <InviteRow members={members} onInvite={(invitation) => teams.invite(team.id, invitation)} />
      )}
      {requests.length > 0 && (
        <section>
          <h2>{t('Requests to join')}</h2>
          <ul>
            {requests.map(({ userId, person }) => (
              <MemberRow key={userId}>
                <MemberCell person={person} group={null} email={person.email} pending={false} />
                <Button onClick={() => void saveChange(() => teams.answerRequest(team.id, userId, false))}>
                  {t('Decline')}
                </Button>
                <Button
                  variant="primary"
                  onClick={() => void saveChange(() => teams.answerRequest(team.id, userId, true))}
                >
                  {t('Approve')}
                </Button>
              </MemberRow>
            ))}
          </ul>
        </section>
      )}
      <ul aria-label={t('Members')}>
        {members.map((member) => (
          <MemberRow key={member.principal}>
            <MemberCell {...member} />
            {canAdmin && !member.owner ? (
              <Select
                variant="ghost"
                width="hug"
                label={t('{name}’s permission', { name: memberName(member) || t('Member') })}
                value={member.admin ? 'admin' : member.role}
                options={permissions}
                onChange={(to) => changeMember(member, to)}
              />
            ) : (
              <span className="org-role">{roleText(member)}</span>
            )}
          </MemberRow>
        ))}
      </ul>
    </div>
  )
}

/**
 * Unlike a team, a folder has a single flag: canEdit covers the access setting, inviting and
 * changing roles.
 */
interface FolderMembersProps {
  project: OrgProject
  /** Name of the team or folder that contains this folder. */
  parentName: string
  members: readonly OrgMember[]
  canEdit: boolean
}

/**
 * Lists who can reach a folder and where that access comes from. Members inherited from the team
 * appear as plain text with “from team”, even for someone who can edit, because their permission
 * is not set on this folder. Owners cannot be changed here either.
 */
export function FolderAccessAndMembers({ project, parentName, members, canEdit }: FolderMembersProps) {
  const t = useT()
  const { browser } = useOrg()
  const { projects } = browser.backend.org
  // Keyed by the values of project.access, so a new kind of access needs a sentence here as well
  // as an option in the select below.
  const sentence = {
    inherited: t('Everyone in {parent} has access to {folder}.', {
      parent: parentName,
      folder: project.name,
    }),
    limited: t('Only invited people have access to {folder}.', { folder: project.name }),
  }
  // Folders know no admins, so the role is passed on as it is, without the flag that teams use.
  // principal identifies the member, be it a person or a user group.
  const changeMember = ({ principal }: OrgMember, to: MemberRole | 'remove') =>
    void saveChange(() =>
      to === 'remove'
        ? projects.removeMember(project.id, principal)
        : projects.setMember(project.id, principal, to),
    )
  return (
    <div className="org-members">
      <div className="org-setting">
        <span>{sentence[project.access]}</span>
        {canEdit && (
          <Select
            label={tx('rights', 'Access')}
            size="large"
            value={project.access}
            options={[
              { value: 'inherited' as const, label: t('Same as {parent}', { parent: parentName }) },
              { value: 'limited' as const, label: t('Only invited people') },
            ]}
            onChange={(access) => void saveChange(() => projects.update(project.id, { access }))}
          />
        )}
      </div>
      {canEdit && (
        <InviteRow members={members} onInvite={(invitation) => projects.invite(project.id, invitation)} />
      )}
      <ul aria-label={t('Members')}>
        {members.map((member) => (
          <MemberRow key={member.principal}>
            <MemberCell {...member} />
            {canEdit && !member.inherited && !member.owner ? (
              <Select
                variant="ghost"
                width="hug"
                label={t('{name}’s permission', { name: memberName(member) || t('Member') })}
                value={member.role}
                options={[
                  ...roleOptions(),
                  '-' as const,
                  { value: 'remove' as const, label: tx('member', 'Remove') },
                ]}
                onChange={(to) => changeMember(member, to)}
              />
            ) : (
              <span className="org-role">
                {roleText(member)}
                {member.inherited && ` · ${t('from team')}`}
              </span>
            )}
          </MemberRow>
        ))}
      </ul>
    </div>
  )
}

/**
 * Offers to join a team or to ask for it. Once a request is pending, the button is disabled, so
 * that it can't be sent twice.
 */
export function JoinTeamButton({ team }: { team: OrgTeam }) {
  const t = useT()
  const { browser } = useOrg()
  const join = async () => {
    // The same call serves joining and asking, and the returned status tells which one happened.
    // If saving failed there is no value, and nothing more is said.
    const joined = await saveChange(() => browser.backend.org.teams.join(team.id))
    // The message can't go with the first call, because the status is not known until that has
    // finished. So a second saveChange, whose change does nothing, carries the text.
    if (joined?.value.status === 'requested')
      await saveChange(async () => {}, t('Asked to join {name}', { name: team.name }))
  }
  if (team.me?.requested)
    return (
      <Button size="large" disabled>
        {t('Requested')}
      </Button>
    )
  // Affects just the look and the wording. The message after a click follows the returned status,
  // not this value.
  const isOpen = team.orgAccess !== 'none'
  return (
    <Button size="large" variant={isOpen ? 'primary' : 'secondary'} onClick={() => void join()}>
      {isOpen ? t('Join team') : t('Ask to join')}
    </Button>
  )
}
