import { type ImageAction, provideImageActions } from '../../ai/service.ts'
import type { EditorController } from '../../controller/controller.ts'
import { IMAGE_TOOLS } from '../../image-tools/table.ts'
import { imageTargets } from '../../image-tools/target.ts'
import { imageToolsOf } from '../../image-tools/tools.ts'
import type { Feature } from '../../registry.ts'
import { DownloadDialog } from './DownloadDialog.tsx'
import { ImageBar } from './ImageBar.tsx'
import { ImageCanvasOverlays } from './Overlays.tsx'

const canEdit = (ed: EditorController) => ed.ui.get().viewOnly !== true && !imageToolsOf(ed).running

const actions: Record<string, ImageAction> = Object.fromEntries(
  IMAGE_TOOLS.map(({ id, open, on }) => [
    id,
    {
      enabled(ed) {
        const { length } = on === 'none' ? [] : imageTargets(ed)
        return canEdit(ed) && (on === 'none' || (on === 'one' ? length === 1 : length > 0))
      },
      run(ed) {
        // its bar stands where the Move tool's is
        ed.setTool('MOVE')
        open(imageToolsOf(ed))
      },
    } satisfies ImageAction,
  ]),
)

/** Pictures change where they lie: the bar above the tools, what the canvas shows of it, and the rows of the Actions menu. */
export const feature: Feature = {
  places: {
    'tool.image-settings': ImageBar,
    'canvas.image-tools': ImageCanvasOverlays,
    'over.image-tools': DownloadDialog,
  },
  attach: () => provideImageActions(actions),
}
