/*
 * Shows plan usage and token counts per agent, as short cards for the home list and as a full
 * section. Both views share one hook, which subscribes to the state and asks each usable provider
 * for its usage. Plan limits come as windows that are narrowed to the provider's current model,
 * while tokens are counted from the chats. Until a provider's usage has arrived, the views get by
 * with the token counts or a note.
 */
import { useEffect } from 'react'
import type { ProviderInfo } from '../../../../../shared/agents/providers.ts'
import { useNow, useT } from '../../../../design/index.ts'
import { agentsOf } from '../../../agents/index.ts'
import { useEditor, useStoreSlice } from '../../../controller/hooks.ts'
import { formatTokens } from '../chat/Changes.tsx'
import { AgentIcon } from '../steps/AgentIcon.tsx'
import {
  countTokens,
  mostUsedWindow,
  resetLabel,
  type UsageLevel,
  usageLevel,
  usageWindowsForModel,
  usedLabel,
  usedPercent,
} from './usage.ts'

/** Shows how much of their plans the agents have used, and how many tokens in this file. */

function useProviderUsage() {
  const agents = agentsOf(useEditor())
  const usage = useStoreSlice(agents.state, (state) => state.usage)
  // This and the next line only subscribe. The usable providers, models and chats are read through
  // methods of agents, which wouldn't cause a new render by themselves.
  useStoreSlice(agents.state, (state) => state.providers)
  useStoreSlice(agents.state, (state) => state.chats)
  const able = agents.usableProviders()
  // Depends on the number of usable providers instead of the array, so a render with the same
  // count starts no new requests. A provider that becomes usable later changes the count and
  // starts a refresh for all usable ones.
  useEffect(() => {
    for (const { id } of agents.usableProviders()) void agents.refreshUsage(id)
  }, [agents, able.length])
  const windowsOf = (p: ProviderInfo) => usageWindowsForModel(usage[p.id], agents.modelOf(p))
  return { agents, usage, able, windowsOf }
}

/**
 * The share is a percentage and sets the width directly: 40 fills 40% of the bar. The level is
 * only passed on as an attribute for styling.
 */
const UsageBar = ({ level, share }: { level: UsageLevel; share: number }) => (
  <span className="agent-bar" data-level={level}>
    <i style={{ width: `${share}%` }} />
  </span>
)

export function UsageCards() {
  const t = useT()
  const now = useNow()
  const { agents, able, windowsOf } = useProviderUsage()
  const chat = agents.currentChat()
  // flatMap lets a provider add one card or none. A plan window takes precedence; without one, the
  // tokens of the open chat are shown, and a provider with neither is left out.
  const cards = able.flatMap((p) => {
    const window = mostUsedWindow(windowsOf(p))
    const tokens = chat ? countTokens([chat], p.id) : 0
    if (window)
      return [
        {
          p,
          level: usageLevel(window),
          share: usedPercent(window),
          amount: usedLabel(window),
          caption: resetLabel(window, now) ?? window.label,
        },
      ]
    // This fallback has no limit to compare with, so its bar stays empty with share 0. Without an
    // open chat the count is 0 and there is no card.
    const amount = t('{tokens} tokens', { tokens: formatTokens(tokens) })
    return tokens > 0 ? [{ p, level: 'none' as const, share: 0, amount, caption: t('This chat') }] : []
  })
  if (cards.length === 0) return null
  return (
    <section className="agent-group" aria-label={t('Usage')}>
      <header>
        <h3>{t('Usage')}</h3>
      </header>
      {cards.map(({ p, level, share, amount, caption }) => (
        <div key={p.id} className="agent-usage">
          <h4>
            <AgentIcon providerId={p.id} />
            {p.label}
          </h4>
          <UsageBar level={level} share={share} />
          <p>
            <span>{amount}</span>
            <small>{caption}</small>
          </p>
        </div>
      ))}
    </section>
  )
}

export function UsageSection() {
  const t = useT()
  const now = useNow()
  const { agents, usage, able, windowsOf } = useProviderUsage()
  if (able.length === 0) return <p className="agent-note">{t('No agent is connected.')}</p>
  const chat = agents.currentChat()
  // setHours returns a timestamp in local time and changes only the new Date, not the value of
  // now. At 15:30 this gives 00:00 of the same day, the start for the count of "Today".
  const midnight = new Date(now).setHours(0, 0, 0, 0)
  const tokens = (count: number) => t('{tokens} tokens', { tokens: formatTokens(count) })
  // Unlike the cards, each usable provider gets a block here, even with 0 tokens.
  return able.map((p) => {
    // An empty list has two meanings, told apart by whether usage has a key for the provider: with
    // a key, the answer is there but has no limits to show; without one, it is still awaited.
    const windows = windowsOf(p)
    return (
      <section key={p.id} className="agent-usage">
        <h4>
          <AgentIcon providerId={p.id} />
          {[p.label, p.auth?.plan].filter(Boolean).join(' · ')}
        </h4>
        {windows.map((window) => (
          <div key={`${window.group} ${window.label}`}>
            <p>
              <span>{[window.group, window.label].filter(Boolean).join(' · ')}</span>
              <span>{usedLabel(window)}</span>
            </p>
            <UsageBar level={usageLevel(window)} share={usedPercent(window)} />
            <small>{resetLabel(window, now)}</small>
          </div>
        ))}
        {windows.length === 0 && (
          <small>
            {p.id in usage
              ? t('{name} doesn’t report its plan’s limits here.', { name: p.label })
              : t('Reading the plan’s limits…')}
          </small>
        )}
        <p>
          <span>{t('This chat')}</span>
          <span>{tokens(chat ? countTokens([chat], p.id) : 0)}</span>
        </p>
        <p>
          <span>{t('Today')}</span>
          <span>{tokens(countTokens(agents.get().chats, p.id, midnight))}</span>
        </p>
      </section>
    )
  })
}
