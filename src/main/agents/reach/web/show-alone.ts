/** Runs in the page: of all that is there only one numbered picture shows, without what lies in it; null shows all again. */
export function showAlone(picture: number | null): void {
  const root = document.documentElement
  const all = ':root[data-mirelo-alone]'
  const one = `${all} [data-mirelo-picture][data-mirelo-shown]`
  if (!root.hasAttribute('data-mirelo-alone')) {
    const sheet = new CSSStyleSheet()
    // what a layer has for itself isn't in its picture as well, and what the browser draws has its borders there alone
    const drawn = '[data-mirelo-drawn]'
    sheet.replaceSync(`${all}, ${all} body { background: none !important } ${all} * { visibility: hidden !important }
      ${one}, ${one}:is(svg, picture) * { visibility: visible !important }
      ${all} [data-mirelo-turned] { transform: var(--mirelo-upright) !important; rotate: none !important }
      ${one} { box-shadow: none !important; opacity: 1 !important }
      ${one}:not(${drawn}) { border-color: #0000 !important }
      ${one}:not(svg, video, ${drawn}) { color: #0000 !important }
      ${one}:not(svg, video, audio, input${drawn}) { -webkit-text-fill-color: #0000 !important }`)
    document.adoptedStyleSheets.push(sheet)
  }
  document.querySelector('[data-mirelo-shown]')?.removeAttribute('data-mirelo-shown')
  const found = picture === null ? null : document.querySelector(`[data-mirelo-picture="${picture}"]`)
  found?.setAttribute('data-mirelo-shown', '')
  root.toggleAttribute('data-mirelo-alone', found !== null)
}
