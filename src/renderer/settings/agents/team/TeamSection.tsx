/*
 * Shows the agent team in two forms: as a group of links, and as a page of rows with controls.
 * Both read service.team() while rendering and call useSetup only to render again when the
 * service's state changes, so they keep no copy of the members. Changes go through
 * service.changeTeam with a function from team-changes, wrapped in runOrShowError. Pages are
 * opened by passing a string to service.openSetting.
 */
import { translatedMemberName, translatedMemberRole } from '../../../../shared/agents/member-texts.ts'
import {
  changeMember,
  type MemberWithOrigin,
  removeMember,
  resetMember,
} from '../../../../shared/agents/team-changes.ts'
import { Badge, cx, Icon, MenuButton, Switch, useT } from '../../../design/index.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { SettingsLink, SettingsLinkGroup } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { useSetup } from '../use-setup.ts'

interface ServiceProps {
  service: AgentSettingsService
}

/**
 * The item strings begin with the kinds that teamSettingsPage tells apart, "member" and
 * "add-member", so both places must change together.
 */
export function TeamGroup({ service }: ServiceProps) {
  const t = useT()
  useSetup(service)
  return (
    <SettingsLinkGroup title={t('Team')} name="team">
      {service.team().map((member) => (
        <SettingsLink
          key={member.id}
          icon="24.person"
          label={translatedMemberName(member)}
          on={member.enabled}
          dimmed={!member.enabled}
          status={member.enabled ? t('On') : t('Off')}
          item={`member:${member.id}`}
          onOpen={service.openSetting}
        />
      ))}
      <SettingsLink
        icon="24.plus"
        label={t('New team member')}
        item="add-member"
        onOpen={service.openSetting}
      />
    </SettingsLinkGroup>
  )
}

/** Lists the members of the agent team, with controls to edit, reset, remove and enable each. */
export function TeamMembers({ service }: ServiceProps) {
  const t = useT()
  useSetup(service)
  const members = service.team()
  return (
    <div className="agents-page">
      <p className="agents-note">
        {t(
          'Agents with one job each. The manager gives every task to the member whose role fits it; type @ and a member’s name in a message to ask one directly.',
        )}
      </p>
      {members.length === 0 && <p>{t('No team members yet.')}</p>}
      {members.map((member) => (
        <MemberRow key={member.id} service={service} member={member} />
      ))}
    </div>
  )
}

/**
 * Reset is offered only for members whose origin is "override", the same ones that carry the
 * badge. The switch stays usable on a dimmed row, since it is the way to enable the member again.
 */
function MemberRow({ service, member }: ServiceProps & { member: MemberWithOrigin }) {
  const t = useT()
  const { id, enabled, origin } = member
  const name = translatedMemberName(member)
  // Runs a change that needs only the team and the member's id. The parameter has the type of
  // removeMember, which resetMember fits too, because both take these same arguments.
  const change = (to: typeof removeMember) =>
    void runOrShowError(() => service.changeTeam((team) => to(team, id)))
  // The keys must equal the ids of the menu entries below, because onSelect looks the handler up
  // by id. An id without a handler does nothing.
  const actions: Record<string, () => void> = {
    edit: () => service.openSetting(`member:${id}`),
    reset: () => change(resetMember),
    remove: () => change(removeMember),
  }
  return (
    <div className={cx('agents-member', !enabled && 'agents-dimmed')}>
      <button type="button" onClick={actions.edit}>
        <b>
          {name} {origin === 'override' && <Badge>{t('Edited')}</Badge>}
        </b>
        <span>{[`@${id}`, translatedMemberRole(member)].filter(Boolean).join(' · ')}</span>
      </button>
      <MenuButton
        label={t('More')}
        entries={[
          { id: 'edit', label: t('Edit') },
          ...(origin === 'override' ? [{ id: 'reset', label: t('Reset to default') }] : []),
          { id: 'remove', label: t('Remove') },
        ]}
        onSelect={(action) => actions[action]?.()}
      >
        <Icon name="24.more" />
      </MenuButton>
      <Switch
        label={name}
        checked={enabled}
        onChange={(on) =>
          void runOrShowError(() => service.changeTeam((team) => changeMember(team, member, { enabled: on })))
        }
      />
    </div>
  )
}
