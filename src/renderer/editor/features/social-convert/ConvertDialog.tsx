/*
 * Shows a dialog that lists the frames found in the file, lets the user pick a format for each or
 * skip it, and starts the conversion. The ui state's socialConvertDialog flag mounts and unmounts
 * the form, so choices are lost when the dialog closes. The form combines default choices with the
 * user's changes and hands the result to its rows, which report each change back through onChange.
 * The same combined map feeds the counts in the footer and the conversion itself, so both agree
 * with what the rows show.
 */
import { useMemo, useState } from 'react'
import { tp } from '../../../../shared/i18n/index.ts'
import {
  type ConvertChoice,
  type ConvertRow,
  countDesignsToConvert,
  defaultConvertChoices,
  findSuitableFormats,
} from '../../../../shared/social/index.ts'
import { errorText, useBrands } from '../../../brands/brands-repository.ts'
import {
  Button,
  Checkbox,
  Dialog,
  RadioGroup,
  Select,
  type SelectOption,
  showToast,
  useT,
} from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { canConvertInPlace, convertToSocialFile, findInEditor } from '../../social/convert.ts'
import './convert.css'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Whether the dialog for turning the file's frames into a board of posts is open. */
    socialConvertDialog?: boolean
  }
}

export function ConvertDialog() {
  // Don't show the dialog if the user may only view the file. This may not be known yet when the dialog opens because
  // of a request in the file browser.
  return useUi((ui) => ui.socialConvertDialog === true && !ui.viewOnly) ? <ConvertForm /> : null
}

/**
 * Used for a row that has no entry in the map of choices.
 */
const UNCHECKED: ConvertChoice = { checked: false, formatId: null }
/**
 * The value of the "Skip" option in the format list. A row with this value also shows its checkbox
 * as unchecked.
 */
const NO_FORMAT = ''

function ConvertForm() {
  const t = useT()
  const ed = useEditor()
  const { brands } = useBrands()
  const name = useUi((ui) => ui.fileName) || ed.source.fileName
  // The empty list is created inside the callback and not in the dependencies. A new array there
  // would repeat the search on each render until the brands are available.
  const found = useMemo(() => findInEditor(ed, brands ?? []), [ed, brands])
  // Holds only the rows that the user touched. Each change copies the map, because React and the
  // memo below notice a new object but not a changed one.
  const [changed, setChanged] = useState<ReadonlyMap<string, ConvertChoice>>(new Map())
  // Later entries win, so the user's changes replace the defaults. If the brands arrive late and
  // the search runs again, the defaults are renewed while the changes stay, as long as the row ids
  // are the same.
  const choices = useMemo(() => new Map([...defaultConvertChoices(found), ...changed]), [found, changed])
  const [mode, setMode] = useState<'copy' | 'convert'>('copy')
  const [busy, setBusy] = useState(false)
  const counts = countDesignsToConvert(found, choices)
  // Skipped designs count too: 5 that move and 2 skipped ones give 7 in the heading.
  const total = counts.designs + counts.skipped
  // If this is false, the option to convert the file itself is disabled and a note gives the
  // reason. The mode starts as "copy", so the dialog can still be used.
  const inPlace = canConvertInPlace(ed)
  const close = () => {
    ed.ui.set({ socialConvertDialog: false })
    ed.focusCanvas()
  }
  // After success the dialog closes, which removes the form, so busy needn't be reset. After a
  // failure the form stays open with all choices, and resetting busy allows another try.
  const convert = async () => {
    setBusy(true)
    try {
      await convertToSocialFile(ed, found, choices, mode)
      close()
    } catch (error) {
      setBusy(false)
      const reason = errorText(error)
      showToast({ kind: 'error', message: t('Couldn’t convert to a Social file: {reason}', { reason }) })
    }
  }
  return (
    <Dialog
      open
      size="medium"
      title={t('Convert to Social file')}
      onClose={close}
      footer={
        <>
          <span className="convert-summary">
            {tp(counts.designs, '{n} design moves to Social', '{n} designs move to Social')} ·{' '}
            {tp(counts.skipped, '{n} skipped', '{n} skipped')}
          </span>
          <Button onClick={close}>{t('Cancel')}</Button>
          <Button
            variant="primary"
            loading={busy}
            disabled={busy || !counts.designs}
            onClick={() => void convert()}
          >
            {t('Convert')}
          </Button>
        </>
      }
    >
      <div className="convert">
        <RadioGroup
          label={t('Convert to Social file')}
          value={mode}
          onChange={setMode}
          options={[
            { value: 'copy', label: t('Copy as a new Social file “{name}”', { name }) },
            { value: 'convert', label: t('Convert this file'), disabled: !inPlace },
          ]}
        />
        <p className="convert-quiet">
          {mode === 'copy'
            ? t('Recommended: the Design file stays as it is. The copy holds the pages below.')
            : t('A version is saved first. The file becomes a Social file and keeps its other pages.')}
          {!inPlace && ` ${t('Branches and files of an organization keep their kind.')}`}
        </p>
        <h3>{tp(total, 'Found · {n} frame', 'Found · {n} frames')}</h3>
        {!found.pages.length && (
          <p className="convert-quiet">{t('No frames of a social format’s size were found.')}</p>
        )}
        {found.pages.map(({ pageId, pageName, brand, rows }) => (
          <section key={pageId} aria-label={pageName}>
            <h4>
              {pageName}
              {brand && <span className="convert-quiet">{t('→ brand: {brand}', { brand: brand.name })}</span>}
            </h4>
            {rows.map((row) => (
              <FormatChoiceRow
                key={row.id}
                row={row}
                choice={choices.get(row.id) ?? UNCHECKED}
                onChange={(choice) => setChanged(new Map(changed).set(row.id, choice))}
              />
            ))}
          </section>
        ))}
        {found.leftOut.length > 0 && (
          <p className="convert-quiet">
            {t('Left out: {pages}', { pages: found.leftOut.map(({ pageName }) => pageName).join(', ') })}
          </p>
        )}
      </div>
    </Dialog>
  )
}

