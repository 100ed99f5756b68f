import { t } from '../../../../../shared/i18n/index.ts'
import type { MenuEntry } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'

export interface SafeAreaLook {
  /** Opacity of the marks, from 0 to 1. */
  opacity: number
  /** "auto", or the id of one of the `SAFE_COLORS`. */
  color: string
}

declare module '../../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Whether to mark the areas of posts that platforms cover with their own controls. Unset means true. */
    socialSafeAreas?: boolean
    safeAreaLook?: SafeAreaLook
  }
}

const SAFE_AREA_OPACITIES = [0.15, 0.25, 0.4, 0.6] as const

/**
 * Colours for marking the areas that platforms cover. With "auto", the first colour that hardly occurs in the post is
 * used. `hues` is the range of hues in degrees that count as the colour; the range of red continues from 360 to 0.
 */
export const SAFE_COLORS = [
  { id: 'red', label: 'Red', token: 'folder-red', hues: [345, 40] },
  { id: 'yellow', label: 'Yellow', token: 'folder-yellow', hues: [40, 75] },
  { id: 'green', label: 'Green', token: 'folder-green', hues: [75, 170] },
  { id: 'blue', label: 'Blue', token: 'folder-blue', hues: [170, 250] },
  { id: 'violet', label: 'Violet', token: 'folder-purple', hues: [250, 345] },
] as const

const DEFAULT_APPEARANCE: SafeAreaLook = { opacity: 0.25, color: 'auto' }

export const safeAreaAppearance = ({ safeAreaLook: look }: { safeAreaLook?: SafeAreaLook }): SafeAreaLook =>
  look ?? DEFAULT_APPEARANCE

export const toggleSafeAreas = ({ ui }: EditorController): void =>
  ui.set({ socialSafeAreas: ui.get().socialSafeAreas === false })

const [OPACITY, COLOR] = ['opacity:', 'color:']

export function applySafeAreaMenuChoice({ ui }: EditorController, menuItemId: string): void {
  const look = safeAreaAppearance(ui.get())
  // show the marks when the user changes their appearance
  const set = (patch: Partial<SafeAreaLook>) =>
    ui.set({ safeAreaLook: { ...look, ...patch }, socialSafeAreas: true })
  if (menuItemId.startsWith(OPACITY)) set({ opacity: Number(menuItemId.slice(OPACITY.length)) })
  else if (menuItemId.startsWith(COLOR)) set({ color: menuItemId.slice(COLOR.length) })
}

export function safeAreaAppearanceMenu(ed: EditorController): MenuEntry[] {
  const look = safeAreaAppearance(ed.ui.get())
  return [
    { header: t('Opacity') },
    ...SAFE_AREA_OPACITIES.map((opacity) => ({
      id: `${OPACITY}${opacity}`,
      label: `${Math.round(opacity * 100)}%`,
      checked: Math.abs(look.opacity - opacity) < 0.001,
      radio: true,
    })),
    '-',
    { header: t('Color') },
    { id: `${COLOR}auto`, label: t('Auto'), checked: look.color === 'auto', radio: true },
    ...SAFE_COLORS.map(({ id, label, token }) => ({
      id: `${COLOR}${id}`,
      label: t(label),
      swatch: `var(--ds-color-${token})`,
      checked: look.color === id,
      radio: true,
    })),
  ]
}

const isAppearance = (value: unknown): value is SafeAreaLook => {
  const { opacity, color } = (value ?? {}) as Partial<Record<keyof SafeAreaLook, unknown>>
  return typeof opacity === 'number' && opacity > 0 && opacity <= 1 && typeof color === 'string'
}

/**
 * Restores the saved colour and opacity of the safe-area marks when a file is opened, and saves later changes. Returns
 * a function that stops saving.
 */
export function restoreAndPersistSafeAreaSettings({ ui, source }: EditorController): () => void {
  const { socialSafeAreas, safeAreaLook: kept } = source.uiState ?? {}
  ui.set({
    ...(typeof socialSafeAreas === 'boolean' && { socialSafeAreas }),
    ...(isAppearance(kept) && { safeAreaLook: kept }),
  })
  let last = ui.get()
  return ui.subscribe(() => {
    const now = ui.get()
    if (now.socialSafeAreas !== last.socialSafeAreas || now.safeAreaLook !== last.safeAreaLook)
      source.setUiState?.({ socialSafeAreas: now.socialSafeAreas, safeAreaLook: now.safeAreaLook })
    last = now
  })
}
