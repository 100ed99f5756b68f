/*
 * Checks that texts in a missing font are exported with the glyphs that came with the document.
 * The document is written on a simulated device that has the font and loaded where it is missing.
 * Exports from the live engine then serve as the reference for a snapshot that is drawn after a
 * further edit.
 */
import { expect, test, vi } from 'vitest'
import { documentOf, layer } from '../../../../engine/fixture.ts'
import { createSimulatedDevice } from '../../../../engine/text/simulated-device.ts'
import type { Setting } from '../../../shared/export/settings.ts'
import { EMPTY_DOCUMENT } from '../samples/empty.ts'

const SVG: Setting = { imageType: 'SVG' }
const text = (guid: string, characters: string) =>
  layer(guid, '0:1', '!', {
    type: 'TEXT',
    fontName: { family: 'Rare', style: 'Regular', postscript: '' },
    fontSize: 20,
    fillPaints: [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }],
    textAutoResize: 'WIDTH_AND_HEIGHT',
    textData: { characters },
  })

test('texts in a missing font are exported with the glyphs stored in the document, also while it is being edited', async () => {
  // The derived data carries the glyphs of all three texts; the third is there to lend its glyphs
  // to the second.
  const document = (await createSimulatedDevice('Rare'))
    .start(documentOf(text('1:1', 'Aha'), text('1:2', 'Oho'), text('1:3', 'Uhu')))
    .encodeDocumentKiwi({ derived: true })

  const bare = await createSimulatedDevice()
  bare.fonts.setMissing('Rare', 'Regular')
  const { startPaintingInNode } = await import('../../../../engine/look/fixture.ts')
  const { createTestEditor } = await import('../controller/fixture.ts')
  const { takeDocumentSnapshot, renderExport } = await import('./render.ts')
  const { fonts } = await import('../fonts/index.ts')
  vi.spyOn(fonts, 'missing').mockReturnValue([{ family: 'Rare', style: 'Regular' }])
  await startPaintingInNode()
  const ed = await createTestEditor(EMPTY_DOCUMENT)
  const { engine } = ed
  engine.loadKiwi(document)
  const refs = ['1:1', '1:2']
  const drawn = (draw: (refs: string[], setting: Setting) => Promise<unknown>) =>
    Promise.all(refs.map((ref) => draw([ref], SVG)))
  await renderExport(ed, ['1:3'], SVG)
  // a text that gets the characters of another one also gets their glyphs
  engine.setProps(['1:2'], { textData: { characters: 'Uhu' } })
  // With its original owner gone, "Uhu" can only be drawn in `1:2` if the glyphs outlive the layer
  // they came with.
  engine.runCommand('DELETE', { refs: ['1:3'] })
  const shown = await drawn((...what) => renderExport(ed, ...what))
  expect(shown).toMatchObject([{ bytes: expect.anything() }, { bytes: expect.anything() }])

  const moment = takeDocumentSnapshot(ed, 2)
  engine.setProps(refs, { opacity: 0.5 })
  // The snapshot has to keep both the borrowed glyphs and the old opacity.
  expect(await drawn(moment.draw)).toEqual(shown)
  moment.end()
  engine.destroy()
})
