import { cleanManagerTools } from '../../../shared/agents/manager.ts'
import { cleanMember, type TeamMember } from '../../../shared/agents/team.ts'
import type { AgentTurnRequest } from '../../../shared/agents/turns.ts'
import { isObject } from '../../../shared/json.ts'

const MOST_HISTORY = 20
const MOST_SELECTED = 100
const MOST_OFFERED = 100

const text = (value: unknown): string => (typeof value === 'string' ? value : '')
const number = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0)
const objects = (value: unknown, most: number) =>
  (Array.isArray(value) ? value : []).filter(isObject).slice(0, most)

export type CleanRequest = Omit<AgentTurnRequest, 'member' | 'attachments'> & {
  member: TeamMember | null
  /** The list as the page has sent it. It is checked when the agent starts. */
  attachments: unknown
}

/**
 * Keeps only the valid fields of a page's request. Others must not reach the agent's program or change the chat's
 * access rights.
 */
export function cleanRequest(given: Record<string, unknown>): CleanRequest {
  const { chatId, providerId, model, effort, prompt, resume, role, skill } = given
  const context = isObject(given.context) ? given.context : {}
  const kept = role === 'manager' || role === 'worker' ? role : undefined
  return {
    chatId: text(chatId),
    providerId: text(providerId),
    prompt: text(prompt),
    ...(text(model) && { model: text(model) }),
    ...(text(effort) && { effort: text(effort) }),
    ...(text(resume) && { resume: text(resume) }),
    ...(text(given.instructions) && { instructions: text(given.instructions) }),
    history: objects(given.history, Number.POSITIVE_INFINITY)
      .slice(-MOST_HISTORY)
      .map((message) => ({
        role: message.role === 'assistant' ? 'assistant' : 'user',
        text: text(message.text),
      })),
    context: {
      fileName: text(context.fileName),
      pageName: text(context.pageName),
      selection: objects(context.selection, MOST_SELECTED).map((layer) => ({
        type: text(layer.type),
        name: text(layer.name),
        id: text(layer.id),
        width: number(layer.width),
        height: number(layer.height),
        ...(text(layer.format) && { format: text(layer.format) }),
      })),
    },
    attachments: given.attachments,
    skills: objects(given.skills, MOST_OFFERED).map((one) => ({
      name: text(one.name),
      description: text(one.description),
    })),
    ...(isObject(skill) && { skill: { name: text(skill.name), instructions: text(skill.instructions) } }),
    ...(kept && { role: kept }),
    managerTools: kept === 'manager' ? cleanManagerTools(given.managerTools) : [],
    member: cleanMember(given.member),
    connectors: (Array.isArray(given.connectors) ? given.connectors : []).filter(
      (id) => typeof id === 'string',
    ),
  }
}
