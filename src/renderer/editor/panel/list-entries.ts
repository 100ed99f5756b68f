import { useState } from 'react'
import { EntryIds } from '../../../shared/document/index.ts'
import { idsKey } from '../controller/hooks.ts'

/**
 * Identifies the entries of a layer's lists, such as its fills, by numbers. Another user, an agent or undo may change
 * the list while the user is editing one of its entries, so an index isn't enough. Open settings and unfinished text
 * belong to the entry's number, and disappear if the entry is removed.
 */

/**
 * Returns a number for each entry of a list. An entry keeps its number when other entries are added, removed or moved.
 * `layers` are the ids of the layers that share the list.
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
 * Remembers for which item of a list the settings are open. Closes them when the selection changes. Also returns the
 * numbers that identify the items.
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
   * Returns the entry's index in a later version of the list, or -1 if the entry was removed. It also works after the
   * component has unmounted, for example when a chosen image has finally loaded.
   */
  placeIn: (list: readonly object[]) => number
}

/**
 * Returns the current index of an entry whose settings were opened when it was at `initialIndex`. Returns null if the
 * entry was removed. `openRequest` is the object that opened the settings. If it is replaced by another one, the entry
 * that is at `initialIndex` now is tracked instead.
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
