import { checkWebUrl, displayUrl } from '../../../../shared/agents/reach/addresses.ts'
import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import type { Unseen, UnseenPage } from '../../../platform/types.ts'
import type { ReachContext } from '../hub.ts'
import type { PlaceParts } from '../places.ts'
import { PageProxy, type PageProxyParts } from './page-proxy.ts'

export interface WebPagesParts extends PlaceParts, Pick<PageProxyParts, 'connectTo'> {
  unseen: Unseen
}
export interface PageWish {
  url: string
  width: number
  height: number
  colorScheme: 'light' | 'dark'
}
export interface OpenedPage {
  page: UnseenPage
  /** After all redirects. */
  url: string
  /** Why loading stopped early. */
  over(): string | null
  close(): Promise<void>
}

const { loadMs, requests: MOST_REQUESTS } = REACH_LIMITS.web
const FONTS_MS = 3000
const SETTLE_MS = 500

/** Opens a page that may load from public places alone, and from what the owner allowed. It ends with its call. */
export async function openPage(
  parts: WebPagesParts,
  { url, ...look }: PageWish,
  { settings, signal }: Pick<ReachContext, 'settings' | 'signal'>,
): Promise<OpenedPage> {
  const { allowedHosts } = settings.web
  const checked = (address: string) => {
    const check = checkWebUrl(address, allowedHosts, { ownPorts: parts.ownPorts() })
    if (!check.ok) throw new Error(check.reason)
    return check.url
  }
  const wanted = checked(url)
  let page: UnseenPage | undefined
  const proxy = new PageProxy({ ...parts, allowedHosts, stopped: () => page?.stopLoading() })
  const close = async () => {
    signal.removeEventListener('abort', close)
    proxy.close()
    await page?.close()
  }
  signal.addEventListener('abort', close)
  try {
    let requests = 0
    page = await parts.unseen.open({
      ...{ ...look, proxy: await proxy.start() },
      asked() {
        if (++requests > MOST_REQUESTS) proxy.stop(`the page made more than ${MOST_REQUESTS} requests`)
      },
    })
    signal.throwIfAborted()
    const loaded = await page.load(wanted.href, loadMs)
    signal.throwIfAborted()
    if (loaded.error && !proxy.over) {
      const [reason] = [...proxy.refused.values()].slice(-1)
      throw new Error(reason ?? `${displayUrl(url)} didn't load (${loaded.error})`)
    }
    checked(loaded.url)
    await page.run(settled, FONTS_MS, SETTLE_MS)
    signal.throwIfAborted()
    return { page, url: loaded.url, over: () => proxy.over, close }
  } catch (error) {
    await close()
    throw signal.aborted ? new Error('stopped') : error
  }
}

/** Runs in the page: its fonts are there, and nothing moves any more. */
async function settled(fontsMs: number, settleMs: number): Promise<void> {
  const wait = (ms: number) => new Promise((done) => setTimeout(done, ms))
  await Promise.race([document.fonts.ready, wait(fontsMs)])
  await wait(settleMs)
  for (const animation of document.getAnimations())
    try {
      animation.finish()
    } catch {
      // one without an end never began
      animation.cancel()
    }
}
