/*
 * Shows the brands as cards that can be searched, opened, edited and deleted, and provides the
 * dialog that confirms a deletion. The parent supplies the brands, the search text and the
 * callbacks; the list itself remembers just the brand that waits for confirmation. The body picks
 * one of four states in this order: an error, nothing while there are no brands to judge yet, an
 * invitation if the library is empty, and the cards. A deletion goes from a card's menu to the
 * list's state and on to the dialog, which calls the repository.
 */
import { useState } from 'react'
import { brandStats, listBrandGaps } from '../../shared/brands/missing.ts'
import type { Brand } from '../../shared/brands/records.ts'
import { searchBrands } from '../../shared/brands/search.ts'
import { tp, tx } from '../../shared/i18n/index.ts'
import {
  Banner,
  Button,
  EmptyState,
  Icon,
  MenuButton,
  ScrollArea,
  SearchField,
  Swatch,
  tooltipProps,
  useT,
} from '../design/index.ts'
import { useBrandsActions } from './actions.ts'
import { BrandsLibraryButton } from './BrandsLibraryButton.tsx'
import { type BrandsState, brandsRepository } from './brands-repository.ts'
import { CompletionMeter, ConfirmDeleteDialog, TopBar } from './common.tsx'
import { BrandLogo } from './Pictures.tsx'

/**
 * `query` lives in the parent: this component is unmounted while a brand's page is shown, so local
 * state would be lost on the way back.
 */
interface BrandListProps extends BrandsState {
  query: string
  onQuery: (query: string) => void
  onOpen: (brandId: string) => void
  onNew: () => void
  onEdit: (brandId: string) => void
  onClose?: () => void
}

/**
 * `error` takes precedence over brands that are already loaded, so the cards are hidden while it
 * is set. The search field stays, as it depends on `brands` alone.
 */
export function BrandList({ brands, error, query, onQuery, onOpen, onNew, onEdit, onClose }: BrandListProps) {
  const t = useT()
  // Affects just the text for an empty library, which mentions the manager in the Agents tab if
  // actions are provided.
  const hasActions = useBrandsActions() !== null
  // Holds the whole brand, not its id, so the dialog keeps the name and product count even if the
  // list changes while it is open.
  const [deleting, setDeleting] = useState<Brand | null>(null)
  // The cards use this filtered list, while the empty state and the library button look at
  // `brands`. A search without matches therefore doesn't claim that there are no brands, and the
  // library button still gets all of them. The "New brand" card is hidden during a search, but a
  // query of spaces doesn't count as one.
  const shown = searchBrands(brands ?? [], query)
  return (
    <>
      <TopBar
        title={<h2>{t('Brands')}</h2>}
        onClose={onClose}
        actions={
          <>
            {brands && brands.length > 0 && (
              <>
                <SearchField
                  className="brands-search"
                  value={query}
                  label={t('Search brands and products')}
                  placeholder={t('Search brands and products')}
                  onChange={onQuery}
                  onExit={(reason) => reason === 'escape' && onQuery('')}
                />
                <BrandsLibraryButton brands={brands} />
              </>
            )}
            <Button variant="primary" onClick={onNew}>
              {t('New brand')}
            </Button>
          </>
        }
      />
      <ScrollArea className="brands-scroll">
        {error ? (
          <Banner tone="danger" role="alert">
            {error}
          </Banner>
        ) : !brands ? null : !brands.length ? (
          <EmptyState
            size="page"
            icon="24.library"
            title={t('No brands yet')}
            body={
              hasActions
                ? t(
                    'Add a brand with its logo, colours and products, or ask the manager in the Agents tab to create one.',
                  )
                : t('Add a brand with its logo, colours and products.')
            }
            action={{ label: t('New brand'), onClick: onNew }}
          />
        ) : (
          <>
            <ul className="brands-cards" aria-label={t('Brands')}>
              {shown.map((brand) => (
                <BrandCard
                  key={brand.id}
                  brand={brand}
                  onOpen={() => onOpen(brand.id)}
                  onEdit={() => onEdit(brand.id)}
                  onDelete={() => setDeleting(brand)}
                />
              ))}
              {!query.trim() && (
                <li>
                  <button type="button" className="brands-new" onClick={onNew}>
                    <Icon name="24.plus" />
                    {t('New brand')}
                  </button>
                </li>
              )}
            </ul>
            {!shown.length && <p className="brands-none">{t('No brand or product matches.')}</p>}
          </>
        )}
      </ScrollArea>
      {deleting && <DeleteBrandDialog brand={deleting} onClose={() => setDeleting(null)} />}
    </>
  )
}

