/*
 * Turns a variant error into a translated warning, or renders nothing if there is nothing to say.
 * The wording depends on what is selected: for a whole set it speaks of some variants and mostly
 * offers a link that selects them, and for single variants it speaks of the selection itself.
 */
import type { ReactNode } from 'react'
import type { VariantError } from '../../../../shared/components/variants.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { Button, Icon, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'

interface Props {
  /** Whether the component set is selected, rather than some of its variants. */
  isSet: boolean
  error: VariantError
  /**
   * What the link in a set's message selects.
   */
  variants: readonly string[]
  /**
   * Chooses between singular and plural in the messages for selected variants. The messages for a
   * set don't use it.
   */
  count: number
}

/**
 * Shown in bold after the messages about invalid names, as a pattern for the right form.
 */
const NAME_FORMAT = 'Property=Value, Property=Value'

/** Warns about invalid names or conflicting property values among the variants of a component set. */
export function VariantErrorMessage({ isSet, error, variants, count }: Props) {
  const t = useT()
  const ed = useEditor()
  // Used only in messages for a set, since otherwise variants are selected already.
  const select = (label: string) => (
    <Button variant="link" onClick={() => ed.engine.setSelection(variants)}>
      {label}
    </Button>
  )
  const format = <strong>{t(NAME_FORMAT)}</strong>
  const errorMessage = (): ReactNode => {
    switch (error) {
      case 'PARSE_ERROR':
        return isSet ? (
          <>
            {t('Some layers have invalid names')} {format} {select(t('Select invalid variants'))}
          </>
        ) : (
          <>
            {tp(count, 'This layer has an invalid name', 'These layers have invalid names')} {format}
          </>
        )
      case 'DUPLICATE_STATE_ERROR':
        return isSet ? (
          <>
            {t('Some variants have the same property values applied')}{' '}
            {select(t('Select conflicting variants'))}
          </>
        ) : (
          tp(
            count,
            'The properties and values of this variant are conflicting',
            'The properties and values of these variants are conflicting',
          )
        )
      case 'MISSING_PROPERTIES_ERROR':
        return isSet ? (
          <>
            {t('Some variants are missing properties')} {select(t('Select invalid variants'))}
          </>
        ) : (
          tp(
            count,
            'This variant is missing one or more properties',
            'These variants are missing one or more properties',
          )
        )
      case 'TOO_MANY_STATES_ERROR':
        // Concerns the set as a whole. With only variants selected this gives false, so no warning
        // appears.
        return isSet && t('Components with more than 1000 variants may experience performance issues')
      default:
        return null
    }
  }
  // Worked out before rendering, so that null or false leaves out the whole box instead of showing
  // an icon without text.
  const text = errorMessage()
  return (
    text && (
      <div role="status" className="variant-error">
        <Icon name="16.warning" />
        <p>{text}</p>
      </div>
    )
  )
}
