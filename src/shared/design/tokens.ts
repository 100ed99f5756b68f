/*
 * Holds the design tokens as constant tables, the source from which render-tokens.ts writes CSS
 * variables and part of the boot script. A table's keys become part of the variable names, so
 * `space.half` turns into `--ds-space-half: 2px`, and renaming a key also renames its variable.
 * Lengths are plain numbers that get their unit when rendered. Values that depend on the theme are
 * pairs with the light one first and the dark one second. After a change to a rendered value, the
 * generated files have to be written again, or tokens.test.ts fails.
 */
import type { ThemedValue } from './theme-colors.ts'

/** Radii of rounded corners in CSS pixels. */
export const radius = {
  none: 0,
  small: 2,
  thumb: 3,
  'home-row': 4,
  medium: 5,
  tile: 6,
  'tab-preview-thumb': 8,
  'home-search': 8,
  'medium-large': 9,
  'asset-tile': 10,
  large: 13,
  full: 9999,
} as const

/**
 * Font families. "Inter Symbols" contains symbols for keys that newer versions of the font lack. `keys` has no system
 * font, so that these symbols always look the same.
 */
export const fontFamily = {
  sans: '"Inter Variable", "Inter Symbols", "Inter Whole", Inter, system-ui, -apple-system, sans-serif',
  mono: 'ui-monospace, "SF Mono", Menlo, monospace',
  keys: '"Inter Variable", "Inter Symbols", "Inter Whole", Inter, sans-serif',
} as const

/**
 * One text style. Size, line height, weight and font family are joined into a single CSS `font`
 * value. Letter spacing gets its own variable, because the `font` shorthand can't contain it.
 */
export interface TextStyle {
  /** Font size in px. */
  size: number
  /** Line height in px. */
  line: number
  /**
   * Numeric font weight. Values between the usual hundreds, such as 450, need a variable font to
   * show exactly. It is also written to a variable of its own.
   */
  weight: number
  /** Letter spacing as a CSS length. */
  tracking: string
  /**
   * Selects the monospace family. The flag is either true or left out. If `keys` is set too, this
   * one wins.
   */
  mono?: true
  /**
   * Selects the family for keyboard symbols, which has no system font. Styles with neither flag
   * use the sans family.
   */
  keys?: true
}

/**
 * Each entry yields three variables. For example, `body-medium` becomes `--ds-font-body-medium`
 * with `450 11px/16px` and the sans family, `--ds-tracking-body-medium` with `0.055px`, and
 * `--ds-weight-body-medium` with `450`. An element that uses only the font variable therefore
 * doesn't get the letter spacing. `satisfies` checks the entries against `TextStyle` but keeps
 * their exact names for the type below.
 */
export const text = {
  'body-small': { size: 9, line: 14, weight: 450, tracking: '0.045px' },
  'panel-label': { size: 9, line: 11, weight: 500, tracking: '0.26px' },
  'body-medium': { size: 11, line: 16, weight: 450, tracking: '0.055px' },
  'body-medium-strong': { size: 11, line: 16, weight: 550, tracking: '0.055px' },
  'body-medium-regular': { size: 11, line: 16, weight: 400, tracking: '0.055px' },
  'body-ruler': { size: 10, line: 12, weight: 450, tracking: '0.05px' },
  menu: { size: 11, line: 16, weight: 450, tracking: '0.055px' },
  'menu-key': { size: 12, line: 15, weight: 400, tracking: '0px', keys: true },
  'body-large': { size: 13, line: 22, weight: 450, tracking: '-0.0325px' },
  'body-large-strong': { size: 13, line: 22, weight: 550, tracking: '-0.0325px' },
  'body-large-regular': { size: 13, line: 22, weight: 400, tracking: '-0.0325px' },
  'heading-medium': { size: 15, line: 25, weight: 550, tracking: '-0.13px' },
  'heading-large': { size: 24, line: 32, weight: 550, tracking: '-0.47px' },
  'settings-heading': { size: 14, line: 24, weight: 450, tracking: '0px' },
  'settings-title': { size: 15, line: 24, weight: 450, tracking: '0px' },
  'settings-cell': { size: 12, line: 16, weight: 450, tracking: '0px' },
  'settings-caption': { size: 13, line: 20, weight: 400, tracking: '0px' },
  'settings-sample': { size: 16, line: 20, weight: 400, tracking: '0px' },
  shortcuts: { size: 12, line: 16, weight: 450, tracking: '0px' },
  'shortcuts-heading': { size: 14, line: 20, weight: 450, tracking: '0px' },
  code: { size: 11, line: 16, weight: 400, tracking: '0px', mono: true },
} as const satisfies Record<string, TextStyle>
/**
 * Union of the keys above, so a new style is included without another edit.
 */
