/*
 * Lets the user put together a list of export settings for one layer and export them all with one
 * button. The list is local state that starts with the layer's own settings, and each change
 * replaces it with a new array. The button passes the current list to the exporter, and the hint
 * below it shows the file names that the same list leads to.
 */
import { useState } from 'react'
import { layerTypeLabel } from '../../../../../shared/dev/box.ts'
import type { InspectInput } from '../../../../../shared/dev/inspection.ts'
import { IMAGE_FORMAT_NAMES } from '../../../../../shared/export/image-formats.ts'
import {
  exportFileName,
  exportFormatLabel,
  exportFormatOf,
  exportSizeText,
  hasSelectableSize,
} from '../../../../../shared/export/setting-labels.ts'
import {
  nextExportSetting,
  parseExportSize,
  type Setting,
  scaleSuffix,
  withExportFormat,
} from '../../../../../shared/export/settings.ts'
import { Button, IconButton, PanelSection, Select, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { exportItems } from '../../../export/run.ts'
import { staticExportSettings } from '../../../panel/export/settings.ts'

const SCALES = ['0.5x', '0.75x', '1x', '1.5x', '2x', '3x', '4x', '512w', '512h']

/**
 * Applies a size chosen in the menu. A text that can't be parsed as a size leaves the setting as
 * it was.
 */
const withScale = (setting: Setting, text: string): Setting => {
  const constraint = parseExportSize(text)
  if (!constraint) return setting
  // A constraint that isn't a scale clears the suffix. Otherwise the suffix of an earlier scale
  // would stay on the setting after the user switches to a fixed size.
  const suffix = constraint.type === 'CONTENT_SCALE' ? scaleSuffix(constraint.value) : ''
  return { ...setting, constraint, suffix }
}

/**
 * Exports the layer with settings that the developer chooses here. The export settings in the document stay unchanged.
 */
export function ExportSection({ input: { node } }: { input: InspectInput }) {
  const t = useT()
  const ed = useEditor()
  // Runs only when the component is mounted. The parent uses the layer's ID as the key, so another
  // layer starts with its own settings again. There is at least one row: a layer without settings
  // gets a default one, and the remove button is only shown if there are several.
  const [rows, setRows] = useState<readonly Setting[]>(() => {
    const own = staticExportSettings(node as Parameters<typeof staticExportSettings>[0])
    return own.length ? own : [nextExportSetting([])]
  })
  const [busy, setBusy] = useState(false)
  const name = node.name || t(layerTypeLabel(node))
  const run = () => {
    setBusy(true)
    // All rows go into one export of the same layer. `finally` also ends the loading state if the
    // export fails, so the button can be used again.
    void exportItems(ed, [{ ref: node.guid!, name, settings: rows }]).finally(() => setBusy(false))
  }
  return (
    <PanelSection
      title={t('Export')}
      actions={
        <IconButton
          icon="24.plus.small"
          label={t('Add export settings')}
          onClick={() => setRows([...rows, nextExportSetting(rows)])}
        />
      }
    >
      {rows.map((row, i) => {
        // A format without a selectable size shows "1x" in a disabled menu. A size that isn't in
        // `SCALES`, for example from the document, is added as the last option so that the menu
        // can show it, and the `Set` removes it if it's already there.
        const size = hasSelectableSize(row) ? exportSizeText(row) : '1x'
        const change = (next: Setting) => setRows(rows.with(i, next))
        return (
          <div key={i} className="dev-export">
            <Select
              label={t('Scale')}
              value={size}
              disabled={!hasSelectableSize(row)}
              options={[...new Set([...SCALES, size])].map((value) => ({ value, label: value }))}
              onChange={(text) => change(withScale(row, text))}
            />
            <Select
              label={t('Format')}
              value={exportFormatOf(row)}
              options={IMAGE_FORMAT_NAMES.map((value) => ({ value, label: exportFormatLabel(value) }))}
              onChange={(format) => change(withExportFormat(row, format))}
            />
            {rows.length > 1 && (
              <IconButton
                icon="24.minus.small"
                label={t('Remove export settings')}
                onClick={() => setRows(rows.toSpliced(i, 1))}
              />
            )}
          </div>
        )
      })}
      <Button fullWidth loading={busy} onClick={run}>
        <span className="export-name">{t('Export {name}', { name })}</span>
      </Button>
      <p className="dev-hint">{rows.map((row) => exportFileName(name, row)).join(', ')}</p>
    </PanelSection>
  )
}
