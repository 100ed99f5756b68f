/*
 * Checks, lists and changes the user's skills. The text of a skill is in a Markdown file named
 * after its id, while `skills.json` holds whether it is enabled, its times, and which default
 * skills are switched off. The files decide which skills exist, and the index only adds to them. A
 * change reads the index, alters it and writes it back whole, so changes must run one at a time,
 * as they do in the service's queue.
 */
import {
  findSkillProblem,
  formatSkillFile,
  isSkillName,
  parseSkillFile,
  type SkillRecord,
} from '../../shared/ai/skills.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { invalidInputError, newId } from '../workspace/rules.ts'
import { type AiFiles, readOrSetAsideAiRecord } from './files.ts'

const INDEX = 'skills.json'
/**
 * Ids are used as file names. Without dots and slashes they can't lead out of the folder.
 */
const SKILL_ID = /^[A-Za-z0-9_-]{1,64}$/

interface SkillState {
  enabled: boolean
  createdAt: number
  updatedAt: number
}
interface Index {
  skills: Record<string, SkillState>
  /**
   * Default skills are on unless they are named here.
   */
  defaultsOff: string[]
}

const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
const finiteTime = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0)

export interface CleanSkill {
  id?: string
  name: string
  description: string
  instructions: string
  enabled?: boolean
}

export function parseSkillInput(value: unknown): CleanSkill {
  if (!isObject(value)) throw invalidInputError('ai.saveSkill: expected a skill')
  const { id, enabled } = value
  const draft = {
    name: trimmedText(value.name),
    description: trimmedText(value.description),
    instructions: trimmedText(value.instructions),
  }
  const problem = findSkillProblem(draft)
  if (problem) throw invalidInputError(problem)
  // `id` and `enabled` are left out if they weren't given, because `save` takes a missing id as a
  // new skill and a missing `enabled` as no change.
  return {
    ...draft,
    ...(id != null && { id: checkSkillId(id, 'ai.saveSkill') }),
    ...(typeof enabled === 'boolean' && { enabled }),
  }
}

export function checkSkillId(id: unknown, methodName: string): string {
  if (typeof id !== 'string' || !SKILL_ID.test(id)) throw invalidInputError(`${methodName}: bad id`)
  return id
}

export function checkSkillName(name: unknown): string {
  if (!isSkillName(name)) throw invalidInputError('ai.setDefaultSkillOn: bad name')
  return name
}

/**
 * Stores the user's own skills for AI agents. Each is a Markdown file in the usual format for skills, which other
 * programs can read.
 */
export class SkillStore {
  constructor(
    private readonly files: AiFiles,
    private readonly log: Log,
  ) {}

  async list(): Promise<SkillRecord[]> {
    const { skills } = await this.#index()
    const found: SkillRecord[] = []
    for (const file of await this.files.list('skills')) {
      const id = file.slice(0, -'.md'.length)
      // A Markdown file that another program has put here is considered too, if its name fits the
      // pattern for ids.
      if (!file.endsWith('.md') || !SKILL_ID.test(id)) continue
      const content = await this.files.read(`skills/${file}`)
      if (content === null) continue
      const skill = parseSkillFile(content, file)
      if ('error' in skill) {
        this.log('warn', `ai: skills/${file} isn't a skill (${skill.error})`)
        continue
      }
      // "constructor" fits the pattern for ids, and a plain lookup would find the function that
      // objects inherit under that name.
      const known = Object.hasOwn(skills, id) ? skills[id] : undefined
      found.push({
        id,
        ...skill,
        enabled: known?.enabled !== false,
        createdAt: finiteTime(known?.createdAt),
        updatedAt: finiteTime(known?.updatedAt),
      })
    }
    return found.sort((a, b) => a.name.localeCompare(b.name))
  }

  async save({ id: given, enabled, ...draft }: CleanSkill, now: number): Promise<SkillRecord> {
    const list = await this.list()
    const before = list.find(({ id }) => id === given)
    // An id without a readable skill file is refused, so saving an old draft doesn't bring back a
    // skill that was removed meanwhile.
    if (given && !before) throw new StoreError('not-found', t('That skill was deleted.'))
    // The skill being changed is left out of the search, or it couldn't keep its own name.
    if (list.some(({ id, name }) => name === draft.name && id !== given))
      throw new StoreError('conflict', t('A skill named “{name}” already exists.', { name: draft.name }))
    const id = given ?? newId()
    const known = {
      enabled: enabled ?? before?.enabled ?? true,
      createdAt: before?.createdAt ?? now,
      updatedAt: now,
    }
    // The file is written before the index. If the index then can't be written, a new skill is
    // still listed, enabled and with times of 0.
    await this.files.write(`skills/${id}.md`, formatSkillFile(draft))
    await this.#changeIndex((index) => {
      index.skills[id] = known
    })
    return { id, ...draft, ...known }
  }

  async remove(id: string): Promise<void> {
    await this.files.remove(`skills/${id}.md`)
    await this.#changeIndex((index) => {
      delete index.skills[id]
    })
  }

  async disabledDefaultSkills(): Promise<string[]> {
    return (await this.#index()).defaultsOff
  }

  async setDefaultSkillEnabled(name: string, isEnabled: boolean): Promise<string[]> {
    const index = await this.#changeIndex((index) => {
      // Removing the name first avoids duplicates. Switching off "a" while "b" is off gives ["a",
      // "b"], and switching "b" on again gives ["a"].
      const others = index.defaultsOff.filter((one) => one !== name)
      index.defaultsOff = isEnabled ? others : [...others, name].sort()
    })
    return index.defaultsOff
  }

  async #index(): Promise<Index> {
    const kept = await readOrSetAsideAiRecord(this.files, INDEX, this.log)
    return {
      skills: (isObject(kept?.skills) ? { ...kept.skills } : {}) as Index['skills'],
      defaultsOff: Array.isArray(kept?.defaultsOff) ? kept.defaultsOff.filter(isSkillName) : [],
    }
  }

  async #changeIndex(change: (index: Index) => void): Promise<Index> {
    const index = await this.#index()
    change(index)
    const { skills, defaultsOff } = index
    // Without `v: 1` the next read would treat the file as damaged and set it aside. An empty
    // `defaultsOff` can be left out, because a missing list is read as empty.
    const kept = { v: 1, skills, ...(defaultsOff.length > 0 && { defaultsOff }) }
    await this.files.write(INDEX, JSON.stringify(kept))
    return index
  }
}
