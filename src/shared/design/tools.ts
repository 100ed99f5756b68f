import { keys } from './keys.ts'

export interface ToolEntry {
  id: ToolId
  /** English, and so the key of its translation. */
  label: string
  /** The shortcut as it is shown; which key picks which tool is decided by the keyboard layers. */
  shortcut?: string
  icon: string
  /** The icon in a tool group's menu; `icon` where there is none. */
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

/** Every tool of the editor as tool bars and tool menus show it. */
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
