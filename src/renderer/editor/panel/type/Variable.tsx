import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { type ChangeInfo, isMixed, type Mixed } from '../../../../shared/design/interaction.ts'
import { Checkbox, Icon, NumericInput, Slider, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { FormRows } from '../Form.tsx'
import { AXIS_LABELS, type Axis, axisOrder, axisSteps, axisStops, type Variations, withAxis } from './axes.ts'
import { type TextSummary, useWrite, valueOf } from './summary.ts'

interface AxisProps {
  nodes: readonly NodeRecord[]
  summary: TextSummary | null
}

export function Variable({
  nodes,
  summary,
  axes,
  more,
}: AxisProps & { axes: readonly Axis[]; more: readonly Axis[] }) {
  const t = useT()
  const [open, setOpen] = useState(false)
  const rows = (list: readonly Axis[]) =>
    list.toSorted(axisOrder).map((axis) => <AxisRow key={axis.tag} {...{ nodes, summary, axis }} />)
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

export function AxisRow({ nodes, summary, axis }: AxisProps & { axis: Axis }) {
  const t = useT()
  const ed = useEditor()
  const write = useWrite(nodes)
  const { tag, min, max, default: usual } = axis
  const label = AXIS_LABELS[tag] ?? (axis.name || tag)
  const name = t(label)
  const value: number | Mixed = valueOf(summary, `axis:${tag}`, usual)
  const shown = isMixed(value) ? usual : value
  const { step, big } = axisSteps(axis)
  const optical = tag === 'opsz'
  const detached: boolean | Mixed = valueOf(summary, 'detachOpticalSizeFromFontSize', false)
  const automatic = detached === false
  const found: Variations | Mixed = valueOf(summary, 'fontVariations', NONE)
  const variations = isMixed(found) ? NONE : found
  const set = (next: number, info: ChangeInfo) =>
    write(
      {
        fontVariations: withAxis(variations, axis, Math.min(max, Math.max(min, next))),
        ...(optical && automatic && { detachOpticalSizeFromFontSize: true }),
      },
      label,
      info,
    )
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
          const way = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 }[event.key]
          if (!way || !event.shiftKey) return
          event.preventDefault()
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
