import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { escapeHtml } from '../../../../shared/html.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { isSameSecret } from '../../server/tokens.ts'

export interface RedirectListener {
  redirectUri: string
  /** Resolves with the authorization code from the browser's redirect after the user has signed in. */
  code: Promise<string>
  close(): void
}

/** Starts a temporary server on this device, to which the browser is redirected after the user has signed in. */
export async function listenForRedirect(state: string, timeoutMs: number): Promise<RedirectListener> {
  const server = createServer()
  await new Promise<void>((done, fail) => {
    server.once('error', fail)
    server.listen(0, '127.0.0.1', done)
  })
  let over = false
  let timer: NodeJS.Timeout | undefined
  const code = new Promise<string>((done, fail) => {
    timer = setTimeout(() => {
      over = true
      fail(new Error(t('The sign-in took too long.')))
    }, timeoutMs)
    server.on('request', ({ url = '' }, response) => {
      const base = 'http://127.0.0.1'
      const { pathname, searchParams } = new URL(URL.canParse(url, base) ? url : '/', base)
      if (pathname !== '/callback' || over) return void response.writeHead(404).end()
      const [found, error] = [searchParams.get('code'), searchParams.get('error')]
      // any program can send requests to this port: only accept requests that contain the sign-in's secret `state`
      const isOurs = isSameSecret(searchParams.get('state') ?? '', state)
      if (!isOurs || (!found && error === null))
        return sendPage(response, 400, t('Not signed in'), t("This sign-in isn't the one Mirelo started."))
      over = true
      if (error === null) {
        sendPage(response, 200, t('You’re signed in'), t('You can close this tab and go back to Mirelo.'))
        return done(found!)
      }
      sendPage(response, 400, t('Not signed in'), searchParams.get('error_description') ?? error)
      fail(new Error(t('The sign-in was cancelled ({why}).', { why: error })))
    })
  })
  // avoid an unhandled rejection if `code` fails before the caller awaits it
  code.catch(() => {})
  return {
    redirectUri: `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`,
    code,
    close() {
      clearTimeout(timer)
      over = true
      server.close()
    },
  }
}

function sendPage(response: ServerResponse, status: number, title: string, message: string): void {
  response.writeHead(status, {
    'Content-Type': 'text/html; charset=utf-8',
    'Cache-Control': 'no-store',
    'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'",
    // the page's URL contains the authorization code, so don't send it to other sites as the referrer
    'Referrer-Policy': 'no-referrer',
    Connection: 'close',
  })
  response.end(`<!doctype html><meta charset="utf-8"><title>${escapeHtml(title)}</title>
<style>:root{color-scheme:light dark}body{font:14px/1.5 system-ui;display:grid;place-content:center;min-height:90vh;text-align:center}h1{font-size:20px;font-weight:600;margin:0 0 4px}p{margin:0;opacity:.7}</style>
<h1>${escapeHtml(title)}</h1><p>${escapeHtml(message)}</p>`)
}
