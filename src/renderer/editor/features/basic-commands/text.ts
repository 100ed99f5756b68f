import type { NodeRecord } from '../../../../../engine/index.ts'
import { closestStyle, styleWeight } from '../../../../shared/fonts/match.ts'
import { chosen, runEditorCommand } from '../../commands/index.ts'
import type { EditorCommand } from '../../commands/types.ts'
import type { EditorController } from '../../controller/controller.ts'
import { changeRuns, isText, textRuns } from '../../controller/text-runs.ts'
import { fonts } from '../../fonts/index.ts'
import { type ListType, listOf, setList } from '../../panel/type/lists.ts'
import { componentIn } from '../../registry.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Where the link editor hangs, in page pixels. */
    linkEditor?: { x: number; y: number; width: number; height: number } | null
  }
}

const hasText = (ed: EditorController) => chosen(ed).some(isText)

type Look = ReturnType<typeof styleWeight>
const nameOf = ({ weight, italic }: Look) => `${weight >= 600 ? 'Bold' : 'Regular'}${italic ? ' Italic' : ''}`

/** Gives each run the style of its own family that comes nearest; the first one decides for all. */
async function restyle(ed: EditorController, label: string, next: (look: Look, first: Look) => Look) {
  const faces = await fonts.list()
  if (ed.engine.destroyed) return
  const texts = textRuns(ed, ed.selection)
  const first = styleWeight(texts[0]?.[0]?.look.fontName?.style ?? '')
  changeRuns(ed, label, texts, ({ look: { fontName } }) => {
    if (!fontName?.family) return null
    const styles = faces.filter(({ family }) => family === fontName.family).map(({ style }) => style)
    if (styles.length === 0) return null
    const style = closestStyle(styles, nameOf(next(styleWeight(fontName.style ?? ''), first)))
    return { fontName: { family: fontName.family, style, postscript: '' } }
  })
}

const command = (id: string, label: string, run: (ed: EditorController) => void): EditorCommand => ({
  id: `text.${id}`,
  label,
  enabled: hasText,
  run,
})

const decorate = (id: string, label: string, value: 'UNDERLINE' | 'STRIKETHROUGH') =>
  command(id, label, (ed) => {
    const texts = textRuns(ed, ed.selection)
    const off = texts.flat().every(({ look }) => look.textDecoration === value)
    changeRuns(ed, label, texts, () => ({ textDecoration: off ? 'NONE' : value }))
  })

const align = (id: string, label: string, value: NodeRecord['textAlignHorizontal']) =>
  command(id, label, (ed) => {
    const refs = chosen(ed)
      .filter(isText)
      .map(({ id: ref }) => ref)
    ed.setProps(refs, { textAlignHorizontal: value }, 'Text align')
  })

/** Makes a list of the selected paragraphs, or plain text again where they are that list. */
const list = (id: string, label: string, type: ListType) =>
  command(id, label, (ed) => {
    const texts = ed.engine.readNodes(ed.selection).filter(isText)
    const off = texts.every((node) => listOf(ed.engine, node) === type)
    const refs = texts.map(({ guid }) => guid)
    setList(ed, refs, off ? 'PLAIN' : type)
  })

/** Opens the link editor at the text's caret, or over the canvas. */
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
  command('bold', 'Bold', (ed) => {
    void restyle(ed, 'Bold', ({ italic }, first) => ({ weight: first.weight >= 600 ? 400 : 700, italic }))
  }),
  command('italic', 'Italic', (ed) => {
    void restyle(ed, 'Italic', ({ weight }, first) => ({ weight, italic: !first.italic }))
  }),
  decorate('underline', 'Underline', 'UNDERLINE'),
  decorate('strikethrough', 'Strikethrough', 'STRIKETHROUGH'),
  align('align-left', 'Text align left', 'LEFT'),
  align('align-center', 'Text align center', 'CENTER'),
  align('align-right', 'Text align right', 'RIGHT'),
  align('align-justified', 'Text align justified', 'JUSTIFIED'),
  list('bulleted-list', 'Bulleted list', 'UNORDERED_LIST'),
  list('numbered-list', 'Numbered list', 'ORDERED_LIST'),
  {
    id: 'text.create-link',
    label: 'Create link',
    enabled: (ed) =>
      componentIn('over.canvas-windows') !== undefined &&
      (ed.engine.textEdit?.active === true || hasText(ed)),
    run: openLinkEditor,
    // the same key opens the actions when there is no text to link
    whenDisabled: (ed) => void runEditorCommand(ed, 'tool.actions'),
  },
]
