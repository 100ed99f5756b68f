// Runs in the browser: makes sounds through the pages' own door, in their worker.
import { makeSound } from '../src/renderer/sound/make.ts'
import type { SoundRecipe } from '../src/shared/sound/index.ts'

async function digest(recipe: SoundRecipe): Promise<string> {
  const { wav } = await makeSound(recipe)
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-1', wav))
  return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

/** Milliseconds between the page's frames until `work` is done, and how long that took. */
async function framesDuring(work: () => Promise<unknown>): Promise<{ frames: number[]; ms: number }> {
  const start = performance.now()
  const frames: number[] = []
  let done = false
  const working = work().finally(() => {
    done = true
  })
  let last = await new Promise(requestAnimationFrame)
  while (!done) {
    const now = await new Promise(requestAnimationFrame)
    frames.push(now - last)
    last = now
  }
  await working
  return { frames, ms: performance.now() - start }
}

const soundPage = {
  digests: (recipes: SoundRecipe[]) => Promise.all(recipes.map(digest)),
  refusal: (recipe: SoundRecipe) => makeSound(recipe).then(() => '', String),
  framesWhileMaking: (recipe: SoundRecipe) => framesDuring(() => makeSound(recipe)),
  framesAtRest: (ms: number) => framesDuring(() => new Promise((done) => setTimeout(done, ms))),
}
export type SoundPage = typeof soundPage
Object.assign(window, { soundPage })
