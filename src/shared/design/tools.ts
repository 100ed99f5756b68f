import { keys } from './keys.ts'

export interface ToolEntry {
  id: ToolId
  /** English name, which is also the key of its translation. */
  label: string
  /** The keyboard shortcut, only for display. The actual shortcuts are defined separately. */
  shortcut?: string
  icon: string
  /** Icon in the menu of a tool group, if it differs from `icon`. */
  menuIcon?: string
}

export type ToolId =
  | 'move'
  | 'hand'
  | 'scale'
  | 'frame'
  | 'section'
  | 'slice'
  | 'rectangle'
  | 'line'
  | 'arrow'
  | 'ellipse'
  | 'polygon'
  | 'star'
  | 'image'
  | 'pen'
  | 'pencil'
  | 'brush'
  | 'text'
  | 'text-on-path'
  | 'comment'
  | 'annotation'
  | 'measurement'
  | 'eyedropper'

const inMenu = (id: ToolId, label: string, shortcut?: string): ToolEntry => ({
  id,
  label,
  ...(shortcut && { shortcut }),
  icon: `24.${id}`,
  menuIcon: `24.tool-menu.${id}`,
})

const alone = (id: ToolId, label: string, shortcut: string, icon = `24.${id}`): ToolEntry => ({
  id,
  label,
  shortcut,
  icon,
})

/** All tools of the editor, with their names, icons and shortcuts in toolbars and menus. */
export const TOOLS: Readonly<Record<ToolId, ToolEntry>> = {
  move: inMenu('move', 'Move', 'V'),
  hand: inMenu('hand', 'Hand tool', 'H'),
  scale: inMenu('scale', 'Scale', 'K'),
  frame: inMenu('frame', 'Frame', 'F'),
  section: inMenu('section', 'Section', keys(['shift', 's'])),
  slice: inMenu('slice', 'Slice', 'S'),
  rectangle: inMenu('rectangle', 'Rectangle', 'R'),
  line: inMenu('line', 'Line', 'L'),
  arrow: inMenu('arrow', 'Arrow', keys(['shift', 'l'])),
  ellipse: inMenu('ellipse', 'Ellipse', 'O'),
  polygon: inMenu('polygon', 'Polygon'),
  star: { ...inMenu('star', 'Star'), icon: '24.star.outline' },
  image: inMenu('image', 'Image/video…', keys(['shift', 'mod', 'k'])),
  pen: inMenu('pen', 'Pen', 'P'),
  pencil: inMenu('pencil', 'Pencil', keys(['shift', 'p'])),
  brush: alone('brush', 'Brush', 'B'),
  text: alone('text', 'Text', 'T'),
  'text-on-path': inMenu('text-on-path', 'Text on path'),
  comment: alone('comment', 'Comment', 'C'),
  annotation: alone('annotation', 'Annotation', 'Y'),
  measurement: alone('measurement', 'Measurement', keys(['shift', 'm'])),
  eyedropper: alone('eyedropper', 'Pick color', 'I', '24.eyedropper.small'),
}
