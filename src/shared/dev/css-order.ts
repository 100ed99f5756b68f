/*
 * Puts CSS declarations into a fixed display order and tells which section a property belongs to.
 * The nested lists are flattened once, at module load, into a map from property name to rank and
 * section. Both the section lookup and the sort read that map, so the order of the lists alone
 * decides the result.
 */
import type { CssDecl } from './inspection.ts'

/** The sections in which CSS properties are shown. Declarations are sorted in the order of this list. */
const CSS_GROUPS = {
  position: ['position', 'left', 'right', 'top', 'bottom', 'transform'],
  layout: [
    'display',
    'width',
    'min-width',
    'max-width',
    'height',
    'min-height',
    'max-height',
    'aspect-ratio',
    'margin',
    'padding',
    'padding-top',
    'padding-right',
    'padding-bottom',
    'padding-left',
    'flex-direction',
    'flex-wrap',
    'justify-content',
    'justify-items',
    'align-items',
    'align-content',
    'grid-template-rows',
    'grid-template-columns',
    'gap',
    '-webkit-box-orient',
    '-webkit-line-clamp',
    'flex',
    'justify-self',
    'align-self',
    'grid-row',
    'grid-column',
  ],
  typography: [
    'color',
    'text-align',
    'white-space',
    'text-wrap-style',
    'leading-trim',
    'text-edge',
    'font-kerning',
    'font-variant-numeric',
    'font-feature-settings',
  ],
  font: [
    'font-family',
    'font-size',
    'font-style',
    'font-variant',
    'font-weight',
    'line-height',
    'letter-spacing',
    'text-decoration-line',
    'text-decoration-style',
    'text-decoration-skip-ink',
    'text-decoration-color',
    'text-decoration-thickness',
    'text-underline-offset',
    'text-underline-position',
    'text-transform',
  ],
  style: [
    'border-radius',
    'border',
    'border-width',
    'border-style',
    'border-color',
    'outline',
    'outline-offset',
    'opacity',
    'visibility',
    'clip-path',
    'mask',
    'fill',
    'stroke',
    'stroke-width',
    // `background` must come before the more specific properties, because it resets them.
    'background',
    'background-blend-mode',
    'background-origin',
    'background-clip',
    '-webkit-background-clip',
    '-webkit-text-fill-color',
    '-webkit-text-stroke',
    'paint-order',
    'mix-blend-mode',
  ],
  effect: ['text-shadow', 'box-shadow', 'filter', 'backdrop-filter'],
} as const
export type CssGroup = keyof typeof CSS_GROUPS

/**
 * Ranks run across all sections, not per section: `position` gets 0, `bottom` 4, `transform` 5,
 * and `display`, the first of the next section, 6.
 */
const places = new Map<string, { rank: number; group: CssGroup }>()
// `places.size` is read before the insertion, so it equals the number of properties already
// stored. A property must be listed only once: a repeat would overwrite its earlier rank and
// section, and the next new property would get the same rank.
for (const [group, properties] of Object.entries(CSS_GROUPS))
  for (const property of properties) places.set(property, { rank: places.size, group: group as CssGroup })

/**
 * Names are matched exactly, so an unlisted longhand such as `margin-top` gives undefined even
 * though `margin` is listed.
 */
export const cssGroupOf = (property: string): CssGroup | undefined => places.get(property)?.group

/**
 * Unlisted properties share a rank one above the last listed one, so they go to the end. `??`
 * keeps the valid rank 0 of `position`.
 */
const rankOf = ({ property }: CssDecl) => places.get(property)?.rank ?? places.size
/**
 * Returns a new array and leaves the input as it is. The sort is stable, so repeated or unlisted
 * properties keep their relative order.
 */
export const sortCssDeclarations = (decls: readonly CssDecl[]): CssDecl[] =>
  decls.toSorted((a, b) => rankOf(a) - rankOf(b))
