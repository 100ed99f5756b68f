import type { ReactNode } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { type Mixed, NumericInput, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { FieldSlider, type SliderSpec } from '../effects/FieldSlider.tsx'
import { FormRow } from '../Form.tsx'
import { createNumberFieldHandlers } from '../handlers.ts'
import { idsOf, mixedNumber } from '../mixed.ts'

const useIsDrawMode = (): boolean => useUi((ui) => ui.mode === 'draw')

const FieldWithSlider = ({ field, slider }: { field: ReactNode; slider: SliderSpec | null }) =>
  slider ? (
    <span className="field-slider">
      {field}
      <FieldSlider spec={slider} />
    </span>
  ) : (
    field
  )

interface SettingRowProps {
  nodes: readonly NodeRecord[]
  /** In English. It is translated when shown. */
  label: string
  undoLabel: string
  unit?: string
  step: number
  range: readonly [min: number, max: number]
  /** Largest value that the slider offers. The number field accepts the whole `range`. */
  sliderMax?: number
  read: (node: NodeRecord) => number
  /** Writes the value and limits it to the range. It is called inside an open edit. */
  write: (refs: readonly string[], value: number) => void
}

/** Number field for a setting of dynamic strokes or scatter brushes. In draw mode it also has a slider. */
export function StrokeNumberRow(props: SettingRowProps) {
  const {
    nodes,
    label,
    undoLabel,
    unit,
    step,
    range: [min, max],
    sliderMax = max,
    read,
    write,
  } = props
  const t = useT()
  const ed = useEditor()
  const draw = useIsDrawMode()
  const refs = idsOf(nodes)
  const each = createNumberFieldHandlers(
    ed,
    undoLabel,
    refs,
    read,
    (node, next) => void write([node.guid], next),
  )
  const shared: Omit<SliderSpec, 'label' | 'max'> & { value: number | Mixed | null } = {
    min,
    step,
    value: mixedNumber(nodes.map(read), 0.0001),
    onChange: (next, info) => void ed.edit(undoLabel, info, () => write(refs, next)),
    onCancel: each.onCancel,
  }
  return (
    <FormRow label={t(label)}>
      <FieldWithSlider
        field={
          <NumericInput
            {...each}
            {...shared}
            // stay in the popover instead of moving the focus to the canvas
            onExit={undefined}
            label={t(label)}
            scrubHandle="previous"
            max={Number.isFinite(max) ? max : undefined}
            unit={unit}
            bigStep={step * 10}
          />
        }
        slider={draw ? { ...shared, label, max: sliderMax } : null}
      />
    </FormRow>
  )
}
