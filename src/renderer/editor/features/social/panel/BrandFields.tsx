/*
 * Lets the user assign a brand and one of its products to a group of posts. The current choice is
 * reduced to a single value for all posts, then looked up in the loaded brands to tell known ids
 * from unknown ones. Changes go back through a step runner, and failures end up in a toast whether
 * they are thrown or arrive as a rejected promise.
 */
import { errorText, useBrands } from '../../../../brands/brands-repository.ts'
import { MIXED, Select, type SelectOption, showToast, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import type { BoardPost } from '../../../social/board.ts'
import { newStepRunner } from '../../../social/post-data.ts'
import { applyBrandToPosts, setProductOfPosts } from '../../../social/templates/fill-posts.ts'
import { LabelledField } from './fields.tsx'
import { updatePostsWhenPossible, writeWhenPossible } from './post-writes.ts'

/**
 * Value in both menus that stands for a missing brand or product, as posts store null or an empty
 * list for these.
 */
const NO_CHOICE = ''

/** Fields for the brand of the given posts, and for the product that they are about. */
export function BrandFields({ posts, disabled }: { posts: readonly BoardPost[]; disabled: boolean }) {
  const t = useT()
  const ed = useEditor()
  const { brands } = useBrands()
  const ids = posts.map(({ id }) => id)
  const same = (values: readonly string[]) => (new Set(values).size === 1 ? values[0]! : MIXED)
  const brandId = same(posts.map(({ data }) => data.brandId ?? NO_CHOICE))
  // Only the first product of a post counts here, so posts with [p1, p2] and [p1] are shown as
  // having the same product.
  const productId = same(posts.map(({ data }) => data.productIds[0] ?? NO_CHOICE))
  const brand = brands?.find(({ id }) => id === brandId)
  // False if the shared product isn't among the products of the shared brand. The menu then gets
  // null and shows its placeholder.
  const isKnown =
    productId === NO_CHOICE || productId === MIXED || brand?.products.some(({ id }) => id === productId)
  // Without any brands there is nothing to choose. The fields still appear if the posts share a
  // brand id, so that an unknown brand can be seen and removed.
  if (!brands?.length && (brandId === NO_CHOICE || brandId === MIXED)) return null
  const tell = (error: unknown) => showToast({ kind: 'error', message: errorText(error) })
  const applyBrand = (id: string) => {
    const next = brands?.find((each) => each.id === id)
    // "No brand" also ends up here, since no brand has that id. The products are cleared together
    // with the brand because they belong to it.
    if (!next) return updatePostsWhenPossible(ed, ids, { brandId: null, productIds: [] })
    try {
      writeWhenPossible(ed, () => newStepRunner(ed)('Edit post', () => applyBrandToPosts(ed, ids, next)))
    } catch (error) {
      tell(error)
    }
  }
  const options = (list: readonly { id: string; name: string }[], none: string): SelectOption<string>[] => [
    { value: NO_CHOICE, label: none, valueLabel: t('None') },
    ...(list.length ? (['-'] as const) : []),
    ...list.map(({ id, name }) => ({ value: id, label: name })),
  ]
  return (
    <div className="social-pair">
      <LabelledField label={t('Brand')}>
        <Select
          label={t('Brand')}
          disabled={disabled}
          value={brandId !== MIXED && brandId && !brand ? null : brandId}
          placeholder={t('Unknown brand')}
          options={options(brands ?? [], t('No brand'))}
          onChange={applyBrand}
        />
      </LabelledField>
      <LabelledField label={t('Product')}>
        <Select
          label={t('Product')}
          disabled={disabled || !brand?.products.length}
          value={!brand ? NO_CHOICE : isKnown ? productId : null}
          placeholder={t('Unknown product')}
          options={options(brand?.products ?? [], t('No product'))}
          onChange={(id) => {
            // Setting a product is asynchronous, so errors are caught on the promise and not with
            // `try` as for the brand.
            ed.trackLoading(
              setProductOfPosts(ed, newStepRunner(ed), ids, brand?.id ?? null, id || null),
            ).catch(tell)
          }}
        />
      </LabelledField>
    </div>
  )
}
