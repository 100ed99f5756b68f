/*
 * Edits one layout guide in a popover, where a number can be typed or taken from a variable. The
 * kind and alignment of the guide decide which rows are shown and what they are called. Each edit
 * builds a new guide from the current one and passes it to the caller together with a ChangeInfo,
 * and cancelling a color or number edit is passed on as well. A number field shows either a pill
 * for its variable or an input with a button for choosing one, and both ways of choosing store the
 * variable with its resolved value.
 */
import { useState } from 'react'
import {
  type ChangeInfo,
  IconButton,
  NumericInput,
  Popover,
  SegmentedControl,
  Select,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { resolveAt } from '../../variables/binding.ts'
import { ColorField } from '../ColorField.tsx'
import { FormRow, FormRows } from '../Form.tsx'
import { BoundPill } from '../variables/pills.tsx'
import { VariablePicker } from '../variables/VariablePicker.tsx'
import {
  GUIDE_KINDS,
  type Guide,
  type GuideKind,
  type GuideNumber,
  guideKind,
  guideVariable,
  withGuideKind,
  withGuideVariable,
} from './model.ts'

type Change = (guide: Guide, info: ChangeInfo) => void
/**
 * For choices that are complete with one click, such as a menu entry or a variable. The color and
 * number inputs pass their own info instead.
 */
const PICK: ChangeInfo = { final: true, source: 'pick' }

interface GuideVariableProps {
  grid: Guide
  field: GuideNumber
  /**
   * Gets the whole guide without a ChangeInfo. The caller adds that.
   */
  onChange: (guide: Guide) => void
}

/** Lets a variable decide one number of a guide. */
export function GuideVariableButton({ grid, field, onChange }: GuideVariableProps) {
  const t = useT()
  const ed = useEditor()
  // Both the place of the picker and whether it is open: null means closed, and a second click on
  // the button sets it back to null.
  const [anchor, setAnchor] = useState<Element | null>(null)
  // The variable is stored along with the value that it resolves to at this moment, so the guide
  // also has a number for the field. The button is left out of the tab order.
  return (
    <>
      <IconButton
        icon="24.variable.small"
        className="variable-apply"
        label={t('Apply variable')}
        aria-expanded={anchor !== null}
        tabIndex={-1}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      />
      {anchor && (
        <VariablePicker
          anchor={anchor}
          types={['FLOAT']}
          current={guideVariable(grid, field)}
          onPick={({ id }) => onChange(withGuideVariable(grid, field, id, resolveAt(ed, id)))}
          onClose={() => setAnchor(null)}
        />
      )}
    </>
  )
}

interface GuideSettingsProps {
  guide: Guide
  anchor: Element
  onChange: Change
  onCancel: () => void
  onClose: () => void
}

/** Everything about one layout guide. */
export function GuideSettings({ guide, anchor, onChange, onCancel, onClose }: GuideSettingsProps) {
  const t = useT()
  const kind = guideKind(guide)
  // Rows and columns have a count, an alignment and a gutter. A grid has just a size and a color.
  const stripes = kind !== 'GRID'
  const type = guide.type ?? 'STRETCH'
  // Stretched stripes get their size from the frame, so "Auto" replaces the size input. Their
  // offset is a margin of at least 0, while stripes aligned to one side may have a negative
  // offset. Centered stripes have no offset row.
  const stretch = type === 'STRETCH'
  // The guide's own color is spread last, so it wins. A guide without one is shown in red at 10%
  // opacity.
  const color = { r: 1, g: 0, b: 0, a: 0.1, ...guide.color }
  const set = (fields: Guide, info: ChangeInfo) => onChange({ ...guide, ...fields }, info)

  // Builds the row for one number. For example, the count is called with 1 and 0: at least one
  // stripe, and a precision of 0 instead of the usual 2.
  const number = (field: GuideNumber, label: string, least: number, precision = 2, shown?: string) => (
    <FormRow label={t(label)}>
      <GuideNumberField {...{ guide, field, label, least, precision, shown, onChange, onCancel }} />
    </FormRow>
  )
  return (
    <Popover
      anchor={anchor}
      placement="left-of-panel"
      width={240}
      label={t('Layout guide settings')}
      header={
        <div className="form-header">
          <Select<GuideKind>
            variant="ghost"
            width="hug"
            label={t('Layout guide type')}
            value={kind}
            options={GUIDE_KINDS.map(({ value, label }) => ({ value, label: t(label) }))}
            onChange={(next) => onChange(withGuideKind(guide, next), PICK)}
          />
        </div>
      }
      onClose={onClose}
    >
      <FormRows>
        {stripes && number('numSections', 'Count', 1, 0)}
        {!stripes && number('sectionSize', 'Size', 1)}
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
              <SegmentedControl
                fullWidth
                label={t('Align')}
                value={type}
                options={[
                  { value: 'MIN', label: kind === 'ROWS' ? t('Top') : t('Left') },
                  { value: 'CENTER', label: t('Mid') },
                  { value: 'MAX', label: kind === 'ROWS' ? t('Bottom') : t('Right') },
                  { value: 'STRETCH', label: t('Fill') },
                ]}
                onChange={(next) => set({ type: next as Guide['type'] }, PICK)}
              />
            </FormRow>
            {stretch ? (
              <FormRow label={kind === 'ROWS' ? t('Height') : t('Width')}>
                <span className="form-label">{t('Auto')}</span>
              </FormRow>
            ) : (
              number('sectionSize', kind === 'ROWS' ? 'Height' : 'Width', 1)
            )}
            {type !== 'CENTER' &&
              number('offset', stretch ? 'Margin' : 'Offset', stretch ? 0 : Number.NEGATIVE_INFINITY)}
            {number('gutterSize', 'Gutter', 0)}
          </>
        )}
      </FormRows>
    </Popover>
  )
}

