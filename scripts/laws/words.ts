import { execFileSync } from 'node:child_process'
import { documentOf, layer, testEngine } from '../../engine/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import type { Dice } from '../../engine/paint/chance/layers.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { Fault, type Law } from './law.ts'

interface Case {
  words: string[]
  /** Parts with a look of their own: where they begin and end, as shares of the text */
  parts: { from: number; to: number; look: object }[]
  more: object
  isOnPath: boolean
}

const WORDS = [
  ...['Hello', 'H2O', 'Straße', 'office', 'Çağrı', 'of', 'a', '50%', 'AVATAR', 'To', 'Yaz,', 'güz', 'don’t'],
  ...['(see)', '€5', 'fjord', 'Tyll', 'привет', 'Ta.', '"quoted"', '1/2', 'x\u0302y'],
]
const LOOKS = [
  { fontSize: 12 },
  { fontSize: 16 },
  { fontSize: 30 },
  { fontName: { family: 'Inter', style: 'Bold', postscript: '' } },
  { fillPaints: [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }] },
  { letterSpacing: { value: 20, units: 'PERCENT' } },
]
const BLACK = { type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }

const caseOf = (d: Dice): Case => ({
  words: Array.from({ length: d.int(1, 6) }, () => d.of(WORDS)),
  parts: Array.from({ length: d.int(0, 3) }, () => {
    const from = d.next()
    return { from, to: from + d.next() / 4, look: d.of(LOOKS) }
  }),
  more: { fontSize: d.of([12, 16, 24, 40]), textCase: d.of(['ORIGINAL', 'ORIGINAL', 'UPPER']) },
  isOnPath: d.is(0.3),
})

/** Words of a PDF are found and copied as they stand, whatever their looks. */
export const words: Law<Case> = {
  caseOf,
  play({ words, parts, more, isOnPath }) {
    const characters = words.join(' ')
    const at = (share: number) => Math.round(share * characters.length)
    const characterStyleIDs = Array.from({ length: characters.length }, (_, i) =>
      parts.reduce((id, { from, to }, part) => (i >= at(from) && i < at(to) ? part + 1 : id), 0),
    )
    const styleOverrideTable = parts.map(({ look }, i) => ({ styleID: i + 1, ...look }))
    const text = {
      type: 'TEXT',
      size: { x: 1900, y: 100 },
      transform: { m00: 1, m01: 0, m02: 40, m10: 0, m11: 1, m12: 40 },
      fillPaints: [BLACK],
      fontName: { family: 'Inter', style: 'Regular', postscript: '' },
      textData: { characters, characterStyleIDs, styleOverrideTable },
      ...more,
    } as Partial<EngineNodeChange>
    const page = layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 2000, y: 2000 }, fillPaints: [] })
    const shape = isOnPath ? { type: 'ELLIPSE', size: { x: 1200, y: 700 } } : {}
    const engine = testEngine(documentOf(page, layer('1:2', '1:1', '!', { ...text, ...shape })), 1, kit())
    if (isOnPath) {
      const { fontName, textData } = text
      const [onPath] = engine.runCommand('CREATE_TEXT_PATH', { refs: ['1:2'], replace: true }).created
      engine.setProps([onPath], { fontName, textData, ...more })
    }
    const answer = engine.exportNodes(['1:1'], { imageType: 'PDF' })
    if (!('bytes' in answer)) throw new Fault('nothing is exported')
    const read = execFileSync('pdftotext', ['-', '-'], { input: answer.bytes }).toString()
    // as the canvas tells by its letters
    const language = /[ğı]/.test(characters) ? 'tr' : 'en'
    const isUpper = 'textCase' in more && more.textCase === 'UPPER'
    const shown = isUpper ? characters.toLocaleUpperCase(language) : characters
    const plain = (given: string) => given.normalize('NFC').replace(/\s+/g, ' ').trim()
    if (plain(read) !== plain(shown))
      throw new Fault(`it is read otherwise: ${JSON.stringify([shown, read])}`)
  },
}
