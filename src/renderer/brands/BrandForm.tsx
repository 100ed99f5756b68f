/*
 * Edits one brand as a flat set of form values and turns them back into a record when the user
 * saves. The starting values are worked out once, from the brand and an agent's suggestion, and go
 * into a draft that the inputs update. `save` is handed the `store` callback, which reads the
 * current record, builds the input from three versions of the brand and writes it. Picture changes
 * are kept apart from the draft but under the same key. The rows for formats appear if an existing
 * brand is edited.
 */
import { useRef, useState } from 'react'
import type { Brand } from '../../shared/brands/records.ts'
import { NumericInput, TextArea, TextInput, useT } from '../design/index.ts'
import { useFormDraft } from '../form-drafts.ts'
import { forgetPictureEdits } from './brand-images.ts'
import { useBrands } from './brands-repository.ts'
import { EditableRows, Field, HexField } from './Fields.tsx'
import { FormFrame } from './FormFrame.tsx'
import { type BrandFields, brandFieldsOf, createBrandInput, normaliseColors } from './form-changes.ts'
import { PicturesField } from './Pictures.tsx'
import { parseSuggestedBrand } from './suggested-values.ts'
import { useFormSaving } from './use-form-saving.ts'

interface FormProps {
  /** The brand to edit, or null to create one. */
  brand: Brand | null
  /** Values that an agent suggests for the form. */
  prefill?: unknown
  /** Id of the card in an agent's chat that contains the form. Without it, the form opens as a dialog. */
  card?: string
  /**
   * Also given to the frame directly, where it closes the form without discarding the draft.
   * `cancel` discards first and then calls it.
   */
  onClose: () => void
  onDone: (brandId: string) => void
}

/**
 * Starting rows for a brand without `colors`. The lone `#` stands for a value still to be typed,
 * as in the blank row of the colour list.
 */
const FIRST_COLORS = ['Primary', 'Secondary', 'Accent'].map((name) => ({ name, hex: '#' }))

/**
 * The form that creates or edits a brand. If the form is closed, or the brand is changed elsewhere in the meantime, it
 * keeps what the user has typed.
 */
export function BrandForm({ brand, prefill, card, onClose, onDone }: FormProps) {
  const t = useT()
  // The initialiser runs on the first render, so a later `brand` or `prefill` doesn't change these
  // values. Suggested values override the brand's, and a null brand spreads to nothing. The
  // defaults replace undefined values only: a brand whose `colors` is an empty list keeps it and
  // doesn't get the three first rows. Fonts become one string for the text input, so `['Lora',
  // 'Inter']` is edited as `Lora, Inter`.
  const [opened] = useState(() => {
    const start = { ...brand, ...parseSuggestedBrand(prefill) }
    const { name = '', description = '', tone = '', fonts = [], colors = FIRST_COLORS, formats = [] } = start
    return { name, description, tone, fonts: fonts.join(', '), colors, formats }
  })
  // Key of both the draft and the picture edits. For a new brand in a dialog it is
  // `brand:undefined`, which all such dialogs share.
  const about = card ?? `brand:${brand?.id}`
  const { fields, edit, deleteDraft } = useFormDraft(about, opened)
  const { name, description, tone, fonts, colors, formats } = fields
  const { savedId, problem, setProblem, busy, edits, save } = useFormSaving(about, brand?.id ?? null, onDone)
  // Both stores use the key `about`, so both are emptied here. Otherwise a form opened later with
  // the same key could start with what was cancelled.
  const cancel = () => {
    deleteDraft()
    forgetPictureEdits(about)
    onClose()
  }
  // The values that the user's changes are measured against. `useRef` keeps its first argument, so
  // a change made elsewhere while the form is open doesn't move this baseline; a successful save
  // does.
  const before = useRef(brandFieldsOf(brand))
  // Prefers the repository's list to the `brand` prop, which may be older than the last save. It
  // holds logos and style pictures alike.
  const stored = useBrands().brands?.find(({ id }) => id === savedId)?.logos ?? brand?.logos ?? []

  const store: Parameters<typeof save>[0] = async (repository, known) => {
    // Cleans up what was typed: `Lora, , Inter` gives two fonts, and a format of 1080 × 0 is left
    // out.
    const form: BrandFields = {
      name,
      tone,
      description,
      colors: normaliseColors(colors),
      fonts: fonts
        .split(',')
        .map((font) => font.trim())
        .filter(Boolean),
      formats: formats.filter(({ width, height }) => width > 0 && height > 0),
    }
    // Read right before writing, because the record may have changed since the form was opened.
    // Together with the baseline and the form, it lets a change by the user be told from one made
    // elsewhere. A brand without an id has nothing to read, hence null.
    const stored = known.id ? await repository.get(known.id) : null
    const saved = await repository.saveBrand({ ...known, ...createBrandInput(stored, before.current, form) })
    // the brand is saved now, but one of its images may still be rejected. The form then stays open, so remember the
    // saved values to detect later changes
    before.current = form
    // Must come after `saveBrand`: if that call rejects, the draft and the baseline stay as they
    // were and the typed values remain.
    deleteDraft()
    return { id: saved.id, brandId: saved.id, pictures: saved.logos }
  }
  // Shared by the logo and style fields below, which differ in their `role`. Both therefore work
  // on the same list and the same edits.
  const pictures = { stored, edits, brandId: savedId, onProblem: setProblem }
  return (
    <FormFrame
      title={brand ? t('Edit brand') : t('New brand')}
      inCard={card !== undefined}
      busy={busy}
      problem={problem}
      onCancel={cancel}
      onClose={onClose}
      onSave={() => void save(store)}
    >
      <Field label={t('Name')}>
        <TextInput
          label={t('Name')}
          size="large"
          value={name}
          maxLength={120}
          autoFocus={!card}
          onChange={(next) => edit({ name: next })}
        />
      </Field>
      <PicturesField role="logo" label={t('Logo')} {...pictures} />
      <EditableRows
        label={t('Colors')}
        add={t('Add color')}
        most={32}
        rows={colors}
        blank={() => ({ name: '', hex: '#' })}
        onChange={(next) => edit({ colors: next })}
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
      </EditableRows>
      <Field label={t('Fonts')}>
        <TextInput
          label={t('Fonts')}
          size="large"
          placeholder={t('Headings first, then texts: Lora, Inter')}
          value={fonts}
          onChange={(next) => edit({ fonts: next })}
        />
      </Field>
      <Field label={t('Description')}>
        <TextArea
          label={t('Description')}
          minRows={2}
          maxLength={150}
          value={description}
          onChange={(next) => edit({ description: next })}
        />
      </Field>
      <Field label={t('Tone and look')}>
        <TextArea
          label={t('Tone and look')}
          minRows={3}
          maxLength={2000}
          placeholder={t('How the brand speaks, and what its pictures look like')}
          value={tone}
          onChange={(next) => edit({ tone: next })}
        />
      </Field>
      <PicturesField role="style" label={t('Style pictures')} {...pictures} />
      {brand && (
        <EditableRows
          label={t('Formats')}
          add={t('Add format')}
          most={16}
          rows={formats}
          blank={() => ({ id: '', name: '', width: 1080, height: 1080 })}
          onChange={(next) => edit({ formats: next })}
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
        </EditableRows>
      )}
    </FormFrame>
  )
}
