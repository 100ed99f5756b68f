import { useState } from 'react'
import { EntryIds } from '../../../shared/document/index.ts'
import { idsKey } from '../controller/hooks.ts'

/**
 * Keeps track of the entries in a layer's lists, such as its fills. Colleagues, agents and undo may change a list while
 * the user is editing one of its entries. Each entry therefore gets a number that it keeps. Open settings and typed
 * text belong to this number, and disappear together with the entry.
 */

/**
 * Returns a number for each entry of a list, which it keeps when the list changes. `layers` are the layers that share
 * the list.
 */
export function useEntryNames(list: readonly object[], layers: readonly string[] = []): readonly number[] {
  const [names] = useState(() => new EntryIds())
  return names.assignIds(list, idsKey(layers))
}

interface OpenItem<Anchor> {
  index: number
  anchor: Anchor
}

/**
 * Remembers for which item the settings are open, and also returns the numbers of all items. When the selection
 * changes, the settings are closed.
 */
export function useOpenItem<Anchor = Element>(
  layerIds: readonly string[],
  items: readonly object[],
): [
  open: OpenItem<Anchor> | null,
  setOpen: (item: OpenItem<Anchor> | null) => void,
  names: readonly number[],
] {
  const key = idsKey(layerIds)
  const names = useEntryNames(items, layerIds)
  const [chosen, setChosen] = useState<{ name?: number; anchor: Anchor; key: string } | null>(null)
  const index = chosen?.key === key && chosen.name !== undefined ? names.indexOf(chosen.name) : -1
  return [
    chosen && index >= 0 ? { index, anchor: chosen.anchor } : null,
    (item) => setChosen(item && { name: names[item.index], anchor: item.anchor, key }),
    names,
  ]
}

interface Entry {
  name: number
  index: number
  /**
   * Returns the entry's index in a later version of the list, or -1 if it was removed. For events that arrive when the
   * component no longer renders.
   */
  placeIn: (list: readonly object[]) => number
}

/**
 * Returns the current position of an entry that was at index `initialIndex` when `asked` was created. Null if the entry
 * was removed.
 */
export function useTrackedEntry(
  openRequest: object,
  initialIndex: number,
  list: readonly object[],
): Entry | null {
  const [names] = useState(() => new EntryIds())
  const now = names.assignIds(list)
  const [chosen, setChosen] = useState({ asked: openRequest, name: now[initialIndex] })
  const next = chosen.asked === openRequest ? chosen : { asked: openRequest, name: now[initialIndex] }
  if (next !== chosen) setChosen(next)
  const { name = -1 } = next
  const index = now.indexOf(name)
  return index < 0 ? null : { name, index, placeIn: (later) => names.assignIds(later).indexOf(name) }
}
