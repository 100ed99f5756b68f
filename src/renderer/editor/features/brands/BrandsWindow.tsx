/*
 * Wraps the lazily loaded Brands screen in a focusable dialog above the canvas. Focus moves into
 * it on opening, so that its key handler receives what the user types; closing selects another
 * rail tab and hands focus back to the canvas. The actions that need agents are passed only if the
 * agents panel exists.
 */
import { lazy, Suspense, useEffect, useRef } from 'react'
import { useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { hasAgentsPanel } from '../../social/post-menu.ts'
import { editorBrandsActions } from './actions.ts'
import './brands-window.css'

const BrandsView = lazy(() =>
  import('../../../brands/BrandsView.tsx').then((found) => ({ default: found.BrandsView })),
)

/** The Brands screen, shown over the open file. */
export function BrandsWindow() {
  const t = useT()
  const ed = useEditor()
  const root = useRef<HTMLElement>(null)
  const noRail = useUi((ui) => ui.navMinimized === true || ui.uiMinimized)
  useEffect(() => root.current?.focus({ preventScroll: true }), [])
  const close = () => {
    ed.ui.set({ railTab: ed.ui.get().mode === 'social' ? 'agents' : 'file' })
    ed.focusCanvas()
  }
  return (
    <section
      ref={root}
      role="dialog"
      aria-label={t('Brands')}
      tabIndex={-1}
      className="brands-window"
      data-no-rail={noRail || undefined}
      onKeyDown={(event) => {
        event.stopPropagation()
        // Dialogs and menus opened from here handle Escape themselves.
        const isOwn = event.currentTarget.contains(event.target as Element)
        if (event.key === 'Escape' && isOwn && !event.defaultPrevented) close()
      }}
    >
      <Suspense fallback={null}>
        <BrandsView actions={hasAgentsPanel() ? editorBrandsActions(ed) : null} onClose={close} />
      </Suspense>
    </section>
  )
}
