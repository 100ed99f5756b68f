/*
 * Edits a product or creates a new one, in a dialog or inside a chat card. The starting values
 * combine the product with an agent's suggestions, and from then on the fields live in a draft
 * found by the key `about`. Picture edits are held apart from the fields under the same key. On
 * save, `store` compares the form with the product as it was at the start and as it is stored now,
 * then hands the saved images back to `useFormSaving`. Cancelling drops the draft and the picture
 * edits, while closing leaves both in place.
 */
import { useId, useRef, useState } from 'react'
import type { Brand, Product } from '../../shared/brands/records.ts'
import { countProductsBySeries } from '../../shared/brands/search.ts'
import { Checkbox, Select, TextArea, TextInput, useT } from '../design/index.ts'
import { useFormDraft } from '../form-drafts.ts'
import { forgetPictureEdits } from './brand-images.ts'
import { useBrands } from './brands-repository.ts'
import { EditableRows, Field } from './Fields.tsx'
import { FormFrame } from './FormFrame.tsx'
import { createProductInput, type ProductFields, productFieldsOf } from './form-changes.ts'
import { PicturesField } from './Pictures.tsx'
import { parseSuggestedProduct } from './suggested-values.ts'
import { useFormSaving } from './use-form-saving.ts'

export type Tier = 'sharp' | 'soft'
/**
 * The labels are translation keys, which users of this list pass through `t` when they render. The
 * product page uses the same list for its own selector.
 */
export const TIERS: readonly { value: Tier; label: string }[] = [
  { value: 'sharp', label: 'Sharp' },
  { value: 'soft', label: 'Soft' },
]

interface FormProps {
  brand: Brand
  /** The product to edit, or null to create one. */
  product: Product | null
  /** Values that an agent suggests for the form. */
  prefill?: unknown
  /** Id of the card in an agent's chat that contains the form. Without it, the form opens as a dialog. */
  card?: string
  onClose: () => void
  onDone: (productId: string) => void
}

