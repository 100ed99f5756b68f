/**
 * Runs in the page. Shows only the element with this image number, without its content, so that it can be captured
 * alone. Null shows the whole page again.
 */
export function showOnlyImage(imageNumber: number | null): void {
  const root = document.documentElement
  const all = ':root[data-mirelo-alone]'
  const one = `${all} [data-mirelo-picture][data-mirelo-shown]`
  if (!root.hasAttribute('data-mirelo-alone')) {
    const sheet = new CSSStyleSheet()
    // Hide the element's shadows, text and borders, because its layer gets them as properties. Elements drawn by the
    // browser keep their borders, which their layers don't get.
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
  const found = imageNumber === null ? null : document.querySelector(`[data-mirelo-picture="${imageNumber}"]`)
  found?.setAttribute('data-mirelo-shown', '')
  root.toggleAttribute('data-mirelo-alone', found !== null)
}
