import {
  findSkillProblem,
  parseSkillFile,
  type SkillDraft,
  type SkillRecord,
  toSkillName,
} from '../../../shared/ai/skills.ts'

type Args = Readonly<Record<string, unknown>>

const textOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '')

/**
 * Creates a skill from the arguments of a tool call. They contain either its separate fields or the text of a SKILL.md
 * file.
 */
export function createDraft({ name, description, instructions, text }: Args): SkillDraft | { error: string } {
  const wanted = textOrEmpty(name)
  if (textOrEmpty(text).trim()) {
    const draft = parseSkillFile(textOrEmpty(text), wanted)
    return 'error' in draft || !wanted ? draft : { ...draft, name: toSkillName(wanted) }
  }
  const draft = {
    name: toSkillName(wanted),
    description: textOrEmpty(description).trim(),
    instructions: textOrEmpty(instructions).trim(),
  }
  if (wanted && draft.name !== wanted)
    return { error: `name: lowercase letters, numbers and hyphens (e.g. “${draft.name || 'ux-review'}”).` }
  const error = findSkillProblem(draft)
  return error ? { error } : draft
}

/** Finds the skill that a tool call names by id or name. If there is none, returns an error message for the agent. */
export function findSkillOrError(
  { id, name }: Args,
  skillRecords: readonly SkillRecord[],
  builtInSkills: readonly { name: string }[],
): SkillRecord | string {
  const wantedId = textOrEmpty(id).trim()
  const wanted = normalizeSkillName(name)
  if (!wantedId && !wanted) return "Give the skill's id or name (list_skills lists them)."
  const found = skillRecords.find((skill) => (wantedId ? skill.id === wantedId : skill.name === wanted))
  if (found) return found
  if (builtInSkills.some((skill) => skill.name === wanted))
    return `“${wanted}” is one of Mirelo's built-in skills: it can't be changed or removed.`
  return `No skill ${wantedId || `named “${wanted}”`} (list_skills lists them).`
}

/** Normalises a skill's name. Users also write it like a command, such as "/UX-Review". */
export const normalizeSkillName = (name: unknown): string =>
  textOrEmpty(name).trim().replace(/^\//, '').toLowerCase()
