import { timingSafeEqual } from 'node:crypto'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { AccountSession } from '../../shared/account/session.ts'
import {
  createLoginUrl,
  createSignInSecrets,
  exchangeCodeForSession,
  redirectError,
  SignInError,
  type SignInOptions,
  signInErrorMessage,
} from '../../shared/account/sign-in.ts'
import { t } from '../../shared/i18n/index.ts'

export interface BrowserSignIn extends SignInOptions {
  server: string
  signal: AbortSignal
  openBrowser(address: string): unknown
  fetch(address: URL, request: RequestInit): Promise<Response>
  timeoutMs?: number
}

const TIMEOUT = 10 * 60_000

/**
 * Logs the user in through their browser, where their passwords are at hand. The browser then sends a code to a
 * temporary server on this device, which is exchanged for a session.
 */
export async function signInWithBrowser(options: BrowserSignIn): Promise<AccountSession> {
  const { server, signal, timeoutMs = TIMEOUT } = options
  const proof = await createSignInSecrets()
  // check the options before the browser opens: this throws if the tenant is invalid
  createLoginUrl(server, { port: '1' }, proof, options)
  const listener = createServer()
  let timer: NodeJS.Timeout | undefined
  let cancel = () => {}
  try {
    const code = await new Promise<string>((resolve, reject) => {
      cancel = () => reject(new SignInError('cancelled', t('sign-in cancelled')))
      if (signal.aborted) return cancel()
      signal.addEventListener('abort', cancel)
      timer = setTimeout(
        () => reject(new SignInError('timeout', t("the browser didn't come back"))),
        timeoutMs,
      )
      listenForSignInCode(listener, proof.state, resolve, reject)
      listener.on('error', reject)
      listener.listen(0, '127.0.0.1', () => {
        const { port } = listener.address() as AddressInfo
        const open = async () =>
          options.openBrowser(createLoginUrl(server, { port: `${port}` }, proof, options))
        open().catch(reject)
      })
    })
    return await exchangeCodeForSession(server, code, proof.verifier, (address, request) =>
      options.fetch(address, { ...request, signal }),
    ).catch((error) => {
      throw signal.aborted ? new SignInError('cancelled', t('sign-in cancelled')) : error
    })
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', cancel)
    listener.close()
    listener.closeAllConnections()
  }
}

function listenForSignInCode(
  listener: Server,
  state: string,
  onCode: (code: string) => void,
  onError: (error: SignInError) => void,
): void {
  listener.on('request', (request, response) => {
    // some request paths, such as "//", don't form a valid URL
    const address = request.url ?? ''
    const base = 'http://127.0.0.1'
    const { pathname, searchParams } = new URL(URL.canParse(address, base) ? address : '/', base)
    if (pathname !== '/callback') {
      response.writeHead(404).end()
      return
    }
    const show = (status: number, text: string, then = () => {}) => {
      response.writeHead(status, {
        'content-type': 'text/html; charset=utf-8',
        'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
        // the page's URL contains the sign-in code, so don't send it to other sites as the referrer
        'referrer-policy': 'no-referrer',
        connection: 'close',
      })
      // wait until the page has been sent, because `then` closes the connection
      response.on('close', then)
      response.end(createPage(text))
    }
    if (!isSameSecret(searchParams.get('state') ?? '', state))
      return show(400, t('This sign-in link is out of date. Start again from Mirelo.'))
    const code = searchParams.get('code')
    const error = searchParams.get('error')
    if (code && error === null)
      return show(200, t("You're signed in. You can close this tab and go back to Mirelo."), () =>
        onCode(code),
      )
    const reason = error === 'access_denied' ? null : signInErrorMessage(error)
    const text = reason
      ? `${reason} ${t('You can close this tab.')}`
      : t('Sign-in was cancelled. You can close this tab.')
    show(200, text, () => onError(redirectError(error)))
  })
}

function isSameSecret(given: string, state: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(state)]
  return a.length === b.length && timingSafeEqual(a, b)
}

/** Creates a page with a message. The text isn't escaped, so it must be one of our own. */
const createPage = (text: string) => `<!doctype html><meta charset="utf-8"><title>Mirelo</title>
<style>:root{color-scheme:light dark}body{font:16px/1.5 system-ui;display:grid;place-items:center;min-height:90vh}</style>
<p>${text}</p>`
