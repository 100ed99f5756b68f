/*
 * Draws the month's credit use as a bar with texts, plus a note when the organization's policy
 * restricts the user.
 */
import { formatCredits, formatRenewalDate } from '../../../shared/ai/credit-texts.ts'
import { useT } from '../../design/index.ts'
import type { AiBalanceView } from './balance.ts'
import './ai.css'

export function BalanceMeter({ balance, own: ownLimit, policy }: AiBalanceView) {
  const t = useT()
  const { used, allowance, remaining, resetsAt } = balance
  // Capped at 1 so that the bar can't outgrow its frame: 150 used of 100 gives 1, and 25 of 100
  // gives 0.25. An allowance of 0 counts as full, which avoids dividing by zero.
  const share = allowance > 0 ? Math.min(1, used / allowance) : 1
  // A policy that disables AI wins over its limit. The limit is mentioned only when it is stricter
  // than the user's own: 500 against 1000 is shown, 1000 against 500 isn't.
  const note = policy.disabled
    ? t('Your organization has turned off AI features.')
    : policy.limit !== null && policy.limit < ownLimit
      ? t('Your organization allows {credits} credits a month.', { credits: formatCredits(policy.limit) })
      : null
  return (
    <div className="ai-balance">
      <b>
        {t('{used} of {allowance} credits used this month', {
          used: formatCredits(used),
          allowance: formatCredits(allowance),
        })}
      </b>
      <div
        role="meter"
        aria-label={t('AI credits used')}
        aria-valuemin={0}
        aria-valuemax={allowance}
        aria-valuenow={Math.min(used, allowance)}
      >
        <div data-full={remaining <= 0 || undefined} style={{ width: `${share * 100}%` }} />
      </div>
      <span>
        {t('{credits} credits remaining · Resets {date}', {
          credits: formatCredits(remaining),
          date: formatRenewalDate(resetsAt),
        })}
      </span>
      {note && <span>{note}</span>}
    </div>
  )
}
