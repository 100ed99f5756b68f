import { t } from '../i18n/index.ts'

/**
 * A skill: instructions for a certain kind of work. Agents load it when it fits their task, and users run it by writing
 * "/name".
 */
export interface SkillDraft {
  name: string
  description: string
  instructions: string
}

export interface SkillRecord extends SkillDraft {
  id: string
  enabled: boolean
  /** In ms since 1970. 0 for built-in skills. */
  createdAt: number
  updatedAt: number
  /** `default` for a built-in skill, `override` for a user's skill that replaces one. */
  origin?: 'default' | 'override'
}

const SKILL_NAME_RE = /^[a-z0-9]+(?:-[a-z0-9]+)*$/
export const SKILL_LIMITS = { name: 64, description: 1024, instructions: 65_536 } as const

export const isSkillName = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= SKILL_LIMITS.name && SKILL_NAME_RE.test(value)

/** Returns why a skill is invalid, as a message for the user. Returns null if it is valid. */
export function findSkillProblem({ name, description, instructions }: SkillDraft): string | null {
  if (!name) return t('Add a name.')
  if (!isSkillName(name)) return t('Use lowercase letters, numbers and hyphens for the name (up to 64).')
  if (!description.trim()) return t('Add a description, so agents know when to use it.')
  if (description.length > SKILL_LIMITS.description) return t('Keep the description under 1,024 characters.')
  if (!instructions.trim()) return t('Add instructions.')
  if (instructions.length > SKILL_LIMITS.instructions)
    return t('The instructions are too long (64 KB at most).')
  return null
}

/**
 * Converts a text to a valid skill name. The result doesn't depend on the system's language: "I" becomes "i" even on a
 * Turkish system.
 */
export const toSkillName = (name: string): string =>
  SKILL_NAME_RE.test(name)
    ? name
    : name
        .normalize('NFD')
        .replace(/\p{M}/gu, '')
        .toLowerCase()
        .replace(/[^a-z0-9]+/g, '-')
        .replace(/^-|-$/g, '')

/** Parses a SKILL.md file, written by this application or by others. */
export function parseSkillFile(text: string, fileName = ''): SkillDraft | { error: string } {
  const { fields, body } = parseFrontMatter(text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n'))
  const draft = {
    name: toSkillName(fields.get('name') ?? fileName.replace(/\.md$/i, '')),
    description: (fields.get('description') ?? '').trim(),
    instructions: body.trim(),
  }
  const error = findSkillProblem(draft)
  return error ? { error } : draft
}

function parseFrontMatter(text: string): { fields: Map<string, string>; body: string } {
  const fields = new Map<string, string>()
  const lines = text.split('\n')
  const end = lines[0] === '---' ? lines.indexOf('---', 1) : -1
  if (end < 0) return { fields, body: text }
  for (let at = 1; at < end; at++) {
    const [, key, value] = /^([A-Za-z][\w-]*):[ \t]*(.*)$/.exec(lines[at]!) ?? []
    if (key === undefined) continue
    const block = /^([>|])[-+]?$/.exec(value!.trim())
    if (!block) {
      fields.set(key, unquoteYamlString(value!.trim()))
      continue
    }
    const inside: string[] = []
    while (at + 1 < end && /^(?:$|\s+\S)/.test(lines[at + 1]!)) inside.push(lines[++at]!.trim())
    fields.set(key, inside.join(block[1] === '>' ? ' ' : '\n').trim())
  }
  return { fields, body: lines.slice(end + 1).join('\n') }
}

function unquoteYamlString(value: string): string {
  if (value.length >= 2 && value.startsWith('"') && value.endsWith('"')) {
    try {
      return String(JSON.parse(value))
    } catch {
      return value.slice(1, -1)
    }
  }
  if (value.length >= 2 && value.startsWith("'") && value.endsWith("'"))
    return value.slice(1, -1).replaceAll("''", "'")
  return value
}

export const formatSkillFile = ({ name, description, instructions }: SkillDraft): string =>
  `---\nname: ${name}\ndescription: ${JSON.stringify(description)}\n---\n\n${instructions.trim()}\n`

/**
 * Finds the first skill that a message invokes as "/name". Returns the skill and the message without "/name", or null
 * if there is none.
 */
export function extractInvokedSkill<S extends { name: string; enabled: boolean }>(
  prompt: string,
  skills: readonly S[],
): { skill: S; prompt: string } | null {
  for (const found of prompt.matchAll(/(?<=^|\s)\/([a-z0-9]+(?:-[a-z0-9]+)*)(?=\s|$)/g)) {
    const skill = skills.find(({ name, enabled }) => enabled && name === found[1])
    if (!skill) continue
    const rest = prompt.slice(0, found.index) + prompt.slice(found.index + found[0].length)
    return { skill, prompt: rest.replace(/\s{2,}/g, ' ').trim() }
  }
  return null
}

/** Returns the id of a built-in skill. Ids of users' skills contain no colon, so they can't be the same. */
const defaultSkillId = (name: string): string => `default:${name}`

/**
 * Returns all skills: the user's own, and the built-in ones that the user hasn't replaced. `disabledNames` lists the
 * built-in skills that are turned off.
 */
export function addDefaultSkills(
  userSkills: readonly SkillRecord[],
  disabledNames: readonly string[],
  defaults: readonly SkillDraft[],
): SkillRecord[] {
  const builtIn = new Set(defaults.map(({ name }) => name))
  const names = new Set(userSkills.map(({ name }) => name))
  return [
    ...userSkills.map((skill) =>
      builtIn.has(skill.name) ? { ...skill, origin: 'override' as const } : { ...skill },
    ),
    ...defaults
      .filter(({ name }) => !names.has(name))
      .map(({ name, description, instructions }) => ({
        id: defaultSkillId(name),
        name,
        description,
        instructions,
        enabled: !disabledNames.includes(name),
        createdAt: 0,
        updatedAt: 0,
        origin: 'default' as const,
      })),
  ].sort((a, b) => a.name.localeCompare(b.name))
}
