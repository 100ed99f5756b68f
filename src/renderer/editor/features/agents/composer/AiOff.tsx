import { useCallback, useSyncExternalStore } from 'react'
import { Banner, EmptyState, useT } from '../../../../design/index.ts'
import { openSettings } from '../../../../settings/state.ts'
import { offWords } from '../../../ai/off.ts'
import { type AiState, ai } from '../../../ai/service.ts'
import { useEditor } from '../../../controller/hooks.ts'

/** Why nobody may be asked; null while AI is on. */
export function useAiOff(): AiState['unavailable'] {
  const actions = ai()?.of(useEditor())
  const subscribe = useCallback(
    (listener: () => void) => actions?.subscribe(listener) ?? (() => {}),
    [actions],
  )
  return useSyncExternalStore(subscribe, () => actions?.get().unavailable ?? null)
}

interface AiOffProps {
  why: NonNullable<AiState['unavailable']>
  /** There is nothing else to see. */
  alone?: boolean
}

/** Stands where one would write. What an organisation turned off nobody turns on here. */
export function AiOff({ why, alone = false }: AiOffProps) {
  const t = useT()
  const { title, body } = offWords(why)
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
