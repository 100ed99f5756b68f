/*
 * Lists the skills and lets the user edit, reset, remove or switch them. Changes go to the store
 * client and the shared skills list is then refreshed, so rows show the stored state rather than a
 * local copy. The origin of a skill decides which menu entries it gets and how its switch is
 * saved.
 */
import type { SkillRecord } from '../../../../../shared/ai/skills.ts'
import { getStoreClient } from '../../../../../store/page/index.ts'
import { Icon, MenuButton, Spinner, Switch, showToast, useT } from '../../../../design/index.ts'
import { runOrShowError } from '../../../../load-and-run.ts'
import { skillsList, useSkills } from '../../../../settings/agents/skills/skills-list.ts'
import { useAgents } from '../agents-context.ts'
import { SettingsGroup, SettingsRow } from './rows.tsx'

export function SkillsSection() {
  const t = useT()
  const { list, loading, error } = useSkills()
  return (
    <SettingsGroup>
      {loading && (
        <p className="agent-note">
          <Spinner /> {t('Reading skills…')}
        </p>
      )}
      {error && <p className="agent-note">{error}</p>}
      {!loading && !error && list.length === 0 && <p className="agent-note">{t('No skills yet.')}</p>}
      {list.map((skill) => (
        <SkillRow key={skill.id} skill={skill} />
      ))}
    </SettingsGroup>
  )
}

function SkillRow({ skill }: { skill: SkillRecord }) {
  const t = useT()
  const agents = useAgents()
  const { id, name, description, enabled, origin } = skill
  // Reloads the list after a step with a truthy result. The returned flag is false only for null,
  // and the reset action uses it to decide whether to show its toast.
  const change = async (step: () => Promise<unknown>) => {
    const done = await runOrShowError(step)
    if (done) await skillsList.refresh()
    return done !== null
  }
  const { ai } = getStoreClient()
  // Reset and remove are the same call. They differ in the origin for which the menu offers them,
  // and in the toast.
  const remove = () => change(() => ai.removeSkill(id))
  // A default skill is switched by its name alone. Other skills are saved as a whole record, and
  // the spread keeps their remaining fields as they are.
  const turn = (isOn: boolean) =>
    change(() =>
      origin === 'default' ? ai.setDefaultSkillOn(name, isOn) : ai.saveSkill({ ...skill, enabled: isOn }),
    )
  // The keys must match the ids of the menu entries below, since a selection is looked up here by
  // its id. A skill with the origin 'default' only gets the edit entry, which is also what a click
  // on the row does.
  const actions: Record<string, () => void> = {
    edit: () => agents.openSetting(`skill:${id}`),
    reset: async () => {
      if (await remove()) showToast({ message: t('Skill reset to default') })
    },
    remove: () => void remove(),
  }
  return (
    <SettingsRow
      title={`/${name}`}
      badge={origin === 'override' ? t('Edited') : undefined}
      about={description}
      dimmed={!enabled}
      chevron={false}
      onOpen={actions.edit!}
    >
      <MenuButton
        label={t('More')}
        tooltip
        align="end"
        entries={[
          { id: 'edit', label: t('Edit') },
          ...(origin === 'override' ? [{ id: 'reset', label: t('Reset to default') }] : []),
          ...(origin === undefined ? [{ id: 'remove', label: t('Remove') }] : []),
        ]}
        onSelect={(action) => actions[action]?.()}
      >
        <Icon name="24.more" />
      </MenuButton>
      <Switch label={`/${name}`} checked={enabled} onChange={(isOn) => void turn(isOn)} />
    </SettingsRow>
  )
}
