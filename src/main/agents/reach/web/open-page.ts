import { checkWebUrl, shortenUrlForDisplay } from '../../../../shared/agents/reach/addresses.ts'
import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import type { InvisibleBrowser, InvisiblePage } from '../../../platform/types.ts'
import type { DestinationParts } from '../check-destination.ts'
import type { OutsideCallContext } from '../outside-access.ts'
import { PageProxy, type PageProxyParts } from './page-proxy.ts'

export interface WebPagesParts extends DestinationParts, Pick<PageProxyParts, 'connectTo'> {
  unseen: InvisibleBrowser
  /** How long a page may take to respond to each script or screenshot, in ms. */
  answerMs?: number
}
export interface PageRequest {
  url: string
  width: number
  height: number
  colorScheme: 'light' | 'dark'
}
export interface OpenedPage {
  page: InvisiblePage
  /** The page's URL after all redirects. */
  url: string
  /** Returns why the page stopped loading early, or null if it didn't. */
  stopReason(): string | null
  close(): Promise<void>
}

const { loadMs, requests: MOST_REQUESTS } = REACH_LIMITS.web
const FONTS_MS = 3000
const SETTLE_MS = 500
/**
 * How many times a page may redirect to another URL after it has loaded. Many pages do so once, but some never stop.
 */
const MOST_MOVES = 3
const MOVE_MS = 10_000
/** How long a page may take to respond, in ms. Pages whose scripts never end don't respond at all. */
const ANSWER_MS = 30_000
/**
 * Maximum total size of the files that a page loads, in bytes after decompression. A small compressed file can expand
 * to gigabytes.
 */
const MOST_UNPACKED = 4 * REACH_LIMITS.web.bytes

class PageHangs extends Error {
  override readonly name = 'PageHangs'
}

/** Waits for a page to respond. Throws an error if that takes too long. */
async function withTimeout<Result>(work: Promise<Result>, timeoutMs: number, url: string): Promise<Result> {
  let late: NodeJS.Timeout | undefined
  const over = new Promise<never>((_, fail) => {
    const why = `${shortenUrlForDisplay(url)} has stopped answering (${Math.round(timeoutMs / 1000)} s), and was closed.`
    late = setTimeout(() => fail(new PageHangs(why)), timeoutMs)
  })
  return Promise.race([work, over]).finally(() => clearTimeout(late))
}

/**
 * Opens a web page in the background, invisible to the user. The page can only load from public addresses and from
 * addresses that the user has allowed. It closes when `signal` aborts.
 */
export async function openPage(
  services: WebPagesParts,
  { url, ...look }: PageRequest,
  { settings, signal }: Pick<OutsideCallContext, 'settings' | 'signal'>,
): Promise<OpenedPage> {
  const { allowedHosts } = settings.web
  const checked = (address: string) => {
    const check = checkWebUrl(address, allowedHosts, { ownPorts: services.ownPorts() })
    if (!check.ok) throw new Error(check.reason)
    return check.url
  }
  const wanted = checked(url)
  let page: InvisiblePage | undefined
  const proxy = new PageProxy({ ...services, allowedHosts, stopped: () => page?.stopLoading() })
  let late: NodeJS.Timeout | undefined
  const close = async () => {
    clearTimeout(late)
    signal.removeEventListener('abort', close)
    proxy.close()
    await page?.close()
  }
  signal.addEventListener('abort', close)
  try {
    let [requests, unpacked] = [0, 0]
    const opening = services.unseen.open({
      ...look,
      proxy: await proxy.start(),
      onRequest() {
        if (++requests > MOST_REQUESTS) proxy.stopLoading(`the page made more than ${MOST_REQUESTS} requests`)
      },
      onBytesReceived(bytes) {
        unpacked += bytes
        if (unpacked > MOST_UNPACKED)
          proxy.stopLoading(`the page unpacks to more than ${MOST_UNPACKED / 1024 / 1024} MB`)
      },
    })
    const answerMs = services.answerMs ?? ANSWER_MS
    const opened = await withTimeout(opening, answerMs, url).catch((error) => {
      // if the page opens after all, close it, because the caller has given up
      opening.then((unwanted) => unwanted.close()).catch(() => {})
      throw error
    })
    page = {
      ...opened,
      run: (...given) => withTimeout(opened.run(...given), answerMs, url),
      picture: (...given) => withTimeout(opened.picture(...given), answerMs, url),
    }
    signal.throwIfAborted()
    // after `loadMs`, end the requests that are still running: a page that waits for a style sheet displays nothing
    late = setTimeout(() => proxy.stopLoading(`it took longer than ${loadMs / 1000} s`), loadMs)
    const loaded = await page.load(wanted.href, loadMs + MOVE_MS)
    clearTimeout(late)
    signal.throwIfAborted()
    const failed = (why: string) =>
      new Error([...proxy.refused.values()].at(-1) ?? `${shortenUrlForDisplay(url)} didn't load (${why})`)
    if (loaded.error && !proxy.stopReason) throw failed(loaded.error)
    const rests = await waitForFinalUrl(page, loaded.url, signal)
    signal.throwIfAborted()
    if (rests === null)
      throw new Error(`${shortenUrlForDisplay(url)} never comes to rest: it goes on loading anew.`)
    // any other scheme means that the browser shows an error page, or is still on the empty start page
    if (!/^https?:/.test(rests)) throw failed(proxy.stopReason ?? 'it leads to a page that can’t be reached')
    checked(rests)
    // the browser shows PDF files in a separate frame, which scripts can't access
    if (await page.run(isPdf))
      throw new Error(
        `${shortenUrlForDisplay(url)} is a PDF, not a web page: it can't be read or captured here. Ask the owner to attach the file to a message.`,
      )
    return { page, url: rests, stopReason: () => proxy.stopReason, close }
  } catch (error) {
    await close()
    throw signal.aborted ? new Error('stopped') : error
  }
}

/** Waits until the page has stopped redirecting, and returns its final URL. Null if it never stops. */
async function waitForFinalUrl(
  page: InvisiblePage,
  loadedUrl: string,
  signal: AbortSignal,
): Promise<string | null> {
  for (let move = 0; move <= MOST_MOVES && !signal.aborted; move++) {
    const from = move === 0 ? loadedUrl : ''
    const rests = await page.run(settled, from, MOVE_MS, FONTS_MS, SETTLE_MS).catch((error) => {
      if (error instanceof PageHangs) throw error
      return null
    })
    if (rests !== null) return rests
    await new Promise((done) => setTimeout(done, SETTLE_MS / 5))
  }
  return null
}

/**
 * Runs in the page. Waits until the page and its fonts have loaded, ends all animations and returns the page's URL. If
 * the page is still at `loadedUrl`, it has already loaded, and only the fonts are waited for.
 */
async function settled(
  loadedUrl: string,
  loadTimeoutMs: number,
  fontsTimeoutMs: number,
  settleDelayMs: number,
): Promise<string> {
  const wait = (ms: number) => new Promise((done) => setTimeout(done, ms))
  if (location.href !== loadedUrl && document.readyState !== 'complete')
    await Promise.race([
      new Promise((done) => addEventListener('load', done, { once: true })),
      wait(loadTimeoutMs),
    ])
  await Promise.race([document.fonts.ready, wait(fontsTimeoutMs)])
  await wait(settleDelayMs)
  for (const animation of document.getAnimations())
    try {
      animation.finish()
    } catch {
      // cancel endless animations, because they can't be finished
      animation.cancel()
    }
  return location.href
}

/** Runs in the page. Whether it is a PDF file. */
const isPdf = () => document.contentType === 'application/pdf'
