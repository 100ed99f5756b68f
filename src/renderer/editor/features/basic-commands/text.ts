import type { NodeRecord } from '../../../../../engine/index.ts'
import { closestStyle, styleWeight } from '../../../../shared/fonts/match.ts'
import { chosen, runEditorCommand } from '../../commands/index.ts'
import type { EditorCommand } from '../../commands/types.ts'
import type { EditorController } from '../../controller/controller.ts'
import { fonts } from '../../fonts/index.ts'
import { componentIn } from '../../registry.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Where the link editor hangs, in page pixels. */
    linkEditor?: { x: number; y: number; width: number; height: number } | null
  }
}

const hasText = (ed: EditorController) => chosen(ed).some(({ type }) => type === 'TEXT')
const textLayers = (ed: EditorController, fields: string[]): NodeRecord[] =>
  ed.engine.readNodes(ed.selection, { fields }).filter(({ type }) => type === 'TEXT')

type Look = ReturnType<typeof styleWeight>
const nameOf = ({ weight, italic }: Look) => `${weight >= 600 ? 'Bold' : 'Regular'}${italic ? ' Italic' : ''}`

/** Gives each text the style of its own family that comes nearest. */
async function restyle(ed: EditorController, label: string, next: (look: Look, first: Look) => Look) {
  const faces = await fonts.list()
  if (ed.engine.destroyed) return
  const layers = textLayers(ed, ['fontName'])
  const first = styleWeight(layers[0]?.fontName?.style ?? '')
  ed.batch(label, () => {
    for (const { guid, fontName } of layers) {
      if (!fontName?.family) continue
      const styles = faces.filter(({ family }) => family === fontName.family).map(({ style }) => style)
      if (styles.length === 0) continue
      const style = closestStyle(styles, nameOf(next(styleWeight(fontName.style ?? ''), first)))
      ed.engine.setProps([guid], { fontName: { family: fontName.family, style, postscript: '' } })
    }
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
    const layers = textLayers(ed, ['textDecoration'])
    const off = layers.every(({ textDecoration }) => textDecoration === value)
    const refs = layers.map(({ guid }) => guid)
    ed.setProps(refs, { textDecoration: off ? 'NONE' : value }, label)
  })

const align = (id: string, label: string, value: NodeRecord['textAlignHorizontal']) =>
  command(id, label, (ed) => {
    const refs = textLayers(ed, []).map(({ guid }) => guid)
    ed.setProps(refs, { textAlignHorizontal: value }, 'Text align')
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
  // the first text decides for all, so that a mixed selection ends up alike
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
