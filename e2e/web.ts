import type { Page } from 'playwright-core'
import { afterAll, beforeAll } from 'vitest'
import { startWebBuild, type WebBuild } from './browser.ts'

/** The web build for all tests of a file. It can be used from the first hook on, not before. */
export function webBuild(): WebBuild {
  const web = {} as WebBuild
  beforeAll(async () => {
    Object.assign(web, await startWebBuild())
  })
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
