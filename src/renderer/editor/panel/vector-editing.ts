import { useEditor, useStoreSlice } from '../controller/hooks.ts'

/** The layer whose path is being edited, null while none is. */
export const useVectorEditing = (): string | null =>
  useStoreSlice(useEditor().vector.state, ({ active, ref }) => (active ? ref : null))
