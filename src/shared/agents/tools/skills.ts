/*
 * Declares, as plain data, what agents are told about the skill tools: a name, a title, a short
 * description and a JSON schema of the arguments. The reading tools are marked `onlyReads` and
 * have no group, while those that change skills belong to the group `app`. None of the entries
 * sets `write`, so they only become full `AgentTool` objects once that is added.
 */
import { type AgentTool, textSchema } from './tool.ts'

/**
 * Unlike `textSchema`, this requires a description, so a switch can't be declared without saying
 * what it does or what its default is.
 */
const flag = (description: string) => ({ type: 'boolean', description })
/**
 * Used for the name of a new skill and for `newName`. The rule on characters is part of the
 * description; the schema's type is just a string.
 */
const NAME = textSchema('Lowercase letters, digits and hyphens')
/**
 * Either of the two identifies the skill, so neither is listed as required. As `name` finds the
 * skill here, `update_skill` needs the separate `newName` to rename it.
 */
const WHICH = { id: textSchema('Of the skill'), name: textSchema('Or its name') }
const INSTRUCTIONS = textSchema('Markdown, to the agent that follows them')

/**
 * Leaving out `write` and `only` makes the compiler reject an entry below that sets one of them.
 */
type Tool = Omit<AgentTool, 'write' | 'only'>

/** Tools that read skills, which are instructions for certain kinds of work. All agents may use them. */
export const SKILL_READ_TOOLS: readonly Tool[] = [
  {
    name: 'get_skill',
    title: 'Get skill',
    description: "A skill's instructions.",
    inputSchema: { type: 'object', properties: { name: textSchema() }, required: ['name'] },
    onlyReads: true,
  },
  {
    name: 'list_skills',
    title: 'List skills',
    description: "The owner's skills, also those that are off.",
    inputSchema: { type: 'object', properties: {} },
    onlyReads: true,
  },
]

/**
 * Tools that change skills. They work only in the application's chats, where the user sees the new instructions and has
 * to confirm them.
 */
export const SKILL_CHANGE_TOOLS: readonly Tool[] = [
  {
    name: 'create_skill',
    title: 'Create skill',
    description: 'Adds a skill. The owner confirms it.',
    inputSchema: {
      type: 'object',
      properties: {
        name: NAME,
        description: textSchema('When to use it'),
        instructions: INSTRUCTIONS,
        text: textSchema('In place of those: a whole SKILL.md'),
        enabled: flag('Default: true'),
      },
    },
    group: 'app',
  },
  {
    name: 'update_skill',
    title: 'Update skill',
    description: 'Changes a skill, or turns it on or off. The owner confirms it.',
    inputSchema: {
      type: 'object',
      properties: {
        ...WHICH,
        newName: NAME,
        description: textSchema(),
        instructions: INSTRUCTIONS,
        enabled: flag('Whether agents are offered it'),
      },
    },
    group: 'app',
  },
  {
    name: 'remove_skill',
    title: 'Remove skill',
    description: 'Removes a skill; a built-in one is turned off. The owner confirms it.',
    inputSchema: {
      type: 'object',
      properties: { ...WHICH, reset: flag('A changed built-in skill becomes what it was') },
    },
    group: 'app',
  },
  {
    name: 'install_skill',
    title: 'Install skill',
    description: 'Adds a skill from the web, or from a repository that you may read. The owner confirms it.',
    inputSchema: {
      type: 'object',
      properties: {
        url: textSchema('Of a SKILL.md, or of its folder on GitHub'),
        repo: textSchema('In place of that: owner/name'),
        path: textSchema('Of its folder or SKILL.md'),
        ref: textSchema('Branch or tag'),
        name: textSchema('In place of its own'),
        replace: flag('Put it in place of one of that name'),
        enabled: flag('Default: true'),
      },
    },
    group: 'app',
  },
]
