import type { ReachCapability } from '../../../shared/agents/reach/access.ts'
import { REACH_SKILLS, type ReachSkill } from '../../../shared/agents/reach/skills.ts'
import { DEFAULT_SKILLS } from '../../../shared/agents/skills/index.ts'
import { createErrorResult, createTextResult, type ToolResult } from '../../../shared/agents/tool-call.ts'
import { SKILL_CHANGE_TOOLS, SKILL_READ_TOOLS } from '../../../shared/agents/tools/skills.ts'
import type { ToolDescription } from '../../../shared/agents/turns.ts'
import { addDefaultSkills, type SkillRecord } from '../../../shared/ai/skills.ts'
import type { AiRepository } from '../../../shared/store/index.ts'
import type { PermissionQuestions } from '../permission-questions.ts'
import type { RoutedCall, ToolCallHandler } from '../router.ts'
import { normalizeSkillName } from './drafts.ts'
import { plannedChanges, type SkillChange } from './skill-changes.ts'

export interface SkillsParts {
  store: Pick<AiRepository, 'skills' | 'saveSkill' | 'removeSkill' | 'defaultSkillsOff' | 'setDefaultSkillOn'>
  consent: Pick<PermissionQuestions, 'ask'>
  /** Returns the kinds of data outside the open file that agents can access at the moment, such as the web. */
  on(): Promise<readonly ReachCapability[]>
  /** Reads a SKILL.md file from the web or a repository, as far as the user allows it. */
  read(call: RoutedCall): Promise<{ text: string; source: string } | ToolResult>
}

const CHANGES = new Set(SKILL_CHANGE_TOOLS.map(({ name }) => name))

/** The user's skills: instructions that agents can read, and change with the user's permission. */
export class Skills {
  readonly #parts: SkillsParts

  constructor(parts: SkillsParts) {
    this.#parts = parts
  }

  /** Returns the tools for skills. Agents outside chats can only read skills. */
  tools = (isChat: boolean): ToolDescription[] => [...SKILL_READ_TOOLS, ...(isChat ? SKILL_CHANGE_TOOLS : [])]

  async #listAll(): Promise<SkillRecord[]> {
    const { store } = this.#parts
    const [own, off] = await Promise.all([store.skills(), store.defaultSkillsOff()])
    return addDefaultSkills(own, off, DEFAULT_SKILLS)
  }

  async #listBuiltIn(): Promise<ReachSkill[]> {
    const on: readonly ReachCapability[] = await this.#parts.on().catch(() => [])
    return REACH_SKILLS.filter(({ capabilities }) => capabilities.some((each) => on.includes(each)))
  }

  /** Returns the skills that are offered with each chat message. If the store fails, these are the built-in ones. */
  offered = async (): Promise<Pick<SkillRecord, 'name' | 'description' | 'instructions' | 'enabled'>[]> => {
    const [own, reach] = await Promise.all([
      this.#listAll().catch(() => addDefaultSkills([], [], DEFAULT_SKILLS)),
      this.#listBuiltIn(),
    ])
    const names = new Set(reach.map(({ name }) => name))
    return [
      ...reach.map((skill) => ({ ...skill, enabled: true })),
      ...own.filter(({ name }) => !names.has(name)),
    ]
  }

  readonly handleToolCall: ToolCallHandler = async (call) => {
    if (call.name === 'get_skill') return this.#get(call.args.name)
    if (call.name === 'list_skills') return this.#list()
    if (!CHANGES.has(call.name)) return null
    if (!call.turn)
      return createErrorResult(
        `${call.name} needs the owner's confirmation in Mirelo's Agents chat: ask them to do it in the app, or from an Agents chat.`,
      )
    const { store } = this.#parts
    const change = await plannedChanges[call.name as keyof typeof plannedChanges]({
      args: call.args,
      store,
      all: await this.#listAll(),
      builtIn: REACH_SKILLS,
      read: () => this.#parts.read(call),
    })
    return 'content' in change ? change : this.#askAndApply(call, change)
  }

  /**
   * Makes a change after the user has agreed. The question contains the whole text of a skill, because agents will
   * follow it in all later chats.
   */
  async #askAndApply({ name, turn, signal }: RoutedCall, { action, target, preview, make }: SkillChange) {
    const question = { tool: name, confirm: { action, target, ...(preview && { preview }) } }
    const { allow } = await this.#parts.consent.ask(turn!.id, question, signal)
    if (!allow)
      return createErrorResult(
        `The owner didn't allow ${name} (${target}). Don't call it again for this request.`,
      )
    return createTextResult(await make())
  }

  async #get(name: unknown): Promise<ToolResult> {
    const wanted = normalizeSkillName(name)
    const answer = (skill: { name: string; instructions: string }) =>
      createTextResult(`<skill name="${skill.name}">\n${skill.instructions}\n</skill>`)
    const reach = (await this.#listBuiltIn()).find((skill) => skill.name === wanted)
    if (reach) return answer(reach)
    try {
      const found = (await this.#listAll()).find((skill) => skill.enabled && skill.name === wanted)
      return found
        ? answer(found)
        : createErrorResult(
            `No enabled Skill is named “${wanted}”. The Skills you can use are listed with the message.`,
          )
    } catch (error) {
      const known = DEFAULT_SKILLS.find((skill) => skill.name === wanted)
      return known ? answer(known) : createErrorResult(`Skills aren't available: ${(error as Error).message}`)
    }
  }

  async #list(): Promise<ToolResult> {
    const own = (await this.#listAll()).map(({ id, name, description, enabled, instructions, origin }) => ({
      id,
      name,
      description,
      enabled,
      characters: instructions.length,
      ...(origin && { default: true }),
      ...(origin === 'override' && { changed: true }),
    }))
    const builtIn = (await this.#listBuiltIn()).map(({ name, description }) => ({
      name,
      description,
      builtIn: true,
    }))
    return createTextResult({ skills: [...own, ...builtIn] })
  }
}
