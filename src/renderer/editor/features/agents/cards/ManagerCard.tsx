/*
 * Draws the manager's questions and passes the user's replies to the studio. ManagerCard works out
 * whether a card can still be answered, then chooses a component by the card's kind: options, a
 * review, or a form looked up in the registry. Replies leave through studio.answerCard, or through
 * sendSuggestion for suggested messages. What was picked or written is shown from card.answer, so
 * a card changes to its answered look when it is rendered with that answer, not at the click.
 */
import { memo, useState } from 'react'
import type { ChoiceCard as Choice, QuestionCard } from '../../../../../shared/agents/chats.ts'
import { tx } from '../../../../../shared/i18n/index.ts'
import { Button, Checkbox, cx, Icon, TextArea, tooltipProps, useT } from '../../../../design/index.ts'
import { useDraft } from '../../../../form-drafts.ts'
import { useAgents, useAgentsState } from '../agents-context.ts'
import { useDispatchCardEvents } from './card-events.ts'
import { findCardForm } from './card-forms.ts'
import { ReviewCard } from './ReviewCard.tsx'
import './cards.css'

/** A question that the manager asks the user. The manager is the agent that gives tasks to other agents. */
export const ManagerCard = memo(function ManagerCard({ card }: { card: QuestionCard }) {
  const { studio } = useAgents()
  // renders again when the manager has finished, because that closes its cards
  useAgentsState((state) => state.running)
  // An answer closes the card whatever the studio says. Without a studio the card counts as closed
  // too, because there would be nothing to receive a reply.
  const isOpen = !card.answer && (studio?.isCardOpen(card.id) ?? false)
  if (card.kind === 'choice') return <ChoiceCard card={card} open={isOpen} />
  if (card.kind === 'review') return <ReviewCard card={card} open={isOpen} />
  return <FormCard card={card} open={isOpen} />
})

function FormCard({
  card,
  open,
}: {
  card: Exclude<QuestionCard, Choice | { kind: 'review' }>
  open: boolean
}) {
  const t = useT()
  const { studio } = useAgents()
  const section = useDispatchCardEvents(open)
  // Undefined if no form has been provided for this kind. An open card then shows just its title,
  // and a form that is provided later appears at the next render, because the registry doesn't
  // notify anyone.
  const Form = findCardForm(card.kind)
  const title =
    card.kind === 'brand-form'
      ? card.brandId
        ? t('Edit brand')
        : t('New brand')
      : card.productId
        ? t('Edit product')
        : t('New product')
  const outcome = card.answer
    ? card.answer.cancelled
      ? t('Cancelled')
      : tx('card', 'Saved')
    : t('Not answered')
  return (
    <section ref={section} className="agent-card" aria-label={title}>
      <h4>{title}</h4>
      {open ? (
        Form && <Form card={card} onAnswer={(answer) => studio?.answerCard(card.id, answer)} />
      ) : (
        <p className="agent-note">{outcome}</p>
      )}
    </section>
  )
}

function ChoiceCard({ card, open }: { card: Choice; open: boolean }) {
  const t = useT()
  const { studio } = useAgents()
  const [isKept, setKept] = useState(true)
  const [own, setOwn, forget] = useDraft(`answer:${card.id}`, '')
  const section = useDispatchCardEvents(open)
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // at each render. The section ref isn't attached on this path, so suggestions raise no card
  // events.
  if (card.suggestions) return <SuggestedMessages card={card} />
  const { question, options, answer, disabled = [] } = card
  // The box starts ticked, so isKept alone would also be true for a card that doesn't offer to
  // remember the choice.
  const remember = card.remember === true && isKept
  const send = () => {
    // The Send button is disabled for blank text, but Enter in the text field comes here directly.
    if (!own.trim()) return
    studio?.answerCard(card.id, { text: own.trim() })
    forget()
  }
  return (
    <section ref={section} className="agent-card" aria-label={question}>
      <h4>{question}</h4>
      {options.map(({ id, label, detail }) => (
        <button
          key={id}
          type="button"
          className="agent-option"
          aria-pressed={answer?.optionId === id}
          disabled={!open || disabled.includes(id)}
          onClick={() => studio?.answerCard(card.id, { optionId: id, remember })}
        >
          <span>{label}</span>
          {detail && <small>{detail}</small>}
        </button>
      ))}
      {open && card.remember && (
        <Checkbox label={t('Use this for this chat')} checked={isKept} onChange={setKept} />
      )}
      {open && !card.remember && (
        <div className="agent-own">
          <TextArea
            label={t('Your answer')}
            placeholder={t('Or write your own answer…')}
            minRows={1}
            maxRows={6}
            value={own}
            onChange={setOwn}
            onKeyDown={(event) => {
              // Keeps typed keys away from handlers further up, which could take them for
              // shortcuts.
              event.stopPropagation()
              // Shift+Enter still makes a line break. An Enter that confirms a composition of an
              // input method, for example in Japanese, must not send the unfinished text.
              if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
              // Without this, Enter would also put a line break into the field.
              event.preventDefault()
              send()
            }}
          />
          <Button variant="primary" disabled={!own.trim()} onClick={send}>
            {t('Send')}
          </Button>
        </div>
      )}
      {answer?.text && (
        <p className="agent-option" aria-current>
          {answer.text}
        </p>
      )}
      {!open && !answer?.optionId && !answer?.text && <p className="agent-note">{t('Not answered')}</p>}
    </section>
  )
}

/** Suggested next messages to the manager, as buttons. */
function SuggestedMessages({ card }: { card: Choice }) {
  const { studio } = useAgents()
  // Busy while the current chat has an entry in running. After a pick, card.answer keeps the
  // buttons disabled even when the chat is idle again.
  const isBusy = useAgentsState(({ running, current }) => running[current ?? ''] !== undefined)
  const picked = card.answer?.optionId
  return (
    <div className="agent-follow-ups" role="group" aria-label={card.question}>
      {card.options.map(({ id, label, detail }) => (
        <button
          key={id}
          type="button"
          className={cx('agent-follow-up', picked === id && 'is-picked')}
          aria-pressed={picked === id}
          disabled={isBusy || !!card.answer}
          onClick={() => studio?.sendSuggestion(card.id, id)}
          {...tooltipProps(detail)}
        >
          {picked === id && <Icon name="16.check" />}
          {label}
        </button>
      ))}
    </div>
  )
}
