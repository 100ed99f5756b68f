/*
 * Building blocks for the library's forms: a labelled field, a list of rows that can grow and
 * shrink, and a colour input. They are controlled, so values come in as props and each change goes
 * out through `onChange`; nothing changes on screen until the parent stores it and renders again.
 * What they keep themselves is passing UI state, such as the row that was just added or the place
 * where the picker opens.
 */
import { type ReactNode, useRef, useState } from 'react'
import { hexToRgba, normalizeHex, rgbToHex } from '../../shared/design/color.ts'
import { EntryIds } from '../../shared/document/moved-entries.ts'
import { Button, ColorPicker, IconButton, Swatch, TextInput, useT } from '../design/index.ts'
import { alphaDigitsOf } from './form-changes.ts'

export const Field = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="brands-field">
    <span className="brands-label">{label}</span>
    {children}
  </div>
)

/** A part of a form with several rows, which the user can add and remove. */
export function EditableRows<Row extends object>({
  label,
  rows,
  add,
  most,
  blank,
  onChange,
  children,
}: {
  label: string
  rows: readonly Row[]
  add: string
  most: number
  blank: () => Row
  onChange: (rows: Row[]) => void
  children: (row: Row, set: (patch: Partial<Row>) => void) => ReactNode
}) {
  const t = useT()
  // Rows need no id of their own, so their React keys come from this object. The lazy initializer
  // creates it once per mounted list, so that the same object sees the rows on each render.
  const [names] = useState(() => new EntryIds())
  const keys = names.assignIds(rows)
  const added = useRef<number | null>(null)
  const addRow = () => {
    const next = [...rows, blank()]
    // Ids are assigned before the parent renders the new list, so that the key of the added row is
    // already known when its element mounts. With two rows, the blank one becomes the third and
    // `.at(-1)` is its key.
    added.current = names.assignIds(next).at(-1)!
    onChange(next)
  }
  /** Focuses the first text field of a row that was just added. */
  const focusAdded = (key: number, element: HTMLElement | null) => {
    // The ref callback is a new function on each render, so React calls it again with null and
    // then the element. Clearing the key after the first match keeps later renders from pulling
    // the focus back.
    if (!element || added.current !== key) return
    added.current = null
    element.querySelector('input')?.focus()
  }
  return (
    <Field label={label}>
      <div className="brands-rows">
        {rows.map((row, at) => (
          <div key={keys[at]} ref={(element) => focusAdded(keys[at]!, element)} className="brands-row">
            {children(row, (patch) => onChange(rows.with(at, { ...row, ...patch })))}
            <IconButton
              icon="24.minus.small"
              label={t('Remove')}
              onClick={() => onChange(rows.toSpliced(at, 1))}
            />
          </div>
        ))}
      </div>
      {rows.length < most && (
        <Button variant="ghost" icon="24.plus.small" onClick={addRow}>
          {add}
        </Button>
      )}
    </Field>
  )
}

/** A colour as a text field, with a swatch that opens the colour picker. */
export function HexField({ hex, onChange }: { hex: string; onChange: (hex: string) => void }) {
  const t = useT()
  const [anchor, setAnchor] = useState<DOMRect | null>(null)
  // Text that can't be normalized gives null. The picker still needs a colour, so it starts from
  // black, while the swatch shows transparent. The picker works at full opacity, and the alpha
  // digits of the old text are appended to the picked colour.
  const color = hexToRgba(normalizeHex(hex) ?? '#000000')!
  return (
    <>
      <button
        type="button"
        className="brands-swatch"
        aria-label={t('Pick color')}
        onClick={(event) => setAnchor(event.currentTarget.getBoundingClientRect())}
      >
        <Swatch color={normalizeHex(hex) ?? 'transparent'} size={20} />
      </button>
      <TextInput label={t('Hex')} value={hex} maxLength={9} onChange={onChange} />
      {anchor && (
        <ColorPicker
          plain
          anchor={anchor}
          placement="bottom-start"
          value={{ type: 'SOLID', color, opacity: 1 }}
          onChange={({ color: next }) =>
            next && onChange((rgbToHex(next) + alphaDigitsOf(hex)).toUpperCase())
          }
          onClose={() => setAnchor(null)}
        />
      )}
    </>
  )
}
