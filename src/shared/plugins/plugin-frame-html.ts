/**
 * Permissions of a plugin's page. It can't share data with pages of the same origin, open windows, or show dialogs,
 * which would block the whole application.
 */
const SANDBOX_PERMISSIONS = 'allow-scripts allow-forms allow-downloads'

/**
 * The most messages from a plugin's page that the editor may not have confirmed yet. Further messages wait in the
 * page's own process.
 */
const MAX_UNCONFIRMED_MESSAGES = 100

/**
 * Runs in the plugin's page before the plugin's scripts. Links are opened in the user's browser. WebRTC is removed,
 * because content security policies don't cover it. The desktop application also removes it in all nested frames.
 */
const INITIAL_SCRIPT = `<script>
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

const toScriptLiteral = (value: unknown) => JSON.stringify(value).replace(/</g, '\\u003c')

/**
 * Returns a page that shows the plugin's page in a frame and passes messages on. The content security policy of the
 * outer page then also controls where the inner page can navigate, including redirects. Messages to the editor have the
 * type `MessageFromPluginFrame`.
 */
export function createPluginFrameHtml(pluginHtml: string): string {
  const doctype = /^\s*<!doctype[^>]*>/i.exec(pluginHtml)?.[0] ?? ''
  const page = doctype + INITIAL_SCRIPT + pluginHtml.slice(doctype.length)
  return `<!doctype html>
<style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0; overflow: hidden }</style>
<body><script>
  const frame = document.createElement('iframe')
  frame.sandbox = '${SANDBOX_PERMISSIONS}'
  frame.allow = 'clipboard-write'
  frame.srcdoc = ${toScriptLiteral(page)}

  const waiting = []
  let underway = 0
  const send = () => {
    while (underway < ${MAX_UNCONFIRMED_MESSAGES} && waiting.length > 0) {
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
