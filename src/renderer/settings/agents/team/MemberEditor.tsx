/*
 * Edits one member of the agent team, or composes a new one when no member is passed. The form
 * shows translated texts, keeps the user's input in a draft, and changes the team only when a
 * button is pressed. Saving goes through service.changeTeam, whose callback lists the members
 * again, applies the draft to the stored one, turns translated texts back and hands the result to
 * addOrReplaceMember. Save, reset and remove share one helper, which drops the draft and leaves
 * the page only after the change has succeeded.
 */
import {
  translatedMemberName,
  translatedMemberRole,
  undoMemberTranslation,
} from '../../../../shared/agents/member-texts.ts'
import { TEAM_LIMITS, type TeamMember } from '../../../../shared/agents/team.ts'
import {
  addOrReplaceMember,
  listTeamMembers,
  type MemberWithOrigin,
  removeMember,
  resetMember,
} from '../../../../shared/agents/team-changes.ts'
import { TOOL_GROUP_IDS, TOOL_GROUPS } from '../../../../shared/agents/tool-groups.ts'
import { toSkillName } from '../../../../shared/ai/skills.ts'
import { Button, Checkbox, Switch, TextArea, TextInput, useT } from '../../../design/index.ts'
import { useFormDraft } from '../../../form-drafts.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { Field, Subsection } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { useSkills } from '../skills/skills-list.ts'
import { useSetup } from '../use-setup.ts'
import { ImageModelField } from './ImageModelField.tsx'
import { ProviderAndModelFields } from './ProviderAndModelFields.tsx'

/**
 * Starting values for a new member; `save` supplies the id. A null route means no agent of its
 * own, and null tools means that every tool group is ticked.
 */
const EMPTY_MEMBER: TeamMember = {
  id: '',
  name: '',
  role: '',
  instructions: '',
  route: null,
  image: null,
  skills: [],
  tools: null,
  enabled: true,
}

/**
 * The fields of the form, which edits a member of the agent team. It has no field for `enabled`, which is changed in
 * the list of members.
 */
type MemberFields = Omit<TeamMember, 'id' | 'enabled'>
/**
 * Translates name and role for display and drops the two fields that the form doesn't edit. `save`
 * has to run undoMemberTranslation on the result, or the translated texts would be stored in the
 * member.
 */
const formFieldsOf = ({ id: _, enabled: __, ...member }: TeamMember): MemberFields => ({
  ...member,
  name: translatedMemberName(member),
  role: translatedMemberRole(member),
})

/**
 * Returns an unused id for a new member, derived from its name. Users write it to address the member in a message, as
 * in "@copywriter".
 */
function unusedMemberId(name: string, team: readonly TeamMember[]): string {
  // The cut to the length limit can end right after a hyphen, so a trailing one is removed; a name
  // that yields nothing becomes "member". If "copywriter" is taken, the loop tries "copywriter-2",
  // then "copywriter-3".
  const own = toSkillName(name).slice(0, TEAM_LIMITS.name).replace(/-$/, '') || 'member'
  const isTaken = (id: string) => team.some((member) => member.id === id)
  for (let n = 1; ; n++) {
    const id = n === 1 ? own : `${own}-${n}`
    if (!isTaken(id)) return id
  }
}

