import { PREVIEW_WINDOW } from '../../../../shared/bridge.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { PreviewBox } from './sizing.ts'

/**
 * Opens a separate window for the preview. The editor draws its content into `root`. Null if the browser blocks the
 * window.
 */
export async function openPreviewWindow({
  x,
  y,
  w,
  h,
}: PreviewBox): Promise<{ win: Window; root: HTMLElement } | null> {
  const place = { width: w, height: h, left: x + window.screenX, top: y + window.screenY }
  const features = [
    'popup=yes',
    ...Object.entries(place).map(([name, px]) => `${name}=${Math.round(px)}`),
  ].join()
  const bridge = window.quorix
  const win =
    bridge?.role === 'editor'
      ? await bridge.tab.openPreview(PREVIEW_WINDOW, features)
      : window.open('about:blank', PREVIEW_WINDOW, features)
  if (!win) return null
  const { document: own } = win
  // relative URLs must lead to the same files as in the editor
  own.head.replaceChildren(Object.assign(own.createElement('base'), { href: document.baseURI }))
  own.title = t('Preview')
  const copyStyleSheet = (node: Node) => {
    if (node instanceof HTMLLinkElement && node.rel === 'stylesheet')
      own.head.append(Object.assign(own.createElement('link'), { rel: 'stylesheet', href: node.href }))
    else if (node instanceof HTMLStyleElement) own.head.append(own.importNode(node, true))
  }
  // search the whole document, because the first style sheets are at the end of the page
  for (const node of document.querySelectorAll('style, link[rel="stylesheet"]')) copyStyleSheet(node)
  const copyRootAttributes = () => {
    for (const { name } of [...own.documentElement.attributes]) own.documentElement.removeAttribute(name)
    for (const { name, value } of document.documentElement.attributes)
      own.documentElement.setAttribute(name, value)
  }
  copyRootAttributes()
  // parts of the editor that are loaded later add further style sheets, so copy those too
  const watch = new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes)
      if (target === document.head) for (const node of addedNodes) copyStyleSheet(node)
    copyRootAttributes()
  })
  watch.observe(document.head, { childList: true })
  watch.observe(document.documentElement, { attributes: true })
  win.addEventListener('pagehide', () => watch.disconnect())
  own.body.className = document.body.className
  own.body.style.cssText = 'margin:0;overflow:hidden;background:var(--vuzir-color-bg)'
  const root = own.createElement('div')
  own.body.replaceChildren(root)
  return { win, root }
}
