import type { AgentChat, AnswerMessage } from '../../../../../shared/agents/chats.ts'
import { managerName } from '../../../../../shared/agents/manager.ts'
import type { ConsentRequest } from '../../../../../shared/agents/questions.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import { placeText } from '../../../../settings/agents/access/capabilities.ts'
import type { AgentsState } from '../../../agents/chats/state.ts'
import type { ChatAgents } from '../agents-context.ts'

/** What the owner is asked before a call of an agent's runs, in words that the agent can't bend. */

export interface Asker {
  name: string
  providerId?: string
  manager?: true
}
export interface Answered {
  reqId: number
  chatId: string
  /** The last answer when the owner said so. */
  messageId: string | undefined
  allowed: boolean
  text: string
}

export const lastAnswer = (chat: AgentChat | undefined): AnswerMessage | undefined =>
  chat?.messages.findLast((message): message is AnswerMessage => message.role === 'assistant')

/** A chat's tasks go on after its manager has answered. */
export const isAtWork = (chat: AgentChat, running: AgentsState['running']): boolean =>
  running[chat.id] !== undefined ||
  (chat.tasks?.some(({ state }) => state === 'queued' || state === 'running') ?? false)

export function questionsOf(
  chat: AgentChat,
  { consents, running }: Pick<AgentsState, 'consents' | 'running'>,
): ConsentRequest[] {
  if (!isAtWork(chat, running)) return []
  return consents.filter(({ chatId, turnId }) =>
    chatId
      ? chatId === chat.id
      : turnId === running[chat.id] || chat.tasks?.some(({ worker }) => worker?.turnId === turnId),
  )
}

export function whoAsks(
  { turnId }: Pick<ConsentRequest, 'turnId'>,
  chat: AgentChat,
  agents: Pick<ChatAgents, 'get' | 'managerSettings'>,
): Asker {
  const { providers } = agents.get()
  const task = chat.tasks?.find(({ worker }) => worker?.turnId === turnId)
  if (task) {
    const { providerId } = task.route
    const known = providers.find(({ id }) => id === providerId)
    return { name: known?.label ?? task.worker?.provider ?? providerId, providerId }
  }
  const answer = chat.messages.find(
    (message): message is AnswerMessage => message.role === 'assistant' && message.turnId === turnId,
  )
  if (answer?.manager) return { name: managerName(agents.managerSettings()), manager: true }
  const id = answer?.providerId ?? providers.find(({ label }) => label === answer?.provider)?.id
  return { name: answer?.provider || t('Agent'), ...(id && { providerId: id }) }
}

/** Signs that turn the direction of writing around, or can't be seen. */
const HIDDEN = /[\p{Cc}\p{Cf}\u2028\u2029]/gu

/** An agent's text, and so perhaps one of somebody's design, on one line that reads as it is written. */
const plainLine = (text: string): string => text.replace(HIDDEN, ' ').replace(/\s+/g, ' ').trim()

/** The same over several lines, with every hidden sign shown. */
const plainText = (text: string): string =>
  text.replace(HIDDEN, (sign) =>
    sign === '\n' || sign === '\t' ? sign : `\\u${sign.codePointAt(0)!.toString(16).padStart(4, '0')}`,
  )

export interface Ask {
  what: string
  target: string
  /** All that is sent, to be read before one allows it. */
  details: string
}

export function askOf(request: ConsentRequest): Ask {
  if ('confirm' in request) {
    const { action, target, preview = '' } = request.confirm
    return { what: t(action), target: plainLine(target), details: plainText(preview) }
  }
  const details = plainText(JSON.stringify(request.args ?? {}, null, 1) ?? '{}')
  const given = details === '{}' ? '' : details
  if ('access' in request) {
    const { action, target } = request.access
    return { what: t(action), target: plainLine(placeText(target)), details: given }
  }
  const { tool, connector } = request
  return { what: t('use {tool}', { tool: plainLine(tool) }), target: plainLine(connector), details: given }
}

/** What stays of a question that was answered. */
export function askText(request: ConsentRequest, name: string): string {
  const { what, target } = askOf(request)
  return [`${name}: ${what}`, target].filter(Boolean).join(' · ')
}
