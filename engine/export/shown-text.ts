import type { GlyphRun } from '../text/text-types.ts'

/**
 * Returns the characters that a run shows, such as capitals if the text is shown in capitals. `starts` has the index in
 * `text` at which the cluster of each glyph starts, `end` is the index after the last one.
 */
export const shownTextOf = (
  { says, signs, added, clusters, to }: GlyphRun,
  layerText: string,
): { text: string; starts: Uint32Array; end: number } =>
  says !== undefined && signs
    ? { text: says, starts: signs, end: says.length }
    : { text: added ? '' : layerText, starts: clusters, end: to }
