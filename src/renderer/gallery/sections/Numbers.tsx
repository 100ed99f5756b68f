/*
 * Renders number fields with units, an empty value, a mixed value, a disabled state and free text.
 * The first field and the mixed one write what they report to a shared log, printed in the last
 * row, so the sequence of callbacks can be read off the page. Two fields edit the same width, and
 * the padding field keeps plain text instead of a number.
 */
import { useState } from 'react'
import { MIXED } from '../../../shared/design/interaction.ts'
import { NumericInput, useT } from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'

export function NumberInputSamples() {
  const t = useT()
  // Shared by the first field and the Spacing field, so a change in either shows in both. The
  // limits 0 and 4000 are props of the first field only.
  const [width, setWidth] = useState(240)
  const [log, setLog] = useState<string[]>([])
  // Adds to the latest lines, so quick successive callbacks don't overwrite each other.
  const note = (text: string) => setLog((lines) => [...lines, text])
  // A list such as this has no single number, so its field gets value null and shows this text
  // instead.
  const [padding, setPadding] = useState('10, 20, 30')
  const size = { style: { width: 88 } }
  return (
    <>
      <SampleRow title="number">
        <NumericInput
          {...size}
          data-testid="width"
          label={t('Width')}
          prefix="W"
          value={width}
          min={0}
          max={4000}
          onChange={(value, info) => {
            // Both interim and final changes are stored. The log marks a final one with "!", so a
            // final change to 250 reads as the source, then "!:250".
            setWidth(value)
            note(`${info.source}${info.final ? '!' : ''}:${value}`)
          }}
          onCancel={() => note('cancel')}
        />
        <NumericInput {...size} label={t('Rotation')} prefix="24.rotation" value={45} unit="°" />
        <NumericInput {...size} label={t('Opacity')} prefix="24.opacity" value={80} unit="%" />
        <NumericInput
          {...size}
          label={t('Line height')}
          prefix="24.text.line-height"
          value={null}
          placeholder={t('Auto')}
        />
        <NumericInput
          {...size}
          data-testid="mixed"
          label={t('Height')}
          prefix="H"
          value={MIXED}
          onExpression={(each) => note(`each:${each(5)},${each(7)}`)}
          onScrubBy={(offset, info) => note(`by${info.final ? '!' : ''}:${offset}`)}
          onStep={(delta) => note(`step:${delta}`)}
        />
        <NumericInput {...size} label={t('Height')} prefix="H" value={120} disabled />
      </SampleRow>
      <SampleRow title="list, label">
        <NumericInput
          {...size}
          data-testid="padding"
          label={t('Padding')}
          prefix="24.al.padding-sides"
          value={null}
          displayText={padding}
          onText={(text) => {
            // Keeps the text exactly as typed, without parsing it, and reports true for whatever
            // comes in.
            setPadding(text)
            return true
          }}
        />
        <span data-testid="label">{t('Spacing')}</span>
        <NumericInput
          {...size}
          label={t('Spacing')}
          value={width}
          scrubHandle="previous"
          onChange={setWidth}
        />
      </SampleRow>
      <SampleRow title="log">
        <output data-testid="log">{log.join(' ')}</output>
      </SampleRow>
    </>
  )
}
