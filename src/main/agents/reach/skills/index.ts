import { wrapUntrustedText } from '../../../../shared/agents/reach/untrusted.ts'
import { createErrorResult, createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { parseSkillFile } from '../../../../shared/ai/skills.ts'
import { TextFetchError, type WebContext, type WebParts } from '../fetch-text.ts'
import type { OutsideToolHandler } from '../outside-access.ts'
import { fetchSkill } from './fetch-skill.ts'
import { SkillSearch } from './skill-search.ts'

/** Creates the handler for the tools that find and read published skills. The user needs no account for that. */
export function createSkillToolsHandler(services: WebParts): OutsideToolHandler {
  const search = new SkillSearch(services)
  return async (name, args, context) => {
    try {
      if (name === 'find_skills') return await search.searchSkills(args, context)
      if (name === 'read_skill') return await readSkill(String(args.url ?? ''), context, services)
      return createErrorResult(`Unknown tool: ${name}`)
    } catch (error) {
      return toErrorResult(error)
    }
  }
}

/** Creates a handler that reads the skill to be installed and passes it to `onSkill`. */
export const createSkillFetcher =
  (services: WebParts, onSkill: (skill: { text: string; source: string }) => void): OutsideToolHandler =>
  async (_, { url }, context) => {
    try {
      const skill = await fetchSkill(String(url), context, services)
      if (!context.signal.aborted) onSkill(skill)
      return createTextResult(`read ${skill.source}`)
    } catch (error) {
      return toErrorResult(error)
    }
  }

const toErrorResult = (error: unknown): ToolResult =>
  createErrorResult(error instanceof TextFetchError ? error.message : 'Skills: the request failed')

async function readSkill(url: string, context: WebContext, services: WebParts): Promise<ToolResult> {
  const { text, source } = await fetchSkill(url, context, services)
  const draft = parseSkillFile(text)
  const head =
    'error' in draft
      ? `Not a skill Mirelo can install: ${draft.error}`
      : `A skill of ${draft.instructions.length} characters of instructions (install_skill adds it after the owner confirms).`
  // the skill's name and description are untrusted text too, so they stay in the marked part
  return createTextResult(`${head}\n\n${wrapUntrustedText(`skill:${source}`, text)}`)
}
