import { createHash } from 'node:crypto'
import { expect, it } from 'vitest'
import { encodeWav, renderSound, SOUND_PRESETS, type SoundRecipe } from '../src/shared/sound/index.ts'
import { startSoundPage } from './sound.ts'
import type { SoundPage } from './sound-page.ts'

declare const soundPage: SoundPage

it('generates identical sounds in Node.js and in the browser, and refuses the same recipes', async () => {
  const recipes = Object.entries(SOUND_PRESETS).map(
    ([preset, { type }]): SoundRecipe => (type === 'music' ? { preset, duration: 2 } : { preset }),
  )
  const here = recipes.map((recipe) =>
    createHash('sha1')
      .update(encodeWav(renderSound(recipe).pcm))
      .digest('hex'),
  )
  const { page, stop } = await startSoundPage()
  try {
    const there = await page.evaluate((all) => soundPage.digests(all), recipes)
    const others = recipes.filter((_, index) => here[index] !== there[index]).map(({ preset }) => preset)
    expect(others).toEqual([])
    expect(new Set(there).size).toBeGreaterThan(50)
    expect(await page.evaluate(() => soundPage.refusal({ type: 'click', duration: 121 }))).toBe(
      'RecipeError: duration: seconds, 0.001 to 120',
    )
  } finally {
    await stop()
  }
})
