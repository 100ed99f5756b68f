/*
 * Builds a navigation button as a message of node changes and pastes it into the document. The
 * frame and its label are written out directly, while the two icons are converted from SVG and
 * then moved into the frame. The position and an optional section come from the context menu.
 * Since the conversion is asynchronous, the document is touched only after the editor reports that
 * it is free, and then in a single undo step.
 */
import { setPastePosition } from '../../../shared/clipboard/index.ts'
import type { Point } from '../../../shared/geometry/matrix.ts'
import {
  type EngineMessage,
  encodeMessage,
  IDENTITY_MATRIX,
  messageToStoredForm,
} from '../../../shared/schema/index.ts'
import { ICON_PATHS } from '../../design/icons/icon-paths.ts'
import type { EditorController } from '../controller/controller.ts'
import { convertSvg, joinMessages } from '../controller/svg-import.ts'
import { BUTTON_KEY, BUTTON_PLUGIN } from './navigation-buttons.ts'

export type ButtonStyle = 'primary' | 'secondary'

/** The background and text colours of each button style. */
const COLORS_BY_STYLE: Readonly<Record<ButtonStyle, readonly [string, string]>> = {
  primary: ['0768CF', 'FFFFFF'],
  secondary: ['E5F4FF', '0768CF'],
}
const DEFAULT_LABEL = 'Go to the Used Variant'
/**
 * These fit the sizes in `createButtonFrame`. The label's width is 278 less 32 for padding, 32 for
 * two icons of 16 and 16 for two gaps, which is 198. The height is 14 + 17 + 14 = 45.
 */
const [WIDTH, HEIGHT] = [278, 45]

type Node = EngineMessage['nodeChanges'][number]

/**
 * Expects six hexadecimal digits without a number sign. For example, '0768CF' gives 7, 104 and
 * 207, divided by 255 about 0.03, 0.41 and 0.81.
 */
function solidPaints(hex: string): NonNullable<Node['fillPaints']> {
  const [r, g, b] = [0, 2, 4].map((at) => Number.parseInt(hex.slice(at, at + 2), 16) / 255) as [
    number,
    number,
    number,
  ]
  return [{ type: 'SOLID', color: { r, g, b, a: 1 }, opacity: 1, visible: true, blendMode: 'NORMAL' }]
}

/**
 * The empty list of links in the plugin data matters: through this entry, `readButton` recognises
 * the layer as a button that has no links yet, where it would otherwise return null.
 */
const createButtonFrame = ([fill, words]: readonly [string, string]): EngineMessage => ({
  type: 'NODE_CHANGES',
  sessionID: 0,
  nodeChanges: [
    {
      guid: '0:1',
      phase: 'CREATED',
      type: 'FRAME',
      name: DEFAULT_LABEL,
      parentIndex: { guid: '', position: '!' },
      size: { x: WIDTH, y: HEIGHT },
      transform: IDENTITY_MATRIX,
      fillPaints: solidPaints(fill),
      cornerRadius: 999,
      stackMode: 'HORIZONTAL',
      stackCounterAlignItems: 'CENTER',
      stackSpacing: 8,
      stackHorizontalPadding: 16,
      stackPaddingRight: 16,
      stackVerticalPadding: 14,
      stackPaddingBottom: 14,
      stackPrimarySizing: 'FIXED',
      stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
      pluginData: [{ pluginID: BUTTON_PLUGIN, key: BUTTON_KEY, value: JSON.stringify({ links: [] }) }],
    },
    {
      guid: '0:2',
      phase: 'CREATED',
      type: 'TEXT',
      name: 'Label',
      parentIndex: { guid: '0:1', position: '"' },
      size: { x: 198, y: 17 },
      transform: IDENTITY_MATRIX,
      fillPaints: solidPaints(words),
      fontName: { family: 'Inter', style: 'Semi Bold', postscript: '' },
      fontSize: 14,
      textAutoResize: 'HEIGHT',
      textData: { characters: DEFAULT_LABEL },
      stackChildPrimaryGrow: 1,
    },
  ],
})

