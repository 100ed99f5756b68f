/*
 * Checks that a text whose font is missing keeps the letters stored in its document, in a direct
 * export and in a snapshot taken before an edit.
 */
import { expect, test, vi } from 'vitest'
import { documentOf, layer } from '../../../../engine/fixture.ts'
import { computer } from '../../../../engine/text/computer.ts'
import type { Setting } from '../../../shared/export/settings.ts'
import { EMPTY_DOCUMENT } from '../samples/empty.ts'

const SVG: Setting = { imageType: 'SVG' }

test('files that are exported while somebody draws show texts in the letters that the document brought', async () => {
  const text = layer('1:1', '0:1', '!', {
    type: 'TEXT',
    fontName: { family: 'Rare', style: 'Regular', postscript: '' },
    fontSize: 20,
    fillPaints: [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }],
    textAutoResize: 'WIDTH_AND_HEIGHT',
    textData: { characters: 'Aha' },
  })
  // Written where the font exists, with derived data, so that the letters travel in the document.
  const document = (await computer('Rare')).start(documentOf(text)).encodeDocumentKiwi({ derived: true })

  const bare = await computer()
  // From here on the font is missing, so the letters can only come from the loaded document.
  bare.fonts.setMissing('Rare', 'Regular')
  const { startLookInNode } = await import('../../../../engine/look/fixture.ts')
  const { testEditor } = await import('../controller/fixture.ts')
  const { momentOf, renderExport } = await import('./render.ts')
  const { fonts } = await import('../fonts/index.ts')
  vi.spyOn(fonts, 'missing').mockReturnValue([{ family: 'Rare', style: 'Regular' }])
  await startLookInNode()
  const ed = await testEditor(EMPTY_DOCUMENT)
  ed.engine.loadKiwi(document)
  const shown = await renderExport(ed, ['1:1'], SVG)
  expect(shown.bytes).toBeDefined()

  const moment = momentOf(ed, 2)
  ed.engine.setProps(['1:1'], { opacity: 0.5 })
  // The opacity changed after the snapshot was taken, so equality with the earlier export shows
  // that the edit doesn't reach it and the letters do.
  expect(await moment.draw(['1:1'], SVG)).toEqual(shown)
  moment.end()
  ed.engine.destroy()
})
