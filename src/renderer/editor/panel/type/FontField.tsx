/*
 * Shows the current font family on a button that opens the font picker, with a warning icon if the
 * font is missing. Opening stores the font in `opened`, which both shows the picker and tells it
 * which font to mark. The picker reports previews and the final pick through the callbacks.
 * Closing always returns the focus to the button.
 */
import { useRef, useState } from 'react'
import { Icon, isMixed, type Mixed, useT } from '../../../design/index.ts'
import { FontPicker } from './FontPicker.tsx'
import {
  type FileFamilies,
  type FontFamilyEntry,
  type FontName,
  findFamily,
  hasFontStyle,
  isShownInFontPicker,
} from './font-families.ts'
import { retryPreviews } from './font-previews.ts'
import './type.css'

export interface FontFieldProps {
  family: string | Mixed
  style: string | Mixed
  /**
   * Null while the fonts are still loading.
   */
  list: FontFamilyEntry[] | null
  fileFamilies: () => FileFamilies
  disabled?: boolean
  /** Called while the user browses the list of fonts, to preview each font on the text. Null ends the preview. */
  onPreview?: (font: FontName | null) => void
  onPick: (font: FontName) => void
}

const valueOrNull = (value: string | Mixed) => (isMixed(value) ? null : value)

export function FontField({
  family,
  style,
  list: families,
  fileFamilies,
  disabled,
  onPreview,
  onPick,
}: FontFieldProps) {
  const t = useT()
  const button = useRef<HTMLButtonElement>(null)
  // The font when the picker was opened. The picker marks this one, because `family` and `style` change with each
  // preview.
  const [opened, setOpened] = useState<{ family: string | null; style: string | null } | null>(null)
  const entry = isMixed(family) ? undefined : findFamily(families, family)
  // Stays false until the list has loaded, so that no warning appears in the meantime. A mixed
  // family never counts as missing, and with a mixed style only the family is checked.
  const missing =
    !isMixed(family) &&
    families !== null &&
    (!entry || !isShownInFontPicker(entry) || (!isMixed(style) && !hasFontStyle(entry, style)))
  const open = () => {
    retryPreviews()
    // A mixed family or style is stored as null, so the picker marks no current font for it.
    setOpened({ family: valueOrNull(family), style: valueOrNull(style) })
  }
  const close = () => {
    setOpened(null)
    button.current?.focus({ preventScroll: true })
  }
  return (
    <>
      <button
        ref={button}
        type="button"
        className="font-field"
        aria-label={t('Font family')}
        aria-haspopup="dialog"
        aria-expanded={opened !== null}
        disabled={disabled}
        data-mixed={isMixed(family) ? '' : undefined}
        onClick={() => (opened ? close() : open())}
        onKeyDown={(event) => {
          // The default action is prevented so that Enter doesn't also click the button, whose
          // click handler would toggle the picker.
          if (opened || !['ArrowDown', 'Enter', ' '].includes(event.key)) return
          event.preventDefault()
          open()
        }}
      >
        {missing && <Icon name="16.warning" label={t('Missing font')} />}
        <span>{isMixed(family) ? t('Mixed') : family}</span>
        <Icon name="16.chevron.down" />
      </button>
      {opened && button.current && (
        <FontPicker
          anchor={button.current}
          {...opened}
          list={families}
          fileFamilies={fileFamilies}
          onPreview={onPreview}
          onPick={(font) => {
            // A pick doesn't call `onPreview(null)`, so the callback for the pick has to replace
            // any preview that is still showing.
            onPick(font)
            close()
          }}
          onClose={() => {
            // Closing without a pick ends the preview, so that the text gets its own font back.
            onPreview?.(null)
            close()
          }}
        />
      )}
    </>
  )
}
