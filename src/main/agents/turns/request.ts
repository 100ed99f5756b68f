/*
 * Turns the untyped request of a page into a CleanRequest. Text or numbers of the wrong type
 * become an empty string or 0 instead of an error, and lists lose their invalid entries. The
 * result is built field by field, so a field that isn't named here is dropped.
 */
import { sanitizeManagerTools } from '../../../shared/agents/manager-settings.ts'
import { sanitizeMember, type TeamMember } from '../../../shared/agents/team.ts'
import type { AgentTurnRequest } from '../../../shared/agents/turns.ts'
import { isObject } from '../../../shared/json.ts'

/**
 * Counted from the end, so the latest messages stay: of 25, the first 5 are dropped. The other two
 * limits keep the first entries.
 */
const MOST_HISTORY = 20
const MOST_SELECTED = 100
const MOST_OFFERED = 100

const textOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '')
/**
 * Nothing is converted: the string "5" gives 0, as do NaN and Infinity.
 */
const numberOrZero = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0)
/**
 * Filters before it cuts, so invalid entries don't use up the limit.
 */
const objectsIn = (value: unknown, maxCount: number) =>
  (Array.isArray(value) ? value : []).filter(isObject).slice(0, maxCount)

export type CleanRequest = Omit<AgentTurnRequest, 'member' | 'attachments'> & {
  member: TeamMember | null
  /** The attachments as the page has sent them. They are only checked when the agent starts. */
  attachments: unknown
}

/**
 * Keeps only the valid fields of a page's request. Others must not reach the agent's program or change the chat's
 * access rights.
 */
export function sanitizeTurnRequest(pageRequest: Record<string, unknown>): CleanRequest {
  const { chatId, providerId, model, effort, prompt, resume, role, skill } = pageRequest
  const context = isObject(pageRequest.context) ? pageRequest.context : {}
  // An unknown role counts as none. The manager's tools depend on this checked value, so a worker
  // that sends some gets an empty list.
  const kept = role === 'manager' || role === 'worker' ? role : undefined
  // Optional texts are left out when empty, not set to an empty string. ChatTurns falls back to
  // the stored model with `??`, which would keep an empty string as the model.
  return {
    chatId: textOrEmpty(chatId),
    providerId: textOrEmpty(providerId),
    prompt: textOrEmpty(prompt),
    ...(textOrEmpty(model) && { model: textOrEmpty(model) }),
    ...(textOrEmpty(effort) && { effort: textOrEmpty(effort) }),
    ...(textOrEmpty(resume) && { resume: textOrEmpty(resume) }),
    ...(textOrEmpty(pageRequest.instructions) && { instructions: textOrEmpty(pageRequest.instructions) }),
    history: objectsIn(pageRequest.history, Number.POSITIVE_INFINITY)
      .slice(-MOST_HISTORY)
      .map((message) => ({
        role: message.role === 'assistant' ? 'assistant' : 'user',
        text: textOrEmpty(message.text),
      })),
    context: {
      fileName: textOrEmpty(context.fileName),
      pageName: textOrEmpty(context.pageName),
      selection: objectsIn(context.selection, MOST_SELECTED).map((layer) => ({
        type: textOrEmpty(layer.type),
        name: textOrEmpty(layer.name),
        id: textOrEmpty(layer.id),
        width: numberOrZero(layer.width),
        height: numberOrZero(layer.height),
        ...(textOrEmpty(layer.format) && { format: textOrEmpty(layer.format) }),
      })),
    },
    attachments: pageRequest.attachments,
    skills: objectsIn(pageRequest.skills, MOST_OFFERED).map((one) => ({
      name: textOrEmpty(one.name),
      description: textOrEmpty(one.description),
    })),
    ...(isObject(skill) && {
      skill: { name: textOrEmpty(skill.name), instructions: textOrEmpty(skill.instructions) },
    }),
    ...(kept && { role: kept }),
    managerTools: kept === 'manager' ? sanitizeManagerTools(pageRequest.managerTools) : [],
    member: sanitizeMember(pageRequest.member),
    connectors: (Array.isArray(pageRequest.connectors) ? pageRequest.connectors : []).filter(
      (id) => typeof id === 'string',
    ),
  }
}
