/** As much as a page needs to work; neither an origin that others have nor new windows. */
const SANDBOX = 'allow-scripts allow-forms allow-modals allow-downloads'

/** In the foreign page, before its own scripts: its links open in the person's browser. */
const LINKS = `<script>
  {
    const { parent } = window
    const leave = (url) => void parent.postMessage({ openLink: String(url) }, '*')
    addEventListener('click', (event) => {
      const link = event.target.closest?.('a[target="_blank"]')
      if (!link || event.defaultPrevented) return
      event.preventDefault()
      leave(link.href)
    })
    window.open = (url) => (leave(url), null)
  }
</script>`

const inScript = (value: unknown) => JSON.stringify(value).replace(/</g, '\\u003c')

/**
 * Holds a foreign page in a frame of its own and hands messages on. So the policy, which counts for both, also decides
 * where that page may go, redirects included. What it tells the view is `FromFrame`.
 */
export function frameDocument(html: string): string {
  const doctype = /^\s*<!doctype[^>]*>/i.exec(html)?.[0] ?? ''
  const page = doctype + LINKS + html.slice(doctype.length)
  return `<!doctype html>
<style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0; overflow: hidden }</style>
<body><script>
  const frame = document.createElement('iframe')
  frame.sandbox = '${SANDBOX}'
  frame.allow = 'clipboard-write'
  frame.srcdoc = ${inScript(page)}
  addEventListener('message', ({ source, origin, data }) => {
    if (source === parent) return frame.contentWindow.postMessage(data, '*')
    if (source !== frame.contentWindow) return
    const link = data?.openLink
    if (typeof link !== 'string') parent.postMessage({ t: 'message', origin, data }, '*')
    // not without a person's click
    else if (navigator.userActivation.isActive) parent.postMessage({ t: 'open', url: link }, '*')
  })
  document.body.append(frame)
</script>`
}
