/**
 * Permissions for the frame with a plugin's page. The page can't access the editor's origin, replace the editor, or
 * open windows and dialogs.
 */
export const PLUGIN_IFRAME_SANDBOX = 'allow-scripts allow-forms allow-downloads'

/**
 * Returns the doctype at the very start of a page. A doctype further down doesn't count, because there could be scripts
 * before it.
 */
const doctypeOf = (html: string) => /^\s*<!doctype[^>]*>/i.exec(html)?.[0] ?? ''

/**
 * Adds a content security policy to a page. The policy only applies to what comes after it, so it is placed at the very
 * start. Only the doctype comes before it, which can't contain scripts.
 */
export function addContentSecurityPolicy(html: string, policy: string): string {
  const doctype = doctypeOf(html)
  const content = policy.replaceAll('&', '&amp;').replaceAll('"', '&quot;')
  return `${doctype}<meta http-equiv="Content-Security-Policy" content="${content}">${html.slice(doctype.length)}`
}

export interface PageTheme {
  dark: boolean
  /** The CSS custom properties that plugins can use, with their values. */
  colors: Readonly<Record<string, string>>
}

/** Adds the application's theme and colours to a plugin's page. */
export function addThemeToPage(html: string, { dark, colors }: PageTheme): string {
  const theme = dark ? 'vuzir-dark' : 'vuzir-light'
  const declarations = Object.entries(colors).map(([name, value]) => `${name}: ${value};`)
  const style = `<style id="vuzir-style">:root { ${declarations.join(' ')} }</style>`
  const tag = /<html(?=[\s>])[^>]*>/i.exec(html)
  if (!tag) {
    const doctype = doctypeOf(html)
    const body = html.slice(doctype.length)
    return `${doctype}<html class="${theme}"><head>${style}</head><body>${body}</body></html>`
  }
  const classes = /(\sclass\s*=\s*)(?:"([^"]*)"|'([^']*)'|([^\s>"']+))/i
  const themed = classes.test(tag[0])
    ? tag[0].replace(
        classes,
        (_all, name: string, double = '', single = '', bare = '') =>
          `${name}"${`${double}${single}${bare}`.replaceAll('"', '&quot;')} ${theme}"`,
      )
    : tag[0].replace(/>$/, () => ` class="${theme}">`)
  return html.slice(0, tag.index) + themed + style + html.slice(tag.index + tag[0].length)
}
