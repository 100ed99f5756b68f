/*
 * Shows one product with its pictures, label texts, readiness and notes, and lets the user step
 * through the list they came from. Most fields are changed in the form that `onEdit` opens, but
 * label texts are edited in place and each change is saved at once. These saves are queued, and
 * each one starts from the product as it is stored at that moment. Agent features appear only if
 * `useBrandsActions` provides actions.
 */
import { useRef, useState } from 'react'
import { productReadiness } from '../../shared/brands/missing.ts'
import type { Brand, Product, ProductLabel } from '../../shared/brands/records.ts'
import { tx } from '../../shared/i18n/index.ts'
import {
  Banner,
  Button,
  Checkbox,
  Icon,
  IconButton,
  MenuButton,
  ScrollArea,
  Select,
  TextInput,
  tooltipProps,
  useT,
} from '../design/index.ts'
import { useBrandsActions } from './actions.ts'
import { brandsRepository, errorText } from './brands-repository.ts'
import { ConfirmDeleteDialog, Section, TopBar } from './common.tsx'
import { StoredPicture } from './Pictures.tsx'
import { TIERS } from './ProductForm.tsx'

interface ProductPageProps {
  brand: Brand
  product: Product
  /**
   * The products in the order of the list that the user came from, for the buttons "Previous product" and "Next
   * product".
   */
  products: readonly Product[]
  onProduct: (productId: string) => void
  onBack: () => void
  onClose?: () => void
  onEdit: () => void
}

export function ProductPage({
  brand,
  product,
  products,
  onProduct,
  onBack,
  onClose,
  onEdit,
}: ProductPageProps) {
  const t = useT()
  const [deleting, setDeleting] = useState(false)
  const { id, name, series, images, shape } = product
  // This is -1 if the product isn't in the list, for example because a filter no longer matches
  // it. Both step buttons are then disabled.
  const at = products.findIndex((each) => each.id === id)
  // Gives undefined past the end. With three products and `at` 2, `step(1)` reads index 3, so
  // "Next product" is disabled. With `at` -1 it would find the first product, which is why that
  // button also checks `at < 0`.
  const step = (by: number) => products[at + by]
  // Returns a click handler. The assertion holds because the buttons are disabled whenever there
  // is no product in that direction.
  const go = (by: number) => () => onProduct(step(by)!.id)
  // The page shows each role as its own group, and a group without images offers a button that
  // opens the form.
  const pictures = (role: 'packshot' | 'label') => images.filter((image) => image.role === role)
  return (
    <>
      <TopBar
        onBack={onBack}
        onClose={onClose}
        title={
          <nav className="brands-path" aria-label={t('Breadcrumb')}>
            <button type="button" onClick={onBack}>
              {brand.name}
            </button>
            <span aria-hidden>/</span>
            <span>{name}</span>
          </nav>
        }
        actions={
          <>
            <IconButton
              icon="24.chevron.left"
              label={t('Previous product')}
              disabled={at <= 0}
              onClick={go(-1)}
            />
            <IconButton
              icon="24.chevron.right"
              label={t('Next product')}
              disabled={at < 0 || !step(1)}
              onClick={go(1)}
            />
          </>
        }
      />
      <ScrollArea className="brands-scroll">
        <div className="brands-hero">
          <div>
            <h2>{name}</h2>
            <p className="brands-quiet">{[series, shape].filter(Boolean).join(' · ')}</p>
          </div>
          <Button onClick={onEdit}>{tx('brand', 'Edit')}</Button>
          <MenuButton
            label={t('{name} options', { name })}
            className="brands-more"
            align="end"
            entries={[{ id: 'delete', label: t('Delete product') }]}
            onSelect={() => setDeleting(true)}
          >
            <Icon name="24.more" />
          </MenuButton>
        </div>
        <div className="brands-columns">
          <div>
            <Section title={t('Pictures')}>
              {(['packshot', 'label'] as const).map((role) => (
                <div key={role} className="brands-field">
                  <span className="brands-label">
                    {role === 'packshot' ? t('Product photo') : t('Label close-up')}
                  </span>
                  {pictures(role).length ? (
                    <ul className="brands-pictures" data-large="">
                      {pictures(role).map((image) => (
                        <StoredPicture key={image.id} brandId={brand.id} image={image} />
                      ))}
                    </ul>
                  ) : (
                    <Button icon="24.plus.small" onClick={onEdit}>
                      {role === 'packshot' ? t('Add product photos') : t('Add label close-ups')}
                    </Button>
                  )}
                </div>
              ))}
            </Section>
            <LabelTextsEditor key={id} brand={brand} product={product} />
          </div>
          <div>
            <ReadinessSection brand={brand} product={product} />
            {product.notes && <Notes text={product.notes} />}
          </div>
        </div>
      </ScrollArea>
      {deleting && (
        <ConfirmDeleteDialog
          title={t('Delete product')}
          body={t("{name} and its pictures leave the library. This can't be undone.", { name })}
          onClose={() => setDeleting(false)}
          onConfirm={async () => {
            // The page is left only after the removal has succeeded. If it fails, `onBack` isn't
            // called and the rejected promise goes to the dialog.
            await brandsRepository().removeProduct(brand.id, id)
            onBack()
          }}
        />
      )}
    </>
  )
}

