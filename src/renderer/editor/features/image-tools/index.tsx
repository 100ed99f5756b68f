import { type ImageAction, registerImageActions } from '../../ai/service.ts'
import type { EditorController } from '../../controller/controller.ts'
import { selectedImages } from '../../image-tools/image-target.ts'
import { IMAGE_TOOLS } from '../../image-tools/tool-list.ts'
import { imageToolsOf } from '../../image-tools/tools.ts'
import type { Feature } from '../../registry.ts'
import { ImageToolbar } from './ImageBar.tsx'
import { ImageToolOverlays } from './ImageToolOverlays.tsx'
import { ModelDownloadDialog } from './ModelDownloadDialog.tsx'

const canEdit = (ed: EditorController) => ed.ui.get().viewOnly !== true && !imageToolsOf(ed).running

const actions: Record<string, ImageAction> = Object.fromEntries(
  IMAGE_TOOLS.map(({ id, open, on }) => [
    id,
    {
      enabled(ed) {
        const { length } = on === 'none' ? [] : selectedImages(ed)
        return canEdit(ed) && (on === 'none' || (on === 'one' ? length === 1 : length > 0))
      },
      run(ed) {
        // The bar with the tool's options is only shown while the move tool is active.
        ed.setTool('MOVE')
        open(imageToolsOf(ed))
      },
    } satisfies ImageAction,
  ]),
)

/** Tools that change images on the canvas: their bar, their overlays and their entries in the Actions menu. */
export const feature: Feature = {
  places: {
    'tool.image-settings': ImageToolbar,
    'canvas.image-tools': ImageToolOverlays,
    'over.image-tools': ModelDownloadDialog,
  },
  attach: () => registerImageActions(actions),
}
