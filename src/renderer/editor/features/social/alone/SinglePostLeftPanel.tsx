import { useT } from '../../../../design/index.ts'
import { useUi } from '../../../controller/hooks.ts'
import { componentForSlot } from '../../../registry.ts'
import { renderSlot } from '../../../shell/Slots.tsx'
import { useFocusedPostId } from '../../../social/board-camera.ts'
import { EditorFileHeader } from '../../left-panel/EditorFileHeader.tsx'
import { EditorLayers } from '../../left-panel/EditorLayers.tsx'
import { NavStrip } from '../../left-panel/NavStrip.tsx'

/**
 * The left panel while a single post is open. The upper half contains the chats with agents, or the file's name if
 * there are no agents. The lower half contains the post's layers.
 */
export function SinglePostLeftPanel() {
  const t = useT()
  const strip = useUi((ui) => ui.navMinimized === true)
  const post = useFocusedPostId()
  const Agents = componentForSlot('tab.agents')
  return (
    <section className="left-panel" aria-label={t('Layers panel')}>
      {strip && <NavStrip />}
      {Agents ? <div className="social-half">{renderSlot('tab.agents', Agents)}</div> : <EditorFileHeader />}
      <div className="social-half">
        <EditorLayers {...(post && { root: post })} />
      </div>
    </section>
  )
}