/** Converts one of the application's own icons to vector layers. */
async function createIconLayers(
  ed: EditorController,
  iconName: 'link' | 'chevron-right',
  layerName: string,
  sortKey: string,
  hexColor: string,
): Promise<EngineMessage | null> {
  const path = ICON_PATHS[iconName]!.join('')
  const { message } = await convertSvg(
    ed,
    `<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16"><path d="${path}" fill="none" stroke="#${hexColor}" stroke-width="1.5"/></svg>`,
    true,
  )
  // The first node is treated as the icon's outermost layer and gets the name and sort key; the
  // others keep their parents. If the conversion yields no layers, the result is null and the
  // button is built without this icon.
  const [top, ...inner] = message?.nodeChanges ?? []
  return message && top
    ? {
        ...message,
        nodeChanges: [{ ...top, name: layerName, parentIndex: { guid: '', position: sortKey } }, ...inner],
      }
    : null
}

/** Adds a button without links to the page and selects it. `position` is the position of its top left corner. */
async function addButton(
  ed: EditorController,
  position: Point,
  style: ButtonStyle = 'primary',
  sectionId: string | null = null,
): Promise<void> {
  const [, color] = COLORS_BY_STYLE[style]
  // The label has the sort key '"', which lies between '!' and '#', so the order is link icon,
  // label, chevron.
  const icons = await Promise.all([
    createIconLayers(ed, 'link', 'Link icon', '!', color),
    createIconLayers(ed, 'chevron-right', 'Chevron', '#', color),
  ])
  // The editor may have become busy while the icons were converted. If it doesn't become free,
  // nothing is added.
  if (!(await ed.whenFree())) return
  const { nodeChanges, ...rest } = joinMessages([
    createButtonFrame(COLORS_BY_STYLE[style]),
    ...icons.flatMap((icon) => icon ?? []),
  ])
  // The frame comes first because its message is the first one joined. The label already has the
  // frame as its parent, so only nodes that share the frame's own parent are moved, which are the
  // icons' outermost layers.
  const [frame, ...others] = nodeChanges
  // The icons were created as separate drawings, so move them into the button's frame.
  const inside = others.map((node) =>
    node.parentIndex?.guid === frame!.parentIndex?.guid
      ? { ...node, parentIndex: { ...node.parentIndex!, guid: frame!.guid! } }
      : node,
  )
  const message = messageToStoredForm({ ...rest, nodeChanges: [frame!, ...inside] })
  // The selection decides where the paste goes, so it is set first. Without a section it is
  // cleared, which keeps the button out of a layer that happened to be selected.
  ed.batch('Add button', () => {
    ed.engine.setSelection(sectionId ? [sectionId] : [])
    ed.engine.pasteKiwi(encodeMessage(setPastePosition(message, position)), { inPlace: true })
  })
  ed.focusCanvas()
}

/**
 * Adds a button where the context menu was opened. If this is inside a section, the button becomes part of the section.
 */
export function addButtonAtContextMenu(ed: EditorController, style: ButtonStyle): Promise<void> {
  const { engine } = ed
  const canvas = ed.ui.get().contextMenu?.canvas
  // Without a position from the context menu, the button's top left corner goes to the centre of
  // the view, and sections are ignored.
  if (!canvas) return addButton(ed, engine.viewCenter(), style)
  // The hit test takes canvas coordinates, but `addButton` needs world coordinates. If no section
  // is hit, `section` is undefined and the parameter's default of null applies.
  const hits = engine.hitTest(canvas.x, canvas.y)
  const section = hits.find((ref) => ed.store.readNode(ref)?.type === 'SECTION')
  return addButton(ed, engine.screenToWorld(canvas.x, canvas.y), style, section)
}
