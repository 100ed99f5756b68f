/*
 * Shows the less common settings of one export entry and reports each edit as a complete new
 * setting. The format decides which rows exist, through its entry in IMAGE_FORMATS, and the
 * content of the layers hides rows for text and strokes that they don't have. The popover keeps no
 * copy of the setting: the caller writes the change and passes the new setting back in.
 */
import { IMAGE_FORMATS } from '../../../../shared/export/image-formats.ts'
import {
  exportFormatOf,
  QUALITY_LEVELS,
  type QualityLevel,
  qualityLevel,
  qualityOfLevel,
} from '../../../../shared/export/setting-labels.ts'
import type { Setting } from '../../../../shared/export/settings.ts'
import { Checkbox, Popover, Select, TextInput, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { FormRow, FormRows } from '../Form.tsx'
import { useExportContentKinds } from './settings.ts'

interface ExportSettingsPopoverProps {
  setting: Setting
  /**
   * Used only to find out whether the layers contain text or strokes that can be masked. The
   * popover doesn't write to them itself.
   */
  refs: readonly string[]
  anchor: Element
  onChange: (setting: Setting) => void
  onClose: () => void
}

/** Popover with all settings of one exported file except its size and format, which are in the panel. */
export function ExportSettingsPopover({
  setting,
  refs,
  anchor,
  onChange,
  onClose,
}: ExportSettingsPopoverProps) {
  const t = useT()
  const ed = useEditor()
  // For an empty list of layers or a very large tree, both kinds are reported as present, so their
  // rows are shown rather than wrongly hidden.
  const content = useExportContentKinds(refs)
  const format = exportFormatOf(setting)
  // A quality of null means that the format has no quality row. The other two flags switch the
  // rows for resampling and for overlapping layers.
  const { quality, isResampled, takesOthers } = IMAGE_FORMATS[format]
  // The fields are laid over the existing setting, so the size, the format and all values without
  // a row here are kept.
  const set = (fields: Setting) => onChange({ ...setting, ...fields })
  // The caller turns the checkbox state into fields, because some are stored the other way round.
  // "Simplify stroke" is checked unless svgForceStrokeMasks is true, so checking it writes false.
  const checkboxRow = (label: string, checked: boolean, fields: (on: boolean) => Setting) => (
    <FormRow>
      <Checkbox tone="panel" label={t(label)} checked={checked} onChange={(on) => set(fields(on))} />
    </FormRow>
  )
  // A field that was never set is shown with its default: the profile of the file, detailed
  // resampling, overlapping layers ignored, text outlined, and no bounding box. The comparisons
  // with true or false are chosen for this, so replacing them with plain truthiness would change
  // what an unset field shows.
  return (
    <Popover
      anchor={anchor}
      placement="left-of-panel"
      width={240}
      title={t('Export')}
      label={t('Export settings')}
      onClose={onClose}
    >
      <FormRows data-labels="long">
        <FormRow label={t('Suffix')}>
          <TextInput
            label={t('Suffix')}
            placeholder={t('None')}
            value={setting.suffix ?? ''}
            onCommit={(suffix) => set({ suffix })}
          />
        </FormRow>
        <FormRow label={t('Color profile')}>
          <Select<string>
            label={t('Color profile')}
            value={setting.colorProfile ?? 'DOCUMENT'}
            options={[
              {
                value: 'DOCUMENT',
                label:
                  ed.engine.colorProfile === 'DISPLAY_P3'
                    ? t('Display P3 (same as file)')
                    : t('sRGB (same as file)'),
              },
              { value: 'SRGB', label: 'sRGB' },
              { value: 'DISPLAY_P3_V4', label: 'Display P3' },
            ]}
            onChange={(profile) => set({ colorProfile: profile as Setting['colorProfile'] })}
          />
        </FormRow>
        {quality !== null && (
          <FormRow label={t('Image quality')}>
            <Select<QualityLevel>
              label={t('Image quality')}
              value={qualityLevel(setting)}
              options={QUALITY_LEVELS.map(({ value, label }) => ({ value, label: t(label) }))}
              onChange={(level) => set({ quality: qualityOfLevel(level) })}
            />
          </FormRow>
        )}
        {isResampled && (
          <FormRow label={t('Image resampling')}>
            <Select<string>
              label={t('Image resampling')}
              value={setting.useBicubicSampler === false ? 'standard' : 'detailed'}
              options={[
                { value: 'detailed', label: t('Detailed') },
                { value: 'standard', label: t('Standard') },
              ]}
              onChange={(choice) => set({ useBicubicSampler: choice !== 'standard' })}
            />
          </FormRow>
        )}
        {takesOthers &&
          checkboxRow('Ignore overlapping layers', setting.contentsOnly !== false, (contentsOnly) => ({
            contentsOnly,
          }))}
        {content.text &&
          checkboxRow('Include bounding box', setting.useAbsoluteBounds === true, (useAbsoluteBounds) => ({
            useAbsoluteBounds,
          }))}
        {format === 'SVG' && (
          <>
            {checkboxRow('Include "id" attribute', setting.svgIDMode === 'ALWAYS', (on) => ({
              svgIDMode: on ? 'ALWAYS' : 'IF_NEEDED',
            }))}
            {content.text &&
              checkboxRow('Outline text', setting.svgOutlineText !== false, (svgOutlineText) => ({
                svgOutlineText,
              }))}
            {content.maskableStroke &&
              checkboxRow('Simplify stroke', setting.svgForceStrokeMasks !== true, (on) => ({
                svgForceStrokeMasks: !on,
              }))}
          </>
        )}
      </FormRows>
    </Popover>
  )
}
