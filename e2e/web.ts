import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest'
import { launchWebBuild, type WebBuild } from './browser.ts'

/**
 * Starts the web build once for all tests of a file. The returned object can only be used within hooks and tests. Pages
 * that a test opens are closed after the test, because editors in the background would slow down the next one.
 */
export function setUpWebBuild(): WebBuild {
  const web = {} as WebBuild
  let opened: Page[] = []
  beforeAll(async () => {
    const build = await launchWebBuild()
    const open: WebBuild['open'] = async (...options) => {
      const page = await build.open(...options)
      opened.push(page)
      return page
    }
    Object.assign(web, build, { open })
  })
  beforeEach(() => {
    // pages that `beforeAll` hooks have opened stay open for all tests
    opened = []
  })
  afterEach(() => Promise.all(opened.map((page) => page.context().close())))
  afterAll(() => web.stop?.())
  return web
}

export async function openSampleInEditor(web: WebBuild, sampleName: string): Promise<Page> {
  const page = await web.open(`editor&doc=${sampleName}`)
  await page.waitForFunction(() => window.__quorixEditor)
  return page
}

/** Opens the gallery's page for one kind of control. */
export const openControlGallery = (web: WebBuild, name: string): Promise<Page> =>
  web.open(`gallery&section=components&theme=light&component=${name}`)
