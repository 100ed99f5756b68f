import { TOOLS } from '../../../design/index.ts'
import { isToolAllowed } from '../../commands/allowed-tools.ts'
import { isViewOnly } from '../../controller/modes.ts'
import type { Feature } from '../../registry.ts'
import { attachImageDrop, chooseAndPlaceImages } from './add-images.ts'
import { ImagePlacer } from './ImagePlacer.tsx'

/**
 * Adding images and videos to a design: users choose files, drop them on the canvas, or place them with the pointer.
 */
export const feature: Feature = {
  places: { 'canvas.image-placer': ImagePlacer },
  commands: [
    {
      id: 'tool.image',
      label: TOOLS.image.label,
      enabled: (ed) => isToolAllowed('image', ed.ui.get().mode ?? 'design', isViewOnly(ed)),
      run: (ed) => void chooseAndPlaceImages(ed),
    },
  ],
  attach: (ed, { area }) => attachImageDrop(ed, area),
}
