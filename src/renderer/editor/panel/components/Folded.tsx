import { type ReactNode, useState } from 'react'
import { Button, useT } from '../../../design/index.ts'

/** A list this much longer than its fold isn't worth folding. */
const SLACK = 2
const FOLD = 6

interface FoldedProps<Item> {
  items: readonly Item[]
  /** Unfolded for this one alone. */
  of: string
  fold?: boolean
  children: (item: Item) => ReactNode
}

/** The first items of a list, and a button for the rest. */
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
