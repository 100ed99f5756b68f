/*
 * Shows a menu of colour sets and, below it, a grid of buttons with the colours of the chosen set.
 * The caller owns the choice and passes it in as `chosen`; a click on a colour goes straight to
 * `edit.setColor` as a final change.
 */
import { hexWithoutHash, rgbToHex } from '../../../shared/design/color.ts'
import { parseCssColor } from '../../../shared/design/parse-color.ts'
import { useT } from '../../boot/locale.ts'
import type { SelectOption } from '../menus/Listbox.tsx'
import { Select } from '../menus/Select.tsx'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import { Swatch } from './Swatch.tsx'
import type { PaintEdit } from './use-paint-edit.ts'

export interface SwatchSet {
  id: string
  label: string
  /** The colours in CSS notation. */
  colors: readonly string[]
  /**
   * Puts a "-" entry before this set in the menu.
   */
  separated?: boolean
}

interface SwatchSetsProps {
  edit: PaintEdit
  sets: readonly SwatchSet[]
  /** The colours that are used on the current page of the document. */
  documentColors: readonly string[]
  /**
   * Id of a set. An id that matches none of them, such as "page", stands for the document's
   * colours, so no set should use "page" as its id.
   */
  chosen: string
  onChoose: (id: string) => void
}

export function SwatchPicker({ edit, sets, documentColors, chosen, onChoose }: SwatchSetsProps) {
  const t = useT()
  const set = sets.find(({ id }) => id === chosen)
  // Falls back only if no set was found. A chosen set without colours stays empty and gets its own
  // message.
  const colors = set?.colors ?? documentColors
  const options: SelectOption[] = [
    { value: 'page', label: t('On this page') },
    ...sets.flatMap(({ id, label, separated }): SelectOption[] => [
      ...(separated ? (['-'] as const) : []),
      { value: id, label },
    ]),
  ]
  return (
    <div className="ds-picker-swatches">
      <Select
        label={t('Color swatch set selector')}
        variant="ghost"
        width={208}
        value={set?.id ?? 'page'}
        options={options}
        onChange={onChoose}
      />
      {colors.length === 0 ? (
        <p>{set ? t('No colors available') : t('No colors on this page yet')}</p>
      ) : (
        <div className="ds-swatch-grid">
          {colors.map((text) => {
            // Text that can't be parsed still gets a button, labelled with the text itself, but
            // clicking it does nothing.
            const color = parseCssColor(text)
            const hex = color ? hexWithoutHash(rgbToHex(color)).toUpperCase() : text
            return (
              <button
                key={text}
                type="button"
                aria-label={t('Solid color hex: {hex}', { hex })}
                onClick={() => color && edit.setColor(color, { final: true, source: 'pick' })}
                {...tooltipProps(hex)}
              >
                <Swatch
                  color={color ? rgbToHex(color) : text}
                  opacity={color ? color.a * 100 : 100}
                  size={16}
                />
              </button>
            )
          })}
        </div>
      )}
    </div>
  )
}
