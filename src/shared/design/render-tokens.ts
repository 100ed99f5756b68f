import {
  appColor,
  appColorContrast,
  type ThemedValue,
  vuzirColor,
  vuzirColorContrast,
} from './theme-colors.ts'
import {
  checkerboard,
  elevation,
  focus,
  fontFamily,
  LAYER_ORDER,
  motion,
  radius,
  size,
  space,
  surfaceBackground,
  type TextStyle,
  type Theme,
  text,
  z,
} from './tokens.ts'

type Variables = Record<string, string>

/** Returns the CSS variables that are the same in both themes. */
function themeIndependentVariables(): Variables {
  const variables: Variables = {}
  const lengths = { space, size, radius }
  for (const [family, table] of Object.entries(lengths))
    for (const [name, px] of Object.entries(table)) variables[`--ds-${family}-${name}`] = `${px}px`
  variables['--ds-font-family'] = fontFamily.sans
  variables['--ds-font-family-mono'] = fontFamily.mono
  variables['--ds-font-family-keys'] = fontFamily.keys
  for (const [name, style] of Object.entries<TextStyle>(text)) {
    const family = style.mono ? fontFamily.mono : style.keys ? fontFamily.keys : fontFamily.sans
    variables[`--ds-font-${name}`] = `${style.weight} ${style.size}px/${style.line}px ${family}`
    variables[`--ds-tracking-${name}`] = style.tracking
    variables[`--ds-weight-${name}`] = String(style.weight)
  }
  for (const [name, level] of Object.entries(z)) variables[`--ds-z-${name}`] = String(level)
  for (const [name, value] of Object.entries(motion)) variables[`--ds-${name}`] = value
  variables['--ds-focus-width'] = `${focus.width}px`
  variables['--ds-focus-offset'] = `${focus.offset}px`
  variables['--ds-checkerboard'] = checkerboard
  return variables
}

function themeVariables(theme: Theme): Variables {
  return {
    ...pickThemeValues('--vuzir-color-', vuzirColor, theme),
    ...pickThemeValues('--ds-color-', appColor, theme),
    ...pickThemeValues('--ds-elevation-', elevation, theme),
    '--ds-focus-color': focus.color,
  }
}

function highContrastVariables(theme: Theme): Variables {
  return {
    ...pickThemeValues('--vuzir-color-', vuzirColorContrast, theme),
    ...pickThemeValues('--ds-color-', appColorContrast, theme),
  }
}

const pickThemeValues = (prefix: string, table: Record<string, ThemedValue>, theme: Theme): Variables =>
  Object.fromEntries(
    Object.entries(table).map(([name, pair]) => [prefix + name, pair[theme === 'dark' ? 1 : 0]]),
  )

export function renderTokensCss(): string {
  const rule = (selector: string, variables: Variables, first = '') =>
    [
      `  ${selector} {`,
      ...(first ? [`    ${first}`] : []),
      ...Object.entries(variables).map(([name, value]) => `    ${name}: ${value};`),
      '  }',
    ].join('\n')
  const contrast = (theme: Theme) =>
    `[data-contrast="more"][data-theme="${theme}"], [data-contrast="more"] [data-theme="${theme}"]`
  return `${[
    '/* Generated from the design tokens. Do not edit. */',
    LAYER_ORDER,
    '@layer tokens {',
    rule(':root', themeIndependentVariables()),
    rule(':root, [data-theme="light"]', themeVariables('light'), 'color-scheme: light;'),
    rule('[data-theme="dark"]', themeVariables('dark'), 'color-scheme: dark;'),
    rule(contrast('light'), highContrastVariables('light')),
    rule(contrast('dark'), highContrastVariables('dark')),
    '}',
  ].join('\n')}\n`
}

/**
 * Returns the background colours as source code. It is inserted into the boot script of the pages, between the markers
 * for generated code.
 */
export function renderSurfaceColorsScript(): string {
  const surfaces = ['app', 'tabbar', 'viewer', 'stage'] as const
  const rows = surfaces.map(
    (surface) =>
      `    ${surface}: ['${surfaceBackground(surface, 'light')}', '${surfaceBackground(surface, 'dark')}'],`,
  )
  return ['  const SURFACE_BG = {', ...rows, '  }'].join('\n')
}
