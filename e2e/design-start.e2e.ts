import type { BrowserContext, Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openControlGallery, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()

/** Opens a page, but holds its style sheet and code back until `release` is called. */
async function openSlowly(
  context: BrowserContext,
  query: string,
): Promise<{ page: Page; release: () => void }> {
  const page = await context.newPage()
  let release = () => {}
  const held = new Promise<void>((resolve) => {
    release = resolve
  })
  await page.route(/\.(css|js)$/, async (route) => {
    if (!route.request().url().endsWith('/boot.js')) await held
    await route.continue()
  })
  await page.goto(`${web.address}?${query}`, { waitUntil: 'commit' })
  await page.waitForFunction(() => document.documentElement.dataset.theme, null, { polling: 20 })
  return { page, release }
}

const background = (page: Page) =>
  page.evaluate(() => getComputedStyle(document.documentElement).backgroundColor)

it('paints the first frame in the right theme while the style sheet is still on its way', async () => {
  const context = await web.browser.newContext({ colorScheme: 'dark' })
  const { page, release } = await openSlowly(context, 'gallery')
  // if the page waited for its style sheet, it wouldn't have painted anything yet
  await page.waitForFunction(() => performance.getEntriesByName('first-paint').length > 0, null, {
    polling: 20,
  })
  expect(await background(page)).toBe('rgb(44, 44, 44)')

  // the stored theme takes precedence over the system's, and the first rendered frame is already in Turkish
  await page.evaluate(() => {
    localStorage.setItem('quorix-theme', 'light')
    localStorage.setItem('quorix-locale', 'tr')
  })
  release()
  const second = await openSlowly(context, 'gallery&section=components&theme=light&component=Small')
  expect(await background(second.page)).toBe('rgb(255, 255, 255)')
  await second.page.evaluate(() => {
    const texts: string[] = []
    Object.assign(window, { texts })
    new MutationObserver(() => texts.push(document.getElementById('root')?.innerText ?? '')).observe(
      document.getElementById('root') as HTMLElement,
      { childList: true, subtree: true },
    )
  })
  second.release()
  await second.page.getByText('Yeni').first().waitFor()
  const first = await second.page.evaluate(() => (window as unknown as { texts: string[] }).texts[0])
  expect(first).toContain('Panoya kopyalandı')
  await context.close()
})

it('a presentation on a phone fills the screen and starts in its last colour', async () => {
  const context = await web.browser.newContext({
    isMobile: true,
    hasTouch: true,
    viewport: { width: 390, height: 800 },
  })
  await context.addInitScript(() => localStorage.setItem('quorix-present-bg:a b', '#12AB34'))
  const start = async (query: string) => {
    const { page, release } = await openSlowly(context, query)
    const meta = (name: string) => page.locator(`meta[name="${name}"]`)
    const answer = [
      await background(page),
      await meta('viewport').getAttribute('content'),
      await meta('theme-color').count(),
    ]
    release()
    await page.close()
    return answer
  }
  expect(await start('present&file=a%20b')).toEqual([
    'rgb(18, 171, 52)',
    'width=device-width, initial-scale=1, viewport-fit=cover',
    1,
  ])
  // if a file has no stored colour or its name can't be read, the page starts white
  expect((await start('present&file=%E0%A4%A'))[0]).toBe('rgb(255, 255, 255)')
  // with visible controls, the page starts with the dark background around the prototype
  expect(await start('present&file=a%20b&hide-ui=0')).toEqual(['rgb(30, 30, 30)', expect.anything(), 0])
  await context.close()
})

it('changes of theme, contrast and language reach every open page', async () => {
  const context = await web.browser.newContext()
  const open = async () => {
    const page = await context.newPage()
    await page.goto(`${web.address}?gallery&section=components&theme=light&component=Buttons`)
    await page.getByRole('radio', { name: 'Enhanced' }).waitFor()
    return page
  }
  const [one, other] = [await open(), await open()]
  await one.getByRole('combobox', { name: 'App theme' }).click()
  await one.getByRole('option', { name: 'Dark' }).click()
  await one.getByRole('radio', { name: 'Enhanced' }).click()
  await other.waitForFunction(
    () =>
      document.documentElement.dataset.theme === 'dark' &&
      document.documentElement.dataset.contrast === 'more',
  )
  const values = await other.evaluate(() =>
    ['--vuzir-color-text-secondary', '--ds-edge'].map((name) =>
      getComputedStyle(document.documentElement).getPropertyValue(name),
    ),
  )
  expect(values).toEqual(['#ffffffdb', '#7a7a7a'])

  await one.getByRole('radio', { name: 'Türkçe' }).click()
  await other.getByRole('button', { name: 'Değişiklikleri kaydet' }).first().waitFor()
  expect(await other.evaluate(() => document.documentElement.lang)).toBe('tr')
  await context.close()
})

it('selects and undoes in text fields', async () => {
  const page = await openControlGallery(web, 'Text+fields')
  const field = page.getByRole('textbox', { name: 'Name' }).first()
  await field.click()
  await page.keyboard.press('End')
  await page.keyboard.type(' copy')
  await page.keyboard.press('Control+a')
  expect(await page.evaluate(() => getSelection()?.toString())).toBe('Frame 12 copy')
  await page.keyboard.press('Control+z')
  expect(await field.inputValue()).not.toBe('Frame 12 copy')
})
