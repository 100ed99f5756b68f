/*
 * Builds the player's menus from a `PresentState` and carries out the entry that the user picks.
 * The builders only describe entries; what links them to the run functions is the entry's id, so
 * an id changed in one place must be changed in the other. An id may carry a value after a colon,
 * as in `scale:FIT`. Most choices go to the engine through `presentSetOptions`, while the website
 * options are also stored, so that their values can be read back later. Check marks show the state
 * passed in, so a menu has to be built again after a change.
 */
import type { Engine, PresentState } from '../../../engine/index.ts'
import { IS_MAC } from '../../shared/design/keys.ts'
import { t } from '../../shared/i18n/index.ts'
import { deviceBarsKind } from '../../shared/prototype/device-ui/layout.ts'
import { orderPresentationScales, type PresentationScale } from '../../shared/prototype/screens.ts'
import type { IconName, MenuEntry } from '../design/index.ts'
import { deviceImageOf } from './device/device-images.ts'
import { applyDeviceUiOption, deviceUiEntries } from './device/settings.ts'
import { forgetProgress, readWebOptions, saveProgress, writeWebOptions } from './saved-settings.ts'

/** The entries of the player's menus, and the functions that run them. */

const SCALES: readonly (readonly [PresentationScale, label: string, IconName])[] = [
  ['ACTUAL', 'Actual size (100%)', '24.proto.scale.actual'],
  ['RESPONSIVE', 'Responsive', '24.proto.scale.responsive'],
  ['FIT_WIDTH', 'Fit width', '24.proto.scale.fit.width'],
  ['FIT', 'Fit width and height', '24.proto.scale.fit'],
  ['FILL', 'Fill screen', '24.proto.scale.fill'],
]
/**
 * Labels are kept untranslated here and go through `t` each time the menu is built.
 */
const DEVICE_SCALES: readonly (readonly [PresentationScale, label: string])[] = [
  ['FIT', 'Fit device on screen'],
  ['FILL', 'Zoom device to fill screen'],
  ['ACTUAL', 'Show device at 100%'],
]

export const HIDE_UI_SHORTCUT = IS_MAC ? '⌘\\' : 'Ctrl+\\'

export const PRESENT_SHORTCUTS: readonly (readonly [label: string, keys: readonly string[]])[] = [
  ['Next frame', ['→', 'Space', 'N']],
  ['Previous frame', ['←']],
  ['Restart', ['R']],
  ['Change scale option', ['Z']],
  ['Full screen', ['F']],
  ['Keyboard shortcuts', ['?']],
]

/**
 * The first check mark comes from the prototype's state, the second from the stored options,
 * because the state isn't asked about remembering progress.
 */
export const webMenuEntries = (state: PresentState): MenuEntry[] => [
  { id: 'web', label: t('Behave like a website'), checked: state.websiteBehaviours },
  { id: 'keep-state', label: t('Remember where I left off'), checked: readWebOptions().keepState },
]

/**
 * A prototype shown in a device gets the choice between responsive and fixed size; any other gets
 * the list of scales. `shortcuts` and `hideUi` are given by the caller and only set check marks.
 */
export function optionsMenu(
  state: PresentState,
  { shortcuts = true, hideUi = false }: { shortcuts?: boolean; hideUi?: boolean } = {},
): MenuEntry[] {
  return [
    ...(state.device ? responsiveEntries(state) : scaleEntries(state)),
    '-',
    {
      id: 'advanced',
      label: t('Advanced settings'),
      items: [
        { id: 'shortcuts', label: t('Enable Vuzir shortcuts'), checked: shortcuts },
        { id: 'hints', label: t('Show hints on click'), checked: state.hints },
        '-',
        ...webMenuEntries(state),
      ],
    },
    { id: 'hide-ui', label: t('Hide UI'), checked: hideUi, shortcut: HIDE_UI_SHORTCUT },
  ]
}

const responsiveEntries = ({ responsive }: PresentState): MenuEntry[] => [
  { id: 'responsive:on', label: t('Responsive'), checked: responsive, radio: true },
  { id: 'responsive:off', label: t('Fixed size'), checked: !responsive, radio: true },
]

