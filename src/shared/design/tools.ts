import { formatShortcut } from './keys.ts'

export interface ToolEntry {
  id: ToolId
  /** English name, which is also the key of its translation. */
  label: string
  /** The keyboard shortcut to display. The one that works is in `src/shared/shortcuts/default-shortcuts.ts`. */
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

const toolWithMenuIcon = (id: ToolId, label: string, shortcut?: string): ToolEntry => ({
  id,
  label,
  ...(shortcut && { shortcut }),
  icon: `24.${id}`,
  menuIcon: `24.tool-menu.${id}`,
})

const toolWithoutMenuIcon = (id: ToolId, label: string, shortcut: string, icon = `24.${id}`): ToolEntry => ({
  id,
  label,
  shortcut,
  icon,
})

/** All tools of the editor, with their names, icons and shortcuts in toolbars and menus. */
export const TOOLS: Readonly<Record<ToolId, ToolEntry>> = {
  move: toolWithMenuIcon('move', 'Move', 'V'),
  hand: toolWithMenuIcon('hand', 'Hand tool', 'H'),
  scale: toolWithMenuIcon('scale', 'Scale', 'K'),
  frame: toolWithMenuIcon('frame', 'Frame', 'F'),
  section: toolWithMenuIcon('section', 'Section', formatShortcut(['shift', 's'])),
  slice: toolWithMenuIcon('slice', 'Slice', 'S'),
  rectangle: toolWithMenuIcon('rectangle', 'Rectangle', 'R'),
  line: toolWithMenuIcon('line', 'Line', 'L'),
  arrow: toolWithMenuIcon('arrow', 'Arrow', formatShortcut(['shift', 'l'])),
  ellipse: toolWithMenuIcon('ellipse', 'Ellipse', 'O'),
  polygon: toolWithMenuIcon('polygon', 'Polygon'),
  star: { ...toolWithMenuIcon('star', 'Star'), icon: '24.star.outline' },
  image: toolWithMenuIcon('image', 'Image/video…', formatShortcut(['shift', 'mod', 'k'])),
  pen: toolWithMenuIcon('pen', 'Pen', 'P'),
  pencil: toolWithMenuIcon('pencil', 'Pencil', formatShortcut(['shift', 'p'])),
  brush: toolWithoutMenuIcon('brush', 'Brush', 'B'),
  text: toolWithoutMenuIcon('text', 'Text', 'T'),
  'text-on-path': toolWithMenuIcon('text-on-path', 'Text on path'),
  comment: toolWithoutMenuIcon('comment', 'Comment', 'C'),
  annotation: toolWithoutMenuIcon('annotation', 'Annotation', 'Y'),
  measurement: toolWithoutMenuIcon('measurement', 'Measurement', formatShortcut(['shift', 'm'])),
  eyedropper: toolWithoutMenuIcon('eyedropper', 'Pick color', 'I', '24.eyedropper.small'),
}
