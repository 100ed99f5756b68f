/*
 * Draws a layer's box as nested, clickable numbers: distances outside, then border width and
 * corner radii, then padding around the size. The model already contains all of them, and its
 * lists are matched to sides and corners by index alone. Radii, border and padding share one
 * helper that decides whether a number can be copied, while distances and the size have copy
 * buttons of their own.
 */
import { formatPixels, formatShortNumber } from '../../../../../shared/dev/numbers.ts'
import { formatBoxNumber, type BoxModel as Model, sizeAsCss } from '../../../../../shared/dev/panel/rows.ts'
import { useT } from '../../../../design/index.ts'
import { CopyButton } from '../copy-buttons.tsx'

/**
 * Clockwise from the top, like CSS shorthands. `distances` and `padding` are read with the same
 * index, so `padding[1]` is drawn on the right. Changing this order would move numbers to wrong
 * sides.
 */
const SIDES = ['top', 'right', 'bottom', 'left'] as const
const CORNERS = ['top-left', 'top-right', 'bottom-right', 'bottom-left'] as const

/** A number in the diagram, which is copied when the user clicks it. 0 is shown as a dash that can't be copied. */
function BoxValue({ value, at: position, tip }: { value: number; at: string; tip: string }) {
  const { value: shown, copy } = formatBoxNumber(value)
  return (
    <span data-at={position}>
      {copy === null ? (
        <span aria-hidden>{shown}</span>
      ) : (
        <CopyButton text={copy} tip={tip} label={`${tip}: ${copy}`}>
          {shown}
        </CopyButton>
      )}
    </span>
  )
}

/** Diagram of a layer's size, padding and border, and of its distances from the edges of its parent. */
export function BoxModel({ model }: { model: Model }) {
  const t = useT()
  // `distances` may be missing, and then no outer numbers are drawn. `border` is a single number
  // that is repeated on all four sides, while `radii` has one number for each corner.
  const { width, height, distances, border, radii, padding } = model
  return (
    <div className="dev-box" role="group" aria-label={t('Box model')}>
      {distances?.map((distance, i) => (
        <span key={SIDES[i]} data-at={SIDES[i]} className="dev-box-distance">
          <CopyButton text={formatPixels(distance)} tip={t('Distance')}>
            {formatShortNumber(distance)}
          </CopyButton>
        </span>
      ))}
      <div className="dev-box-border" role="group" aria-label={t('Border')}>
        <small aria-hidden>border-box</small>
        {radii.map((radius, i) => (
          <BoxValue key={CORNERS[i]} at={CORNERS[i]!} value={radius} tip={t('Radius')} />
        ))}
        {SIDES.map((side) => (
          <BoxValue key={side} at={side} value={border} tip={t('Border')} />
        ))}
        <div
          className="dev-box-padding"
          role="group"
          aria-label={t('Padding')}
          data-padded={padding.some((side) => side > 0) ? '' : undefined}
        >
          {padding.map((side, i) => (
            <BoxValue key={SIDES[i]} at={SIDES[i]!} value={side} tip={t('Padding')} />
          ))}
          <CopyButton text={sizeAsCss(model)} className="dev-box-size">
            {formatShortNumber(width)} × {formatShortNumber(height)}
          </CopyButton>
        </div>
      </div>
    </div>
  )
}
