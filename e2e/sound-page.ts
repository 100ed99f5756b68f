// Runs in the browser: makes sounds through the pages' own door, in their worker.
import { makeSound } from '../src/renderer/sound/make.ts'
import type { SoundRecipe } from '../src/shared/sound/index.ts'

async function digest(recipe: SoundRecipe): Promise<string> {
  const { wav } = await makeSound(recipe)
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-1', wav))
  return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

const soundPage = {
  digests: (recipes: SoundRecipe[]) => Promise.all(recipes.map(digest)),
  refusal: (recipe: SoundRecipe) => makeSound(recipe).then(() => '', String),
}
export type SoundPage = typeof soundPage
Object.assign(window, { soundPage })
