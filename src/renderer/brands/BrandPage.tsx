/*
 * Shows one brand: a header with its logo, tone and actions, and below it a tab for products,
 * identity or formats. The page holds no brand data of its own. Tab, filter and navigation belong
 * to the parent, which also opens the forms, so a click here mostly ends in a callback. The
 * identity and formats tabs just display the record, while the products tab receives all of the
 * page's props. Deletion is the one change started here: it uses the dialog shared with the list,
 * then tells the parent to leave the page.
 */
import { useState } from 'react'
import type { Brand } from '../../shared/brands/records.ts'
import type { ProductFilter } from '../../shared/brands/search.ts'
import { tx } from '../../shared/i18n/index.ts'
import { Button, Icon, MenuButton, ScrollArea, Tabs, useT } from '../design/index.ts'
import { useBrandsActions } from './actions.ts'
import { DeleteBrandDialog } from './BrandList.tsx'
import { Section, TopBar } from './common.tsx'
import { BrandLogo, StoredPicture } from './Pictures.tsx'
import { ProductsTab } from './ProductsTab.tsx'

/**
 * The value is also part of the panel's id, as in `brand-panel-identity`. The page shows the
 * formats for any value other than the first two, so another tab needs its own branch.
 */
export type BrandTab = 'products' | 'identity' | 'formats'

/**
 * The whole object is passed on to `ProductsTab`, so members such as `filter` and `onProduct` are
 * needed although the page itself doesn't read them.
 */
export interface BrandPageProps {
  brand: Brand
  /**
   * Held by the parent, as is `filter`, because opening a product replaces this page. Both are
   * unchanged when the user comes back.
   */
  tab: BrandTab
  onTab: (tab: BrandTab) => void
  filter: ProductFilter
  onFilter: (filter: ProductFilter) => void
  onBack: () => void
  onClose?: () => void
  onEdit: () => void
  onProduct: (productId: string) => void
  onNewProduct: () => void
  /**
   * Called after this page's dialog has deleted the brand. The parent must then show something
   * else, as there is no brand left for this page.
   */
  onGone: () => void
}

const MAX_SUMMARY_LENGTH = 160

/** Returns the first sentence of a brand's tone, cut to a length that fits into one line. */
function summariseTone(tone: string): string {
  // Splits at white space after `.`, `!` or `?`, or at a line break. The lookbehind leaves the
  // punctuation in the sentence: "Warm and direct. No jargon." gives "Warm and direct.", while
  // "2.5" isn't split because no space follows the point. An empty tone gives an empty string, for
  // which the page shows its placeholder.
  const [first = ''] = tone.trim().split(/(?<=[.!?])\s|\n/)
  // A sentence of exactly 160 characters stays whole. A longer one keeps at most 160, without a
  // space before the ellipsis, so the result has up to 161.
  return first.length > MAX_SUMMARY_LENGTH ? `${first.slice(0, MAX_SUMMARY_LENGTH).trimEnd()}…` : first
}

export function BrandPage(props: BrandPageProps) {
  const t = useT()
  // Null if the surrounding view provides no actions. The buttons "Ask agent" and "Design posts"
  // are then left out.
  const actions = useBrandsActions()
  const { brand, tab, onTab, onBack, onClose, onEdit, onGone } = props
  // A flag is enough here, unlike in the list, because the page is about a single brand.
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
            <p className="brands-quiet">{summariseTone(tone) || t('No tone described yet.')}</p>
          </div>
          <Button onClick={onEdit}>{tx('brand', 'Edit')}</Button>
          {actions && (
            <>
              <Button onClick={() => actions.askAgent(t('About {name}: ', { name }))}>
                {t('Ask agent')}
              </Button>
              <Button variant="primary" onClick={() => actions.designPosts(brand, [])}>
                {t('Design posts')}
              </Button>
            </>
          )}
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
      {deleting && <DeleteBrandDialog brand={brand} onClose={() => setDeleting(false)} onGone={onGone} />}
    </>
  )
}

/**
 * Each font name is shown in its own font. `JSON.stringify` puts the name in quotes, so one with
 * spaces or digits still counts as a single family in CSS; if that font isn't available, the
 * design system's font is used.
 */
function IdentityTab({ brand }: { brand: Brand }) {
  const t = useT()
  const { id, logos, colors, fonts, tone } = brand
  // Logos and style pictures share the list `logos` and differ by `role`. Callers check first that
  // the role occurs, so this doesn't render an empty list.
  const pictures = (role: 'logo' | 'style') => (
    <ul className="brands-pictures" data-large="">
      {logos
        .filter((image) => image.role === role)
        .map((image) => (
          <StoredPicture key={image.id} brandId={id} image={image} />
        ))}
    </ul>
  )
  // Placeholder for an empty section. Style pictures have none: their whole section is left out if
  // there are none.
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

/**
 * Draws each format as a small shape with the right proportions. The longer side gets 100% and
 * `aspectRatio` yields the other: 1920 × 1080 fills the width, 1080 × 1350 fills the height and is
 * 80% as wide as it is high. A square goes by its height.
 */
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
