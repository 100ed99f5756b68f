/*
 * Puts a chat together: the scrolled messages with the open questions below them, the live
 * summary, and the field for the next message. `ChatView` reads only small facts about the chat
 * from the shared agents state, while `Messages` and `LiveSummary` read the whole chat, so that a
 * growing answer doesn't render the view around them. `Messages` begins with the end of a long
 * chat and moves its first index back when the scroll hook asks for more. Without messages,
 * suggestions or a notice take their place.
 */
import { useCallback, useRef, useState } from 'react'
import type { AgentChat, ChatMessage } from '../../../../../shared/agents/chats.ts'
import { Button, Icon, prefersReducedMotion, ScrollArea, useT } from '../../../../design/index.ts'
import type { AgentsState } from '../../../agents/chats/state.ts'
import { useEditor, useEngineSelection, useUi } from '../../../controller/hooks.ts'
import { useAgents, useAgentsState } from '../agents-context.ts'
import { AnswerSummary, type AnswerSummaryProps } from '../cards/AnswerSummary.tsx'
import {
  AnsweredLine,
  type AnswerQuestion,
  PermissionCard,
  useIsTooEarlyToClick,
} from '../cards/PermissionCard.tsx'
import {
  type AnsweredQuestion,
  answeredQuestionText,
  askerOf,
  lastAnswer,
  openQuestionsOf,
} from '../cards/questions.ts'
import { REVEAL_TASK_EVENT } from '../cards/TaskCard.tsx'
import { AiUnavailableNotice, useAiUnavailableReason } from '../composer/AiUnavailableNotice.tsx'
import { Composer } from '../composer/Composer.tsx'
import { draftsOf } from '../composer/drafts.ts'
import { AgentMessage, UserMessage } from './Messages.tsx'
import { useChatScroll } from './scroll.ts'
import './chat.css'

/**
 * How long a card stays marked after `reveal` has scrolled to it, in ms.
 */
const HIGHLIGHT_MS = 1200
/**
 * How much of a long chat is rendered at first. Scrolling up renders as much again. Each step of an answer counts as 1.
 */
const RENDERED_AT_ONCE = 60
/** How much a message counts towards `RENDERED_AT_ONCE`, in addition to its steps. */
const MESSAGE_COST = 3

/**
 * Walks back from `endIndex`, which is itself not included, until the cost reaches the limit or
 * the chat begins. If each message is an answer with 7 parts, it costs 10, so 6 messages are taken
 * and an `endIndex` of 100 gives 94. The message that crosses the limit is still included, so even
 * a single very long answer is rendered whole. An `endIndex` of 0 gives 0.
 */
function firstMessageToRender(messages: readonly ChatMessage[], endIndex: number): number {
  let first = endIndex
  for (let cost = 0; first > 0 && cost < RENDERED_AT_ONCE; ) {
    const message = messages[--first]!
    cost += MESSAGE_COST + (message.role === 'assistant' ? message.parts.length : 0)
  }
  return first
}

/**
 * Gives undefined if `chatId` is null or no chat has this id, so callers have to handle a chat
 * that isn't there.
 */
const findChat = ({ chats }: Pick<AgentsState, 'chats'>, chatId: string | null) =>
  chats.find(({ id }) => id === chatId)

/** A chat with its messages, the questions of its agents, and the text field for the next message. */
export function ChatView({ chatId }: { chatId: string | null }) {
  const running = useAgentsState((state) => chatId !== null && state.running[chatId] !== undefined)
  // Selects a boolean and not the messages, because these are replaced with each word that arrives
  // and would render the whole view again.
  const hasMessages = useAgentsState((state) => !!findChat(state, chatId)?.messages.length)
  const why = useAiUnavailableReason()
  const list = useRef<HTMLDivElement | null>(null)
  // Stays the same function between renders, because React detaches and attaches a ref callback
  // again whenever it gets a new one.
  const setList = useCallback((element: HTMLDivElement | null) => {
    list.current = element
  }, [])
  // Finds the card in the DOM, because it is rendered deep inside a message. Nothing happens if
  // the card isn't there, for example because its message is further up than those rendered so
  // far.
  const reveal = (taskId: string) => {
    // The id is escaped, since a quote or a backslash in it would otherwise break the selector.
    const card = list.current?.querySelector(`[data-task="${CSS.escape(taskId)}"]`)
    if (!card) return
    // Listeners run before `dispatchEvent` returns, so the card hears of this before the chat
    // scrolls to it.
    card.dispatchEvent(new Event(REVEAL_TASK_EVENT))
    card.scrollIntoView({ block: 'nearest', behavior: prefersReducedMotion() ? 'auto' : 'smooth' })
    card.setAttribute('data-flash', '')
    setTimeout(() => card.removeAttribute('data-flash'), HIGHLIGHT_MS)
  }
  return (
    <div className="agent-chat" data-holds-focus="">
      <ScrollArea className="agent-scroller" viewportRef={setList}>
        {chatId !== null && hasMessages ? (
          <Messages key={chatId} chatId={chatId} />
        ) : why ? (
          <AiUnavailableNotice why={why} alone />
        ) : (
          <EmptyChat />
        )}
      </ScrollArea>
      {chatId !== null && hasMessages && <LiveSummary chatId={chatId} running={running} onReveal={reveal} />}
      {why ? (
        hasMessages && <AiUnavailableNotice why={why} />
      ) : (
        <Composer chatId={chatId} running={running} isBegun={hasMessages} />
      )}
    </div>
  )
}

