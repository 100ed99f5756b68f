import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { HomeBridge } from '../src/shared/bridge.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { writeWorkspace } from './generated-workspace.ts'

const userData = mkdtempSync(join(tmpdir(), 'mirelo-looks-'))
let app: Application
afterEach(async () => {
  await app?.end()
  rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

const SIZES = [
  { width: 1280, height: 720 },
  { width: 2560, height: 1440 },
]

test('no name or button is cut off, in both languages and at each scale', async () => {
  writeWorkspace(userData, { files: 60, folders: 12 })
  app = await startApplication({ userData })
  const home = await app.frame('files')
  await home.waitForSelector('.home')
  const tree = home.locator('.home-tree [data-ds="SidebarItem"]')
  await tree.first().press('ArrowRight')
  await tree.nth(1).press('Enter')
  await home.locator('.home-title').getByText('Archive').waitFor()

  for (const scale of [100, 150]) {
    // from 100 % to 150 % in three steps, through 110 % and 125 %
    if (scale === 150) for (const _ of [1, 2, 3]) await app.command('app.interface-scale-larger')
    for (const size of SIZES) {
      await app.window.setViewportSize(size)
      for (const locale of ['en', 'tr'] as const) {
        await home.evaluate((next) => (window.quorix as HomeBridge).setLocale(next), locale)
        const width = Math.round((size.width * 100) / scale)
        await waitUntil(`${width} px in ${locale}`, () =>
          home.evaluate(
            ([wide, language]) =>
              Math.abs(innerWidth - Number(wide)) < 3 && document.documentElement.lang === language,
            [width, locale],
          ),
        )
        const squeezed = await home.evaluate(async () => {
          // the list adapts to a new size one frame later
          for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
          const texts =
            '.home-placebar button, .home-title [aria-current] span, .home-sidebar .ds-sidebar-label, .ds-card-title'
          const right = document.querySelector('.home-main')!.getBoundingClientRect().right
          return [...document.querySelectorAll(texts)]
            .filter(
              (text) => text.scrollWidth > text.clientWidth + 1 || text.getBoundingClientRect().right > right,
            )
            .map((text) => text.textContent)
        })
        expect(squeezed, `${locale}, ${scale} %, ${size.width} px`).toEqual([])
      }
    }
  }
})
