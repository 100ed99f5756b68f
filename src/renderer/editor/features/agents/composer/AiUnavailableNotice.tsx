import { useCallback, useSyncExternalStore } from 'react'
import { Banner, EmptyState, useT } from '../../../../design/index.ts'
import { openSettings } from '../../../../settings/state.ts'
import { type AiState, getAi } from '../../../ai/service.ts'
import { explainUnavailableAi } from '../../../ai/unavailable.ts'
import { useEditor } from '../../../controller/hooks.ts'

/** Returns the reason why agents can't be used, or null if AI is turned on. */
export function useAiUnavailableReason(): AiState['unavailable'] {
  const actions = getAi()?.of(useEditor())
  const subscribe = useCallback(
    (listener: () => void) => actions?.subscribe(listener) ?? (() => {}),
    [actions],
  )
  return useSyncExternalStore(subscribe, () => actions?.get().unavailable ?? null)
}

interface AiUnavailableNoticeProps {
  why: NonNullable<AiState['unavailable']>
  /** Whether the notice fills the whole chat, because there are no messages. */
  alone?: boolean
}

/**
 * Replaces the message field while AI is turned off. If the user has turned it off, and not the organisation, a button
 * opens the settings.
 */
export function AiUnavailableNotice({ why, alone = false }: AiUnavailableNoticeProps) {
  const t = useT()
  const { title, body } = explainUnavailableAi(why)
  const action =
    why === 'turned-off' ? { label: t('Settings › AI'), onClick: () => openSettings('ai') } : undefined
  if (alone) return <EmptyState icon="24.agents" title={title} body={body} action={action} />
  return (
    <Banner className="agent-off" action={action}>
      <strong>{title}</strong>
      <span>{body}</span>
    </Banner>
  )
}
