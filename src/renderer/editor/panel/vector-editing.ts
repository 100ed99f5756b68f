import { useEditor, useStoreSlice } from '../controller/hooks.ts'

/** Returns the id of the layer whose path is being edited, or null if there is none. */
export const useVectorEditing = (): string | null =>
  useStoreSlice(useEditor().vector.state, ({ active, ref }) => (active ? ref : null))
