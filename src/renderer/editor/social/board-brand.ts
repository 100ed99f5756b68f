import type { Brand } from '../../../shared/brands/records.ts'
import { brandList, findLoadedBrand, useBrands } from '../../brands/brands-repository.ts'
import type { EditorController } from '../controller/controller.ts'
import { useUi } from '../controller/hooks.ts'
import { canWritePosts, socialOf, useSocialBoard } from './board.ts'
import { newStepRunner, writePageBrand } from './post-data.ts'

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    /** The brand that new posts get on pages without a brand of their own. Null if the user has chosen "No brand". */
    socialBrandId?: string | null
  }
}

/** Returns the brand for new posts of the board, or null if there is none or it isn't on this device. */
export const boardBrand = (ed: EditorController): Brand | null =>
  findLoadedBrand(socialOf(ed).get().brandId ?? ed.ui.get().socialBrandId)

/** Returns the id of the brand that new posts get. They get it even if the brand itself isn't on this device. */
export const boardBrandId = (ed: EditorController): string | null =>
  (socialOf(ed).get().brandId ?? boardBrand(ed)?.id) || null

export function useBoardBrandId(): string | null {
  const brand = useBoardBrand()
  return (useSocialBoard().brandId ?? brand?.id) || null
}

export function useBoardBrand(): Brand | null {
  const { brands } = useBrands()
  const { brandId } = useSocialBoard()
  const picked = useUi((ui) => ui.socialBrandId)
  return brands?.find(({ id }) => id === (brandId ?? picked)) ?? null
}

export function setBoardBrand(ed: EditorController, brandId: string | null): void {
  const { page } = ed.store
  if (page && canWritePosts(ed)) newStepRunner(ed)('Brand', () => writePageBrand(ed, page, brandId))
  ed.ui.set({ socialBrandId: brandId })
}

/** Stores the chosen brand with the file, and restores it when the file is opened again. */
export function persistChosenBrand({ ui, source }: EditorController): () => void {
  const kept = source.uiState?.socialBrandId
  if (ui.get().socialBrandId === undefined && (kept === null || typeof kept === 'string'))
    ui.set({ socialBrandId: kept })
  let last = ui.get().socialBrandId
  const offs = [
    ui.subscribe(() => {
      const { socialBrandId = null } = ui.get()
      if (socialBrandId === (last ?? null)) return
      last = socialBrandId
      source.setUiState?.({ socialBrandId })
    }),
    // keep the list of brands loaded, because menus and new posts need it without waiting
    brandList.subscribe(() => {}),
  ]
  return () => offs.forEach((off) => void off())
}
