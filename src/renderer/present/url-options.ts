/*
 * Turns a link's query into player options, adding a key only for a usable value, so an absent key
 * leaves the choice to the player.
 */
import type { PresentationScale } from '../../shared/prototype/screens.ts'
import type { PresentUrlOptions } from './use-run.ts'

const SCALINGS: Readonly<Record<string, PresentationScale>> = {
  'min-zoom': 'ACTUAL',
  'scale-down': 'FIT',
  'scale-down-width': 'FIT_WIDTH',
  contain: 'FILL',
}
/**
 * Undefined differs from false here: `hide-ui=0` is kept as false, while `hide-ui=2` is dropped.
 */
const parseSwitch = (value: string | null) => (value === '1' ? true : value === '0' ? false : undefined)

/**
 * Reads the player's settings from the parameters of a link. Missing and invalid parameters are left out, so that the
 * player uses its defaults.
 */
export function parsePlayerUrlOptions(query: URLSearchParams): PresentUrlOptions {
  const scaling = query.get('scaling') ?? ''
  const responsive = scaling === 'contain' && query.get('content-scaling') === 'responsive'
  // `Object.hasOwn` keeps inherited names such as `toString` from passing as scales.
  const scale = responsive ? 'RESPONSIVE' : Object.hasOwn(SCALINGS, scaling) ? SCALINGS[scaling] : undefined
  // An invalid `node-id` still hides `starting-point-node-id`, since `??` only skips null. `12-34`
  // becomes `12:34`.
  const node = (query.get('node-id') ?? query.get('starting-point-node-id'))?.replace('-', ':')
  const hideUi = parseSwitch(query.get('hide-ui'))
  const websiteBehaviours = parseSwitch(query.get('web'))
  return {
    ...(scale && { scale }),
    ...(query.get('hotspot-hints') === '0' && { hints: false }),
    ...(query.get('device-frame') === '0' && { deviceFrame: false }),
    ...(hideUi !== undefined && { hideUi }),
    ...(node && /^\d+:\d+$/.test(node) && { node }),
    ...(websiteBehaviours !== undefined && { websiteBehaviours }),
  }
}
