import { evaluateConstantExpression, InlineEdit, TextInput, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { saveInlineSpacing } from './inline-value.ts'
import './canvas-chrome.css'
import './ui.ts'

/** The text field in which a frame is renamed on the canvas. It covers the frame's title. */
export function TitleRenameField() {
  const t = useT()
  const ed = useEditor()
  const title = useUi((ui) => ui.titleRename)
  if (!title) return null
  const { ref, name, x, y, height } = title
  return (
    <div className="title-rename" data-theme="light" style={{ left: x, top: y, height }}>
      <InlineEdit
        editing
        allowEmpty
        label={t('Rename')}
        value={name}
        onCommit={(text) => ed.setProps([ref], { name: text }, 'Rename')}
        onExit={() => {
          ed.ui.set({ titleRename: null })
          ed.focusCanvas()
        }}
      />
    </div>
  )
}

/** The number field in which a gap or padding is typed on the canvas. It covers the area of that gap or padding. */
export function InlineSpacingField() {
  const t = useT()
  const ed = useEditor()
  const edit = useUi((ui) => ui.inlineValueEdit)
  if (!edit) return null
  const { ref, field, value, x, y, width, height } = edit
  return (
    <div className="inline-value" style={{ left: x, top: y, width, height }}>
      <TextInput
        autoFocus
        variant="outlined"
        label={t(field === 'GAP' ? 'Gap' : 'Padding')}
        value={String(Math.round(value * 100) / 100)}
        onCommit={(text) => {
          const next = evaluateConstantExpression(text)
          if (Number.isFinite(next)) saveInlineSpacing(ed, ref, field, next)
        }}
        onExit={() => {
          ed.ui.set({ inlineValueEdit: null })
          ed.focusCanvas()
        }}
      />
    </div>
  )
}
