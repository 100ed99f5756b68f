/** Neither the editor's own origin nor a way to replace the editor, nor windows and dialogs of its own. */
export const PLUGIN_IFRAME_SANDBOX = 'allow-scripts allow-forms allow-downloads'

/** At the very start only: in front of it anything could stand. */
const doctypeOf = (html: string) => /^\s*<!doctype[^>]*>/i.exec(html)?.[0] ?? ''

/** Nothing may come before the policy, or it would run without one. Only a doctype does, which can hold nothing. */
export function withCsp(html: string, policy: string): string {
  const doctype = doctypeOf(html)
  const content = policy.replaceAll('&', '&amp;').replaceAll('"', '&quot;')
  return `${doctype}<meta http-equiv="Content-Security-Policy" content="${content}">${html.slice(doctype.length)}`
}

export interface PageTheme {
  dark: boolean
  /** The custom properties that plugins may use, with their values. */
  colors: Readonly<Record<string, string>>
}

/** Gives a plugin's document the application's colours. */
export function themeHtml(html: string, { dark, colors }: PageTheme): string {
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
