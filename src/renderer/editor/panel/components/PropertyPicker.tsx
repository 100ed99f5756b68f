/*
 * Lets the user bind a layer's field to one of the given component properties, or go on to create
 * a new one. The search text narrows `defs` on each render, and the rows show what is left. A key
 * handler around the whole content links the search field to the rows, so a property can be found
 * and picked without the mouse. Picking a row reports it through `onPick` and then closes the
 * popover, while the plus button only hands itself to `onCreate`.
 */
import { type KeyboardEvent, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { intlLocale } from '../../../../shared/i18n/index.ts'
import type { ComponentPropType } from '../../../../shared/schema/index.ts'
import { normalizeForSearch } from '../../../../shared/store/browse.ts'
import {
  Icon,
  IconButton,
  moveFocusByKey,
  Popover,
  type PopoverProps,
  SearchField,
  Select,
  useT,
} from '../../../design/index.ts'
import type { PropertyDef } from '../../components/instance-model.ts'
import { PROPERTY_ICON, PROPERTY_TYPE_LABEL } from '../../components/labels.ts'

const PROPERTY_PICKER_WIDTH = 240

interface Props extends Pick<PopoverProps, 'anchor' | 'ignore'> {
  definer: NodeRecord
  type: ComponentPropType
  /** The properties to choose from. */
  defs: readonly PropertyDef[]
  /**
   * The row with the same id gets the check mark. Null means that the field isn't bound yet.
   */
  current: PropertyDef | null
  onPick: (def: PropertyDef) => void
  /**
   * Called when the user wants to create a property instead. `anchor` is the button to show the property's editor next
   * to.
   */
  onCreate: (anchor: Element) => void
  onClose: () => void
}

/** Returns the translated name of a property type in lower case, for use within a sentence. */
export const propertyTypeInSentence = (t: (text: string) => string, type: ComponentPropType): string =>
  t(PROPERTY_TYPE_LABEL[type]).toLocaleLowerCase(intlLocale())

/**
 * Gives the small text beside a property's name. A boolean counts as true unless its initial value
 * is explicitly false, so a missing value shows "True". A text shows its characters, and other
 * types show nothing.
 */
function defaultValueSummary(t: (text: string) => string, { type, initialValue }: PropertyDef): string {
  if (type === 'BOOL') return initialValue?.boolValue === false ? t('False') : t('True')
  return type === 'TEXT' ? (initialValue?.textValue?.characters ?? '') : ''
}

/** Popover for choosing the component property that a layer's field is bound to. */
export function PropertyPicker({ definer, type, defs, current, onPick, onCreate, onClose, ...place }: Props) {
  const t = useT()
  const [query, setQuery] = useState('')
  // Query and names go through the same normalization, so that they are compared alike. Spaces
  // around the query don't count.
  const wanted = normalizeForSearch(query.trim())
  const found = defs.filter(({ name = '' }) => normalizeForSearch(name).includes(wanted))
  const word = propertyTypeInSentence(t, type)
  // Runs in the capture phase, before the key handlers of the search field and the rows. Outside
  // the input, `moveFocusByKey` moves the focus between rows.
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    // During text composition, Enter confirms the composed characters and must not pick a row.
    if (event.nativeEvent.isComposing) return
    const row = '[role="menuitemradio"]'
    if ((event.target as Element).tagName !== 'INPUT')
      return void moveFocusByKey(event, row, () => true, 'vertical')
    const first = event.currentTarget.querySelector<HTMLElement>(row)
    // Enter picks the topmost match, but only after something was typed, so that a stray Enter in
    // a freshly opened popover binds nothing.
    if (event.key === 'ArrowDown') first?.focus()
    else if (event.key === 'Enter' && wanted) first?.click()
    else return
    // Only ArrowDown and Enter with a query get here. Other keys returned above and still reach
    // the search field as typing.
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <Popover
      {...place}
      placement="bottom-start"
      width={PROPERTY_PICKER_WIDTH}
      label={t('Apply {type} property', { type: word })}
      onClose={onClose}
    >
      <div className="property-picker" onKeyDownCapture={onKeyDown}>
        <header>
          <SearchField autoFocus value={query} onChange={setQuery} />
          <IconButton icon="24.close.small" label={t('Close')} onClick={onClose} />
        </header>
        <div className="property-picker-source">
          <Select
            label={t('Library')}
            variant="ghost"
            value="all"
            options={[{ value: 'all', label: t('All libraries') }]}
            onChange={() => {}}
          />
          <IconButton
            icon="24.plus.small"
            label={t('Create {type} property', { type: word })}
            onClick={(event) => onCreate(event.currentTarget)}
          />
        </div>
        <div role="menu" aria-label={t('Apply {type} property', { type: word })}>
          <h3>{t('Properties in {name}', { name: definer.name ?? '' })}</h3>
          {found.map((def) => (
            <button
              key={def.id}
              type="button"
              role="menuitemradio"
              aria-checked={def.id === current?.id}
              onClick={() => {
                // Enter in the search field ends up here too, because it clicks the first row.
                onPick(def)
                onClose()
              }}
            >
              <span className="property-picker-check">
                {def.id === current?.id && <Icon name="16.check" />}
              </span>
              <Icon name={PROPERTY_ICON[def.type ?? type]} />
              <span>{def.name}</span>
              <small>{defaultValueSummary(t, def)}</small>
            </button>
          ))}
          {found.length === 0 && (
            <p className="property-picker-none">
              {wanted ? t('No results for “{query}”', { query: query.trim() }) : t('No properties yet')}
            </p>
          )}
        </div>
      </div>
    </Popover>
  )
}
