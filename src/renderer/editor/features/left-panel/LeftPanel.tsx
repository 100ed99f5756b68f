/*
 * Puts together the left panel from the UI state. The strip appears while the navigation is
 * minimised, and the file header while the file tab is chosen. Below them, a component provided
 * for the tab area takes precedence, and pages and layers are the fallback for the file tab.
 */
import { useT } from '../../../design/index.ts'
import { useUi } from '../../controller/hooks.ts'
import { LEFT_TABS } from '../../screen-slots.ts'
import { renderSlot, useFilledSlots } from '../../shell/Slots.tsx'
import { EditorFileHeader } from './EditorFileHeader.tsx'
import { EditorLayers } from './EditorLayers.tsx'
import './left-panel.css'
import { EditorPages } from './EditorPages.tsx'
import { NavStrip } from './NavStrip.tsx'

export function LeftPanel() {
  const t = useT()
  const file = useUi((ui) => ui.railTab === 'file')
  const strip = useUi((ui) => ui.navMinimized === true)
  const [tab] = useFilledSlots(LEFT_TABS)
  return (
    <section className="left-panel" aria-label={t('Layers panel')}>
      {strip && <NavStrip />}
      {file && <EditorFileHeader />}
      {tab ? (
        renderSlot(...tab)
      ) : file ? (
        <>
          <EditorPages />
          <EditorLayers />
        </>
      ) : null}
    </section>
  )
}