/** Suggested first messages. `about` is used if layers are selected, `open` if none are. */
const SUGGESTIONS = {
  design: {
    open: ['Design a sign-in screen', 'Make three pricing cards', 'Tidy up this page'],
    about: ['Make a dark version of this', 'Write better texts for this', 'Make a phone version of this'],
  },
  social: {
    open: ['Two posts and a story for a new product', 'Plan posts for this month', 'Check all posts'],
    about: ['Write a caption for this', 'Make a story of this', 'Mend what is wrong with this'],
  },
}

/**
 * Offers suggestions as soon as one provider is available. While providers are still being looked
 * for it shows neither suggestions nor the setup button, so that the button doesn't flash up for a
 * user who has an agent.
 */
function EmptyChat() {
  const t = useT()
  const agents = useAgents()
  const isReady = useAgentsState(({ providers }) => providers.some(({ available }) => available))
  const isLooking = useAgentsState((state) => state.providersLoading)
  const ed = useEditor()
  const { refs } = useEngineSelection(ed.store)
  const isSocial = useUi((ui) => ui.mode === 'social')
  // With a frame selected in design mode, this picks `SUGGESTIONS.design.about`. The texts stay in
  // English here and are translated where they are shown and sent.
  const suggestions = SUGGESTIONS[isSocial ? 'social' : 'design'][refs.length > 0 ? 'about' : 'open']
  return (
    <div className="agent-intro">
      <Icon name="24.agents" size={32} />
      <h3>{t('What should we design?')}</h3>
      <p>
        {t(
          'Agents on this computer read and edit this file. Select a frame and ask — every reply’s changes are one undo step.',
        )}
      </p>
      {isReady ? (
        suggestions.map((text) => (
          <button
            key={text}
            type="button"
            className="agent-suggestion"
            onClick={() => {
              // Set before sending, because the clicked button goes away together with this intro
              // once the chat has messages.
              draftsOf(ed).focusNextField = true
              void agents.send(t(text))
            }}
          >
            {t(text)}
          </button>
        ))
      ) : isLooking ? null : (
        <Button variant="primary" onClick={() => agents.openSetting('section:agents')}>
          {t('Set up an agent')}
        </Button>
      )}
    </div>
  )
}

/**
 * Renders the summary below the messages. It is a separate component, so that each word that arrives renders only the
 * summary again and not the whole chat view.
 */
function LiveSummary({ chatId, ...rest }: { chatId: string } & Omit<AnswerSummaryProps, 'chat'>) {
  const chat = useAgentsState((state) => findChat(state, chatId))
  return chat && <AnswerSummary chat={chat} {...rest} />
}

/**
 * The parent uses the chat's id as key, so another chat starts with a new `first` and a new scroll
 * state.
 */
function Messages({ chatId }: { chatId: string }) {
  const chat = useAgentsState((state) => findChat(state, chatId))
  const messages = chat?.messages ?? []
  // Holds the newest messages for `more`, which can then remain the same function. The scroll hook
  // attaches its listeners and its observer anew whenever that function changes, which would
  // otherwise happen with each word.
  const known = useRef(messages)
  known.current = messages
  // Calculated once, when the chat opens. Messages that arrive later are added at the end and
  // don't move `first`, so nothing the user has already seen disappears from the top.
  const [first, setFirst] = useState(() => firstMessageToRender(messages, messages.length))
  // Continues from the current `first`: with messages that cost 10 each, 40 becomes 34. At 0 it
  // stays 0, and React then has nothing to render again, however often the scroll hook calls this.
  const more = useCallback(() => setFirst((now) => firstMessageToRender(known.current, now)), [])
  const content = useChatScroll(first, more, messages.findLast(({ role }) => role === 'user')?.id)
  return (
    <div ref={content} className="agent-messages">
      {messages
        .slice(first)
        .map((message) =>
          message.role === 'user' ? (
            <UserMessage key={message.id} message={message} />
          ) : (
            <AgentMessage key={message.id} answer={message} />
          ),
        )}
      {chat && <ChatQuestions chat={chat} />}
    </div>
  )
}

/**
 * Shows the questions that are waiting for the user's answer. Also shows the questions that the user has answered since
 * the agent's last message began.
 */
function ChatQuestions({ chat }: { chat: AgentChat }) {
  const agents = useAgents()
  const running = useAgentsState((state) => state.running)
  const consents = useAgentsState((state) => state.consents)
  // Answered questions are remembered only here, so their lines are gone when the user opens
  // another chat and comes back.
  const [answered, setAnswered] = useState<readonly AnsweredQuestion[]>([])
  const last = lastAnswer(chat)?.id
  const questions = openQuestionsOf(chat, { consents, running })
  // The ids are joined to a string, because it stays equal while the same questions are open. An
  // array would be a new value in each render.
  const deaf = useIsTooEarlyToClick(questions.map(({ reqId }) => reqId).join())
  return (
    <>
      {answered
        .filter(({ messageId }) => messageId === last)
        .map((line) => (
          <AnsweredLine key={line.reqId} {...line} />
        ))}
      {questions.map((request) => {
        const who = askerOf(request, chat, agents)
        const answer: AnswerQuestion = (allow, remember = false, windowId) => {
          const { reqId } = request
          const line = { reqId, chatId: chat.id, messageId: last, allowed: allow }
          // The text is made now, while the request is at hand, because an answered request no
          // longer belongs to the open questions. Adding to the current `lines` keeps both entries
          // if two answers are given before the next render.
          setAnswered((lines) => [...lines, { ...line, text: answeredQuestionText(request, who.name) }])
          agents.answerConsent(reqId, allow, remember, windowId)
        }
        return <PermissionCard key={request.reqId} request={request} who={who} answer={answer} deaf={deaf} />
      })}
    </>
  )
}