interface RowProps {
  row: ConvertRow
  choice: ConvertChoice
  onChange: (choice: ConvertChoice) => void
}

/**
 * Shows one frame with a checkbox and a format list that express the same choice. Unchecking keeps
 * formatId, so checking the row again restores the earlier format. If there was none, the
 * suggested format is taken, and then the first suitable one.
 */
function FormatChoiceRow({ row, choice, onChange }: RowProps) {
  const t = useT()
  const { name, kind, count, width, height, suggested } = row
  // If no format suits the size, the checkbox is disabled and the list offers only "Skip".
  const formats = findSuitableFormats(width, height)
  // Both controls use this value, so they can't disagree. A choice that is checked but has a
  // formatId of null is shown as skipped.
  const value = (choice.checked && choice.formatId) || NO_FORMAT
  const title =
    kind === 'container' ? t('“{name}” holds {n} designs', { name, n: count }) : t('“{name}”', { name })
  const options: SelectOption<string>[] = [
    { value: NO_FORMAT, label: t('Skip (no format)') },
    ...(formats.length ? (['-'] as const) : []),
    ...formats.map((format) => ({
      value: format.id,
      label: t(format.name),
      hint: `${format.width} × ${format.height}`,
    })),
  ]
  return (
    <div className="convert-row">
      <Checkbox
        hideLabel
        label={title}
        checked={value !== NO_FORMAT}
        disabled={!formats.length}
        onChange={(checked) =>
          onChange(
            checked
              ? { checked, formatId: choice.formatId ?? suggested ?? formats[0]?.id ?? null }
              : { ...choice, checked },
          )
        }
      />
      <span>
        {title}
        {kind === 'container' && <small>{t('the container is unwrapped, order kept')}</small>}
      </span>
      <small>
        {width} × {height}
      </small>
      <Select
        label={t('Format')}
        width={180}
        value={value}
        options={options}
        onChange={(id) =>
          onChange(id === NO_FORMAT ? { ...choice, checked: false } : { checked: true, formatId: id })
        }
      />
    </div>
  )
}
