/*
 * Renders single messages: the user's with its layers and files, and the agent's with its text,
 * steps, tasks, cards and footer. An answer is first split into segments, which alternate between
 * formatted text and groups of steps as the agent produced them. What follows the segments depends
 * on the answer's fields and state, so a running answer grows and gets its cost only at the end.
 */
import { memo } from 'react'
import type { AnswerMessage, UserMessage as Question } from '../../../../../shared/agents/chats.ts'
import { managerNameOf } from '../../../../../shared/agents/manager-settings.ts'
import { useT } from '../../../../design/index.ts'
import { useAgents, useAgentsState } from '../agents-context.ts'
import { ManagerCard } from '../cards/ManagerCard.tsx'
import { AnswerTasks } from '../cards/TaskCard.tsx'
import { AgentIcon } from '../steps/AgentIcon.tsx'
import { StepGroup } from '../steps/StepGroup.tsx'
import { splitIntoSegments } from '../steps/segments.ts'
import { AnswerChangesRow, UsedCredits } from './Changes.tsx'
import { AttachmentChip, ContextChips } from './chips.tsx'
import { AnswerText } from './markup.tsx'

/**
 * The messages of a chat. Message objects are never modified, so `memo` renders a message again only when it is
 * replaced, not when another one gets longer.
 */

export const UserMessage = memo(function UserMessage({ message }: { message: Question }) {
  // Old or plain messages may lack both lists. A message without text shows its chips alone and no
  // empty bubble.
  const { context = [], attachments = [], text } = message
  return (
    <article className="agent-question">
      <ContextChips context={context} />
      {attachments.length > 0 && (
        <div className="agent-chips">
          {attachments.map((file) => (
            <AttachmentChip key={file.id} file={file} />
          ))}
        </div>
      )}
      {text && <p className="agent-bubble">{text}</p>}
    </article>
  )
})

/**
 * `memo` only holds back renders that come from the parent. The selectors below still render an
 * old answer again when their own result changes.
 */
export const AgentMessage = memo(function AgentMessage({ answer }: { answer: AnswerMessage }) {
  const t = useT()
  const agents = useAgents()
  const { provider, manager, changes, turnId, usage, error, state, startedAt } = answer
  // For an answer without a `providerId`: looks for a provider whose label is the name stored in
  // the answer. Gives undefined if none has it.
  const known = useAgentsState(({ providers }) => providers.find(({ label }) => label === provider)?.id)
  const providerId = manager ? undefined : (answer.providerId ?? known)
  // Tasks are kept in the chat and not in the answer, so this searches the current chat for one
  // that points to this answer.
  const gaveTasks = useAgentsState(({ chats, current }) =>
    chats.find(({ id }) => id === current)?.tasks?.some(({ messageId }) => messageId === answer.id),
  )
  const segments = splitIntoSegments(answer)
  // An answer that only gave out tasks, showed a card or changed the file isn't empty. Without
  // these checks it would end with "No answer came" although the agent did something.
  const isEmpty = segments.length === 0 && !answer.cards?.length && !changes && !gaveTasks
  return (
    <article className="agent-answer">
      {(manager || provider) && (
        <header>
          <AgentIcon providerId={providerId} manager={manager} />
          <span>{manager ? managerNameOf(agents.managerSettings()) : provider}</span>
        </header>
      )}
      {segments.map((segment) =>
        segment.kind === 'text' ? (
          <AnswerText key={segment.key} text={segment.text} />
        ) : (
          <StepGroup
            key={segment.key}
            segment={segment}
            since={startedAt}
            who={provider ? providerId : undefined}
          />
        ),
      )}
      {manager && <AnswerTasks answerId={answer.id} />}
      {answer.cards?.map((card) => (
        <ManagerCard key={card.id} card={card} />
      ))}
      {error && (
        <div className="agent-error" role="alert">
          {error}
        </div>
      )}
      {state === 'stopped' && <p className="agent-note">{t('Stopped')}</p>}
      {state === 'done' && isEmpty && <p className="agent-note">{t('No answer came')}</p>}
      {((changes && turnId) || (usage && state !== 'running')) && (
        <footer>
          {changes && turnId && <AnswerChangesRow turnId={turnId} changes={changes} />}
          {usage && state !== 'running' && <UsedCredits usage={usage} />}
        </footer>
      )}
    </article>
  )
})
