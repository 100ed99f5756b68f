/**
 * Exports the whole design system under one name, for pages that look up its members at run time: `import * as DS from
 * '…/design/namespace.ts'`. All other pages import from `index.ts`.
 */

export * from '../../shared/design/blend-modes.ts'
export * from '../../shared/design/chrome.ts'
export * from '../../shared/design/color.ts'
export * from '../../shared/design/contrast.ts'
export * from '../../shared/design/control-texts.ts'
export * from '../../shared/design/expression.ts'
export * from '../../shared/design/interaction.ts'
export * from '../../shared/design/keys.ts'
export * from '../../shared/design/mix.ts'
export * from '../../shared/design/paint.ts'
export * from '../../shared/design/parse-color.ts'
export * from '../../shared/design/render-tokens.ts'
export * from '../../shared/design/theme-colors.ts'
export * from '../../shared/design/tokens.ts'
export * from '../../shared/design/tool-groups.ts'
export * from '../../shared/design/tools.ts'
export * from './color/ColorSquare.tsx'
export * from './index.ts'
export * from './lists/ScrollArea.tsx'
export * from './numbers/stepping.ts'