export type TextStyleName = keyof typeof text

/** Box shadows for the light and the dark theme. */
export const elevation = {
  '100': [
    '0 0 0.5px #0000004d, 0 1px 3px #00000026',
    '0 0 0.5px #00000080, inset 0 0.75px 0 #ffffff1a, 0 1px 3px #00000066',
  ],
  '200': [
    '0 0 0.5px #0000002e, 0 3px 8px #0000001a, 0 1px 3px #0000001a',
    '0 3px 8px #00000059, 0 1px 3px #00000080, inset 0 0.5px 0 #ffffff14, inset 0 0 0.5px #ffffff4d',
  ],
  '400-menu-panel': [
    '0 0 0.5px #0000001f, 0 10px 16px #0000001f, 0 2px 5px #00000026',
    '0 10px 16px #00000059, 0 2px 5px #00000059, inset 0 0.5px 0 #ffffff14, inset 0 0.75px 0 #ffffff1a',
  ],
  '500-modal-window': [
    '0 0 0.5px #00000014, 0 10px 24px #0000002e, 0 2px 5px #00000026',
    '0 10px 24px #00000073, 0 3px 5px #00000059, inset 0 0.75px 0 #ffffff1a',
  ],
  menu: [
    '0 2px 5px #00000059, inset 0 0 0.5px #ffffff59, 0 10px 16px #00000059, inset 0 0.5px 0 #ffffff14',
    '0 2px 5px #00000059, inset 0 0 0.5px #ffffff59, 0 10px 16px #00000059, inset 0 0.5px 0 #ffffff14',
  ],
  thumb: [
    '0 0 0.5px #0000004d, 0 1px 3px #00000026',
    '0 0 0.5px #00000080, 0 1px 3px #00000066, inset 0 0.5px 0 #ffffff1a, inset 0 0 0.5px #ffffff4d',
  ],
  'draggable-modal': [
    '0 0 0.5px #00000014, 0 10px 24px #0000002e, 0 2px 5px #00000026',
    '0 10px 24px #00000073, 0 3px 5px #00000059, inset 0 0.5px 0 #ffffff14, inset 0 0 0.5px #ffffff59',
  ],
  'slider-thumb': [
    '0 1px 3px #00000040, 0 0 0.5px #0000004d, 0 3px 8px #00000026',
    '0 1px 3px #00000080, inset 0 0 0.5px #ffffff4d, 0 3px 8px #00000059, inset 0 0.5px 0 #ffffff14',
  ],
} as const satisfies Record<string, ThemedValue>

/**
 * The focus ring. Its colour refers to another variable instead of a fixed value, so it follows
 * the theme. The renderer repeats it in the rule of each theme, because `var()` is resolved where
 * a variable is declared: set only on the root, a nested dark area would inherit the root's
 * colour. Width and offset are pixels.
 */
export const focus = { color: 'var(--vuzir-color-border-selected)', width: 1, offset: 1 } as const

/** Values of `z-index`, which determine what covers what. */
export const z = {
  base: 0,
  panel: 10,
  floating: 20,
  resize: 30,
  scrim: 100,
  dialog: 110,
  popover: 200,
  menu: 300,
  toast: 400,
  tooltip: 500,
  drag: 600,
} as const

/**
 * Times and easing curves for style sheets, as complete CSS values with units. Unlike in the other
 * tables, the variable name has no family: `delay-tooltip` becomes `--ds-delay-tooltip`. A key
 * must therefore not produce a name that another token already uses. The delays and toast
 * durations are repeated as numbers in `timing`, so `'1000ms'` here and `1000` there have to
 * change together.
 */
export const motion = {
  'duration-instant': '0ms',
  'duration-fast': '80ms',
  'duration-medium': '150ms',
  'ease-out': 'cubic-bezier(0, 0, 0.2, 1)',
  'delay-tooltip': '1000ms',
  'delay-tooltip-hide': '300ms',
  'delay-submenu': '100ms',
  'toast-duration': '3000ms',
  'toast-duration-long': '6000ms',
  'toast-duration-action': '10000ms',
  'duration-shimmer': '1600ms',
  'duration-sweep': '1800ms',
  'duration-fade': '300ms',
  'duration-reveal': '700ms',
} as const

/** Delays in milliseconds for use in code. They must match those in `motion`. */
export const timing = {
  tooltip: 1000,
  tooltipHide: 300,
  submenu: 100,
  toast: 3000,
  toastLong: 6000,
  toastAction: 10000,
} as const

/** Spacing between elements, in CSS pixels. */
export const space = {
  '0': 0,
  half: 2,
  '1': 4,
  '1-5': 6,
  '2': 8,
  '3': 12,
  '4': 16,
  '5': 20,
  '6': 24,
  '8': 32,
  '10': 40,
  '12': 48,
  '16': 64,
} as const

