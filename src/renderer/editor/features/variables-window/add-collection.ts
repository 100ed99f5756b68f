import { createCollection } from '../../variables/index.ts'
import type { WindowModel } from './window-model.ts'

/** A new collection, whose name is asked for at once. */
export function addCollection({ ed, show, set }: WindowModel): void {
  const made = createCollection(ed)
  if (!made) return
  show(made)
  set({ renaming: { kind: 'collection', id: made } })
}
