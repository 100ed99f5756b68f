import type { Brand } from '../../../shared/brands/records.ts'
import { brandList, knownBrand, useBrands } from '../../brands/repo.ts'
import type { EditorController } from '../controller/controller.ts'
import { useUi } from '../controller/hooks.ts'
import { canWritePosts, socialOf, useSocialBoard } from './board.ts'
import { editorWriter, writePageBrand } from './records.ts'

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    /** Picked for a page that has none stored; null: picked to have none. */
    socialBrandId?: string | null
  }
}

/** Which brand new posts of the board get, as far as this computer knows it. */
export const boardBrand = (ed: EditorController): Brand | null =>
  knownBrand(socialOf(ed).get().brandId ?? ed.ui.get().socialBrandId)

/** Also one that lies on another computer: new posts wear its name all the same. */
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

export function pickBoardBrand(ed: EditorController, brandId: string | null): void {
  const { page } = ed.store
  if (page && canWritePosts(ed)) editorWriter(ed)('Brand', () => writePageBrand(ed, page, brandId))
  ed.ui.set({ socialBrandId: brandId })
}

/** The choice is there again when the file is opened again. */
export function keepBoardBrand({ ui, source }: EditorController): () => void {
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
    // menus and new posts ask for brands without waiting
    brandList.subscribe(() => {}),
  ]
  return () => offs.forEach((off) => void off())
}
