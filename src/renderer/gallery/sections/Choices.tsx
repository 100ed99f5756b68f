/*
 * Shows the choice controls (checkbox, switch, radio group, slider, search field, alignment
 * matrix) with one row or more for each kind. Each kind has one state value, which several samples
 * of a row share, so using one sample moves its neighbours. Samples with a literal value stay as
 * they are drawn, yet most of them still write to the shared state when they report a change.
 */
import { useState } from 'react'
import { MIXED } from '../../../shared/design/interaction.ts'
import {
  type Alignment,
  AlignmentMatrix,
  Checkbox,
  RadioGroup,
  SearchField,
  Slider,
  Switch,
  useT,
} from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'

export function ChoiceSamples() {
  const t = useT()
  // Shared by the checkboxes and the switches. The second switch shows the inverse and inverts
  // again on the way back: with on true it is drawn off, and when it reports true it stores false,
  // which draws it on. Dropping either negation would leave it stuck or out of step with the first
  // switch.
  const [on, setOn] = useState(true)
  // One value feeds both orientations of the radio group, so a choice in the vertical group also
  // shows in the horizontal one. It must match the value of an option, here png, svg or pdf.
  const [format, setFormat] = useState('png')
  // The number printed after the sliders is this value. A change reported by the mixed slider
  // lands here too, so the first slider moves while the mixed one stays mixed.
  const [opacity, setOpacity] = useState(40)
  // The first and the large search field mirror each other through this value. The middle one
  // always displays "button", but what is typed there is stored here.
  const [query, setQuery] = useState('')
  // The type argument is needed because inference from the literal would give plain strings for
  // primary and counter. The third matrix keeps its SPACE_BETWEEN value, and a choice made in it
  // shows in the others.
  const [alignment, setAlignment] = useState<Alignment>({ primary: 'CENTER', counter: 'MIN' })
  const width = { width: 160 }
  return (
    <>
      <SampleRow title="checkbox">
        <Checkbox label={t('Clip content')} checked={on} onChange={setOn} />
        <Checkbox label={t('Clip content')} checked={false} onChange={setOn} />
        <Checkbox label={t('Clip content')} checked={MIXED} onChange={setOn} />
        <Checkbox label={t('Clip content')} checked tone="panel" onChange={setOn} />
        <Checkbox label={t('Clip content')} checked disabled onChange={setOn} />
        <Checkbox label={t('Clip content')} checked={false} disabled onChange={setOn} />
        <Checkbox label={t('Clip content')} checked hideLabel onChange={setOn} />
      </SampleRow>
      <SampleRow title="switch">
        <Switch label={t('Snapping')} checked={on} onChange={setOn} />
        <Switch label={t('Snapping')} checked={!on} onChange={(next) => setOn(!next)} />
        <Switch label={t('Snapping')} checked={on} showLabel onChange={setOn} />
        <Switch label={t('Snapping')} checked={on} size="large" onChange={setOn} />
        <Switch label={t('Snapping')} checked disabled onChange={setOn} />
      </SampleRow>
      {(['vertical', 'horizontal'] as const).map((orientation) => (
        <SampleRow key={orientation} title={`radio, ${orientation}`}>
          <RadioGroup
            label={t('Format')}
            orientation={orientation}
            value={format}
            onChange={setFormat}
            options={[
              { value: 'png', label: 'PNG' },
              { value: 'svg', label: 'SVG' },
              { value: 'pdf', label: 'PDF', disabled: true },
            ]}
          />
        </SampleRow>
      ))}
      <SampleRow title="slider">
        <Slider label={t('Opacity')} value={opacity} min={0} max={100} onChange={setOpacity} style={width} />
        <Slider label={t('Opacity')} value={MIXED} min={0} max={100} onChange={setOpacity} style={width} />
        <Slider
          label={t('Opacity')}
          value={60}
          disabled
          min={0}
          max={100}
          onChange={setOpacity}
          style={width}
        />
        {opacity}
      </SampleRow>
      <SampleRow title="search">
        <SearchField value={query} onChange={setQuery} style={width} />
        <SearchField value="button" onChange={setQuery} style={width} />
        <SearchField value={query} onChange={setQuery} size="large" style={width} />
      </SampleRow>
      <SampleRow title="alignment">
        <AlignmentMatrix direction="horizontal" value={alignment} onChange={setAlignment} />
        <AlignmentMatrix direction="vertical" value={alignment} onChange={setAlignment} />
        <AlignmentMatrix
          direction="horizontal"
          value={{ primary: 'SPACE_BETWEEN', counter: 'CENTER' }}
          onChange={setAlignment}
        />
        <AlignmentMatrix direction="vertical" disabled value={alignment} onChange={setAlignment} />
      </SampleRow>
    </>
  )
}
