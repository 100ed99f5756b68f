import type { AgentChat, AnswerMessage } from '../../../../../shared/agents/chats.ts'
import { managerNameOf } from '../../../../../shared/agents/manager-settings.ts'
import type { ConsentRequest } from '../../../../../shared/agents/questions.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import { translateAccessTarget } from '../../../../settings/agents/access/capabilities.ts'
import type { AgentsState } from '../../../agents/chats/state.ts'
import type { ChatAgents } from '../agents-context.ts'

/**
 * The questions that the user has to answer before an agent may do something. The application writes their text itself,
 * so that an agent can't disguise what it is asking for.
 */

export interface Asker {
  name: string
  providerId?: string
  manager?: true
}
export interface AnsweredQuestion {
  reqId: number
  chatId: string
  /**
   * Id of the agent's last message in the chat when the user answered the question. The answered question is shown
   * until the agent's next message begins.
   */
  messageId: string | undefined
  allowed: boolean
  text: string
}

export const lastAnswer = (chat: AgentChat | undefined): AnswerMessage | undefined =>
  chat?.messages.findLast((message): message is AnswerMessage => message.role === 'assistant')

/** Whether an agent is still working for a chat. Its tasks may go on after the manager has answered. */
export const isAgentWorking = (chat: AgentChat, running: AgentsState['running']): boolean =>
  running[chat.id] !== undefined ||
  (chat.tasks?.some(({ state }) => state === 'queued' || state === 'running') ?? false)

export function openQuestionsOf(
  chat: AgentChat,
  { consents, running }: Pick<AgentsState, 'consents' | 'running'>,
): ConsentRequest[] {
  if (!isAgentWorking(chat, running)) return []
  return consents.filter(({ chatId, turnId }) =>
    chatId
      ? chatId === chat.id
      : turnId === running[chat.id] || chat.tasks?.some(({ worker }) => worker?.turnId === turnId),
  )
}

export function askerOf(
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
  if (answer?.manager) return { name: managerNameOf(agents.managerSettings()), manager: true }
  const id = answer?.providerId ?? providers.find(({ label }) => label === answer?.provider)?.id
  return { name: answer?.provider || t('Agent'), ...(id && { providerId: id }) }
}

/** Characters that are invisible or change the writing direction, with which an agent could disguise a text. */
const HIDDEN_CHARACTERS = /[\p{Cc}\p{Cf}\u2028\u2029]/gu

/**
 * Returns a text of an agent on one line, without hidden characters. The text may come from a design, and so from
 * another user.
 */
const toSafeLine = (text: string): string => text.replace(HIDDEN_CHARACTERS, ' ').replace(/\s+/g, ' ').trim()

/**
 * Returns a text of an agent with its line breaks. Hidden characters are replaced by their codes, so that the user can
 * see them.
 */
const toSafeText = (text: string): string =>
  text.replace(HIDDEN_CHARACTERS, (sign) =>
    sign === '\n' || sign === '\t' ? sign : `\\u${sign.codePointAt(0)!.toString(16).padStart(4, '0')}`,
  )

export interface QuestionText {
  what: string
  target: string
  /** Everything that the agent wants to send, so that the user can read it before allowing it. */
  details: string
}

export function describeQuestion(request: ConsentRequest): QuestionText {
  if ('confirm' in request) {
    const { action, target, preview = '' } = request.confirm
    return { what: t(action), target: toSafeLine(target), details: toSafeText(preview) }
  }
  const details = toSafeText(JSON.stringify(request.args ?? {}, null, 1) ?? '{}')
  const given = details === '{}' ? '' : details
  if ('access' in request) {
    const { action, target } = request.access
    return { what: t(action), target: toSafeLine(translateAccessTarget(target)), details: given }
  }
  const { tool, connector } = request
  return { what: t('use {tool}', { tool: toSafeLine(tool) }), target: toSafeLine(connector), details: given }
}

/** Returns the short text that is shown in place of a question after the user has answered it. */
export function answeredQuestionText(request: ConsentRequest, name: string): string {
  const { what, target } = describeQuestion(request)
  return [`${name}: ${what}`, target].filter(Boolean).join(' · ')
}
