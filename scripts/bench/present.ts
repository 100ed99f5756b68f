// Measures prototypes, with a long screen on a page of 50,000 layers, and prints the results together with the player's
// goals.
import { chromium } from 'playwright-core'
import { encodeMessage } from '../../src/shared/schema/index.ts'
import type { FrameStats } from './_present-page.ts'
import { createLinkedDocument, createPrototypeDocument } from './_prototype.ts'
import { buildAndServePage } from './_served-page.ts'

/**
 * The numbers that `window.measure()` returns in the page. The cast below isn't checked at run
 * time, so a field renamed on one side only would arrive here as undefined.
 */
interface Costs {
  start: number
  handed: number
  scroll: FrameStats
  push: FrameStats
  dissolve: FrameStats
  smart: FrameStats
  state: number
  links: number
}

const server = await buildAndServePage('_present-page.ts', {
  'prototype.bin': encodeMessage(createPrototypeDocument(50_000)),
  'links.bin': encodeMessage(createLinkedDocument(300)),
})
/**
 * Without `MIRELO_BROWSER`, the path is undefined and Playwright looks for its own browser.
 */
const browser = await chromium.launch({ executablePath: process.env.MIRELO_BROWSER })
try {
  const page = await browser.newPage({ viewport: { width: 1400, height: 900 } })
  page.on('pageerror', (error) => console.error(error))
  await page.goto(server.address)
  // The page's script may still be running after `goto`, so wait until it has defined the
  // function.
  await page.waitForFunction('window.measure')
  const { start, handed, scroll, push, dissolve, smart, state, links } = (await page.evaluate(
    'window.measure()',
  )) as Costs
  // The last number is only printed as the goal. A slower result doesn't make the script fail.
  print('start', start, 60)
  print('start.fromEditor', handed, 300)
  print('scroll', scroll.median, 3)
  print('scroll.worst', scroll.worst, 12)
  print('push', push.median, 8)
  count('push.painted', push.painted, 'layers', 0)
  print('dissolve', dissolve.median, 8)
  print('smart', smart.median, 14)
  count('smart.layouts', smart.layouts, 'layouts', 0)
  print('state', state, 0.05)
  print('links', links, 2)
} finally {
  await browser.close()
  await server.stop()
}

function print(name: string, value: number, most: number) {
  console.log(`present.${name} ${value.toFixed(2)} ms (at most ${most})`)
}

/**
 * Like `print`, but for whole numbers, without decimals or ms. A goal of 0 means that nothing at
 * all may be counted.
 */
function count(name: string, value: number, unit: string, most: number) {
  console.log(`present.${name} ${value} ${unit} (at most ${most})`)
}
