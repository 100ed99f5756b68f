/*
 * Shows a toolbar over the canvas while a single design is in focus, with its name, its status and
 * the ways out of the view. The status and the user's right to annotate together decide whether
 * the status tag and the button for completing appear. The bar also tells the engine how much room
 * it takes up, and gives that room back when it goes away.
 */
import { useLayoutEffect, useRef } from 'react'
import { focusBarContents } from '../../../../../shared/dev/review/ready.ts'
import { Button, IconButton, useT } from '../../../../design/index.ts'
import { useEditor, useNodes, useUi } from '../../../controller/hooks.ts'
import '../dev-mode.css'
import { boundsOfElement, canAnnotate, closeFocusView, openStatusMenu } from '../state.ts'
import { setStatusAndSaveVersion } from './design-status.ts'
import { designStatusOf } from './StatusMenu.tsx'
import { StatusTag } from './StatusTag.tsx'
import './review.css'

/**
 * Space to leave between the bar and the design, in px. The engine adds a little more, so that the distance is the same
 * as at the other edges.
 */
const SPACE_BELOW = 32

/** The bar above the design in the focus view, which shows a single design. */
export function FocusBar() {
  const focus = useUi((ui) => ui.focus)
  // The key remounts the toolbar for another design, so its height is measured again.
  return focus ? <FocusViewToolbar key={focus} design={focus} /> : null
}

function FocusViewToolbar({ design }: { design: string }) {
  const t = useT()
  const ed = useEditor()
  const [node] = useNodes([design])
  const { workflow, status } = designStatusOf(ed, design)
  const marks = useUi(() => canAnnotate(ed))
  const bar = useRef<HTMLDivElement>(null)
  // A layout effect runs before the browser paints, so the space is reserved before the bar is
  // first seen.
  useLayoutEffect(() => {
    const { engine } = ed
    // A bar 48 px high reserves 48 + 32 = 80 px.
    engine.setBoardCard(bar.current!.offsetHeight + SPACE_BELOW)
    return () => {
      // The engine may already be gone when the whole editor closes, and then there is no space to
      // give back.
      if (!engine.destroyed) engine.setBoardCard(0)
    }
  }, [ed])
  const { tag, completes } = focusBarContents({ workflow, status }, marks)
  return (
    <div ref={bar} className="dev-focus" role="toolbar" aria-label={t('Focus view')}>
      <Button
        variant="ghost"
        icon="24.chevron.left"
        onClick={() => {
          closeFocusView(ed)
          // Leaving this way opens the list of ready designs, unlike the close button, which only
          // ends the focus view.
          ed.ui.set({ readyOpen: true })
        }}
      >
        {t('See all ready for dev')}
      </Button>
      <strong>{node?.name || t('Untitled')}</strong>
      {tag && (
        <StatusTag
          workflow={workflow!}
          status={status}
          onClick={(element) => openStatusMenu(ed, design, boundsOfElement(element))}
        />
      )}
      <span className="dev-gap" />
      <Button onClick={() => closeFocusView(ed, { inspectOnPage: true })}>{t('Inspect on page')}</Button>
      {completes && (
        <Button variant="primary" onClick={() => setStatusAndSaveVersion(ed, [design], 'COMPLETED')}>
          {t('Mark as completed')}
        </Button>
      )}
      <IconButton icon="24.close" label={t('Close focus view')} onClick={() => closeFocusView(ed)} />
    </div>
  )
}
