/*
 * Shows a bar anchored to the canvas, either with the progress of an AI run or with a choice for
 * the user. A run takes precedence over a banner. Without a run, the kind of the banner selects
 * between the offer to replace content in copies and the report on added interactions.
 */
import type { ReactNode } from 'react'
import { tp } from '../../../../../shared/i18n/index.ts'
import { Button, IconButton, ignoreDoubleClick, Portal, Spinner, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { type AiActionsController, aiActionsOf } from '../controller.ts'
import { useAiState } from './AiPage.tsx'

function FloatingBar({ children }: { children: ReactNode }) {
  const ed = useEditor()
  return (
    <Portal anchor={ed.canvas}>
      <div className="ai-pill" role="status" data-ai-pill="">
        {children}
      </div>
    </Portal>
  )
}

/** Shows the progress of AI actions that were started outside of the Actions menu, and the banners that follow them. */
export function AiProgressAndBanners() {
  const t = useT()
  const ai = aiActionsOf(useEditor())
  const { run, banner } = useAiState(ai)
  // A run from the menu ends the render with null instead of falling through, so an earlier or new
  // banner can't appear while the menu shows the progress.
  if (run)
    return run.fromPanel ? null : (
      <FloatingBar>
        <Spinner label={t(run.label)} />
        <span>{t(run.label)}</span>
        <Button onClick={ignoreDoubleClick(() => ai.stop())}>{t('Stop')}</Button>
      </FloatingBar>
    )
  // The layers come from the banner and not from the selection, which may have changed since the
  // offer was made.
  if (banner?.kind === 'replace-content')
    return (
      <FloatingBar>
        <span>{t('Replace placeholder content in the copies?')}</span>
        <Button variant="primary" onClick={() => void ai.replaceContent('', { refs: banner.refs })}>
          {t('Replace content')}
        </Button>
        <IconButton icon="24.close.small" label={t('Dismiss')} onClick={() => ai.closeBanner()} />
      </FloatingBar>
    )
  // Also covers the case without a banner, for which this component renders nothing.
  return <InteractionsAddedBanner ai={ai} />
}

function InteractionsAddedBanner({ ai }: { ai: AiActionsController }) {
  const t = useT()
  const { banner } = useAiState(ai)
  if (banner?.kind !== 'interactions') return null
  // `isNewest` only controls the undo button. The report and its other two buttons stay when it is
  // false.
  const { count, isNewest } = banner
  return (
    <FloatingBar>
      <span>{tp(count, 'Added {n} interaction', 'Added {n} interactions')}</span>
      <Button onClick={() => ai.previewInteractions()}>{t('Preview')}</Button>
      <Button variant="primary" onClick={() => ai.closeBanner()}>
        {t('Keep it')}
      </Button>
      {isNewest && <IconButton icon="24.undo" label={t('Undo')} onClick={() => ai.closeBanner(true)} />}
    </FloatingBar>
  )
}
