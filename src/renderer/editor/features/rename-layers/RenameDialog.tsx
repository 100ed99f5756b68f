/*
 * Shows a dialog that renames several layers at once, with a live preview of the new names. The UI
 * state's `renameLayers.refs` decides whether it is open. The layers are sorted once into list
 * order, and their names, the computed names and the preview rows then share the same indexes.
 * Typing only updates local state, from which the new names are derived again; the document is
 * written when the user confirms. Closing clears the UI state, which removes the dialog.
 */
import { useMemo, useRef, useState } from 'react'
import type { ExitReason } from '../../../../shared/design/interaction.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import {
  Button,
  Dialog,
  NumericInput,
  showToast,
  TextInput,
  tooltipProps,
  useT,
  VirtualList,
} from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { sortAsInLayersList } from '../../controller/layer-rows.ts'
import { PLACEHOLDERS, renameAll } from './rename.ts'
import './rename-layers.css'

const ROW_HEIGHT = 24
/**
 * Longer lists scroll: 3 layers give a preview of 3 × 24 + 16 = 88 px, and 8 or more give 208 px.
 */
const MAX_ROWS = 8
/**
 * URL of an article that explains the placeholders. If it isn't set when the app is built, the dialog has no link to
 * it.
 */
const HELP_URL: string = import.meta.env.VITE_RENAME_HELP ?? ''

/** Returns the names of layers, including layers that the layers panel doesn't list at the moment. */
function layerNamesOf(ed: EditorController, layerIds: readonly string[]): string[] {
  // A missing name becomes an empty string instead of being dropped, so that the indexes still
  // match `layerIds`.
  return ed
    .getTree()
    .details.names(layerIds)
    .map((name) => name ?? '')
}

export function RenameDialog() {
  const refs = useUi((ui) => ui.renameLayers?.refs)
  // The key changes with the set of layers, so a new set mounts a fresh dialog with empty fields
  // instead of keeping the previous input.
  return refs && <RenameLayersDialog key={refs.join()} refs={refs} />
}

function RenameLayersDialog({ refs }: { refs: readonly string[] }) {
  const t = useT()
  const ed = useEditor()
  const [match, setMatch] = useState('')
  const [renameTo, setRenameTo] = useState('')
  // Stays a whole number of at least 0, because the field's handler rounds and clamps: 2.6 becomes
  // 3, while -4 and NaN become 0.
  const [start, setStart] = useState(1)
  const layers = useMemo(() => sortAsInLayersList(ed.getTree(), refs), [ed, refs])
  const names = useMemo(() => layerNamesOf(ed, layers), [ed, layers])
  const renamed = useMemo(() => renameAll(names, { match, renameTo, start }), [names, match, renameTo, start])
  // Set from the wrapper around the "Rename to" field. It serves as the initial focus and as the
  // target of `insert`.
  const field = useRef<HTMLInputElement | null>(null)

  const close = () => {
    ed.ui.set({ renameLayers: null })
    ed.focusCanvas()
  }
  // Escape closes the dialog at once, even if a field has the focus
  const leave = (reason: ExitReason) => reason === 'escape' && close()
  const apply = () => {
    // Layers whose name stays the same are left out: names A, B that become A, C give a single
    // write, for the second layer.
    const writes = layers.flatMap((ref, i) =>
      renamed[i] === names[i] ? [] : [{ refs: [ref], fields: { name: renamed[i] } }],
    )
    try {
      if (writes.length > 0) ed.batch('Rename', () => ed.engine.setEach(writes))
      // Inside the `try`, so that a failed rename leaves the dialog open with the user's input. It
      // also runs when there was nothing to write.
      close()
    } catch (error) {
      showToast({ kind: 'error', message: t((error as Error).message) })
    }
  }
  // Replaces the field's selection with a placeholder, or appends it if the field reports no
  // selection. With characters 5 to 7 of "Icon 12" selected, a token of 3 characters follows "Icon
  // " and the cursor ends up at 8.
  const insert = (token: string) => {
    const input = field.current
    if (!input) return
    const { selectionStart, selectionEnd, value } = input
    const from = selectionStart ?? value.length
    setRenameTo(value.slice(0, from) + token + value.slice(selectionEnd ?? from))
    input.focus()
    // the field must show the new text before the cursor can be placed in it
    requestAnimationFrame(() => input.setSelectionRange(from + token.length, from + token.length))
  }
  const footer = (
    <>
      {HELP_URL && (
        <a className="rename-help" href={HELP_URL} target="_blank" rel="noreferrer">
          {t('Learn more')}
        </a>
      )}
      <Button onClick={close}>{t('Cancel')}</Button>
      <Button variant="primary" onClick={apply}>
        {t('Rename')}
      </Button>
    </>
  )
  const row = (index: number) => {
    const [old, next] = [names[index], renamed[index]]
    return (
      <div className="rename-row" {...tooltipProps(old === next ? old : `${old} → ${next}`)}>
        {next}
      </div>
    )
  }
  return (
    <Dialog
      open
      draggable
      size="medium"
      title={tp(refs.length, 'Rename {n} layer', 'Rename {n} layers')}
      onClose={close}
      initialFocus={field}
      footer={footer}
    >
      <div className="rename">
        <section aria-label={t('Preview')}>
          <h3>{t('Preview')}</h3>
          <div
            className="rename-preview"
            style={{ height: Math.min(names.length, MAX_ROWS) * ROW_HEIGHT + 16 }}
          >
            <VirtualList count={renamed.length} rowHeight={ROW_HEIGHT} renderRow={row} label={t('Preview')} />
          </div>
        </section>
        <LabelledField label={t('Match (optional)')}>
          <TextInput
            label={t('Match (optional)')}
            placeholder={t('Match (optional)')}
            value={match}
            onChange={setMatch}
            onExit={leave}
          />
        </LabelledField>
        <LabelledField label={t('Rename to')}>
          <div ref={(element) => void (field.current = element?.querySelector('input') ?? null)}>
            <TextInput
              label={t('Rename to')}
              placeholder={t('Rename to')}
              value={renameTo}
              onChange={setRenameTo}
              onExit={leave}
              selectAllOnFocus={false}
            />
          </div>
          <div className="rename-tokens">
            <Button onClick={() => insert(PLACEHOLDERS.current)}>{t('Current name')}</Button>
            <Button onClick={() => insert(PLACEHOLDERS.up)}>{t('Number ↑')}</Button>
            <Button onClick={() => insert(PLACEHOLDERS.down)}>{t('Number ↓')}</Button>
          </div>
        </LabelledField>
        <LabelledField label={t('Start ascending from')}>
          <NumericInput
            label={t('Start ascending from')}
            value={start}
            min={0}
            step={1}
            precision={0}
            onChange={(value) => setStart(Math.max(0, Math.round(value) || 0))}
          />
        </LabelledField>
      </div>
    </Dialog>
  )
}

/**
 * The visible label is hidden from assistive technology, because the controls inside carry their
 * own labels and it would be read twice.
 */
const LabelledField = ({ label, children }: { label: string; children: React.ReactNode }) => (
  <div className="rename-field">
    <span aria-hidden>{label}</span>
    <div>{children}</div>
  </div>
)
