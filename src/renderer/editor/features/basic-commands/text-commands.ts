import type { NodeRecord } from '../../../../../engine/index.ts'
import { isText } from '../../../../shared/document/layer-kinds.ts'
import { closestStyleName, parseStyleName } from '../../../../shared/fonts/match.ts'
import type { Box } from '../../../../shared/geometry/matrix.ts'
import { firstSelectedLayers, runEditorCommand, selectedTextIds } from '../../commands/index.ts'
import type { EditorCommand } from '../../commands/types.ts'
import type { EditorController } from '../../controller/controller.ts'
import { fonts } from '../../fonts/index.ts'
import { commonListType, type ListType, setListType } from '../../panel/type/text-lists.ts'
import { distinctFormattings, editSelectedTextRuns } from '../../panel/type/text-runs.ts'
import { componentForSlot } from '../../registry.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** The position of the link editor, in CSS pixels of the browser page. Null if it is closed. */
    linkEditor?: Box | null
  }
}

const hasText = (ed: EditorController) => firstSelectedLayers(ed).some(({ type }) => isText(type))

type WeightAndSlant = ReturnType<typeof parseStyleName>
const fontStyleName = ({ weight, italic }: WeightAndSlant) =>
  `${weight >= 600 ? 'Bold' : 'Regular'}${italic ? ' Italic' : ''}`

const FINAL = { final: true }
/**
 * Returns each different formatting among the selected characters. The first one decides whether a command turns its
 * formatting on or off.
 */
const selectedFormatting = (ed: EditorController, refs: string[]) => [
  ...distinctFormattings(ed.engine, ed.engine.readNodes(refs)),
]

/**
 * Changes the weight and slant of the selected characters as `computeStyle` returns them. The characters keep their
 * font family and get its most similar style.
 */
async function changeFontStyleOfSelection(
  ed: EditorController,
  undoLabel: string,
  computeStyle: (look: WeightAndSlant, first: WeightAndSlant) => WeightAndSlant,
) {
  const faces = await fonts.list()
  if (ed.engine.destroyed) return
  const refs = selectedTextIds(ed)
  const first = parseStyleName(selectedFormatting(ed, refs)[0]?.fontName?.style ?? '')
  editSelectedTextRuns(ed, undoLabel, FINAL, refs, ({ fontName }) => {
    const { family = '', style = '' } = fontName ?? {}
    const styles = faces.filter((face) => face.family === family).map((face) => face.style)
    const wanted =
      styles.length > 0
        ? closestStyleName(styles, fontStyleName(computeStyle(parseStyleName(style), first)))
        : style
    return { fontName: wanted === style ? fontName : { family, style: wanted, postscript: '' } }
  })
}

const textCommand = (id: string, label: string, run: (ed: EditorController) => void): EditorCommand => ({
  id: `text.${id}`,
  label,
  enabled: hasText,
  run,
})

/** Returns a command that agents can run, too, because its work is finished when it returns. */
const agentTextCommand = (...given: Parameters<typeof textCommand>): EditorCommand => ({
  ...textCommand(...given),
  agents: 'write',
})

const createDecorationToggle = (id: string, label: string, value: 'UNDERLINE' | 'STRIKETHROUGH') =>
  agentTextCommand(id, label, (ed) => {
    const refs = selectedTextIds(ed)
    const off = selectedFormatting(ed, refs).every(({ textDecoration }) => textDecoration === value)
    ed.setProps(refs, { textDecoration: off ? 'NONE' : value }, label)
  })

const textAlignCommand = (id: string, label: string, value: NodeRecord['textAlignHorizontal']) =>
  agentTextCommand(id, label, (ed) =>
    ed.setProps(selectedTextIds(ed), { textAlignHorizontal: value }, 'Text align'),
  )

/**
 * Returns a command that turns the selected paragraphs into a list. If they already are a list of this type, turns them
 * back into plain text.
 */
const createListToggle = (id: string, label: string, type: ListType) =>
  agentTextCommand(id, label, (ed) => {
    const refs = selectedTextIds(ed)
    const off = ed.engine.readNodes(refs).every((node) => commonListType(ed.engine, node) === type)
    setListType(ed, refs, off ? 'PLAIN' : type)
  })

/** Opens the link editor at the caret of the text that is being edited, or otherwise over the canvas. */
function openLinkEditor(ed: EditorController) {
  const caret = ed.engine.textEdit?.caretRectCss
  const canvas = ed.canvas?.getBoundingClientRect()
  if (caret && canvas) {
    const { x, y, width, height } = caret
    ed.ui.set({
      linkEditor: { x: canvas.left + x, y: canvas.top + y, width: Math.max(1, width), height },
    })
    return
  }
  const view = document.querySelector('[data-canvas-view]')?.getBoundingClientRect() ?? canvas
  if (!view) return
  const place = { x: view.left + view.width / 2, y: view.top + view.height / 3, width: 1, height: 1 }
  ed.ui.set({ linkEditor: place })
}

export const textCommands: readonly EditorCommand[] = [
  textCommand('bold', 'Bold', (ed) => {
    void changeFontStyleOfSelection(ed, 'Bold', ({ italic }, first) => ({
      weight: first.weight >= 600 ? 400 : 700,
      italic,
    }))
  }),
  textCommand('italic', 'Italic', (ed) => {
    void changeFontStyleOfSelection(ed, 'Italic', ({ weight }, first) => ({ weight, italic: !first.italic }))
  }),
  createDecorationToggle('underline', 'Underline', 'UNDERLINE'),
  createDecorationToggle('strikethrough', 'Strikethrough', 'STRIKETHROUGH'),
  textAlignCommand('align-left', 'Text align left', 'LEFT'),
  textAlignCommand('align-center', 'Text align center', 'CENTER'),
  textAlignCommand('align-right', 'Text align right', 'RIGHT'),
  textAlignCommand('align-justified', 'Text align justified', 'JUSTIFIED'),
  createListToggle('bulleted-list', 'Bulleted list', 'UNORDERED_LIST'),
  createListToggle('numbered-list', 'Numbered list', 'ORDERED_LIST'),
  {
    id: 'text.create-link',
    label: 'Create link',
    enabled: (ed) =>
      componentForSlot('over.canvas-windows') !== undefined &&
      (ed.engine.textEdit?.active === true || hasText(ed)),
    run: openLinkEditor,
    // if there is no text to link, the same shortcut opens the Actions menu
    whenDisabled: (ed) => void runEditorCommand(ed, 'tool.actions'),
  },
]