function ReadinessSection({ brand, product }: { brand: Brand; product: Product }) {
  const t = useT()
  const actions = useBrandsActions()
  const { steps, missing } = productReadiness(brand, product)
  // Sends the agent one request that names the product, the brand and everything that is missing.
  // Two missing items are joined as "first; second". The button that calls this is shown only if
  // there are actions and something is missing.
  const complete = () =>
    actions?.askAgent(
      t('Complete {name} of {brand} in the library: {missing}', {
        name: product.name,
        brand: brand.name,
        missing: missing.map(({ message }) => message).join('; '),
      }),
    )
  return (
    <Section title={t('Readiness')} aside={`${steps.filter(({ done }) => done).length}/${steps.length}`}>
      <ul className="brands-steps">
        {steps.map(({ field, label, done }) => (
          <li key={field} data-done={done || undefined}>
            <Icon name={done ? '16.check' : '16.minus'} />
            {t(label)}
          </li>
        ))}
      </ul>
      {actions && missing.length > 0 && <Button onClick={complete}>{t('Complete with the agent')}</Button>}
    </Section>
  )
}

/**
 * Counted in UTF-16 units, as `length` and `slice` do. Notes of exactly 300 are shown in full,
 * without a button.
 */
const MAX_NOTES_LENGTH = 300

function Notes({ text }: { text: string }) {
  const t = useT()
  const [open, setOpen] = useState(false)
  // Notes of 301 or more start shortened. White space at the cut is trimmed, so that the ellipsis
  // follows directly after a word.
  const isLong = text.length > MAX_NOTES_LENGTH
  return (
    <Section title={t('Notes')}>
      <p className="brands-text">
        {isLong && !open ? `${text.slice(0, MAX_NOTES_LENGTH).trimEnd()}…` : text}
      </p>
      {isLong && (
        <Button variant="link" onClick={() => setOpen(!open)}>
          {open ? t('Show less') : t('Show more')}
        </Button>
      )}
    </Section>
  )
}

/**
 * Label rows as they are sent to be saved. A row that was just added has no id yet, while rows
 * that come from a stored product have one.
 */
type Labels = { id?: string; text: string; tier: ProductLabel['tier'] }[]

/**
 * Edits the label texts without a form. The rows are drawn from the `product` prop and not from
 * local state, so a change is visible once the saved product comes back through the props. The
 * page gives this component the product's id as its key, so the message and the queue of saves
 * start afresh for another product.
 */
