/*
 * Plans the changes that agents request to the user's skills. Each planner checks the request
 * against the skills that exist and returns either an error result or a SkillChange. Nothing is
 * stored while planning: the store is only written in make(), which the caller runs after the user
 * has agreed. A request that can't succeed therefore fails before the user is asked.
 */
import { createErrorResult, type ToolResult } from '../../../shared/agents/tool-call.ts'
import {
  findSkillProblem,
  parseSkillFile,
  type SkillDraft,
  type SkillRecord,
} from '../../../shared/ai/skills.ts'
import { createDraft, findSkillOrError } from './drafts.ts'
import type { SkillsParts } from './index.ts'

/** A change of the user's skills that an agent has requested: what to ask the user, and how to make the change. */
export interface SkillChange {
  /** A key for translation. */
  action: string
  target: string
  /** The complete text that agents will read. */
  preview?: string
  /** Makes the change, and returns a message for the agent. */
  make(): Promise<string>
}
interface ChangeRequest {
  args: Record<string, unknown>
  store: SkillsParts['store']
  /**
   * The user's skills together with the default ones, as they were before the question was asked.
   * `origin` tells them apart: 'default' for an untouched default skill, 'override' for a changed
   * one, and nothing for the user's own.
   */
  all: readonly SkillRecord[]
  builtIn: readonly { name: string }[]
  read(): Promise<{ text: string; source: string } | ToolResult>
}
type PlanChange = (asked: ChangeRequest) => Promise<SkillChange | ToolResult>

/**
 * Empty parts are left out, so a missing source adds no blank lines at the top.
 */
const wholeText = ({ description, instructions }: SkillDraft, source = ''): string =>
  [source, description, instructions].filter(Boolean).join('\n\n')

const REPLACE = 'replace a skill that agents follow'
const LATER = 'Agents are offered it from the next message on.'

/**
 * Whether a built-in skill has this name. The user's skills can't have the same name, because agents would always get
 * the built-in one.
 */
const isBuiltInName = (name: string, { builtIn }: ChangeRequest) =>
  builtIn.some((skill) => skill.name === name)
const nameTakenResult = (name: string) =>
  createErrorResult(`“${name}” is the name of one of Mirelo's built-in skills: give it another.`)

const planCreation: PlanChange = async (asked) => {
  const { args, store, all } = asked
  const draft = createDraft(args)
  if ('error' in draft) return createErrorResult(draft.error)
  const { name } = draft
  if (isBuiltInName(name, asked)) return nameTakenResult(name)
  // only the user's own skills block a name: a new skill may replace a default skill
  if (all.some((skill) => skill.name === name && skill.origin !== 'default'))
    return createErrorResult(`There is a skill named “${name}” already: update_skill changes it.`)
  // A skill that still has this name here can only be an untouched default one, since any other
  // has returned an error above. The user is then told that it is replaced.
  return {
    target: name,
    preview: wholeText(draft),
    action: all.some((skill) => skill.name === name) ? REPLACE : 'add a skill that agents follow',
    async make() {
      // The skill is on unless the agent passes exactly false.
      await store.saveSkill({ ...draft, enabled: args.enabled !== false })
      return `Added “${name}”. ${LATER}`
    },
  }
}

const planUpdate: PlanChange = async (asked) => {
  const { args, store, all, builtIn } = asked
  const skill = findSkillOrError(args, all, builtIn)
  if (typeof skill === 'string') return createErrorResult(skill)
  const { newName, description, instructions, enabled } = args
  const isDefault = skill.origin === 'default'
  // Fields that aren't given keep their present text. An empty newName counts as not given, but an
  // empty description or instructions is taken as it is and goes to the check below.
  const draft: SkillDraft = {
    name: typeof newName === 'string' && newName ? newName : skill.name,
    description: typeof description === 'string' ? description.trim() : skill.description,
    instructions: typeof instructions === 'string' ? instructions.trim() : skill.instructions,
  }
  const problem = findSkillProblem(draft)
  if (problem) return createErrorResult(problem)
  // Any origin blocks renaming, so a default skill that the user has changed keeps its name too.
  if (draft.name !== skill.name && skill.origin)
    return createErrorResult(`“${skill.name}” is a built-in skill: it keeps its name.`)
  if (draft.name !== skill.name && isBuiltInName(draft.name, asked)) return nameTakenResult(draft.name)
  // Comparing ids lets a skill keep its own name, which would otherwise count as taken.
  if (all.some((each) => each.name === draft.name && each.id !== skill.id))
    return createErrorResult(`There is a skill named “${draft.name}” already.`)
  const isOn = typeof enabled === 'boolean' ? enabled : skill.enabled
  const isSame = (['name', 'description', 'instructions'] as const).every(
    (part) => draft[part] === skill[part],
  )
  if (isSame && isOn === skill.enabled)
    return createErrorResult('Nothing to change: give what is to be different.')
  // A change of text decides the wording, even if the skill is switched as well: new instructions
  // with enabled: false are shown as a change, not as turning off.
  return {
    action: !isSame ? 'change a skill that agents follow' : isOn ? 'turn on a skill' : 'turn off a skill',
    target: draft.name === skill.name ? skill.name : `${skill.name} → ${draft.name}`,
    preview: wholeText(draft),
    async make() {
      // Switching a default skill without changing its text only sets its switch. With new text it
      // is saved as a skill of the user, without the default's id.
      if (isSame && isDefault) await store.setDefaultSkillOn(skill.name, isOn)
      else await store.saveSkill({ ...draft, ...(!isDefault && { id: skill.id }), enabled: isOn })
      return `Changed “${draft.name}”. It counts from the next message on.`
    },
  }
}

