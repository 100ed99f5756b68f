/**
 * Simulates several devices with different fonts in one test. Fonts are stored per module, so each device loads the
 * engine's modules again.
 */
import { vi } from 'vitest'
import { NodeTable } from '../../src/shared/document/index.ts'
import { decodeMessage } from '../../src/shared/schema/index.ts'
import type { TestEngine } from '../fixture.ts'
import { createEnlargedItalicFont } from './fixture.ts'

/**
 * Creates a device that has the built-in fonts and the given families. Each family has only a regular style, with
 * easily recognised glyphs.
 */
export async function createSimulatedDevice(...fontFamilies: string[]) {
  vi.resetModules()
  const { testEngine } = await import('../fixture.ts')
  const { glyphOutlineOf, textLayoutOf } = await import('./texts.ts')
  const { charactersOfRun } = await import('../export/pdf-characters.ts')
  const { fonts } = await (await import('./fixture.ts')).startTextInNode()
  const face = fonts.add(await createEnlargedItalicFont())
  const engines: TestEngine[] = []
  fonts.onBound = () => {
    for (const engine of engines) engine.it.updateForNewFonts()
  }
  const install = (family: string) => fonts.bind(family, 'Regular', face)
  for (const family of fontFamilies) install(family)

  const start: typeof testEngine = (...args) => {
    const engine = testEngine(...args)
    engines.push(engine)
    return engine
  }
  return {
    fonts,
    install,
    start,
    open(file: Uint8Array, sessionID = 2) {
      const engine = start(undefined, sessionID)
      engine.loadKiwi(file)
      engine.table = NodeTable.fromMessage(decodeMessage(file))
      return engine
    },
    /**
     * Returns a text's size, its decorations, the characters that it shows, and the position, size and outline of each
     * glyph.
     */
    look({ it }: TestEngine, ref: string) {
      it.updateDerivedState()
      const shown = it.doc.layer(ref)!
      const { runs, decorations } = textLayoutOf(shown)
      const glyphs = runs.flatMap(({ ids, positions, instance, size }) =>
        [...ids].map((id, i) => ({
          at: [positions[i * 2], positions[i * 2 + 1]],
          size,
          outline: glyphOutlineOf(instance, id).points.join(),
        })),
      )
      const text = shown.get('textData')?.characters ?? ''
      const characters = runs.flatMap((run) => charactersOfRun(run, text).map((one) => one.text)).join('')
      return { size: shown.laid.size, glyphs, characters, lines: decorations.map(({ kind }) => kind) }
    },
  }
}
