import type { ColorSpace, EmbindEnumEntity, BlendMode as NativeMode } from 'canvaskit-wasm'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import { kit } from './kit.ts'

const NATIVE_MODES: Record<string, string> = {
  MULTIPLY: 'Multiply',
  SCREEN: 'Screen',
  OVERLAY: 'Overlay',
  DARKEN: 'Darken',
  LIGHTEN: 'Lighten',
  COLOR_DODGE: 'ColorDodge',
  COLOR_BURN: 'ColorBurn',
  HARD_LIGHT: 'HardLight',
  SOFT_LIGHT: 'SoftLight',
  DIFFERENCE: 'Difference',
  EXCLUSION: 'Exclusion',
  HUE: 'Hue',
  SATURATION: 'Saturation',
  COLOR: 'Color',
  LUMINOSITY: 'Luminosity',
}

/** Whether a blend mode combines colours with those behind them. All other modes just paint over the background. */
export const mixesWithBackground = (mode: string | undefined): boolean => !!mode && mode in NATIVE_MODES

export function nativeBlendMode(mode: string | undefined): NativeMode {
  const modes = kit().BlendMode as unknown as Record<string, NativeMode & EmbindEnumEntity>
  return modes[NATIVE_MODES[mode ?? ''] ?? 'SrcOver']
}

/** Whether the colour values of a document are in the Display P3 colour space. */
export function usesDisplayP3(node: DocNode): boolean {
  return node.doc.root?.get('documentColorProfile') === 'DISPLAY_P3'
}

export function colorSpaceOf(layer: Layer): ColorSpace {
  return usesDisplayP3(layer.node) ? kit().ColorSpace.DISPLAY_P3 : kit().ColorSpace.SRGB
}
