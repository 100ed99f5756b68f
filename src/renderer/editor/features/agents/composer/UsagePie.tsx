/*
 * Asks for fresh usage when it appears or the agent changes, and draws what the agents state holds
 * for that agent. Of the usage windows that apply to the current model, the most used one sets the
 * pie, its level and its label.
 */
import { useEffect } from 'react'
import type { ProviderInfo } from '../../../../../shared/agents/providers.ts'
import { tooltipProps } from '../../../../design/index.ts'
import { agentsOf } from '../../../agents/index.ts'
import { useEditor, useStoreSlice } from '../../../controller/hooks.ts'
import {
  mostUsedWindow,
  usageLevel,
  usageWindowsForModel,
  usedLabel,
  usedPercent,
} from '../settings/usage.ts'
import { pieChartPath } from './pie-chart.ts'

/**
 * A small pie chart of how much of an agent's plan is used. A click opens the details. Hidden for agents that don't
 * report their usage.
 */
export function UsagePie({ provider }: { provider: ProviderInfo }) {
  const agents = agentsOf(useEditor())
  const usage = useStoreSlice(agents.state, (state) => state.usage[provider.id])
  // `void` makes the effect return undefined; React would otherwise take the result of the call
  // for a cleanup function.
  useEffect(() => void agents.refreshUsage(provider.id), [agents, provider.id])
  const window = mostUsedWindow(usageWindowsForModel(usage, agents.modelOf(provider)))
  // Covers usage that hasn't arrived yet as well. It has to stay below the hooks, which must run
  // on every render.
  if (!window) return null
  const label = `${window.label}: ${usedLabel(window)}`
  return (
    <button
      type="button"
      className="agent-pie"
      data-level={usageLevel(window)}
      aria-label={label}
      onClick={() => agents.openSetting('section:usage')}
      {...tooltipProps(label)}
    >
      <svg width="16" height="16" viewBox="0 0 16 16" aria-hidden>
        <circle cx="8" cy="8" r="6.5" fill="none" stroke="currentColor" strokeOpacity="0.4" />
        <path d={pieChartPath(usedPercent(window))} fill="currentColor" />
      </svg>
    </button>
  )
}
