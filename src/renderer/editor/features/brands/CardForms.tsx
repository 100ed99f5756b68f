import { lazy, Suspense } from 'react'
import { useBrands } from '../../../brands/repo.ts'
import { Button, Spinner, useT } from '../../../design/index.ts'
import type { CardForm } from '../agents/cards/forms.ts'

/** The forms of the Brands screen, as a manager asks its owner to fill them in. */

const BrandForm = lazy(() =>
  import('../../../brands/BrandForm.tsx').then((found) => ({ default: found.BrandForm })),
)
const ProductForm = lazy(() =>
  import('../../../brands/ProductForm.tsx').then((found) => ({ default: found.ProductForm })),
)

/** px of what was said that stay in sight. */
const ABOVE = 32

/** A form is taller than the chat: whoever is at its end sees where it begins, not its last button. */
function showStart(form: HTMLElement | null): void {
  const top = form?.closest('.agent-card')?.getBoundingClientRect().top
  const chat = form?.closest('.agent-messages')?.parentElement
  // whoever reads further up stays there
  if (chat && top !== undefined && top < innerHeight)
    chat.scrollTop += top - chat.getBoundingClientRect().top - ABOVE
}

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
  const brand = brands.find(({ id }) => id === card.brandId) ?? null
  if (card.brandId && !brand) return unusable(t("This brand isn't in the library any more"))
  const { prefill } = card
  const shared = { ...{ prefill, inCard: true }, onClose: cancel }
  return (
    <Suspense fallback={<Spinner />}>
      <div ref={showStart}>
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
      </div>
    </Suspense>
  )
}
