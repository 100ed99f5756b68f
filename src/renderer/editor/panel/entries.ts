import { useState } from 'react'
import { EntryNames } from '../../../shared/document/index.ts'
import { keyOf } from '../controller/hooks.ts'

/**
 * Colleagues, agents and Undo change a layer's lists while one of their entries is being worked on here. What is open or
 * typed for an entry goes by its name, so it stays with it, and closes where the entry is gone.
 */

/** The names of the entries that some layers share. */
export function useEntryNames(list: readonly object[], layers: readonly string[] = []): readonly number[] {
  const [names] = useState(() => new EntryNames())
  return names.of(list, keyOf(layers))
}

interface OpenItem<Anchor> {
  index: number
  anchor: Anchor
}

/** The item whose settings are open, and the names of all; those of another selection stay closed. */
export function useOpenItem<Anchor = Element>(
  refs: readonly string[],
  items: readonly object[],
): [
  open: OpenItem<Anchor> | null,
  setOpen: (item: OpenItem<Anchor> | null) => void,
  names: readonly number[],
] {
  const key = keyOf(refs)
  const names = useEntryNames(items, refs)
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
  /** Its place in a later state of the list, for what comes when nothing follows it any more; -1 once it is gone. */
  placeIn: (list: readonly object[]) => number
}

/** Where an entry is by now that had a place when it was `asked` for; null once it is gone. */
export function useEntry(asked: object, place: number, list: readonly object[]): Entry | null {
  const [names] = useState(() => new EntryNames())
  const now = names.of(list)
  const [chosen, setChosen] = useState({ asked, name: now[place] })
  const next = chosen.asked === asked ? chosen : { asked, name: now[place] }
  if (next !== chosen) setChosen(next)
  const { name = -1 } = next
  const index = now.indexOf(name)
  return index < 0 ? null : { name, index, placeIn: (later) => names.of(later).indexOf(name) }
}
