// Runs in the browser. Generates sounds in a worker, through the same function as the application's pages.
import { generateSound } from '../src/renderer/sound/generate-sound.ts'
import type { SoundRecipe } from '../src/shared/sound/index.ts'

async function soundHash(recipe: SoundRecipe): Promise<string> {
  const { wav } = await generateSound(recipe)
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-1', wav))
  return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

const soundPage = {
  digests: (recipes: SoundRecipe[]) => Promise.all(recipes.map(soundHash)),
  refusal: (recipe: SoundRecipe) => generateSound(recipe).then(() => '', String),
}
export type SoundPage = typeof soundPage
Object.assign(window, { soundPage })
