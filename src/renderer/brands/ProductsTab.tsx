/*
 * Lists a brand's products as cards, with search, filters, sorting and a selection for actions on
 * several products. The filter belongs to the parent: each control sends a complete new filter
 * through `onFilter`, and the list is computed from it on each render. The selection is local and
 * independent of the filter. If there are no actions, cards have no checkbox and the bar for
 * selected products doesn't appear.
 */
import { useState } from 'react'
import { listProductGaps } from '../../shared/brands/missing.ts'
import { type Brand, findProductPhoto, type Product } from '../../shared/brands/records.ts'
import { countProductsBySeries, filterAndSortProducts, NO_FILTER } from '../../shared/brands/search.ts'
import {
  Badge,
  Button,
  Checkbox,
  EmptyState,
  Icon,
  MenuButton,
  type MenuEntry,
  SearchField,
  Select,
  useT,
} from '../design/index.ts'
import { useBrandsActions } from './actions.ts'
import type { BrandPageProps } from './BrandPage.tsx'
import { LibraryImage } from './Pictures.tsx'
import { SelectedProductsBar } from './SelectedProductsBar.tsx'

type ProductsTabProps = Pick<BrandPageProps, 'brand' | 'filter' | 'onFilter' | 'onProduct' | 'onNewProduct'>

export function ProductsTab({ brand, filter, onFilter, onProduct, onNewProduct }: ProductsTabProps) {
  const t = useT()
  const actions = useBrandsActions()
  // Ids are kept rather than products, so that the selection always leads to the current data of a
  // product after it was edited.
  const [chosen, setChosen] = useState<readonly string[]>([])
  const { products } = brand
  // Drops ids of products that no longer exist, so a deleted product doesn't count as selected.
  // The search runs over all products and not just the shown ones: a selected product stays
  // selected while a filter hides it.
  const picked = products.filter(({ id }) => chosen.includes(id))
  // Computed separately from the selection. If nothing matches, a message with a "Clear" button
  // appears, which resets the query and the filters but keeps the chosen sorting.
  const shown = filterAndSortProducts(products, filter)
  // A brand without products gets only a button to create one. The check is on all products, so a
  // filter that matches nothing doesn't lead here and the user can still change it.
  if (!products.length)
    return (
      <EmptyState
        size="page"
        icon="24.image"
        title={t('No products yet.')}
        action={{ label: t('New product'), onClick: onNewProduct }}
      />
    )
  // Counted over all products and not the filtered ones, so the numbers in the menu stay the same
  // while filters change.
  const { series, none } = countProductsBySeries(products)
  // `series` in the filter is null for no filter, the string "none" for products without a series,
  // or an object for one series. Because `typeof null` is also "object", the key is read with
  // `?.`.
  const isSeries = (key: string) => typeof filter.series === 'object' && filter.series?.key === key
  // Series ids get the prefix "series:", so that a series with a key such as "photo" can't be
  // mistaken for one of the fixed entries. The series part is left out if no product has a series,
  // and "No series" if every product has one.
  const entries: MenuEntry[] = [
    ...(series.length
      ? [
          { header: t('Series') },
          ...series.map(({ key, name, count }) => ({
            id: `series:${key}`,
            label: name,
            hint: String(count),
            checked: isSeries(key),
          })),
          ...(none
            ? [
                {
                  id: 'none',
                  label: t('No series'),
                  hint: String(none),
                  checked: filter.series === 'none',
                },
              ]
            : []),
        ]
      : []),
    { header: t('Readiness') },
    { id: 'labels', label: t('Labels not confirmed'), checked: filter.labelsUnconfirmed },
    { id: 'photo', label: t('No product photo'), checked: filter.noPhoto },
  ]
  // Each entry works as a switch: choosing a checked one turns it off. The two readiness filters
  // can be combined with each other and with a series, but the series entries and "No series"
  // share one field, so choosing one replaces the other.
  const pick = (id: string) => {
    if (id === 'labels') return onFilter({ ...filter, labelsUnconfirmed: !filter.labelsUnconfirmed })
    if (id === 'photo') return onFilter({ ...filter, noPhoto: !filter.noPhoto })
    if (id === 'none') return onFilter({ ...filter, series: filter.series === 'none' ? null : 'none' })
    // The fixed ids have returned by now, so only series ids are left. For example, "series:glow"
    // becomes "glow".
    const key = id.slice('series:'.length)
    // The filter holds the whole series entry and not just its key, so it is looked up again here.
    // A key that isn't found clears the series filter.
    onFilter({ ...filter, series: isSeries(key) ? null : (series.find((each) => each.key === key) ?? null) })
  }
  // The number on the "Filters" button. A chosen series together with "No product photo" gives 2.
  // The search text and the sorting aren't counted, because they have their own controls.
  const filters = Number(filter.series !== null) + Number(filter.labelsUnconfirmed) + Number(filter.noPhoto)
  return (
    <>
      <div className="brands-tools">
        <SearchField
          className="brands-search"
          value={filter.query}
          label={t('Search in {name}', { name: brand.name })}
          placeholder={t('Search products')}
          onChange={(query) => onFilter({ ...filter, query })}
          onExit={(reason) => reason === 'escape' && onFilter({ ...filter, query: '' })}
        />
        <MenuButton label={t('Filters')} className="ds-field brands-filter" entries={entries} onSelect={pick}>
          {t('Filters')}
          {filters > 0 && <Badge tone="brand">{filters}</Badge>}
          <Icon name="16.chevron.down" />
        </MenuButton>
        <Select
          label={t('Sort')}
          width="hug"
          value={filter.sort}
          options={[
            { value: 'name', label: t('Sort by name') },
            { value: 'series', label: t('Sort by series') },
          ]}
          onChange={(sort) => onFilter({ ...filter, sort })}
        />
        <Button className="brands-end" icon="24.plus.small" onClick={onNewProduct}>
          {t('New product')}
        </Button>
      </div>
      {shown.length ? (
        <ul className="brands-cards" aria-label={t('Products')} data-picking={picked.length > 0 || undefined}>
          {shown.map((product) => (
            <ProductCard
              key={product.id}
              brand={brand}
              product={product}
              picked={chosen.includes(product.id)}
              onPick={
                actions &&
                ((on) => setChosen(on ? [...chosen, product.id] : chosen.filter((id) => id !== product.id)))
              }
              onOpen={() => onProduct(product.id)}
            />
          ))}
        </ul>
      ) : (
        <p className="brands-none">
          {t('No product matches these filters.')}{' '}
          <Button variant="link" onClick={() => onFilter({ ...NO_FILTER, sort: filter.sort })}>
            {t('Clear')}
          </Button>
        </p>
      )}
      {actions && picked.length > 0 && (
        <SelectedProductsBar brand={brand} picked={picked} actions={actions} onClear={() => setChosen([])} />
      )}
    </>
  )
}

