import type { IconName } from '../../design/index.ts'
import type { ImageTools } from './tools.ts'

export interface ImageTool {
  id: string
  icon: IconName
  /** The tool's English name in the toolbar for images. Without it, the toolbar doesn't show the tool. */
  bar?: string
  /** The tool's English name in the Actions menu. Without it, the menu doesn't list the tool. */
  menu?: string
  /**
   * How many images must be selected for the tool. `several` means one or more, and `none` means that no image is
   * needed.
   */
  on: 'one' | 'several' | 'none'
  open(tools: ImageTools): void
}

/** All image tools, in the order in which the toolbar and the Actions menu show them. */
export const IMAGE_TOOLS: readonly ImageTool[] = [
  {
    id: 'make-image',
    icon: '24.image',
    menu: 'Make an image',
    on: 'none',
    // A single selected layer can show the new image. If several layers are selected, a new layer is created for the
    // image.
    open: (tools) => tools.open('make', tools.ed.selection.length === 1 ? tools.ed.selection[0] : null),
  },
  {
    id: 'remove-background',
    icon: '24.wand',
    bar: 'Remove background',
    menu: 'Remove background',
    on: 'several',
    open: (tools) => void tools.removeBackground(),
  },
  {
    id: 'erase-object',
    icon: '24.eraser',
    bar: 'Erase',
    menu: 'Erase object',
    on: 'one',
    open: (tools) => tools.openWithLasso('erase'),
  },
  {
    id: 'isolate-object',
    icon: '24.lasso',
    bar: 'Isolate',
    menu: 'Isolate object',
    on: 'one',
    open: (tools) => tools.openWithLasso('isolate'),
  },
  { id: 'blur', icon: '24.blur', bar: 'Blur', on: 'one', open: (tools) => tools.openWithLasso('blur') },
  {
    id: 'expand-image',
    icon: '24.crop',
    bar: 'Expand',
    menu: 'Expand image',
    on: 'one',
    open: (tools) => tools.open('expand'),
  },
  {
    id: 'boost-resolution',
    icon: '24.sparkle',
    bar: 'Boost resolution',
    menu: 'Boost resolution',
    on: 'several',
    open: (tools) => void tools.boostResolution(),
  },
  {
    id: 'edit-image',
    icon: '24.edit',
    bar: 'Edit',
    menu: 'Edit image',
    on: 'one',
    open: (tools) => tools.open('edit'),
  },
  {
    id: 'vectorize',
    icon: '24.pen',
    bar: 'Vectorize',
    menu: 'Vectorize',
    on: 'one',
    open: (tools) => void tools.startVectorize(),
  },
]
