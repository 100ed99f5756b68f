import { type ImageAction, provideImageActions } from '../../ai/service.ts'
import type { EditorController } from '../../controller/controller.ts'
import { imageTargets } from '../../image-tools/target.ts'
import { imageToolsOf } from '../../image-tools/tools.ts'
import type { Feature } from '../../registry.ts'
import { DownloadDialog } from './DownloadDialog.tsx'
import { IMAGE_TOOLS, ImageBar } from './ImageBar.tsx'
import { ImageCanvasOverlays } from './Overlays.tsx'

const canEdit = (ed: EditorController) => ed.ui.get().viewOnly !== true && !imageToolsOf(ed).running

const actions: Record<string, ImageAction> = {
  'make-image': {
    enabled: canEdit,
    // several layers don't share a picture: it becomes a layer of its own
    run(ed) {
      ed.setTool('MOVE')
      imageToolsOf(ed).open('make', ed.selection.length === 1 ? ed.selection[0] : null)
    },
  },
  ...Object.fromEntries(
    IMAGE_TOOLS.map(({ id, open, single }) => [
      id,
      {
        enabled(ed) {
          const { length } = imageTargets(ed)
          return canEdit(ed) && (single ? length === 1 : length > 0)
        },
        run(ed) {
          // its bar stands where the Move tool's is
          ed.setTool('MOVE')
          open(imageToolsOf(ed))
        },
      } satisfies ImageAction,
    ]),
  ),
}

/** Pictures change where they lie: the bar above the tools, what the canvas shows of it, and the rows of the Actions menu. */
export const feature: Feature = {
  places: {
    'tool.image-settings': ImageBar,
    'canvas.image-tools': ImageCanvasOverlays,
    'over.image-tools': DownloadDialog,
  },
  attach: () => provideImageActions(actions),
}
