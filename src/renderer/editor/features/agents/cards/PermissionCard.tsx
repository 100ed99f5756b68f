import { type ReactNode, useEffect, useState } from 'react'
import type { ConsentRequest } from '../../../../../shared/agents/questions.ts'
import { tp } from '../../../../../shared/i18n/index.ts'
import { Button, Icon, useT } from '../../../../design/index.ts'
import { AgentIcon } from '../steps/AgentIcon.tsx'
import { type AnsweredQuestion, type Asker, describeQuestion } from './questions.ts'
import './cards.css'

/**
 * How long a new card ignores clicks, in ms. The card may appear under the pointer just when the user is about to click
 * something else.
 */
const IGNORE_CLICKS_MS = 500
const MAX_DETAILS_LENGTH = 2000
const MAX_TARGET_LENGTH = 160

/**
 * Returns whether cards should ignore clicks for now. A card that appears or disappears moves all others, so the
 * waiting time starts again whenever the ids in `joinedCardIds` change.
 */
export function useIsTooEarlyToClick(joinedCardIds: string): boolean {
  const [heard, setHeard] = useState('')
  useEffect(() => {
    const timer = setTimeout(() => setHeard(joinedCardIds), IGNORE_CLICKS_MS)
    return () => clearTimeout(timer)
  }, [joinedCardIds])
  return heard !== joinedCardIds
}

export type AnswerQuestion = (allow: boolean, remember?: boolean, windowId?: string) => void

interface CardProps {
  request: ConsentRequest
  who: Asker
  answer: AnswerQuestion
  deaf: boolean
}

/** Asks the user to allow something that an agent wants to do. */
export function PermissionCard(props: CardProps) {
  const { request } = props
  if ('confirm' in request) return <ConfirmCard {...props} />
  return 'access' in request ? <AccessCard {...props} /> : <ConsentCard {...props} />
}

function PermissionCardFrame({
  request,
  who,
  deaf,
  children,
}: Omit<CardProps, 'answer'> & { children: ReactNode }) {
  const t = useT()
  const { what, target, details } = describeQuestion(request)
  const isLong = target.length > MAX_TARGET_LENGTH
  const label = t('{who} wants to {action}', { who: who.name, action: what })
  return (
    <section className="agent-card" role="alertdialog" aria-label={label} data-deaf={deaf ? '' : undefined}>
      <div className="agent-ask">
        <AgentIcon providerId={who.providerId} manager={who.manager} />
        <p>
          {label}
          {target && (
            <>
              {' · '}
              <bdi>{isLong ? `${target.slice(0, MAX_TARGET_LENGTH)}…` : target}</bdi>
            </>
          )}
        </p>
      </div>
      {(details || isLong) && (
        <QuestionDetails
          text={isLong ? `${target}\n\n${details}`.trim() : details}
          // details that the user has to read before confirming are open from the start
          isOpen={'confirm' in request}
        />
      )}
      {children}
    </section>
  )
}

/** The details of a question. A long text is cut off, with a button that shows the rest. */
function QuestionDetails({ text, isOpen }: { text: string; isOpen: boolean }) {
  const t = useT()
  const [isWhole, setWhole] = useState(false)
  const missing = isWhole ? 0 : text.length - MAX_DETAILS_LENGTH
  return (
    <details className="agent-details" open={isOpen}>
      <summary>
        <Icon name="16.chevron.right" />
        {t('Details')}
      </summary>
      <pre>{missing > 0 ? text.slice(0, MAX_DETAILS_LENGTH) : text}</pre>
      {missing > 0 && (
        <Button variant="link" onClick={() => setWhole(true)}>
          {tp(missing, 'Show {n} more character', 'Show {n} more characters')}
        </Button>
      )}
    </details>
  )
}

/**
 * Buttons to answer an agent's question. "Always allow" comes last and isn't highlighted, because it is the least safe
 * answer.
 */
function AllowDenyButtons({
  answer,
  deaf,
  forever,
}: Pick<CardProps, 'answer' | 'deaf'> & { forever: boolean }) {
  const t = useT()
  const say =
    (allow: boolean, remember = false) =>
    () => {
      if (!deaf) answer(allow, remember)
    }
  return (
    <div className="agent-card-buttons">
      <Button variant="primary" aria-disabled={deaf} onClick={say(true)}>
        {forever ? t('Allow once') : t('Allow')}
      </Button>
      <Button aria-disabled={deaf} onClick={say(false)}>
        {t('Deny')}
      </Button>
      {forever && (
        <Button variant="ghost" aria-disabled={deaf} onClick={say(true, true)}>
          {t('Always allow')}
        </Button>
      )}
    </div>
  )
}

const ConsentCard = (props: CardProps) => (
  <PermissionCardFrame {...props}>
    <AllowDenyButtons {...props} forever />
  </PermissionCardFrame>
)
const ConfirmCard = (props: CardProps) => (
  <PermissionCardFrame {...props}>
    <AllowDenyButtons {...props} forever={false} />
  </PermissionCardFrame>
)

/**
 * Explanations of what "Always allow" permits. It covers more than the web page, repository or folder that is named in
 * the question.
 */
const ALWAYS_ALLOW_NOTES: Readonly<Record<string, string>> = {
  web: '“Always allow” is for every page of the web, until you change it in Agent settings › Access.',
  github:
    '“Always allow” is for all repositories you picked, until you change it in Agent settings › Access.',
  files: '“Always allow” is for all folders you picked, until you change it in Agent settings › Access.',
}

/**
 * Asks the user to give an agent access to the web, to folders, or to the window of another application, which the user
 * chooses from a list.
 */
function AccessCard(props: CardProps) {
  const t = useT()
  const { request, answer, deaf } = props
  const { capability = '', windows } = 'access' in request ? request.access : {}
  if (!windows)
    return (
      <PermissionCardFrame {...props}>
        <AllowDenyButtons {...props} forever />
        {ALWAYS_ALLOW_NOTES[capability] && <p className="agent-note">{t(ALWAYS_ALLOW_NOTES[capability])}</p>}
      </PermissionCardFrame>
    )
  return (
    <PermissionCardFrame {...props}>
      {windows.length === 0 && (
        <p className="agent-note">{t('No windows to pick: open the app and ask again.')}</p>
      )}
      <div className="agent-windows">
        {windows.map(({ id, name, thumb }) => (
          <button
            key={id}
            type="button"
            aria-disabled={deaf}
            onClick={() => {
              if (!deaf) answer(true, false, id)
            }}
          >
            {thumb ? <img src={thumb} alt="" draggable={false} /> : <Icon name="24.window.layout" />}
            <span>{name}</span>
          </button>
        ))}
      </div>
      <div className="agent-card-buttons">
        <Button aria-disabled={deaf} onClick={() => !deaf && answer(false)}>
          {t('Deny')}
        </Button>
      </div>
    </PermissionCardFrame>
  )
}

export function AnsweredLine({ allowed, text }: AnsweredQuestion) {
  const t = useT()
  return (
    <p className="agent-answered">
      <Icon name={allowed ? '16.check' : '16.close'} />
      <span>
        {allowed ? t('Allowed') : t('Denied')} · {text}
      </span>
    </p>
  )
}