/**
 * Used by the list and by a brand's own page. The warning counts the products of the brand it was
 * given: in English, 1 product selects the first sentence and 3 products the second.
 */
export function DeleteBrandDialog({
  brand: { id, name, products },
  onClose,
  onGone,
}: {
  brand: Brand
  onClose: () => void
  /**
   * For callers that must leave a page about the deleted brand. The list omits it, since it has
   * nothing to leave.
   */
  onGone?: () => void
}) {
  const t = useT()
  return (
    <ConfirmDeleteDialog
      title={t('Delete brand')}
      body={tp(
        products.length,
        "{name}, its {n} product and all their pictures leave the library. This can't be undone.",
        "{name}, its {n} products and all their pictures leave the library. This can't be undone.",
        { name },
      )}
      onClose={onClose}
      onConfirm={async () => {
        // Awaited so that `onGone` runs after the removal. If the removal rejects, `onGone` is
        // skipped and the rejection passes to `ConfirmDeleteDialog`.
        await brandsRepository().removeBrand(id)
        onGone?.()
      }}
    />
  )
}

/**
 * Further colours are left out without a sign: of 12 colours, a card shows the first 8.
 */
const COLORS_SHOWN = 8

/**
 * Keeps no state and derives its figures from the brand on each render. The menu handler treats
 * any id other than `edit` as a deletion, so another entry in the menu needs its own case there.
 */
function BrandCard({
  brand,
  onOpen,
  onEdit,
  onDelete,
}: {
  brand: Brand
  onOpen: () => void
  onEdit: () => void
  onDelete: () => void
}) {
  const t = useT()
  // Feeds the facts as well as the two meters. The meters are left out for a brand without
  // products, so their total is never 0.
  const stats = brandStats(brand)
  const { name, colors, fonts } = brand
  // The product count is shown even if it is 0, but series and logos give `false` at 0 and a
  // missing font gives undefined, which `filter(Boolean)` removes. With 3 products, no series, 1
  // logo and the font Lora, the line reads "3 products · 1 logo · Lora".
  const facts = [
    tp(stats.products, '{n} product', '{n} products'),
    stats.series > 0 && tp(stats.series, '{n} series', '{n} series'),
    stats.logos > 0 && tp(stats.logos, '{n} logo', '{n} logos'),
    fonts[0],
  ].filter(Boolean)
  const gaps = listBrandGaps(brand).map((gap) => t(gap))
  return (
    <li className="brands-card">
      <button
        type="button"
        className="brands-card-logo"
        aria-label={t('Open {name}', { name })}
        onClick={onOpen}
      >
        <BrandLogo brand={brand} />
      </button>
      <div className="brands-card-head">
        <button type="button" className="brands-name" onClick={onOpen}>
          {name}
        </button>
        <MenuButton
          label={t('{name} options', { name })}
          className="brands-more"
          align="end"
          entries={[
            { id: 'edit', label: tx('brand', 'Edit') },
            { id: 'delete', label: t('Delete') },
          ]}
          onSelect={(id) => (id === 'edit' ? onEdit() : onDelete())}
        >
          <Icon name="24.more" />
        </MenuButton>
      </div>
      <p className="brands-quiet">{facts.join(' · ')}</p>
      {colors.length > 0 && (
        <div className="brands-colors">
          {colors.slice(0, COLORS_SHOWN).map(({ name: color, hex }, at) => (
            <span key={at} {...tooltipProps([color, hex].filter(Boolean).join(' '))}>
              <Swatch color={hex} shape="round" size={16} />
            </span>
          ))}
        </div>
      )}
      {stats.products > 0 && (
        <>
          <CompletionMeter label={t('Product photos')} n={stats.withPhoto} of={stats.products} />
          <CompletionMeter label={t('Label texts confirmed')} n={stats.labelsConfirmed} of={stats.products} />
        </>
      )}
      {gaps.length > 0 && (
        <p className="brands-gaps">
          <Icon name="16.warning" />
          {gaps.join(' · ')}
        </p>
      )}
    </li>
  )
}
