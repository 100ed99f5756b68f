import { type ReactNode, useState } from 'react'
import { Button, useT } from '../../../design/index.ts'

/** How many items a list may have beyond `FOLD` without being shortened: hiding one or two isn't worth a button. */
const SLACK = 2
/** Number of items that a shortened list shows. */
const FOLD = 6

interface FoldedProps<Item> {
  items: readonly Item[]
  /** Id of the layer that the list belongs to. The list is shortened again when another layer is selected. */
  of: string
  fold?: boolean
  children: (item: Item) => ReactNode
}

/** Shows the first items of a long list, and a button that shows the rest. */
export function Folded<Item>({ items, of, fold = true, children }: FoldedProps<Item>) {
  const t = useT()
  const [unfolded, setUnfolded] = useState<string | null>(null)
  const all = !fold || unfolded === of || items.length <= FOLD + SLACK
  return (
    <>
      {(all ? items : items.slice(0, FOLD)).map(children)}
      {!all && (
        <Button
          variant="ghost"
          className="component-more"
          icon="16.chevron.down"
          onClick={() => setUnfolded(of)}
        >
          {t('Show {n} more', { n: items.length - FOLD })}
        </Button>
      )}
    </>
  )
}