/**
 * Each scale in the order needs a row in `SCALES`, otherwise looking up its label throws.
 */
export function scaleEntries(state: PresentState): MenuEntry[] {
  const order = orderPresentationScales(state)
  const at = order.indexOf(state.scale)
  // The scale after the current one gets the Z hint, and the last wraps round to the first: with
  // four scales and the last one active, (3 + 1) % 4 = 0. If the current scale isn't in the order,
  // no entry gets the hint.
  const next = at < 0 ? null : order[(at + 1) % order.length]
  const entry = (scale: PresentationScale): MenuEntry => {
    const [, label, icon] = SCALES.find(([value]) => value === scale)!
    const shortcut = scale === next ? 'Z' : undefined
    return {
      id: `scale:${scale}`,
      label: t(label),
      icon,
      checked: scale === state.scale,
      radio: true,
      shortcut,
    }
  }
  // The order decides the grouping: its first two scales are the recommended ones.
  return [
    { header: t('Recommended') },
    ...order.slice(0, 2).map(entry),
    { header: t('Other scaling options') },
    ...order.slice(2).map(entry),
  ]
}

export function deviceMenu(state: PresentState): MenuEntry[] {
  // The device menu has no entries for these two scales, so they are shown as `FIT`; otherwise no
  // radio entry would be checked.
  const fits = state.scale === 'FIT_WIDTH' || state.scale === 'RESPONSIVE' ? 'FIT' : state.scale
  return [
    ...DEVICE_SCALES.map(
      ([scale, label]): MenuEntry => ({
        id: `scale:${scale}`,
        label: t(label),
        checked: scale === fits,
        radio: true,
      }),
    ),
    ...(state.hasDeviceFrame && deviceImageOf(state.devicePreset)
      ? (['-', { id: 'frame', label: t('Show device frame'), checked: state.deviceFrame }] as const)
      : []),
    '-',
    ...(state.deviceType === 'PRESET' ? deviceUiEntries(deviceBarsKind(state.devicePreset)) : []),
  ]
}

/**
 * Returns the key under which progress is saved, or null if there is none. It is called only when
 * the user switches remembering on or off.
 */
type KeyOf = () => string | null

/** Runs an entry of `webMenuEntries`. Returns false if the entry belongs to another menu. */
export function runWebsiteMenuEntry(
  engine: Engine,
  state: PresentState,
  entryId: string,
  getProgressKey: KeyOf,
): boolean {
  if (entryId === 'web') {
    // The new value is the opposite of `state`, so `state` must be current. It is stored and also
    // set on the engine, so that the running prototype changes at once.
    const websiteBehaviours = !state.websiteBehaviours
    writeWebOptions({ websiteBehaviours })
    engine.presentSetOptions({ websiteBehaviours })
    return true
  }
  if (entryId !== 'keep-state') return false
  const keepState = !readWebOptions().keepState
  writeWebOptions({ keepState })
  // Switching on saves the present position right away instead of waiting for the next change;
  // switching off deletes what was saved. Without a key, only the option itself is stored.
  const key = getProgressKey()
  if (key) keepState ? saveProgress(engine, key) : forgetProgress(key)
  return true
}

export function runMenuEntry(engine: Engine, state: PresentState, entryId: string, getProgressKey: KeyOf) {
  // The website and device entries are tried first, and each function reports whether the id was
  // its own. Only ids that neither accepts reach the code below.
  if (runWebsiteMenuEntry(engine, state, entryId, getProgressKey) || applyDeviceUiOption(entryId)) return
  // `scale:FIT` gives `scale` and `FIT`; an id without a colon, such as `hints`, leaves `value`
  // undefined. An id that matches no branch below, such as `hide-ui`, has no effect here.
  const [kind, value] = entryId.split(':')
  if (kind === 'hints') engine.presentSetOptions({ hints: !state.hints })
  else if (kind === 'shortcuts') engine.presentSetOptions({ shortcuts: !state.shortcuts })
  else if (kind === 'frame') engine.presentSetOptions({ deviceFrame: !state.deviceFrame })
  else if (kind === 'responsive') engine.presentSetOptions({ responsive: value === 'on' })
  else if (kind === 'scale') engine.presentSetOptions({ scale: value as PresentationScale })
}
