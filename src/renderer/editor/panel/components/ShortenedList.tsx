import { type ReactNode, useState } from 'react'
import { Button, useT } from '../../../design/index.ts'

/**
 * A list is shown in full if it has at most this many items more than `SHORTENED_LENGTH`, because hiding one or two
 * items isn't worth a button.
 */
const MAX_HIDDEN_FOR_FULL_LIST = 2
/** Number of items that a shortened list shows. */
const SHORTENED_LENGTH = 6

interface ShortenedListProps<Item> {
  items: readonly Item[]
  /** Id of the layer that the list belongs to. The list is shortened again when another layer is selected. */
  of: string
  fold?: boolean
  children: (item: Item) => ReactNode
}

/** Shows the first items of a long list, and a button that shows the rest. */
export function ShortenedList<Item>({ items, of, fold = true, children }: ShortenedListProps<Item>) {
  const t = useT()
  const [unfolded, setUnfolded] = useState<string | null>(null)
  const all = !fold || unfolded === of || items.length <= SHORTENED_LENGTH + MAX_HIDDEN_FOR_FULL_LIST
  return (
    <>
      {(all ? items : items.slice(0, SHORTENED_LENGTH)).map(children)}
      {!all && (
        <Button
          variant="ghost"
          className="component-more"
          icon="16.chevron.down"
          onClick={() => setUnfolded(of)}
        >
          {t('Show {n} more', { n: items.length - SHORTENED_LENGTH })}
        </Button>
      )}
    </>
  )
}
