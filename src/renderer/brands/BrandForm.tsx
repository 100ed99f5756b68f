import { useRef, useState } from 'react'
import type { Brand } from '../../shared/brands/records.ts'
import { NumericInput, TextArea, TextInput, useT } from '../design/index.ts'
import { Field, HexField, Rows } from './Fields.tsx'
import { FormFrame } from './FormFrame.tsx'
import { type BrandFields, brandFields, brandInput, storedColors } from './inputs.ts'
import { Pictures } from './Pictures.tsx'
import { brandStart } from './prefill.ts'
import { useBrands } from './repo.ts'
import { useSaving } from './saving.ts'

interface FormProps {
  /** None for a new one. */
  brand: Brand | null
  /** What an agent proposes. */
  prefill?: unknown
  inCard?: boolean
  onClose: () => void
  onDone: (brandId: string) => void
}

const keyed = <Row extends object>(rows: readonly Row[]) => rows.map((row, key) => ({ ...row, key }))

/** What is typed stays, whatever others do to the brand meanwhile. */
export function BrandForm({ brand, prefill, inCard = false, onClose, onDone }: FormProps) {
  const t = useT()
  const [start] = useState(() => ({ ...brand, ...brandStart(prefill) }))
  const { savedId, problem, setProblem, busy, edits, save } = useSaving(brand?.id ?? null, onDone)
  const before = useRef(brandFields(brand))
  const [name, setName] = useState(start.name ?? '')
  const [description, setDescription] = useState(start.description ?? '')
  const [fonts, setFonts] = useState(start.fonts?.join(', ') ?? '')
  const [tone, setTone] = useState(start.tone ?? '')
  const [colors, setColors] = useState(() =>
    keyed(start.colors ?? ['Primary', 'Secondary', 'Accent'].map((slot) => ({ name: slot, hex: '#' }))),
  )
  const [formats, setFormats] = useState(() => (brand ? keyed(brand.formats) : null))
  const stored = useBrands().brands?.find(({ id }) => id === savedId)?.logos ?? brand?.logos ?? []

  const store: Parameters<typeof save>[0] = async (repository, known) => {
    const form: BrandFields = {
      name,
      tone,
      description,
      colors: storedColors(colors),
      fonts: fonts
        .split(',')
        .map((font) => font.trim())
        .filter(Boolean),
      formats: (formats ?? [])
        .filter(({ width, height }) => width > 0 && height > 0)
        .map(({ key: _, ...format }) => format),
    }
    const stored = known.id ? await repository.get(known.id) : null
    const saved = await repository.saveBrand({ ...known, ...brandInput(stored, before.current, form) })
    // a picture may still be refused, and the form stay
    before.current = form
    return { id: saved.id, brandId: saved.id, pictures: saved.logos }
  }
  const pictures = { stored, edits, brandId: savedId, onProblem: setProblem }
  return (
    <FormFrame
      title={brand ? t('Edit brand') : t('New brand')}
      inCard={inCard}
      busy={busy}
      problem={problem}
      onClose={onClose}
      onSave={() => void save(store)}
    >
      <Field label={t('Name')}>
        <TextInput
          label={t('Name')}
          size="large"
          value={name}
          maxLength={120}
          autoFocus={!inCard}
          onChange={setName}
        />
      </Field>
      <Pictures role="logo" label={t('Logo')} {...pictures} />
      <Rows
        label={t('Colors')}
        add={t('Add color')}
        most={32}
        rows={colors}
        blank={() => ({ name: '', hex: '#' })}
        onChange={setColors}
      >
        {(row, set) => (
          <>
            <HexField hex={row.hex} onChange={(hex) => set({ hex })} />
            <TextInput
              label={t('Color name')}
              placeholder={t('Color name')}
              value={row.name}
              maxLength={60}
              onChange={(next) => set({ name: next })}
            />
          </>
        )}
      </Rows>
      <Field label={t('Fonts')}>
        <TextInput
          label={t('Fonts')}
          size="large"
          placeholder={t('Headings first, then texts: Lora, Inter')}
          value={fonts}
          onChange={setFonts}
        />
      </Field>
      <Field label={t('Description')}>
        <TextArea
          label={t('Description')}
          minRows={2}
          maxLength={150}
          value={description}
          onChange={setDescription}
        />
      </Field>
      <Field label={t('Tone and look')}>
        <TextArea
          label={t('Tone and look')}
          minRows={3}
          maxLength={2000}
          placeholder={t('How the brand speaks, and what its pictures look like')}
          value={tone}
          onChange={setTone}
        />
      </Field>
      <Pictures role="style" label={t('Style pictures')} {...pictures} />
      {formats && (
        <Rows
          label={t('Formats')}
          add={t('Add format')}
          most={16}
          rows={formats}
          blank={() => ({ id: '', name: '', width: 1080, height: 1080 })}
          onChange={setFormats}
        >
          {(row, set) => (
            <>
              <TextInput
                label={t('Format name')}
                placeholder={t('Format name')}
                value={row.name}
                maxLength={60}
                onChange={(next) => set({ name: next })}
              />
              <NumericInput
                label={t('Width')}
                prefix="W"
                value={row.width}
                min={0}
                precision={0}
                onChange={(width) => set({ width })}
              />
              <NumericInput
                label={t('Height')}
                prefix="H"
                value={row.height}
                min={0}
                precision={0}
                onChange={(height) => set({ height })}
              />
            </>
          )}
        </Rows>
      )}
    </FormFrame>
  )
}
