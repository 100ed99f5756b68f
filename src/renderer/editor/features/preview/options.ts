/*
 * Builds the entries of the preview's options menu and carries out the one that the user picks.
 * The two halves are linked only by the entry ids, so a new entry needs a branch in
 * `applyPreviewOption` or in one of the shared handlers it calls first. Check marks come from the
 * player's state, except for `follow`, which the caller holds. Playback options go to the engine,
 * while changes to the window go through the callbacks in `PreviewChoices`.
 */
import type { Engine, PresentState } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { deviceBarsKind } from '../../../../shared/prototype/device-ui/layout.ts'
import type { PresentationScale } from '../../../../shared/prototype/screens.ts'
import type { MenuEntry } from '../../../design/index.ts'
import { deviceImageOf } from '../../../present/device/device-images.ts'
import { applyDeviceUiOption, deviceUiEntries } from '../../../present/device/settings.ts'
import { runWebsiteMenuEntry, scaleEntries, webMenuEntries } from '../../../present/menus.ts'

/** State and actions for the menu entries that only the preview has, in addition to those of all players. */
export interface PreviewChoices {
  /** Whether the preview always shows the frame that is selected on the canvas. */
  follow: boolean
  toggleFollow(): void
  /** Resizes the preview so that it shows the frame at 100 %. */
  showActualSize(): void
  /** Changes the preview's height so that it has the frame's proportions. */
  fitProportions(): void
}

/**
 * The keys serve as menu ids and the values are passed to the engine as they are. Both fixed-size
 * entries send `responsive: false`, because `responsive` takes precedence over the scale when the
 * checked entry is determined.
 */
const DEVICE_SIZES = {
  'device:responsive': { responsive: true },
  'device:fill': { responsive: false, scale: 'FILL' },
  'device:fixed': { responsive: false, scale: 'FIT' },
} as const

export function previewMenuEntries(
  state: PresentState,
  { follow }: Pick<PreviewChoices, 'follow'>,
): MenuEntry[] {
  return [
    ...(state.device ? deviceEntries(state) : scaleEntries(state)),
    '-',
    { id: 'follow', label: t('Follow selection'), checked: follow },
    { id: 'actual', label: t('Resize to actual size') },
    { id: 'aspect', label: t('Resize to frame’s proportions') },
    '-',
    { id: 'advanced', label: t('Advanced settings'), items: webMenuEntries(state) },
  ]
}

function deviceEntries({ responsive, scale, ...state }: PresentState): MenuEntry[] {
  // Any scale other than 'FILL' counts as fixed, so exactly one size is checked. For example,
  // `responsive: false` with 'FIT_WIDTH' checks 'device:fixed'.
  const current = responsive ? 'device:responsive' : scale === 'FILL' ? 'device:fill' : 'device:fixed'
  const size = (id: keyof typeof DEVICE_SIZES, label: string): MenuEntry => ({
    id,
    label,
    checked: id === current,
    radio: true,
  })
  // The frame entry appears only if the preset has a device image.
  return [
    size('device:fixed', t('Fit device on screen')),
    size('device:fill', t('Zoom device to fill screen')),
    size('device:responsive', t('Responsive')),
    '-',
    ...(deviceImageOf(state.devicePreset)
      ? [{ id: 'frame', label: t('Show device frame'), checked: state.deviceFrame }]
      : []),
    ...(state.deviceType === 'PRESET' ? deviceUiEntries(deviceBarsKind(state.devicePreset)) : []),
  ]
}

export function applyPreviewOption(
  engine: Engine,
  state: PresentState,
  optionId: string,
  choices: PreviewChoices,
) {
  // The shared handlers report whether they handled the id, and the first that did ends the call.
  if (runWebsiteMenuEntry(engine, state, optionId, () => null) || applyDeviceUiOption(optionId)) return
  // The device frame is toggled relative to `state`, so the caller must pass the current one. For
  // a scale, `slice(6)` removes the prefix: 'scale:FIT_WIDTH' becomes 'FIT_WIDTH'. An id that
  // matches no branch does nothing.
  if (optionId === 'follow') choices.toggleFollow()
  else if (optionId === 'actual') choices.showActualSize()
  else if (optionId === 'aspect') choices.fitProportions()
  else if (optionId === 'frame') engine.presentSetOptions({ deviceFrame: !state.deviceFrame })
  else if (optionId in DEVICE_SIZES)
    engine.presentSetOptions(DEVICE_SIZES[optionId as keyof typeof DEVICE_SIZES])
  else if (optionId.startsWith('scale:'))
    engine.presentSetOptions({ scale: optionId.slice(6) as PresentationScale })
}