export function ProductForm({ brand, product, prefill, card, onClose, onDone }: FormProps) {
  const t = useT()
  // Worked out once, when the form mounts, so later changes to `product` or `prefill` don't alter
  // the starting values. Suggestions are spread last and therefore win over the product's own
  // values.
  const [opened] = useState(() => {
    const start = { ...product, ...parseSuggestedProduct(prefill) }
    // These defaults only replace undefined. A product without a series has null there, which is
    // why `series` gets its own fallback below.
    const { name = '', series, shape = '', notes = '' } = start
    const labels: ProductFields['labels'] = start.labels ?? []
    // label texts that an agent suggests count as unconfirmed, because the user still has to check them
    const confirmed = product !== null && labels === product.labels && product.labelsConfirmed
    return { name, series: series ?? '', shape, notes, labels, confirmed }
  })
  // In a card the card's id is the key, so two cards for the same product keep separate drafts. A
  // dialog for a new product ends in "undefined", for example `product:b1:undefined`, so each
  // brand has one draft for a new product.
  const about = card ?? `product:${brand.id}:${product?.id}`
  const { fields, edit, deleteDraft } = useFormDraft(about, opened)
  const { name, series, shape, notes, labels, confirmed } = fields
  const { savedId, problem, setProblem, busy, edits, save } = useFormSaving(
    about,
    product?.id ?? null,
    onDone,
  )
  // Fields and picture edits are stored separately, so both have to be dropped here. Otherwise the
  // next form with the same key could bring one of them back.
  const cancel = () => {
    deleteDraft()
    forgetPictureEdits(about)
    onClose()
  }
  // The values that the user started from. The ref keeps them across renders, even if the product
  // changes elsewhere while the form is open, and `store` replaces them after a successful save.
  const before = useRef(productFieldsOf(product))
  const known = useBrands().brands?.find(({ id }) => id === brand.id)
  // The lookup uses `savedId` rather than the id of `product`, so that a new product's images are
  // found once it has been saved. Until the library has the product, the images from the props are
  // used, or none.
  const stored = known?.products.find(({ id }) => id === savedId)?.images ?? product?.images ?? []
  // Connects the input to its datalist. The id must be unique in the page, because more than one
  // form can be open, such as several cards.
  const seriesList = useId()

  // Saves the fields. `known.id` is set if the product already exists, including when an earlier
  // attempt from this form created it, so saving again updates that product and doesn't add a
  // second one.
  const store: Parameters<typeof save>[0] = async (repository, known) => {
    // Rows with only white space are dropped. With "Net 50 ml", "  " and "Matte", two rows are
    // saved. If none is left, the texts can't be confirmed, whatever the checkbox says.
    const rows = labels.filter(({ text }) => text.trim())
    const form: ProductFields = {
      name,
      series: series.trim() || null,
      shape,
      notes,
      labels: rows.map(({ id, text, tier }) => ({ ...(id && { id }), text, tier })),
      labelsConfirmed: rows.length > 0 && confirmed,
    }
    // Reads the product again just before saving, because it may have changed since the form was
    // opened. `createProductInput` gets this state, the starting values and the form, so it can
    // tell the user's edits from other changes.
    const now = known.id ? await repository.get(brand.id) : null
    const stored = now?.products.find(({ id }) => id === known.id) ?? null
    const input = createProductInput(stored, before.current, form)
    const saved = await repository.saveProduct({ ...known, brandId: brand.id, ...input })
    // the product is saved now, but one of its images may still be rejected. The form then stays open, so update its
    // label texts, which have received ids
    before.current = { ...form, labels: saved.labels }
    edit({ labels: saved.labels })
    deleteDraft()
    return { id: saved.id, brandId: brand.id, productId: saved.id, pictures: saved.images }
  }
  // While the product has no id, `brandId` is null and the picture fields show only staged
  // pictures.
  const pictures = { stored, edits, brandId: savedId && brand.id, onProblem: setProblem }
  return (
    <FormFrame
      title={product ? t('Edit product') : t('New product')}
      inCard={card !== undefined}
      busy={busy}
      problem={problem}
      onCancel={cancel}
      onClose={onClose}
      onSave={() => void save(store)}
    >
      <div className="brands-pair">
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
        <Field label={t('Series')}>
          <input
            className="brands-series-input"
            aria-label={t('Series')}
            placeholder={t("The brand's series")}
            list={seriesList}
            maxLength={80}
            value={series}
            onChange={(event) => edit({ series: event.target.value })}
          />
          <datalist id={seriesList}>
            {countProductsBySeries(brand.products).series.map((each) => (
              <option key={each.key} value={each.name} />
            ))}
          </datalist>
        </Field>
      </div>
      <PicturesField role="packshot" label={t('Product photos')} {...pictures} />
      <PicturesField role="label" label={t('Label close-ups')} {...pictures} />
      <EditableRows
        label={t('Label texts')}
        add={t('Add text')}
        most={100}
        rows={labels}
        blank={() => ({ text: '', tier: 'sharp' as Tier })}
        onChange={(next) => edit({ labels: next })}
      >
        {(row, set) => (
          <>
            <TextInput
              label={t('Label text')}
              value={row.text}
              maxLength={500}
              onChange={(text) => set({ text })}
            />
            <Select
              label={t('Tier')}
              width={96}
              value={row.tier}
              options={TIERS.map(({ value, label }) => ({ value, label: t(label) }))}
              onChange={(tier) => set({ tier })}
            />
          </>
        )}
      </EditableRows>
      <Checkbox
        label={t('These texts are checked')}
        checked={confirmed && labels.length > 0}
        disabled={!labels.length}
        onChange={(on) => edit({ confirmed: on })}
      />
      <Field label={t('Shape')}>
        <TextArea
          label={t('Shape')}
          minRows={2}
          maxLength={2000}
          placeholder={t('What it looks like: a tall glass jar with a black lid')}
          value={shape}
          onChange={(next) => edit({ shape: next })}
        />
      </Field>
      <Field label={t('Notes')}>
        <TextArea
          label={t('Notes')}
          minRows={2}
          maxLength={4000}
          value={notes}
          onChange={(next) => edit({ notes: next })}
        />
      </Field>
    </FormFrame>
  )
}
