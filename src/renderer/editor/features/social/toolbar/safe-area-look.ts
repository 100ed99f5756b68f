/*
 * Keeps two settings in the editor's UI state: whether the areas that platforms cover are marked
 * on posts, and with which opacity and colour. The menu entries carry a choice in their ids, such
 * as "opacity:0.4" or "color:red", and the handler of a choice splits the same prefixes off again,
 * so both must change together. Another function copies the settings from the opened file into the
 * UI state and then writes changes back to the file.
 */
import { t } from '../../../../../shared/i18n/index.ts'
import type { MenuEntry } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'

export interface SafeAreaLook {
  /** From 0 to 1. */
  opacity: number
  /** "auto", or one of `SAFE_COLORS`. */
  color: string
}

declare module '../../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Bands that platforms cover show on posts unless this is false. */
    socialSafeAreas?: boolean
    safeAreaLook?: SafeAreaLook
  }
}

const SAFE_AREA_OPACITIES = [0.15, 0.25, 0.4, 0.6] as const

/** In the order in which one is sought that stands out; `hues` in degrees, round the wheel. */
export const SAFE_COLORS = [
  { id: 'red', label: 'Red', token: 'folder-red', hues: [345, 40] },
  { id: 'yellow', label: 'Yellow', token: 'folder-yellow', hues: [40, 75] },
  { id: 'green', label: 'Green', token: 'folder-green', hues: [75, 170] },
  { id: 'blue', label: 'Blue', token: 'folder-blue', hues: [170, 250] },
  { id: 'violet', label: 'Violet', token: 'folder-purple', hues: [250, 345] },
] as const

const FIRST: SafeAreaLook = { opacity: 0.25, color: 'auto' }

export const safeAreaLook = ({ safeAreaLook: look }: { safeAreaLook?: SafeAreaLook }): SafeAreaLook =>
  look ?? FIRST

/**
 * Unset counts as shown, hence the comparison with false: from undefined, the first call stores
 * false and the next one true.
 */
export const toggleSafeAreas = ({ ui }: EditorController): void =>
  ui.set({ socialSafeAreas: ui.get().socialSafeAreas === false })

const [OPACITY, COLOR] = ['opacity:', 'color:']

export function pickSafeAreaLook({ ui }: EditorController, id: string): void {
  const look = safeAreaLook(ui.get())
  // whoever chooses a look wants to see it
  const set = (patch: Partial<SafeAreaLook>) =>
    ui.set({ safeAreaLook: { ...look, ...patch }, socialSafeAreas: true })
  // Ids with neither prefix change nothing. "opacity:0.4" gives the number 0.4 and leaves the
  // colour as it was.
  if (id.startsWith(OPACITY)) set({ opacity: Number(id.slice(OPACITY.length)) })
  else if (id.startsWith(COLOR)) set({ color: id.slice(COLOR.length) })
}

export function safeAreaEntries(ed: EditorController): MenuEntry[] {
  const look = safeAreaLook(ed.ui.get())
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

/**
 * Saved data may have any shape, so null or a missing field fails here. NaN fails the comparisons
 * and an opacity of 0 is refused, but the colour may be any text.
 */
const isLook = (value: unknown): value is SafeAreaLook => {
  const { opacity, color } = (value ?? {}) as Partial<Record<keyof SafeAreaLook, unknown>>
  return typeof opacity === 'number' && opacity > 0 && opacity <= 1 && typeof color === 'string'
}

/** The bands look the same when the file is opened again. */
export function keepSafeAreaLook({ ui, source }: EditorController): () => void {
  const { socialSafeAreas, safeAreaLook: kept } = source.uiState ?? {}
  // Runs before the subscription, so restoring doesn't itself cause a save. Spreading false adds
  // nothing, which keeps the current value when a saved one is unusable.
  ui.set({
    ...(typeof socialSafeAreas === 'boolean' && { socialSafeAreas }),
    ...(isLook(kept) && { safeAreaLook: kept }),
  })
  let last = ui.get()
  return ui.subscribe(() => {
    const now = ui.get()
    // Looks are compared by identity, which works because each choice from the menu creates a new
    // object.
    if (now.socialSafeAreas !== last.socialSafeAreas || now.safeAreaLook !== last.safeAreaLook)
      source.setUiState?.({ socialSafeAreas: now.socialSafeAreas, safeAreaLook: now.safeAreaLook })
    last = now
  })
}
