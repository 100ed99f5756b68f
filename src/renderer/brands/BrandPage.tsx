import { useState } from 'react'
import { productGaps } from '../../shared/brands/missing.ts'
import { type Brand, type Product, packshotOf } from '../../shared/brands/records.ts'
import { filterProducts, NO_FILTER, type ProductFilter, seriesCounts } from '../../shared/brands/search.ts'
import { tx } from '../../shared/i18n/index.ts'
import {
  Badge,
  Button,
  EmptyState,
  Icon,
  MenuButton,
  type MenuEntry,
  ScrollArea,
  SearchField,
  Select,
  Tabs,
  useT,
} from '../design/index.ts'
import { DeleteBrand } from './BrandList.tsx'
import { BrandLogo, LibraryImage, StoredPicture } from './Pictures.tsx'
import { Section, TopBar } from './parts.tsx'

export type BrandTab = 'products' | 'identity' | 'formats'

interface BrandPageProps {
  brand: Brand
  tab: BrandTab
  onTab: (tab: BrandTab) => void
  filter: ProductFilter
  onFilter: (filter: ProductFilter) => void
  onBack: () => void
  onClose?: () => void
  onEdit: () => void
  onProduct: (productId: string) => void
  onNewProduct: () => void
  onGone: () => void
}

const SUMMARY = 160

/** The first sentence, as far as a line holds it. */
function toneSummary(tone: string): string {
  const [first = ''] = tone.trim().split(/(?<=[.!?])\s|\n/)
  return first.length > SUMMARY ? `${first.slice(0, SUMMARY).trimEnd()}…` : first
}

export function BrandPage(props: BrandPageProps) {
  const t = useT()
  const { brand, tab, onTab, onBack, onClose, onEdit, onGone } = props
  const [deleting, setDeleting] = useState(false)
  const { name, products, tone } = brand
  return (
    <>
      <TopBar
        onBack={onBack}
        onClose={onClose}
        title={
          <nav className="brands-path" aria-label={t('Breadcrumb')}>
            <button type="button" onClick={onBack}>
              {t('Brands')}
            </button>
            <span aria-hidden>/</span>
            <span>{name}</span>
          </nav>
        }
      />
      <ScrollArea className="brands-scroll">
        <div className="brands-hero">
          <span className="brands-hero-logo">
            <BrandLogo brand={brand} />
          </span>
          <div>
            <h2>{name}</h2>
            <p className="brands-quiet">{toneSummary(tone) || t('No tone described yet.')}</p>
          </div>
          <Button onClick={onEdit}>{tx('brand', 'Edit')}</Button>
          <MenuButton
            label={t('{name} options', { name })}
            className="brands-more"
            align="end"
            entries={[{ id: 'delete', label: t('Delete brand') }]}
            onSelect={() => setDeleting(true)}
          >
            <Icon name="24.more" />
          </MenuButton>
        </div>
        <Tabs
          label={t('Brand')}
          value={tab}
          onChange={onTab}
          idBase="brand"
          tabs={[
            { value: 'products', label: t('Products'), badge: products.length },
            { value: 'identity', label: t('Identity') },
            { value: 'formats', label: t('Formats') },
          ]}
        />
        <div role="tabpanel" id={`brand-panel-${tab}`} className="brands-tab">
          {tab === 'products' ? (
            <ProductsTab {...props} />
          ) : tab === 'identity' ? (
            <IdentityTab brand={brand} />
          ) : (
            <FormatsTab brand={brand} />
          )}
        </div>
      </ScrollArea>
      {deleting && <DeleteBrand brand={brand} onClose={() => setDeleting(false)} onGone={onGone} />}
    </>
  )
}

function ProductsTab({ brand, filter, onFilter, onProduct, onNewProduct }: BrandPageProps) {
  const t = useT()
  const { products } = brand
  const shown = filterProducts(products, filter)
  if (!products.length)
    return (
      <EmptyState
        size="page"
        icon="24.image"
        title={t('No products yet.')}
        action={{ label: t('New product'), onClick: onNewProduct }}
      />
    )
  const { series, none } = seriesCounts(products)
  const isSeries = (key: string) => typeof filter.series === 'object' && filter.series?.key === key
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
  const pick = (id: string) => {
    if (id === 'labels') return onFilter({ ...filter, labelsUnconfirmed: !filter.labelsUnconfirmed })
    if (id === 'photo') return onFilter({ ...filter, noPhoto: !filter.noPhoto })
    if (id === 'none') return onFilter({ ...filter, series: filter.series === 'none' ? null : 'none' })
    const key = id.slice('series:'.length)
    onFilter({ ...filter, series: isSeries(key) ? null : (series.find((each) => each.key === key) ?? null) })
  }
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
        <ul className="brands-cards" aria-label={t('Products')}>
          {shown.map((product) => (
            <ProductCard
              key={product.id}
              brand={brand}
              product={product}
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
    </>
  )
}

function ProductCard({ brand, product, onOpen }: { brand: Brand; product: Product; onOpen: () => void }) {
  const t = useT()
  const { name, series, images } = product
  const photo = packshotOf(product) ?? images[0]
  const [gap, ...others] = productGaps(product)
  return (
    <li className="brands-card">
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

function IdentityTab({ brand }: { brand: Brand }) {
  const t = useT()
  const { id, logos, colors, fonts, tone } = brand
  const pictures = (role: 'logo' | 'style') => (
    <ul className="brands-pictures" data-large="">
      {logos
        .filter((image) => image.role === role)
        .map((image) => (
          <StoredPicture key={image.id} brandId={id} image={image} />
        ))}
    </ul>
  )
  const none = (words: string) => <p className="brands-quiet">{words}</p>
  return (
    <>
      <Section title={t('Logos')}>
        {logos.some(({ role }) => role === 'logo') ? pictures('logo') : none(t('No logo yet.'))}
      </Section>
      <Section title={t('Colours')}>
        {colors.length ? (
          <ul className="brands-tiles">
            {colors.map(({ name, hex }, at) => (
              <li key={at}>
                <i style={{ background: hex }} />
                <span>{name || hex}</span>
                <span className="brands-quiet">{hex}</span>
              </li>
            ))}
          </ul>
        ) : (
          none(t('No colours yet.'))
        )}
      </Section>
      <Section title={t('Fonts')}>
        {fonts.length ? (
          <ul className="brands-tiles">
            {fonts.map((font, at) => (
              <li key={at}>
                <b style={{ fontFamily: `${JSON.stringify(font)}, var(--ds-font-family)` }}>Aa</b>
                <span>{font}</span>
              </li>
            ))}
          </ul>
        ) : (
          none(t('No font yet'))
        )}
      </Section>
      <Section title={t('Tone and look')}>
        <p className="brands-text">{tone || t('No tone described yet.')}</p>
      </Section>
      {logos.some(({ role }) => role === 'style') && (
        <Section title={t('Style pictures')}>{pictures('style')}</Section>
      )}
    </>
  )
}

function FormatsTab({ brand: { formats } }: { brand: Brand }) {
  const t = useT()
  if (!formats.length) return <p className="brands-quiet">{t('No formats yet.')}</p>
  return (
    <ul className="brands-tiles">
      {formats.map(({ name, width, height }, at) => (
        <li key={at}>
          <span className="brands-shape">
            <i
              style={{ aspectRatio: `${width} / ${height}`, [width > height ? 'width' : 'height']: '100%' }}
            />
          </span>
          <span>{name}</span>
          <span className="brands-quiet">
            {width} × {height}
          </span>
        </li>
      ))}
    </ul>
  )
}
