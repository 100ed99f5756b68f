/*
 * Shows the axes of a variable font, each with a number field and a slider that change the
 * selected text. `FontAxesTab` sorts the axes and keeps the additional ones behind a button. Each
 * `AxisRow` reads its value from the text summary and falls back to `defaultAxisValue` if the text
 * sets none. Changes go back through functions that receive the formatting of each text run, so
 * runs with different settings keep what the edit doesn't touch.
 */
import { useState } from 'react'
import type { FontInfo, NodeRecord } from '../../../../../engine/index.ts'
import { type ChangeInfo, isMixed, type Mixed } from '../../../../shared/design/interaction.ts'
import { normalizeStyleName, parseStyleName } from '../../../../shared/fonts/match.ts'
import { Checkbox, Icon, NumericInput, Slider, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { FormRows } from '../Form.tsx'
import { cancelScrub } from '../handlers.ts'
import { idsOf } from '../mixed.ts'
import {
  AXIS_LABELS,
  type Axis,
  axisSliderMarks,
  axisStepSizes,
  compareAxes,
  withAxisValue,
} from './font-axes.ts'
import { type CharacterFormatting, createNumberHandlersPerRun, editSelectedTextRuns } from './text-runs.ts'
import { axisTagNumber, summaryValue, type TextSummary } from './text-summary.ts'

interface AxisProps {
  nodes: readonly NodeRecord[]
  summary: TextSummary | null
  info: FontInfo | null
}

export function FontAxesTab({
  nodes,
  summary,
  info,
  axes,
  more: parametricAxes,
}: AxisProps & { axes: readonly Axis[]; more: readonly Axis[] }) {
  const t = useT()
  const [open, setOpen] = useState(false)
  // `toSorted` returns a copy, so the arrays from the props keep their order.
  const rows = (list: readonly Axis[]) =>
    list
      .toSorted(compareAxes)
      .map((axis) => <AxisRow key={axis.tag} nodes={nodes} summary={summary} info={info} axis={axis} />)
  return (
    <FormRows>
      {rows(axes)}
      {parametricAxes.length > 0 && (
        <button type="button" className="axes-more" aria-expanded={open} onClick={() => setOpen(!open)}>
          <Icon name={open ? '16.chevron.down' : '16.chevron.right'} />
          {t('Additional axes')}
        </button>
      )}
      {open && rows(parametricAxes)}
    </FormRows>
  )
}

/**
 * Returns the value that a variable font's axis has if the text doesn't set one. For the optical size this is the font
 * size, for other axes the value of the named style or the font's default.
 */
function defaultAxisValue(
  axis: Axis,
  fontInfo: FontInfo | null,
  fontSize: number,
  styleName: string,
): number {
  // The size is limited to the axis's range: on an axis from 8 to 144, text of size 200 gets 144.
  if (axis.tag === 'opsz') return Math.min(axis.max, Math.max(axis.min, fontSize))
  // Both names are normalized, so that differences in spelling which `normalizeStyleName` removes
  // don't prevent a match.
  const named = fontInfo?.instances.find(
    ({ name }) => normalizeStyleName(String(name)) === normalizeStyleName(styleName),
  )
  // A named style lists its values in the order of the font's axes, so the axis's index finds its
  // value. If the axis or the font info is missing, the index is -1, which finds no value and
  // leads to the fallback below.
  const at = fontInfo?.axes.findIndex(({ tag }) => tag === axis.tag) ?? -1
  const value = (named?.values as number[] | undefined)?.[at]
  if (typeof value === 'number') return value
  // Without a matching named style, the weight is still read from the style's name. Other axes use
  // the font's default.
  return axis.tag === 'wght' && styleName ? parseStyleName(styleName).weight : axis.default
}

function AxisRow({ nodes, summary, info, axis }: AxisProps & { axis: Axis }) {
  const t = useT()
  const ed = useEditor()
  const onCancel = () => cancelScrub(ed)
  const { tag, min, max } = axis
  // Reads a summary value where a single one is needed, and replaces a mixed value by `otherwise`.
  const known = <Value,>(key: string, otherwise: Value): Value => {
    const value = summaryValue(summary, key, otherwise)
    return isMixed(value) ? otherwise : value
  }
  const usual = defaultAxisValue(axis, info, known('fontSize', axis.default), known('fontStyle', ''))
  const label = AXIS_LABELS[tag] ?? (axis.name || tag)
  const name = t(label)
  // Stays mixed if the texts differ, which the number field receives as it is. The slider and its
  // marks need a number and use `shown` instead.
  const value: number | Mixed = summaryValue(summary, `axis:${tag}`, usual)
  const shown = isMixed(value) ? usual : value
  const { step, big } = axisStepSizes(axis)
  const optical = tag === 'opsz'
  const detached: boolean | Mixed = summaryValue(summary, 'detachOpticalSizeFromFontSize', false)
  // A mixed setting counts as not automatic, so the checkbox is checked only if no selected text
  // is detached.
  const automatic = detached === false
  const refs = idsOf(nodes)
  // set only this axis, so that each text keeps its values of the other axes
  const withValue = ({ fontVariations = [] }: CharacterFormatting, next: number) => ({
    fontVariations: withAxisValue(fontVariations, axis, Math.min(max, Math.max(min, next))),
    ...(optical && { detachOpticalSizeFromFontSize: true }),
  })
  // The value is limited to the axis's range in `withValue`, so callers may pass numbers beyond
  // it.
  const set = (next: number, info: ChangeInfo) =>
    void editSelectedTextRuns(ed, label, info, refs, (letters) => withValue(letters, next))
  // Finds the value that a single run has now: the one it sets itself, or else the default for its
  // own font size and style. The handlers can thus start from each run's value, even if the
  // selection is mixed.
  const own = ({ fontVariations, fontName, fontSize = axis.default }: CharacterFormatting) =>
    fontVariations?.find(({ axisTag }) => axisTag === axisTagNumber(tag))?.value ??
    defaultAxisValue(axis, info, fontSize, fontName?.style ?? '')
  // Avoids a division by zero for the marks if the axis has equal limits.
  const span = max - min || 1
  return (
    <div className="axis-row" data-axis={tag}>
      <span>{name}</span>
      <NumericInput
        label={t('{name} value', { name })}
        value={value}
        min={min}
        max={max}
        step={1}
        bigStep={10}
        onChange={set}
        {...createNumberHandlersPerRun(ed, label, refs, own, (next, letters) => withValue(letters, next))}
        onCancel={onCancel}
      />
      <div
        className="axis-track"
        onKeyDownCapture={(event) => {
          // Undefined for other keys, which then reach the slider as usual.
          const way = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 }[event.key]
          if (!way || !event.shiftKey) return
          event.preventDefault()
          event.stopPropagation()
          // Handled in the capture phase, so the slider doesn't also react to the key. With a big
          // step of 100, going right from 850 on an axis that ends at 900 asks for 950, and
          // `withValue` makes it 900.
          set(shown + way * big, { final: true, source: 'step' })
        }}
      >
        {axisSliderMarks(axis).map((stop) => (
          <i
            key={stop}
            data-on={stop === shown ? '' : undefined}
            style={{ insetInlineStart: `calc(${((stop - min) / span) * 100}% - 2px)` }}
          />
        ))}
        <Slider
          label={name}
          value={shown}
          min={min}
          max={max}
          step={step}
          onChange={set}
          onCancel={onCancel}
        />
      </div>
      {optical && (
        <Checkbox
          label={t('Set optical size automatically')}
          checked={automatic}
          onChange={(on) =>
            editSelectedTextRuns(ed, 'Optical size', { final: true }, refs, ({ fontVariations = [] }) => ({
              detachOpticalSizeFromFontSize: !on,
              fontVariations: withAxisValue(fontVariations, axis, on ? null : shown),
            }))
          }
        />
      )}
    </div>
  )
}
