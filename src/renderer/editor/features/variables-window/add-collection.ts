import { createCollection } from '../../variables/index.ts'
import type { WindowModel } from './window-model.ts'

/** Creates a collection, shows it, and lets the user type its name. */
export function createCollectionAndEditName({ ed, show, set }: WindowModel): void {
  const made = createCollection(ed)
  if (!made) return
  show(made)
  set({ renaming: { kind: 'collection', id: made } })
}