/**
 * What removal means depends on the origin. The user's own skill is deleted, a default one is only
 * turned off, and a changed default one is turned off or, with reset: true, put back to its
 * default text.
 */
const planRemoval: PlanChange = async ({ args, store, all, builtIn }) => {
  const skill = findSkillOrError(args, all, builtIn)
  if (typeof skill === 'string') return createErrorResult(skill)
  const { id, name, origin, enabled } = skill
  if (args.reset === true && origin !== 'override')
    return createErrorResult(`“${name}” isn't a changed built-in skill: there is nothing to reset.`)
  if (origin === 'default' && !enabled) return createErrorResult(`“${name}” is off already.`)
  if (origin === 'default')
    return {
      action: 'turn off a skill',
      target: name,
      async make() {
        await store.setDefaultSkillOn(name, false)
        return `Turned “${name}” off: it is built in. update_skill {enabled: true} turns it on.`
      },
    }
  if (origin === 'override' && args.reset !== true)
    return {
      action: 'turn off a skill',
      target: name,
      async make() {
        const { description, instructions } = skill
        // The changed text is saved again along with the switch, so turning the skill off doesn't
        // lose the user's version.
        await store.saveSkill({ id, name, description, instructions, enabled: false })
        return `Turned “${name}” off. With reset: true it becomes the built-in one.`
      },
    }
  // Only the user's own skills and changed default ones with reset: true get this far. Removing
  // the record serves both, as the default one shows again once its override is gone.
  return {
    action: origin ? 'reset a skill' : 'delete a skill',
    target: name,
    async make() {
      await store.removeSkill(id)
      return origin ? `“${name}” is the built-in one again.` : `Deleted “${name}”.`
    },
  }
}

/** Returns the name of the folder that contains a skill, to use it if the skill has no name itself. */
const folderNameOf = (source: string): string =>
  source
    .replace(/(?:\/SKILL\.md)?(?: \(from .*)?$/i, '')
    .split('/')
    .at(-1)!

const planInstallation: PlanChange = async (asked) => {
  const { args, store, all, read } = asked
  const found = await read()
  // Only a tool result has `content`. It is passed on unchanged, so the agent sees why the file
  // couldn't be read.
  if ('content' in found) return found
  const { name, replace, enabled } = args
  // A name from the agent wins over the one in the file. Without it, the folder is the fallback:
  // “github:ada/site/skills/ux-notes/SKILL.md” gives “ux-notes”.
  const named = name
    ? createDraft({ text: found.text, name })
    : parseSkillFile(found.text, folderNameOf(found.source))
  if ('error' in named)
    return createErrorResult(`${found.source} is no skill that can be installed: ${named.error}`)
  if (isBuiltInName(named.name, asked)) return nameTakenResult(named.name)
  const there = all.find((skill) => skill.name === named.name && skill.origin !== 'default')
  if (there && replace !== true)
    return createErrorResult(
      `There is a skill named “${named.name}” already: replace: true puts this one in its place, name gives it another.`,
    )
  return {
    // a default skill of the same name is replaced as well
    action: all.some((skill) => skill.name === named.name) ? REPLACE : 'install a skill that agents follow',
    target: `${named.name} · ${found.source}`,
    preview: wholeText(named, found.source),
    async make() {
      // Reusing the id makes the installed text take the place of the existing skill instead of
      // adding a second one with the same name.
      await store.saveSkill({ ...named, ...(there && { id: there.id }), enabled: enabled !== false })
      return `Installed “${named.name}” from ${found.source}. ${LATER}`
    },
  }
}

/**
 * The keys are tool names, by which the tool call handler looks up the planner. Each tool that
 * changes skills needs an entry here.
 */
export const plannedChanges = {
  create_skill: planCreation,
  update_skill: planUpdate,
  remove_skill: planRemoval,
  install_skill: planInstallation,
}
