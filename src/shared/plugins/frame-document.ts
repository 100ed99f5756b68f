/**
 * As much as a page needs to work; neither an origin that others have nor new windows, and no dialogs, which would
 * stand before the whole application.
 */
const SANDBOX = 'allow-scripts allow-forms allow-downloads'

/** So many messages may wait for the editor. A page that sends more keeps them in its own process. */
const UNDERWAY = 100

/**
 * In the foreign page, before its own scripts: its links open in the person's browser. Connections between browsers,
 * which no policy covers, are taken away; where the application drives the browser, it does so in every frame within.
 */
const FIRST = `<script>
  {
    for (const name of Object.getOwnPropertyNames(window)) if (/^(webkit)?RTC/.test(name)) delete window[name]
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
  const page = doctype + FIRST + html.slice(doctype.length)
  return `<!doctype html>
<style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0; overflow: hidden }</style>
<body><script>
  const frame = document.createElement('iframe')
  frame.sandbox = '${SANDBOX}'
  frame.allow = 'clipboard-write'
  frame.srcdoc = ${inScript(page)}

  const waiting = []
  let underway = 0
  const send = () => {
    while (underway < ${UNDERWAY} && waiting.length > 0) {
      underway++
      parent.postMessage(waiting.shift(), '*')
    }
  }

  // a press counts for seconds, but opens one address
  let spent = false
  const open = (url) => {
    if (!navigator.userActivation.isActive) return
    parent.postMessage({ t: 'open', url, again: spent }, '*')
    if (spent) return
    spent = true
    const timer = setInterval(() => {
      if (navigator.userActivation.isActive) return
      spent = false
      clearInterval(timer)
    }, 50)
  }

  addEventListener('message', ({ source, origin, data }) => {
    if (source === parent) {
      if (data.t === 'message') return frame.contentWindow.postMessage(data.data, '*')
      underway--
      return send()
    }
    if (source !== frame.contentWindow) return
    if (typeof data?.openLink === 'string') return open(data.openLink)
    waiting.push({ t: 'message', origin, data })
    send()
  })
  document.body.append(frame)
</script>`
}