/** Sizes of the user interface's elements, in CSS pixels. */
export const size = {
  control: 24,
  'control-large': 32,
  row: 32,
  'layer-row': 32,
  'section-header': 40,
  field: 88,
  'panel-pad-left': 16,
  'panel-pad-right': 8,
  'row-inset': 8,
  'layer-indent': 24,
  'layer-fade': 12,
  panel: 240,
  'panel-min': 240,
  'panel-max': 500,
  'right-panel-max': 499,
  'dev-panel': 320,
  'panel-header': 64,
  'right-header': 80,
  rail: 40,
  'rail-item': 56,
  'rail-tile': 32,
  tabbar: 38,
  'tab-home': 40,
  'tab-min': 40,
  'tab-title-max': 200,
  'tab-title-fade': 8,
  'tab-pill': 24,
  'tabs-menu': 40,
  'traffic-room': 80,
  'traffic-room-fullscreen': 8,
  'window-controls-room': 138,
  'main-menu': 40,
  toolbar: 48,
  'toolbar-bottom': 12,
  'motion-timeline': 240,
  'motion-timeline-header': 48,
  'social-table': 240,
  'social-strip-cell': 40,
  'social-strip-cell-height': 48,
  'shortcuts-panel': 240,
  'shortcuts-tabs': 38,
  'shortcuts-column': 300,
  'shortcuts-gap': 48,
  'shortcuts-row': 37,
  'shortcuts-cap': 26,
  'keyboard-key': 26,
  'keyboard-key-height': 25,
  tool: 32,
  ruler: 20,
  popover: 240,
  'nudge-window': 180,
  'menu-item': 24,
  'menu-min': 0,
  'menu-max': 320,
  'menu-pad': 8,
  'dialog-small': 320,
  'dialog-medium': 480,
  'dialog-large': 640,
  'rename-preview': 128,
  'rename-list': 240,
  'field-narrow': 40,
  'home-topbar': 48,
  'home-sidebar': 240,
  'home-nav': 28,
  'home-nav-pitch': 32,
  'card-width': 260,
  'card-footer': 60,
  'card-gap': 32,
  'list-row': 40,
  'list-header': 32,
  'breadcrumb-max': 160,
  checkbox: 16,
  'switch-width': 28,
  'switch-height': 16,
  'switch-width-large': 32,
  'settings-modal': 650,
  'settings-modal-height': 720,
  'settings-header': 40,
  'settings-pad': 48,
  'settings-content': 200,
  'settings-photo': 120,
  'library-modal': 591,
  'library-modal-height': 641,
  'library-nav': 200,
  'library-row': 74,
  'library-thumb-width': 102,
  'library-thumb-height': 58,
  'library-banner': 128,
  'account-menu': 224,
  'account-photo': 40,
  'account-row': 24,
  'account-profile': 120,
  chit: 14,
  'swatch-round': 16,
  'styles-row': 30,
  'icon-16': 16,
  'icon-24': 24,
} as const

/** Background behind transparent colours and images: a checkerboard with squares of 4 px. */
export const checkerboard = 'repeating-conic-gradient(#e6e6e6 0% 25%, #ffffff 0% 50%) 0 0 / 8px 8px'

/** Background colours of a page until its style sheet has loaded. */
const surfaces = {
  app: ['#ffffff', '#2c2c2c'],
  tabbar: ['#e6e6e6', '#3b3b3b'],
  viewer: ['#f5f5f5', '#242424'],
  /** The area around a prototype. */
  stage: ['#1e1e1e', '#1e1e1e'],
} as const satisfies Record<string, ThemedValue>

/**
 * Names of the page areas that have an early background colour, derived from the table.
 */
export type Surface = keyof typeof surfaces
/**
 * These words also appear as values of `data-theme` in the generated selectors. Code that picks
 * from a pair tests for `dark` and treats anything else as light, so a third theme would need
 * changes there too.
 */
export type Theme = 'light' | 'dark'

/**
 * Returns a literal hex colour rather than a variable, because it is needed before the style sheet
 * that defines the variables has loaded. The boot script's table is built from these results, so a
 * changed colour also changes that generated code.
 */
export function surfaceBackground(surface: Surface, theme: Theme): string {
  // Index 0 is light and 1 is dark: `tabbar` gives `#e6e6e6` or `#3b3b3b`, while `stage` gives
  // `#1e1e1e` for both.
  return surfaces[surface][theme === 'dark' ? 1 : 0]
}

/**
 * Order of the CSS cascade layers, from lowest to highest priority. Every rule of the pages' style sheets belongs to
 * one of them.
 */
export const LAYER_ORDER = '@layer reset, tokens, theme, base, ds, components, utilities, app;'
