/*
 * Draws a row of controls per font axis, with a second group of axes that stays hidden until a
 * button opens it. A row takes its value from the summary of the selected texts and falls back to
 * what the font, style and size imply. The number field, the slider and the Shift+arrow keys share
 * one setter, which limits the value to the axis and writes the changed list of variations to the
 * nodes. The optical size row has a checkbox too, which hands the value back to the font size.
 */
import { useState } from 'react'
import type { FontInfo, NodeRecord } from '../../../../../engine/index.ts'
import { type ChangeInfo, isMixed, type Mixed } from '../../../../shared/design/interaction.ts'
import { styleKey, styleWeight } from '../../../../shared/fonts/match.ts'
import { Checkbox, Icon, NumericInput, Slider, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { FormRows } from '../Form.tsx'
import { AXIS_LABELS, type Axis, axisOrder, axisSteps, axisStops, type Variations, withAxis } from './axes.ts'
import { type TextSummary, useWrite, valueOf } from './summary.ts'

interface AxisProps {
  nodes: readonly NodeRecord[]
  summary: TextSummary | null
  info: FontInfo | null
}

export function Variable({
  nodes,
  summary,
  info,
  axes,
  more,
}: AxisProps & { axes: readonly Axis[]; more: readonly Axis[] }) {
  const t = useT()
  const [open, setOpen] = useState(false)
  // Sorts a copy, because the lists are read-only props that belong to the caller.
  const rows = (list: readonly Axis[]) =>
    list.toSorted(axisOrder).map((axis) => <AxisRow key={axis.tag} {...{ nodes, summary, info, axis }} />)
  return (
    <FormRows>
      {rows(axes)}
      {more.length > 0 && (
        <button type="button" className="axes-more" aria-expanded={open} onClick={() => setOpen(!open)}>
          <Icon name={open ? '16.chevron.down' : '16.chevron.right'} />
          {t('Additional axes')}
        </button>
      )}
      {open && rows(more)}
    </FormRows>
  )
}

const NONE: Variations = []

/** What an axis is worth while no text says otherwise: the named style's value, and the size for its own axis. */
function restingValue(axis: Axis, info: FontInfo | null, summary: TextSummary | null): number {
  // Without a summarized size, the axis default stands in. The size is limited to the axis: on one
  // from 8 to 144, a size of 200 gives 144.
  const size = valueOf<number>(summary, 'fontSize', axis.default)
  if (axis.tag === 'opsz' && !isMixed(size)) return Math.min(axis.max, Math.max(axis.min, size))
  const style = valueOf<string>(summary, 'fontStyle', '')
  const named = info?.instances.find(
    ({ name }) => !isMixed(style) && styleKey(String(name)) === styleKey(style),
  )
  // The values of a named style are read by the position of the axis in the font's list. Without
  // font info or a matching axis this is -1, which finds no value, so the fallback below applies.
  const at = info?.axes.findIndex(({ tag }) => tag === axis.tag) ?? -1
  const value = (named?.values as number[] | undefined)?.[at]
  if (typeof value === 'number') return value
  // Only the weight can be derived from the style's name. An empty or mixed style gives the axis
  // default.
  return axis.tag === 'wght' && !isMixed(style) && style ? styleWeight(style).weight : axis.default
}

export function AxisRow({ nodes, summary, info, axis }: AxisProps & { axis: Axis }) {
  const t = useT()
  const ed = useEditor()
  const write = useWrite(nodes)
  const { tag, min, max } = axis
  const usual = restingValue(axis, info, summary)
  const label = AXIS_LABELS[tag] ?? (axis.name || tag)
  const name = t(label)
  const value: number | Mixed = valueOf(summary, `axis:${tag}`, usual)
  // The slider needs one number, so texts with different values put it at the resting value. The
  // number field still gets the mixed value.
  const shown = isMixed(value) ? usual : value
  const { step, big } = axisSteps(axis)
  const optical = tag === 'opsz'
  const detached: boolean | Mixed = valueOf(summary, 'detachOpticalSizeFromFontSize', false)
  // Mixed is not false, so the checkbox is unchecked when the texts differ.
  const automatic = detached === false
  const found: Variations | Mixed = valueOf(summary, 'fontVariations', NONE)
  const variations = isMixed(found) ? NONE : found
  // Detaching the optical size goes into the same write as its new value, so both form one change.
  const set = (next: number, info: ChangeInfo) =>
    write(
      {
        fontVariations: withAxis(variations, axis, Math.min(max, Math.max(min, next))),
        ...(optical && automatic && { detachOpticalSizeFromFontSize: true }),
      },
      label,
      info,
    )
  // An axis whose ends are equal would otherwise divide by zero when the marks are placed.
  const span = max - min || 1
  return (
    <div className="axis-row" data-axis={tag}>
      <span>{name}</span>
      <NumericInput
        label={t('{name} value', { name })}
        value={value}
        {...{ min, max }}
        step={1}
        bigStep={10}
        onChange={set}
        onCancel={() => ed.cancelEdit()}
      />
      <div
        className="axis-track"
        onKeyDownCapture={(event) => {
          // Other keys give undefined and pass through, as do arrows without Shift, so the slider
          // still receives them.
          const way = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 }[event.key]
          if (!way || !event.shiftKey) return
          event.preventDefault()
          // This runs in the capture phase, so stopping the event here keeps the slider from also
          // moving by its own step.
          event.stopPropagation()
          set(shown + way * big, { final: true, source: 'step' })
        }}
      >
        {axisStops(axis).map((stop) => (
          <i
            key={stop}
            data-on={stop === shown ? '' : undefined}
            style={{ insetInlineStart: `calc(${((stop - min) / span) * 100}% - 2px)` }}
          />
        ))}
        <Slider
          label={name}
          value={shown}
          {...{ min, max, step }}
          onChange={set}
          onCancel={() => ed.cancelEdit()}
        />
      </div>
      {optical && (
        <Checkbox
          label={t('Set optical size automatically')}
          checked={automatic}
          onChange={(on) =>
            write(
              {
                detachOpticalSizeFromFontSize: !on,
                fontVariations: withAxis(variations, axis, on ? null : shown),
              },
              'Optical size',
            )
          }
        />
      )}
    </div>
  )
}
