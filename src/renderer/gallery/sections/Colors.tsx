/*
 * Shows colour controls from the simplest to the richest: swatches, fill fields, pickers drawn in
 * place, and the live field that opens its picker on demand. The fill fields share one hex value
 * and one opacity, while the solid and the gradient picker each have their own paint. Changes of
 * the solid picker are also written to a log, which is printed in an output element.
 */
import { useState } from 'react'
import { hexToRgba } from '../../../shared/design/color.ts'
import { MIXED } from '../../../shared/design/interaction.ts'
import type { PickerPaint } from '../../../shared/design/paint.ts'
import { ColorInput, ColorPicker, Swatch, useT } from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'
import { LiveColorPicker } from './InteractiveSamples.tsx'

/**
 * Turns a null from hexToRgba into undefined, so that the result fits optional colour properties
 * such as the one in BLUE.
 */
const color = (hex: string) => hexToRgba(hex) ?? undefined
const BLUE: PickerPaint = { type: 'SOLID', color: color('#4f8ff7'), opacity: 0.8 }
/**
 * Channels, alpha and positions are fractions from 0 to 1, and the stops are listed in rising
 * position. The last stop has alpha 0.4, so the sample also covers a gradient that ends partly
 * transparent.
 */
const GRADIENT: PickerPaint = {
  type: 'GRADIENT_LINEAR',
  opacity: 1,
  interpolationColorSpace: 'OKLCH',
  interpolationHueMethod: 'SHORTER',
  stops: [
    { color: { r: 0.05, g: 0.6, b: 1, a: 1 }, position: 0 },
    { color: { r: 1, g: 0.14, b: 0.74, a: 1 }, position: 0.6 },
    { color: { r: 1, g: 0.8, b: 0.16, a: 0.4 }, position: 1 },
  ],
}
/**
 * The list mixes hex strings with one rgba() string, so whatever takes it must accept both
 * notations. The first three entries double as the Brand swatch set, so reordering the list
 * changes that set.
 */
const PAGE = [
  '#0d99ff',
  '#f24822',
  '#14ae5c',
  '#9747ff',
  '#ffcd29',
  'rgba(0, 0, 0, 0.4)',
  '#ffffff',
  '#2c2c2c',
]

export function ColorSamples() {
  const t = useT()
  const [hex, setHex] = useState('#0d99ff')
  const [opacity, setOpacity] = useState(100)
  // Starts from BLUE, whose annotation makes the state a PickerPaint. A narrower inferred type
  // would refuse the paints of other types that the picker can hand back.
  const [paint, setPaint] = useState(BLUE)
  const [gradient, setGradient] = useState(GRADIENT)
  const [log, setLog] = useState<string[]>([])
  const swatches = {
    documentColors: PAGE,
    swatchSets: [{ id: 'brand', label: 'Brand', colors: PAGE.slice(0, 3) }],
  }
  // Spread into each fill field. Order matters in the mixed sample: opacity={MIXED} stands after
  // the spread and so wins over the shared number; placed before it, the field would show 100.
  const field = { onOpacity: setOpacity, opacity }
  return (
    <>
      <SampleRow title="swatch">
        <Swatch color="#0d99ff" />
        <Swatch color="#0d99ff" opacity={40} />
        <Swatch color="#0d99ff" shape="round" size={24} />
        <Swatch color="linear-gradient(90deg, #0d99ff, #ff24bd)" size={24} />
        <Swatch color="#000000" mixed />
      </SampleRow>
      <SampleRow title="field">
        <div
          style={{ display: 'grid', width: '100%', gridTemplateColumns: 'repeat(auto-fill, 168px)', gap: 12 }}
        >
          <ColorInput label={t('Fill')} color={hex} onColor={setHex} {...field} />
          <ColorInput label={t('Fill')} color={MIXED} {...field} opacity={MIXED} onColor={setHex} />
          <ColorInput
            label={t('Fill')}
            color="linear-gradient(90deg, #0d99ff, #ff24bd)"
            valueLabel={t('Linear')}
            {...field}
          />
          <ColorInput label={t('Fill')} color={hex} disabled {...field} />
        </div>
      </SampleRow>
      <SampleRow title="picker">
        <div data-testid="solid">
          <ColorPicker
            static
            value={paint}
            contrastBackground={color('#ffffff')}
            onChange={(next, info) => {
              // The value must be stored on each change, not just the final one, because the
              // picker draws from the paint passed back to it.
              setPaint(next)
              // Appends through an updater, so several changes in one batch are all kept. A final
              // change gets an exclamation mark: a source of "x" adds "x" while the change goes on
              // and "x!" when it ends.
              setLog((lines) => [...lines, `${info.source}${info.final ? '!' : ''}`])
            }}
            {...swatches}
          />
        </div>
        <div data-testid="gradient">
          <ColorPicker static value={gradient} onChange={setGradient} {...swatches} />
        </div>
        <ColorPicker static value={{ type: 'PATTERN' }} onChange={() => {}} pattern={{ source: 'Tile' }} />
        <ColorPicker static value={{ type: 'IMAGE' }} onChange={() => {}} onChooseImage={() => {}} />
        <output data-testid="log">{log.join(' ')}</output>
      </SampleRow>
      <SampleRow title="live">
        <LiveColorPicker documentColors={PAGE} />
      </SampleRow>
    </>
  )
}
