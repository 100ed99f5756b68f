/*
 * Shows text fields, text areas, tabs and segmented controls. The text fields are repeated for
 * three variants with the same seven cases: editable, empty, mixed, with icon, with unit, invalid
 * and disabled. Text samples write their state on commit, tabs and segments on change. Several
 * samples share one value, so an edit in one row can show in another.
 */
import { useState } from 'react'
import { MIXED } from '../../../shared/design/interaction.ts'
import { SegmentedControl, Tabs, TextArea, TextInput, useT } from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'

export function FieldSamples() {
  const t = useT()
  // Shared by the three variant rows and the large field, so a commit in one updates the others,
  // including the disabled ones. The mixed field commits here as well but goes on showing MIXED.
  const [name, setName] = useState('Frame 12')
  // The line break makes the first text area start with two lines of text.
  const [note, setNote] = useState('One\nTwo')
  // Both tab bars read and write this value, but the card variant lists just design and prototype.
  // After comments or new is chosen in the first bar, the value matches no tab of the second.
  const [tab, setTab] = useState('design')
  // Drives the first control alone; the other two show fixed values. Choosing Hug in the mixed
  // control stores center, so the first control moves to its centre segment while the mixed one
  // stays mixed.
  const [align, setAlign] = useState('left')
  // A props object rather than a style object: it is spread as {...width}, which sets style to a
  // width of 140. The first text area passes its own style with 240 instead.
  const width = { style: { width: 140 } }
  return (
    <>
      {(['filled', 'outlined', 'ghost'] as const).map((variant) => (
        <SampleRow key={variant} title={variant}>
          <TextInput label={t('Name')} value={name} onCommit={setName} variant={variant} {...width} />
          <TextInput label={t('Name')} value="" placeholder={t('Name')} variant={variant} {...width} />
          <TextInput label={t('Name')} value={MIXED} onCommit={setName} variant={variant} {...width} />
          <TextInput label={t('Name')} value="Aa" prefix="24.text" variant={variant} {...width} />
          <TextInput label={t('Width')} value="240" prefix="W" suffix="px" variant={variant} {...width} />
          <TextInput label={t('Name')} value="12:4" invalid variant={variant} {...width} />
          <TextInput label={t('Name')} value={name} disabled variant={variant} {...width} />
        </SampleRow>
      ))}
      <SampleRow title="large, secret">
        <TextInput label={t('Name')} value={name} onCommit={setName} size="large" {...width} />
        <TextInput label={t('Password')} value="secret" secret {...width} />
      </SampleRow>
      <SampleRow title="text area">
        <TextArea label={t('Description')} value={note} onCommit={setNote} style={{ width: 240 }} />
        <TextArea label={t('Description')} value="" placeholder={t('Description')} disabled />
      </SampleRow>
      <SampleRow title="tabs">
        <Tabs
          label={t('Panels')}
          value={tab}
          onChange={setTab}
          tabs={[
            { value: 'design', label: t('Design') },
            { value: 'prototype', label: t('Prototype') },
            { value: 'comments', label: t('Comments'), badge: 3 },
            { value: 'new', label: t('Motion'), lit: true },
          ]}
        />
        <Tabs
          label={t('Kind')}
          variant="card"
          value={tab}
          onChange={setTab}
          tabs={[
            { value: 'design', label: t('Design') },
            { value: 'prototype', label: t('Prototype') },
          ]}
        />
      </SampleRow>
      <SampleRow title="segments">
        <SegmentedControl
          label={t('Alignment')}
          value={align}
          onChange={setAlign}
          options={[
            { value: 'left', icon: '24.text.left', tooltip: t('Align left') },
            { value: 'center', icon: '24.text.center', tooltip: t('Align center') },
            { value: 'right', icon: '24.text.right', tooltip: t('Align right'), disabled: true },
          ]}
        />
        <SegmentedControl
          label={t('Alignment')}
          value={MIXED}
          onChange={setAlign}
          options={[
            { value: 'left', label: t('Fixed') },
            { value: 'center', label: t('Hug') },
          ]}
        />
        <SegmentedControl
          label={t('Alignment')}
          value="left"
          disabled
          onChange={setAlign}
          options={[
            { value: 'left', label: t('Fixed') },
            { value: 'center', label: t('Hug') },
          ]}
        />
      </SampleRow>
    </>
  )
}
