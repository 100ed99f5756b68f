/*
 * Renders the end of an agent's answer: a row that reports what the answer changed, and an icon
 * that tells what it cost. Both draw only what the answer passes in and keep no state of their
 * own. A click on Undo or Apply hands the turn's id to the agents object, and the row looks
 * different only once it gets `changes` with another `state`.
 */
import type { AnswerChanges } from '../../../../../shared/agents/chats.ts'
import type { TokenUsage } from '../../../../../shared/agents/turns.ts'
import { creditsFor } from '../../../../../shared/ai/actions.ts'
import { intlLocale, tp } from '../../../../../shared/i18n/index.ts'
import { Button, Icon, tooltipProps, useT } from '../../../../design/index.ts'
import { useAgents } from '../agents-context.ts'

interface ChangesProps {
  turnId: string
  changes: AnswerChanges
}

/** Shows how many layers an answer has changed, with a button to undo or reapply the changes. */
export function AnswerChangesRow({ turnId, changes }: ChangesProps) {
  const t = useT()
  const agents = useAgents()
  // A missing `overwritten` counts as 0, so the note about partly edited layers stays away.
  const { count, state, overwritten = 0 } = changes
  // With a `count` of 0 there is no number of layers to tell, so the text speaks of the file
  // instead. The label is shown in each state except 'undone'.
  const label = count > 0 ? tp(count, 'Changed {n} layer', 'Changed {n} layers') : t('Changed the file')
  return (
    <div className="agent-changes">
      <span>{state === 'undone' ? t('Undone') : label}</span>
      {state === 'stale' && (
        <small {...tooltipProps(t('Everything it changed was changed again since: nothing left to undo'))}>
          {t('Edited since')}
        </small>
      )}
      {state !== 'stale' && overwritten > 0 && (
        <small
          {...tooltipProps(
            tp(
              overwritten,
              '{n} layer it changed was changed again since (by you or another chat). Undo leaves those changes as they are.',
              '{n} layers it changed were changed again since (by you or another chat). Undo leaves those changes as they are.',
            ),
          )}
        >
          {t('Partly edited since')}
        </small>
      )}
      {state === 'applied' && (
        <Button variant="ghost" onClick={() => void agents.undoTurn(turnId)}>
          {t('Undo')}
        </Button>
      )}
      {state === 'undone' && (
        <Button variant="ghost" onClick={() => void agents.applyTurn(turnId)}>
          {t('Apply')}
        </Button>
      )}
    </div>
  )
}

/** Formats a number of tokens in short form in the user's language, such as "850", "12.4K" or "1.2M". */
export const formatTokens = (tokens: number): string =>
  new Intl.NumberFormat(intlLocale(), { notation: 'compact', maximumFractionDigits: 1 }).format(tokens)

export function UsedCredits({ usage }: { usage: TokenUsage }) {
  const t = useT()
  // The number itself chooses between singular and plural, while `count` is the same number
  // written for the user's language, such as "1,234" in English.
  const credits = creditsFor('agent', usage)
  const count = credits.toLocaleString(intlLocale())
  const used = tp(credits, '{count} AI credit', '{count} AI credits', { count })
  // Input and output are added up: 12,000 and 400 tokens give "12.4K tokens" in English. The label
  // is both the tooltip and the accessible name, because the icon has no text.
  const label = `${used} · ${t('{tokens} tokens', { tokens: formatTokens(usage.input + usage.output) })}`
  return (
    <span className="agent-credits" role="img" aria-label={label} {...tooltipProps(label)}>
      <Icon name="16.sparkle" />
    </span>
  )
}