function LabelTextsEditor({ brand, product }: { brand: Brand; product: Product }) {
  const t = useT()
  const actions = useBrandsActions()
  const [problem, setProblem] = useState<string | null>(null)
  const [reading, setReading] = useState(false)
  // Any image counts here, whatever its role, because a product photo may show the label too.
  const hasPhoto = product.images.length > 0
  // Lets the agent read the label from the product's images. `readLabels` resolves to a message if
  // there is something to report, and that is shown as the problem; otherwise the banner stays
  // hidden. The button is disabled while this runs, so a second reading can't be started.
  const read = async () => {
    setProblem(null)
    setReading(true)
    setProblem((await actions?.readLabels(brand.id, product.id)) ?? null)
    setReading(false)
  }
  /** The last save. Saves run one after another, so that each one starts from the result of the previous one. */
  const last = useRef<Promise<Product>>(Promise.resolve(product))
  // Takes a function rather than finished labels, because the labels to start from aren't known
  // until earlier saves are done. For example, if the user changes one text and quickly changes
  // the tier of another, the second save reads the labels with the new text in them and alters
  // only the tier. With labels taken at the time of the click, it would write the old text back.
  const save = (change: (now: Product) => { labels: Labels; labelsConfirmed?: boolean }) => {
    setProblem(null)
    const run = async () => {
      // Read when this save's turn comes, not when it was requested.
      const now = (await brandsRepository().get(brand.id))?.products.find(({ id }) => id === product.id)
      // If the product isn't found in the repository, the one from the props is the starting
      // point.
      const { id, name } = now ?? product
      return brandsRepository().saveProduct({ id, brandId: brand.id, name, ...change(now ?? product) })
    }
    // Passing `run` for both outcomes lets the queue go on after a failed save. With only the
    // first argument, one failure would make all later saves fail without being tried.
    last.current = last.current.then(run, run)
    // The handler is attached to the side and doesn't replace `last.current`. It shows the error
    // of this save and keeps the rejection from being reported as unhandled.
    last.current.catch((error) => setProblem(errorText(error)))
  }
  // Finds the label by id and not by position, because rows may have been added or removed by the
  // time the save runs. If the label is gone by then, the others are saved unchanged.
  const edit = (id: string, patch: Partial<ProductLabel>) =>
    save(({ labels }) => ({
      labels: labels.map((label) => (label.id === id ? { ...label, ...patch } : label)),
    }))
  // A text is committed only if it differs from the one in these props, so leaving a field
  // untouched saves nothing.
  const { labels, labelsConfirmed } = product
  return (
    <Section title={t('Label texts')}>
      {labels.length ? (
        <table className="brands-labels" aria-label={t('Label texts')}>
          <tbody>
            {labels.map(({ id, text, tier }) => (
              <tr key={id}>
                <td>
                  <TextInput
                    label={t('Label text')}
                    value={text}
                    maxLength={500}
                    onCommit={(next) => next !== text && edit(id, { text: next })}
                  />
                </td>
                <td>
                  <Select
                    label={t('Tier')}
                    width={96}
                    value={tier}
                    options={TIERS.map((each) => ({ value: each.value, label: t(each.label) }))}
                    onChange={(next) => edit(id, { tier: next })}
                  />
                </td>
                <td>
                  <IconButton
                    icon="24.minus.small"
                    label={t('Remove text')}
                    onClick={() => save((now) => ({ labels: now.labels.filter((label) => label.id !== id) }))}
                  />
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      ) : (
        <p className="brands-quiet">{t('No label texts yet.')}</p>
      )}
      <p className="brands-quiet">
        {t('Sharp texts are written exactly in pictures. Soft ones (small print) are left illegible.')}
      </p>
      <div className="brands-tools">
        <Button
          icon="24.plus.small"
          onClick={() => save((now) => ({ labels: [...now.labels, { text: t('New text'), tier: 'sharp' }] }))}
        >
          {t('Add text')}
        </Button>
        {actions && (
          <Button
            disabled={reading || !hasPhoto}
            onClick={() => void read()}
            {...tooltipProps(hasPhoto ? undefined : t('Add a photo first'))}
          >
            {reading ? t('Reading the label…') : t('Read label from photos')}
          </Button>
        )}
        <Checkbox
          label={t('These texts are checked')}
          checked={labelsConfirmed}
          disabled={!labels.length}
          onChange={(checked) => save((now) => ({ labels: now.labels, labelsConfirmed: checked }))}
        />
      </div>
      {problem && (
        <Banner tone="danger" role="alert">
          {problem}
        </Banner>
      )}
    </Section>
  )
}
