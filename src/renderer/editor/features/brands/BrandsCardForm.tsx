/*
 * Shows the brand or product form in a chat card and passes the outcome to `onAnswer`: the id of
 * what was saved, or `cancelled`. Until the brands are loaded the card shows a spinner, and if
 * they can't be loaded, or the card's brand is gone, a message with a Cancel button. The forms are
 * loaded on demand, and the chat is told only once the form is on screen.
 */
import { lazy, type ReactNode, Suspense, useEffect, useRef } from 'react'
import { useBrands } from '../../../brands/brands-repository.ts'
import { Button, Spinner, useT } from '../../../design/index.ts'
import { CARD_SHOWN_EVENT } from '../agents/cards/card-events.ts'
import type { CardForm } from '../agents/cards/card-forms.ts'

const BrandForm = lazy(() =>
  import('../../../brands/BrandForm.tsx').then((found) => ({ default: found.BrandForm })),
)
const ProductForm = lazy(() =>
  import('../../../brands/ProductForm.tsx').then((found) => ({ default: found.ProductForm })),
)

/** Notifies the chat that the card is visible, once its lazily loaded form has rendered. */
function CardShownNotifier({ children }: { children: ReactNode }) {
  const form = useRef<HTMLDivElement>(null)
  // Runs when the form is mounted, not while the spinner stands in for it. The event must bubble
  // to reach listeners on the elements around the card. `void` drops the boolean result, which
  // React would otherwise take for a cleanup function.
  useEffect(() => void form.current?.dispatchEvent(new Event(CARD_SHOWN_EVENT, { bubbles: true })), [])
  return <div ref={form}>{children}</div>
}

/**
 * A card in the agents' chat that asks the user to fill in a brand or a product. Uses the forms of the Brands screen.
 */
export const BrandsCardForm: CardForm = ({ card, onAnswer }) => {
  const t = useT()
  const { brands, error } = useBrands()
  const cancel = () => onAnswer({ cancelled: true })
  const unusable = (words: string) => (
    <>
      <p role="alert">{words}</p>
      <div>
        <Button onClick={cancel}>{t('Cancel')}</Button>
      </div>
    </>
  )
  if (!brands) return error ? unusable(error) : <Spinner />
  // Null is valid for a brand form, which then opens without an existing brand. Only an id that
  // matches no brand is refused.
  const brand = brands.find(({ id }) => id === card.brandId) ?? null
  if (card.brandId && !brand) return unusable(t("This brand isn't in the library any more"))
  const { prefill } = card
  const shared = { prefill, card: `card:${card.id}`, onClose: cancel }
  return (
    <Suspense fallback={<Spinner />}>
      <CardShownNotifier>
        {card.kind === 'brand-form' ? (
          <BrandForm {...shared} brand={brand} onDone={(brandId) => onAnswer({ brandId })} />
        ) : (
          <ProductForm
            {...shared}
            brand={brand!}
            product={brand!.products.find(({ id }) => id === card.productId) ?? null}
            onDone={(productId) => onAnswer({ productId })}
          />
        )}
      </CardShownNotifier>
    </Suspense>
  )
}