interface ProductCardProps {
  brand: Brand
  product: Product
  picked: boolean
  /** Selects or deselects the product. Null if there are no actions for selected products. */
  onPick: ((on: boolean) => void) | null
  onOpen: () => void
}

/**
 * One product in the list. The photo and the name are separate buttons that both open the product,
 * and the checkbox stands outside them, so selecting a product doesn't open it.
 */
function ProductCard({ brand, product, picked, onPick, onOpen }: ProductCardProps) {
  const t = useT()
  const { name, series, images } = product
  // A product without a product photo still shows its first image, whatever its role. Only a
  // product without any images gets the icon.
  const photo = findProductPhoto(product) ?? images[0]
  // Only the first gap is named, to keep the card small, and the rest are counted. Three gaps give
  // the first one followed by " +2", a single gap has no number, and a product without gaps gets
  // "Ready".
  const [gap, ...others] = listProductGaps(product)
  return (
    <li className="brands-card" data-picked={picked || undefined}>
      {onPick && (
        <span className="brands-pick">
          <Checkbox label={t('Select {name}', { name })} hideLabel checked={picked} onChange={onPick} />
        </span>
      )}
      <button
        type="button"
        className="brands-card-photo"
        aria-label={t('Open {name}', { name })}
        onClick={onOpen}
      >
        {photo ? <LibraryImage brandId={brand.id} imageId={photo.id} /> : <Icon name="24.image" />}
      </button>
      <button type="button" className="brands-name" onClick={onOpen}>
        {name}
      </button>
      <div className="brands-chips">
        {series && <Badge>{series}</Badge>}
        {gap ? (
          <Badge tone="warning">
            {t(gap)}
            {others.length > 0 && ` +${others.length}`}
          </Badge>
        ) : (
          <Badge tone="success">{t('Ready')}</Badge>
        )}
      </div>
    </li>
  )
}
