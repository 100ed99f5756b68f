/*
 * Decides which screen of the brand library is visible and keeps the state that must outlive a
 * single screen, such as the search text, the tab and the product filter. Two ids act as the path:
 * no brand id means the list, a brand id alone the brand's page, and both together the product's
 * page. The records are looked up by id in the repository's current list on each render, so the
 * pages follow changes made elsewhere. Forms are separate from this path and are drawn over
 * whichever screen is open.
 */
import { useEffect, useState } from 'react'
import type { Brand, Product } from '../../shared/brands/records.ts'
import { filterAndSortProducts, NO_FILTER } from '../../shared/brands/search.ts'
import { type BrandsActions, BrandsActionsContext } from './actions.ts'
import { BrandForm } from './BrandForm.tsx'
import { BrandList } from './BrandList.tsx'
import { BrandPage, type BrandTab } from './BrandPage.tsx'
import './brands.css'
import { useBrands } from './brands-repository.ts'
import { DeletedNotice } from './common.tsx'
import { ProductForm } from './ProductForm.tsx'
import { ProductPage } from './ProductPage.tsx'

/**
 * The form that is open, with the brand or product as it was when the form was opened. The form therefore stays open
 * even if the brand is deleted elsewhere.
 */
type Form =
  { kind: 'brand'; brand: Brand | null } | { kind: 'product'; brand: Brand; product: Product | null }

/** The brand library: the list of brands, a page for each brand and product, and the forms to edit them. */
export function BrandsView({
  actions = null,
  returns = 0,
  onClose,
}: {
  /**
   * Passed to the screens and forms through the context. Without it, the parts that depend on
   * these actions are left out.
   */
  actions?: BrandsActions | null
  /**
   * Increased when the user opens the brand library while it is already visible. It then shows the list of brands
   * again.
   */
  returns?: number
  onClose?: () => void
}) {
  const { brands, error } = useBrands()
  const [query, setQuery] = useState('')
  const [brandId, setBrandId] = useState<string | null>(null)
  const [productId, setProductId] = useState<string | null>(null)
  const [tab, setTab] = useState<BrandTab>('products')
  // Also sets which products `ProductPage` receives and in what order, so that page follows the
  // list the user came from.
  const [filter, setFilter] = useState(NO_FILTER)
  const [form, setForm] = useState<Form | null>(null)
  // Undefined both while the brands are loading and after the brand was deleted. `DeletedNotice`
  // is shown in either case and tells them apart by `loading`.
  const brand = brands?.find(({ id }) => id === brandId)
  const product = brand?.products.find(({ id }) => id === productId)
  const closeForm = () => setForm(null)
  // The way from the list to a brand, also used after a new one is created. It clears the product
  // id, which `toList` leaves as it was; otherwise an earlier product would be looked up in the
  // brand just opened.
  const openBrand = (id: string) => {
    setBrandId(id)
    setProductId(null)
    // `brandId` is still the value of this render, despite the call above. Since `toList` sets it
    // to null, opening a brand from the list starts with the products tab and no filter, even if
    // it is the brand shown last.
    if (id !== brandId) {
      setTab('products')
      setFilter(NO_FILTER)
    }
  }
  const toList = () => setBrandId(null)
  const toBrand = () => setProductId(null)
  // Runs when `returns` changes, and once on mount, where the list is shown anyway. An open form
  // isn't closed by it.
  useEffect(toList, [returns])
  return (
    <BrandsActionsContext value={actions}>
      <div className="brands">
        {brandId === null ? (
          <BrandList
            brands={brands}
            error={error}
            query={query}
            onClose={onClose}
            onQuery={setQuery}
            onOpen={openBrand}
            onNew={() => setForm({ kind: 'brand', brand: null })}
            onEdit={(id) => setForm({ kind: 'brand', brand: brands?.find((each) => each.id === id) ?? null })}
          />
        ) : !brand ? (
          <DeletedNotice what="brand" loading={!brands} onBack={toList} onClose={onClose} />
        ) : productId === null ? (
          <BrandPage
            brand={brand}
            tab={tab}
            filter={filter}
            onClose={onClose}
            onTab={setTab}
            onFilter={setFilter}
            onBack={toList}
            onGone={toList}
            onEdit={() => setForm({ kind: 'brand', brand })}
            onProduct={setProductId}
            onNewProduct={() => setForm({ kind: 'product', brand, product: null })}
          />
        ) : !product ? (
          <DeletedNotice what="product" loading={!brands} onBack={toBrand} onClose={onClose} />
        ) : (
          <ProductPage
            brand={brand}
            product={product}
            onClose={onClose}
            products={filterAndSortProducts(brand.products, filter)}
            onProduct={setProductId}
            onBack={toBrand}
            onEdit={() => setForm({ kind: 'product', brand, product })}
          />
        )}
        {form?.kind === 'brand' && (
          <BrandForm
            brand={form.brand}
            onClose={closeForm}
            onDone={(id) => {
              // After an edit, the user stays on the screen where the form was opened. A new brand
              // is opened at once, by the id that the save returned.
              closeForm()
              if (!form.brand) openBrand(id)
            }}
          />
        )}
        {form?.kind === 'product' && (
          <ProductForm brand={form.brand} product={form.product} onClose={closeForm} onDone={closeForm} />
        )}
      </div>
    </BrandsActionsContext>
  )
}
