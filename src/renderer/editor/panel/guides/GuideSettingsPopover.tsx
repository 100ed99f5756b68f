/*
 * Edits one layout guide in a popover whose rows follow from the kind and alignment of the guide.
 * The component holds no draft: it reads the values from the guide, and each edit goes to the
 * caller as a whole new guide with a ChangeInfo. Numbers go through BindableField, which adds
 * binding to a variable around the plain numeric input. Changing the kind or a variable is left to
 * the shared layout guide functions.
 */
import { tx } from '../../../../shared/i18n/index.ts'
import {
  type BindableGuideField,
  changeGuideKind,
  guideKind,
  guideVariableId,
  type LayoutGuide,
  type LayoutGuideKind,
  setGuideVariable,
} from '../../../../shared/look/layout-guides.ts'
import { type ChangeInfo, NumericInput, Popover, Select, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { variableValueOnLayer } from '../../variables/binding.ts'
import { ColorField } from '../ColorField.tsx'
import { FormRow, FormRows } from '../Form.tsx'
import { BindableField } from '../variables/BindableField.tsx'
import { GUIDE_KINDS } from './model.ts'

type Change = (guide: LayoutGuide, info: ChangeInfo) => void
/**
 * Menus and variables give a finished value at once. Number and color inputs report their own info
 * with each change.
 */
const PICKED_CHANGE: ChangeInfo = { final: true, source: 'pick' }

interface GuideSettingsProps {
  guide: LayoutGuide
  anchor: Element
  /**
   * The guide replaces the old one as a whole, so callers don't need to merge fields.
   */
  onChange: Change
  onCancel: () => void
  onClose: () => void
}

export function GuideSettingsPopover({ guide, anchor, onChange, onCancel, onClose }: GuideSettingsProps) {
  const t = useT()
  const kind = guideKind(guide)
  const stripes = kind !== 'GRID'
  // An unset alignment counts as stretched, both for the menu and for the choice of rows below.
  const type = guide.type ?? 'STRETCH'
  const stretch = type === 'STRETCH'
  // Defaults come first, so the guide's own channels override them. Without a color, the field
  // shows red with an alpha of 0.1.
  const color = { r: 1, g: 0, b: 0, a: 0.1, ...guide.color }
  // Keeps the fields that aren't being edited. Leaving out the spread would drop, for example, the
  // count when the color changes.
  const set = (fields: LayoutGuide, info: ChangeInfo) => onChange({ ...guide, ...fields }, info)

  // The label stays in English here, since it is translated for the row and again for the input.
  // The precision is 2 except for the count, which passes 0.
  const numberRow = (field: BindableGuideField, label: string, least: number, precision = 2) => (
    <FormRow label={t(label)}>
      <GuideNumberField
        guide={guide}
        field={field}
        label={label}
        least={least}
        precision={precision}
        onChange={onChange}
        onCancel={onCancel}
      />
    </FormRow>
  )
  // For columns aligned left, the rows are count, color, alignment, width, offset and gutter. With
  // "Stretch", the width turns into the text "Auto" and the offset becomes a margin that can't be
  // negative. With "Center", the offset row is gone.
  return (
    <Popover
      anchor={anchor}
      placement="left-of-panel"
      width={240}
      label={t('Layout guide settings')}
      header={
        <div className="form-header">
          <Select<LayoutGuideKind>
            variant="ghost"
            width="hug"
            label={t('Layout guide type')}
            value={kind}
            options={GUIDE_KINDS.map(({ value, label }) => ({ value, label: t(label) }))}
            onChange={(next) => onChange(changeGuideKind(guide, next), PICKED_CHANGE)}
          />
        </div>
      }
      onClose={onClose}
    >
      <FormRows>
        {stripes && numberRow('numSections', 'Count', 1, 0)}
        {!stripes && numberRow('sectionSize', 'Size', 1)}
        <FormRow label={t('Color')}>
          <ColorField
            label={t('Color')}
            color={color}
            onChange={(next, info) => set({ color: next }, info)}
            onCancel={onCancel}
          />
        </FormRow>
        {stripes && (
          <>
            <FormRow label={t('Align')}>
              <Select<string>
                label={t('Align')}
                value={type}
                options={[
                  { value: 'MIN', label: kind === 'ROWS' ? t('Top') : t('Left') },
                  { value: 'CENTER', label: t('Center') },
                  { value: 'MAX', label: kind === 'ROWS' ? t('Bottom') : t('Right') },
                  { value: 'STRETCH', label: tx('guide', 'Stretch') },
                ]}
                onChange={(next) => set({ type: next as LayoutGuide['type'] }, PICKED_CHANGE)}
              />
            </FormRow>
            {stretch ? (
              <FormRow label={kind === 'ROWS' ? t('Height') : t('Width')}>
                <span className="form-value">{t('Auto')}</span>
              </FormRow>
            ) : (
              numberRow('sectionSize', kind === 'ROWS' ? 'Height' : 'Width', 1)
            )}
            {type !== 'CENTER' &&
              numberRow('offset', stretch ? 'Margin' : 'Offset', stretch ? 0 : Number.NEGATIVE_INFINITY)}
            {numberRow('gutterSize', 'Gutter', 0)}
          </>
        )}
      </FormRows>
    </Popover>
  )
}

interface NumberProps {
  guide: LayoutGuide
  field: BindableGuideField
  /** In English. It is translated when shown. */
  label: string
  /**
   * Smallest number that the input accepts: 1 for counts and sizes, 0 for gutters and margins, and
   * no limit for other offsets.
   */
  least: number
  precision: number
  onChange: Change
  onCancel: () => void
}

function GuideNumberField({ guide, field, label, least, precision, onChange, onCancel }: NumberProps) {
  const t = useT()
  const ed = useEditor()
  // Binding stores the variable's ID and its present value in one change. An empty ID removes the
  // binding, and then no value is looked up. The input falls back to 5 for an unset count and to 0
  // for other fields, and limits the count to 1000.
  return (
    <BindableField
      target={field}
      label={label}
      bound={guideVariableId(guide, field)}
      types={['FLOAT']}
      onBind={(id) =>
        onChange(
          setGuideVariable(guide, field, id, id ? variableValueOnLayer(ed, id) : undefined),
          PICKED_CHANGE,
        )
      }
    >
      <NumericInput
        label={t(label)}
        scrubHandle="previous"
        min={least}
        max={field === 'numSections' ? 1000 : undefined}
        precision={precision}
        value={guide[field] ?? (field === 'numSections' ? 5 : 0)}
        onChange={(next, info) => onChange({ ...guide, [field]: next }, info)}
        onCancel={onCancel}
      />
    </BindableField>
  )
}
