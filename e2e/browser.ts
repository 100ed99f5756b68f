import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { out } from '../scripts/build.mjs'
import { serve } from '../scripts/serve.mjs'
import { findBrowser } from '../scripts/setup.mjs'
import { WAIT_TIMEOUT_MS } from './application.ts'

export interface WebBuild {
  address: string
  browser: Browser
  /** Opens a page of the web build in a new browser profile, for example `open('gallery')`. */
  open(query: string, options?: Parameters<Browser['newContext']>[0]): Promise<Page>
  stop(): Promise<void>
}

/**
 * Serves the built pages and starts an installed browser to open them. `npm test` builds the pages before the tests.
 */
export async function launchWebBuild(): Promise<WebBuild> {
  const server = await serve(join(out, 'pages'))
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  return {
    address: server.address,
    browser,
    async open(query, options) {
      const context = await browser.newContext({ viewport: { width: 1280, height: 800 }, ...options })
      context.setDefaultTimeout(WAIT_TIMEOUT_MS)
      const page = await context.newPage()
      await page.goto(`${server.address}?${query}`)
      return page
    },
    async stop() {
      await browser.close()
      await server.stop()
    },
  }
}
