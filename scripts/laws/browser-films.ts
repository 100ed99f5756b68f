/*
 * Checks exported animations by playing them in Chromium and comparing screenshots with frames
 * that `compareFrames` obtains for the same export. Each case draws a random animation and a
 * format, loads the export into the page, then lets `compareFrames` ask for frames by number and
 * returns their pixels. Cases share one browser page, opened by the first case that has something
 * to export, so each must replace what the last one left there. `end` closes the browser.
 */
import { createRequire } from 'node:module'
import { type Browser, chromium, type Page } from 'playwright-core'
import { kit } from '../../engine/look/kit.ts'
import { writeAnimatedSvg } from '../../src/shared/export/animated/animated-svg.ts'
import { findBrowser } from '../setup.mjs'
import { compareFrames, convertToLottie, exportAnimation, imageInfo, pngDataUrl } from './films.ts'
import type { PropertyTest } from './law.ts'
import { HEIGHT, type RandomAnimation, randomAnimation, WIDTH } from './random-animations.ts'

interface Player {
  goToAndStop(frame: number, isFrame: boolean): void
  destroy(): void
}
type Window = typeof globalThis & { lottie: { loadAnimation(options: object): Player }; player?: Player }

interface Case extends RandomAnimation {
  format: 'SVG' | 'LOTTIE'
}

let browser: Browser | null = null
let page: Page | null = null

async function openPlayerPage(): Promise<Page> {
  if (page) return page
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, args: ['--no-sandbox'] })
  // The viewport has the size that is later read from the screenshot, and the body has no margin,
  // so that page and image coordinates agree.
  page = await browser.newPage({ viewport: { width: WIDTH, height: HEIGHT } })
  await page.setContent('<body style="margin: 0; background: #fff"></body>')
  const path = createRequire(import.meta.url).resolve('lottie-web/build/player/lottie.js')
  await page.addScriptTag({ path })
  return page
}

/** Exports a random animation as SVG or Lottie, plays it in a browser and compares frames with the canvas. */
export const animationExportInBrowser: PropertyTest<Case> = {
  generateCase: (d) => ({ ...randomAnimation(d), format: d.of(['SVG', 'LOTTIE']) }),
  async checkCase({ format, ...animation }) {
    const all = exportAnimation(animation, format)
    // Without an export there is nothing to compare, and the case passes before a browser is
    // needed.
    if (!all) return
    const shown = await openPlayerPage()
    if (format === 'SVG') {
      const images = all.images.map(
        ({ node, png, width, height }) => [node, { href: pngDataUrl(png), width, height }] as const,
      )
      const text = writeAnimatedSvg(all.scene, 1, new Map(images))
      await shown.evaluate((svg) => {
        document.body.innerHTML = svg
      }, text)
    } else
      await shown.evaluate(
        (text) => {
          document.body.innerHTML = ''
          const own = globalThis as Window
          // The page outlives the case, so the player of an earlier Lottie case has to go before a
          // new one is stored.
          own.player?.destroy()
          const animationData = JSON.parse(text)
          const options = { container: document.body, loop: false, autoplay: false, animationData }
          own.player = own.lottie.loadAnimation(options)
        },
        JSON.stringify(convertToLottie(all)),
      )
    await compareFrames(all, async (frame) => {
      // Seek 0.01 ms past the start of the frame, because rounding could otherwise show the frame before it.
      await shown.evaluate(
        async ([at, ms]) => {
          // CSS animations are sought in milliseconds, the Lottie player by frame number: at 50
          // fps, frame 3 becomes 60.01 ms here, but stays 3 for the player.
          for (const one of document.getAnimations()) {
            one.pause()
            one.currentTime = ms
          }
          if (!document.querySelector('style')) (globalThis as Window).player?.goToAndStop(at, true)
          // Waits for an animation frame and a task after it, so that the browser can draw the new
          // position before the screenshot.
          await new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
        },
        [frame, (frame * 1000) / all.plan.fps + 0.01] as const,
      )
      const image = kit().MakeImageFromEncoded(await shown.screenshot())!
      const pixels = image.readPixels(0, 0, imageInfo(kit(), WIDTH, HEIGHT)) as Uint8Array
      // CanvasKit images occupy WebAssembly memory that isn't garbage collected. The pixels were
      // already copied out.
      image.delete()
      return pixels
    })
  },
  async end() {
    await browser?.close()
    // Clearing both lets a later case launch a new browser instead of using the closed page.
    browser = page = null
  },
}
