/*
 * Shows one labelled row whose number field edits a setting on all given layers, and in draw mode
 * puts a slider beside the field. Both controls take their value, minimum, step, change and cancel
 * handlers from the same `shared` object, so they can't drift apart. Reading goes through `read`
 * on each layer, and writing goes through `write` inside an edit opened with `undoLabel`.
 */
import type { ReactNode } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { type Mixed, NumericInput, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { DrawSlider, type SliderSpec } from '../effects/DrawSlider.tsx'
import { FormRow } from '../Form.tsx'
import { perLayer } from '../handlers.ts'
import { mixedNumber, refsOf } from '../mixed.ts'

const useDrawMode = (): boolean => useUi((ui) => ui.mode === 'draw')

const FieldWithSlider = ({ field, slider }: { field: ReactNode; slider: SliderSpec | null }) =>
  slider ? (
    <span className="field-slider">
      {field}
      <DrawSlider spec={slider} />
    </span>
  ) : (
    field
  )

interface SettingRowProps {
  nodes: readonly NodeRecord[]
  /** English. */
  label: string
  undoLabel: string
  unit?: string
  step: number
  /**
   * The maximum may be infinite. The field then gets no `max`, but the slider ends at this value
   * unless `sliderMax` is given.
   */
  range: readonly [min: number, max: number]
  /** Where the slider ends, when the range goes on. */
  sliderMax?: number
  read: (node: NodeRecord) => number
  /** Runs inside an open edit, and holds the value to its range. */
  write: (refs: readonly string[], value: number) => void
}

/** One number of a dynamic or scattered stroke; the draw mode adds a slider. */
export function SettingRow(props: SettingRowProps) {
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
  const draw = useDrawMode()
  const refs = refsOf(nodes)
  // The field spreads these handlers before `shared`, so `onChange` comes from `shared` and the
  // other handlers stay per layer.
  const each = perLayer(ed, undoLabel, refs, read, (node, next) => void write([node.guid], next))
  const shared: Omit<SliderSpec, 'label' | 'max'> & { value: number | Mixed | null } = {
    min,
    step,
    value: mixedNumber(nodes.map(read), 0.0001),
    // One edit writes the same number to all layers.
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
            // the popover keeps the keys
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