export function MemberEditor({
  service,
  member,
}: {
  service: AgentSettingsService
  member?: MemberWithOrigin
}) {
  const t = useT()
  useSetup(service)
  const skills = useSkills().list
  // The key contains the member's id, so that each member has a draft of its own. Without a member
  // the key is `member:undefined`, which is the same for every new member.
  const {
    fields: draft,
    edit,
    applyTo,
    deleteDraft,
  } = useFormDraft<MemberFields>(`member:${member?.id}`, formFieldsOf(member ?? EMPTY_MEMBER))
  const { name, role, instructions, route, tools } = draft
  const team = service.team()
  // Only adding is limited: when the team is full, existing members can still be edited and saved.
  const isFull = !member && team.length >= TEAM_LIMITS.members
  // After a failure the draft and the page stay, so the user's input survives and can be submitted
  // again.
  const run = async (change: () => Promise<void>) => {
    if (!(await runOrShowError(change))) return
    deleteDraft()
    service.openSetting(null)
  }
  const save = () =>
    void run(() =>
      service.changeTeam((team) => {
        const now = listTeamMembers(team)
        // Prefers the member as it is in the team now, since it may have changed after the form
        // opened. If it is gone, the member passed in is used. A new member gets an id checked
        // against this current list.
        const stored = now.find(({ id }) => id === member?.id) ??
          member ?? { ...EMPTY_MEMBER, id: unusedMemberId(name, now) }
        const fields = applyTo(formFieldsOf(stored))
        return addOrReplaceMember(
          team,
          undoMemberTranslation({ ...stored, ...fields, name: fields.name.trim() }),
        )
      }),
    )
  const toggle = <Of extends string>(list: readonly Of[], one: Of, on: boolean): Of[] =>
    on ? [...list, one] : list.filter((each) => each !== one)
  return (
    <form
      className="agents-page"
      onSubmit={(event) => {
        event.preventDefault()
        save()
      }}
    >
      <Field label={t('Name')}>
        <TextInput
          label={t('Name')}
          maxLength={TEAM_LIMITS.name}
          autoFocus={!member}
          value={name}
          onChange={(value) => edit({ name: value })}
        />
      </Field>
      <Field label={t('Role')}>
        <TextArea
          label={t('Role')}
          maxLength={TEAM_LIMITS.role}
          minRows={2}
          value={role}
          onChange={(value) => edit({ role: value })}
        />
      </Field>
      <Field label={t('Instructions')}>
        <TextArea
          label={t('Instructions')}
          maxLength={TEAM_LIMITS.instructions}
          minRows={6}
          value={instructions}
          onChange={(value) => edit({ instructions: value })}
        />
      </Field>
      <Field label={t('An agent of its own')}>
        <Switch
          label={t('An agent of its own')}
          checked={route !== null}
          onChange={(on) => edit({ route: on ? { ...service.managerSettings().general } : null })}
        />
      </Field>
      {route && (
        <ProviderAndModelFields
          label={t('Agent')}
          route={route}
          service={service}
          withEffort
          onChange={(next) => edit({ route: next })}
        />
      )}
      <ImageModelField
        image={draft.image}
        none={t('Same as the manager’s')}
        note={t('The pictures of the posts this member makes come from this model.')}
        onChange={(image) => edit({ image })}
      />
      {skills.length > 0 && (
        <Subsection title={t('Skills')}>
          {skills.map((skill) => (
            <Checkbox
              key={skill.id}
              label={`/${skill.name}`}
              checked={draft.skills.includes(skill.name)}
              disabled={!draft.skills.includes(skill.name) && draft.skills.length >= TEAM_LIMITS.skills}
              onChange={(on) => edit({ skills: toggle(draft.skills, skill.name, on) })}
            />
          ))}
        </Subsection>
      )}
      <Subsection title={t('Tools')}>
        {TOOL_GROUPS.map(({ id, label }) => (
          <Checkbox
            key={id}
            label={t(label)}
            checked={tools === null || tools.includes(id)}
            onChange={(on) => {
              // Null stands for all groups, so the first untick starts from the full list of ids.
              // With four groups, unticking one stores three ids, and ticking it again gives four,
              // which is stored as null. Unticking the last one stores an empty list, which isn't
              // null and leaves all boxes clear.
              const next = toggle(tools ?? TOOL_GROUP_IDS, id, on)
              edit({ tools: next.length === TOOL_GROUP_IDS.length ? null : next })
            }}
          />
        ))}
      </Subsection>
      <div className="settings-actions">
        <Button variant="primary" type="submit" disabled={!name.trim() || isFull}>
          {t('Save')}
        </Button>
        {member?.origin === 'override' && (
          <Button onClick={() => void run(() => service.changeTeam((team) => resetMember(team, member.id)))}>
            {t('Reset to default')}
          </Button>
        )}
        {member && (
          <Button onClick={() => void run(() => service.changeTeam((team) => removeMember(team, member.id)))}>
            {t('Remove')}
          </Button>
        )}
      </div>
      {isFull && (
        <p className="agents-note">{t('A team has at most {n} members.', { n: TEAM_LIMITS.members })}</p>
      )}
    </form>
  )
}
