import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest'
import { startWebBuild, type WebBuild } from './browser.ts'

/**
 * The web build for all tests of a file. It can be used from the first hook on, not before. Pages that a test opens are
 * closed after it: editors go on preparing themselves for their user while the next test runs.
 */
export function webBuild(): WebBuild {
  const web = {} as WebBuild
  let opened: Page[] = []
  beforeAll(async () => {
    const build = await startWebBuild()
    const open: WebBuild['open'] = async (...options) => {
      const page = await build.open(...options)
      opened.push(page)
      return page
    }
    Object.assign(web, build, { open })
  })
  beforeEach(() => {
    // pages of `beforeAll` hooks are for several tests
    opened = []
  })
  afterEach(() => Promise.all(opened.map((page) => page.context().close())))
  afterAll(() => web.stop?.())
  return web
}

/** The editor on one of its sample documents. */
export async function openSample(web: WebBuild, name: string): Promise<Page> {
  const page = await web.open(`editor&doc=${name}`)
  await page.waitForFunction(() => window.__quorixEditor)
  return page
}

/** The gallery's page of one kind of control. */
export const openControls = (web: WebBuild, name: string): Promise<Page> =>
  web.open(`gallery&section=components&theme=light&component=${name}`)
