/*
 * Edits one skill, or creates one if no id is given. The page looks the skill up in the shared
 * list and hands it to an editor, which keeps the typed text as a form draft. Saving checks the
 * trimmed text, sends it to the store client, reads the shared list again and only then drops the
 * draft and returns to the list of settings. The switch for agents saves at once and leaves the
 * page and the draft as they are.
 */
import { useState } from 'react'
import { REACH_SKILLS } from '../../../../shared/agents/reach/skills.ts'
import { findSkillProblem, type SkillDraft, type SkillRecord } from '../../../../shared/ai/skills.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { Button, Spinner, Switch, TextArea, TextInput, useT } from '../../../design/index.ts'
import { useFormDraft } from '../../../form-drafts.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { Field } from '../rows.tsx'
import type { AgentSettingsService } from '../service.ts'
import { skillsList, useSkills } from './skills-list.ts'

interface SkillPageProps {
  service: AgentSettingsService
  /** Id of the skill to edit. Undefined for a new skill. */
  id?: string
}

export function SkillPage({ service, id }: SkillPageProps) {
  const t = useT()
  const { list, loading } = useSkills()
  if (id === undefined) return <SkillEditor service={service} />
  const skill = list.find((each) => each.id === id)
  // `loading` is true only until the first read ends, so a missing skill shows the spinner before
  // that and the message afterwards.
  if (!skill) return loading ? <Spinner /> : <p>{t('This skill isn’t listed any more.')}</p>
  // A new key mounts a new editor with no leftover problem message. The origin is part of it, so a
  // skill that turns from “default” to “override” under the same id gets one, too.
  return <SkillEditor key={`${id} ${skill.origin}`} service={service} skill={skill} />
}

const EMPTY: SkillDraft = { name: '', description: '', instructions: '' }

function SkillEditor({ service, skill }: { service: AgentSettingsService; skill?: SkillRecord }) {
  const t = useT()
  const now = skill ?? EMPTY
  // A new skill has no id, so its draft is kept under “skill:undefined”.
  const {
    fields: { name, description, instructions },
    edit: change,
    deleteDraft,
  } = useFormDraft<SkillDraft>(`skill:${skill?.id}`, {
    name: now.name,
    description: now.description,
    instructions: now.instructions,
  })
  const [problem, setProblem] = useState<string | null>(null)
  const { ai } = getStoreClient()
  const isBuiltIn = skill?.origin === 'default'
  // The id goes along only for the user's own skills, edited built-in ones included. A built-in
  // skill is saved without it.
  const own = skill && !isBuiltIn ? { id: skill.id } : {}
  const edit = (patch: Partial<SkillDraft>) => {
    change(patch)
    setProblem(null)
  }
  // Without a truthy result from runOrShowError, the page stays open and the draft is kept. Pass
  // false for `leaves` if a successful step should keep them as well.
  const run = async (step: () => Promise<unknown>, leaves = true) => {
    const done = await runOrShowError(step)
    if (!done) return
    await skillsList.refresh()
    if (!leaves) return
    deleteDraft()
    service.openSetting(null)
  }
  // An unchanged name skips the check against built-in names. Otherwise the edited version of a
  // built-in skill couldn't be saved under the name it already has.
  const save = () => {
    const clean = { name: name.trim(), description: description.trim(), instructions: instructions.trim() }
    const found = findSkillProblem(clean)
    if (found) return setProblem(found)
    // refuse the names of built-in skills: agents would use the built-in skill instead of this one
    if (clean.name !== skill?.name && REACH_SKILLS.some((one) => one.name === clean.name))
      return setProblem(t('“{name}” is a built-in skill’s name. Choose another.', { name: clean.name }))
    // saving a built-in skill creates the user's own version of it
    void run(() => ai.saveSkill({ ...clean, ...own, ...(skill && { enabled: skill.enabled }) }))
  }
  // Sends the stored skill instead of the typed fields, so unsaved edits aren't saved along with
  // the switch. A built-in skill is switched by name, without saveSkill.
  const setEnabled = (enabled: boolean) =>
    void run(
      () => (isBuiltIn ? ai.setDefaultSkillOn(skill.name, enabled) : ai.saveSkill({ ...skill!, enabled })),
      false,
    )
  return (
    <form
      className="agents-page"
      onSubmit={(event) => {
        event.preventDefault()
        save()
      }}
    >
      {skill && (
        <Field label={t('Agents may use it')}>
          <Switch label={t('Agents may use it')} checked={skill.enabled} onChange={setEnabled} />
        </Field>
      )}
      <Field label={t('Name')}>
        <TextInput
          label={t('Name')}
          placeholder="tidy-up"
          disabled={isBuiltIn}
          autoFocus={!skill}
          value={name}
          onChange={(value) => edit({ name: value })}
        />
      </Field>
      <Field label={t('Description')}>
        <TextArea
          label={t('Description')}
          placeholder={t('When agents should use it')}
          minRows={2}
          value={description}
          onChange={(value) => edit({ description: value })}
        />
      </Field>
      <Field label={t('Instructions')}>
        <TextArea
          label={t('Instructions')}
          minRows={10}
          maxRows={18}
          value={instructions}
          onChange={(value) => edit({ instructions: value })}
        />
      </Field>
      {problem && (
        <p role="alert" className="settings-failure">
          {problem}
        </p>
      )}
      <div className="settings-actions">
        <Button variant="primary" type="submit">
          {t('Save')}
        </Button>
        {skill && !isBuiltIn && (
          <Button onClick={() => void run(() => ai.removeSkill(skill.id))}>
            {skill.origin === 'override' ? t('Reset to default') : t('Remove')}
          </Button>
        )}
      </div>
      <p className="agents-note">
        {t(
          'Agents fetch a skill when it fits their task. Type “/” and its name in a message to run it yourself.',
        )}
      </p>
    </form>
  )
}
