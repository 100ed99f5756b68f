import type { IconName } from '../../design/index.ts'
import type { ImageTools } from './tools.ts'

export interface ImageTool {
  id: string
  icon: IconName
  /** Its name in the bar of the selected picture, in English. Left out: it isn't there. */
  bar?: string
  /** The same for the Actions menu. */
  menu?: string
  /** How many pictures it works on: `none` needs no picture. */
  on: 'one' | 'several' | 'none'
  open(tools: ImageTools): void
}

/** Every tool for pictures, in the order in which bar and menu offer them. */
export const IMAGE_TOOLS: readonly ImageTool[] = [
  {
    id: 'make-image',
    icon: '24.image',
    menu: 'Make an image',
    on: 'none',
    // several layers don't share a picture: it becomes a layer of its own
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
    open: (tools) => tools.openArea('erase'),
  },
  {
    id: 'isolate-object',
    icon: '24.lasso',
    bar: 'Isolate',
    menu: 'Isolate object',
    on: 'one',
    open: (tools) => tools.openArea('isolate'),
  },
  { id: 'blur', icon: '24.blur', bar: 'Blur', on: 'one', open: (tools) => tools.openArea('blur') },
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