interface NumberProps {
  guide: Guide
  field: GuideNumber
  /** English. */
  label: string
  /**
   * Lower limit of the input. Negative infinity means that there is none.
   */
  least: number
  precision: number
  onChange: Change
  onCancel: () => void
}

function GuideNumberField({ guide, field, label, least, precision, onChange, onCancel }: NumberProps) {
  const t = useT()
  const ed = useEditor()
  // Used by the picker that the pill opens. GuideVariableButton has its own state for the picker
  // of an unbound field.
  const [anchor, setAnchor] = useState<Element | null>(null)
  // With a variable, the field shows the pill and no input, so a number can't be typed over the
  // binding. It has to be detached first.
  const bound = guideVariable(guide, field)
  // A guide without the field shows 5 for the count and 0 for other numbers. This is only what is
  // shown: nothing is written until the user changes it.
  const value = guide[field] ?? (field === 'numSections' ? 5 : 0)
  // Detaching passes null as the variable. Picking another one replaces the binding in a single
  // change, without detaching first.
  return (
    <span className="variable-field">
      {bound ? (
        <BoundPill
          id={bound}
          label={label}
          showValue
          value={String(value)}
          onOpen={setAnchor}
          onDetach={() => onChange(withGuideVariable(guide, field, null), PICK)}
        />
      ) : (
        <>
          <NumericInput
            label={t(label)}
            min={least}
            max={field === 'numSections' ? 1000 : undefined}
            precision={precision}
            value={value}
            onChange={(next, info) => onChange({ ...guide, [field]: next }, info)}
            onCancel={onCancel}
          />
          <GuideVariableButton grid={guide} field={field} onChange={(next) => onChange(next, PICK)} />
        </>
      )}
      {anchor && (
        <VariablePicker
          anchor={anchor}
          types={['FLOAT']}
          current={bound}
          onPick={({ id }) => onChange(withGuideVariable(guide, field, id, resolveAt(ed, id)), PICK)}
          onClose={() => setAnchor(null)}
        />
      )}
    </span>
  )
}
