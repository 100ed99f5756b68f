/*
 * Shows a small card on each side of the canvas in place of the full panels. The right card
 * depends on the selection: with selected layers it holds the whole right panel, otherwise just a
 * compact header with the zoom menu. Only in the first case is its width measured and passed to
 * the engine, and the engine gets 0 again when the panel goes away.
 */
import { useLayoutEffect, useRef } from 'react'
import { IconButton, useT } from '../../../design/index.ts'
import { COMMANDS_BY_ID, runEditorCommand, shortcutOf } from '../../commands/index.ts'
import { useEditor, useEngineSelection, useUi } from '../../controller/hooks.ts'
import { RightPanelContent } from '../../shell/Slots.tsx'
import { MainMenuButton } from '../main-menu/MainMenu.tsx'
import { RightHeader } from './RightHeader.tsx'
import { ZoomMenu } from './ZoomMenu.tsx'

/** Tells the engine how much of the canvas the right card covers while it contains the panel. */
function useWidthReportingRef(isVisible: boolean) {
  const { engine } = useEditor()
  const card = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const { current } = card
    if (!isVisible || !current) return
    // The observer also calls back once when it starts observing, so the first width needs no
    // separate call.
    const observer = new ResizeObserver(() => {
      const room = current.offsetParent?.clientWidth ?? 0
      // Measures from the card's left side to the right side of its container, then adds the same
      // gap again on the left. A card of 240 px that ends 12 px before the edge of a 1000 px
      // container starts at 748, which gives 1000 - 748 + 12 = 264.
      if (!engine.destroyed) engine.setRightCard(room - current.offsetLeft + EDGE_DISTANCE)
    })
    observer.observe(current)
    return () => {
      observer.disconnect()
      // Without this, the engine would keep the last width after the selection is cleared or the
      // cards are unmounted.
      if (!engine.destroyed) engine.setRightCard(0)
    }
  }, [engine, isVisible])
  return card
}

/** Distance between the cards and the edge of the canvas, in px. */
const EDGE_DISTANCE = 12

/** Two cards over the canvas that replace the panels while these are minimised. */
export function MinimizedPanels() {
  const t = useT()
  const ed = useEditor()
  const name = useUi((ui) => ui.fileName)
  const rulers = useUi((ui) => ui.rulers)
  const selected = useEngineSelection(ed.store).refs.length > 0
  const card = useWidthReportingRef(selected)
  const minimize = COMMANDS_BY_ID.get('view.minimize-ui')
  return (
    <div className="editor-minimized" data-rulers={rulers ? '' : undefined}>
      <div className="editor-card" data-side="left">
        <MainMenuButton />
        <span className="editor-card-name" title={name}>
          {name}
        </span>
        <IconButton
          size="large"
          icon="24.minimize-ui"
          label={t('Expand UI')}
          shortcut={minimize && shortcutOf(minimize)}
          onClick={() => runEditorCommand(ed, 'view.minimize-ui')}
        />
      </div>
      <div ref={card} className="editor-card" data-side="right" data-panel={selected ? 'right' : undefined}>
        {selected ? <RightPanelContent /> : <RightHeader compact zoom={<ZoomMenu />} />}
      </div>
    </div>
  )
}
