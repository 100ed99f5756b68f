/*
 * Wraps pasted text in a change message holding one black TEXT node, with its position rounded to
 * whole units. Whitespace runs become single spaces in the layer's name only, while `textData`
 * keeps the text unchanged.
 */
import { IDENTITY_MATRIX, type Message } from '../schema/index.ts'
import { truncateText } from '../text/truncate.ts'

const FONT = { family: 'Inter', style: 'Regular', postscript: '' }
const FONT_SIZE = 16
const LINE = 20
const NAME_MAX = 60

/** Creates a text layer from pasted text. Its size is an estimate until layout computes the real one. */
export function textToLayerMessage(text: string, topLeft = { x: 0, y: 0 }): Message {
  // Splitting an empty string still gives one line, so empty text gets a height of 20, and
  // `Math.max` below keeps its width at 1.
  const lines = text.split('\n')
  // For "Hello\nyou" the longest line has 5 characters, giving a width of 5 * 16 * 0.6 = 48 and a
  // height of 2 * 20 = 40.
  const longest = lines.reduce((most, { length }) => Math.max(most, length), 0)
  return {
    type: 'NODE_CHANGES',
    sessionID: 0,
    ackID: 0,
    nodeChanges: [
      {
        guid: { sessionID: 4294967294, localID: 1 },
        phase: 'CREATED',
        type: 'TEXT',
        name: truncateText(text.replace(/\s+/g, ' ').trim(), NAME_MAX),
        parentIndex: { guid: { sessionID: 0, localID: 1 }, position: '!' },
        size: { x: Math.max(1, Math.ceil(longest * FONT_SIZE * 0.6)), y: Math.ceil(lines.length * LINE) },
        transform: { ...IDENTITY_MATRIX, m02: Math.round(topLeft.x), m12: Math.round(topLeft.y) },
        fillPaints: [
          {
            type: 'SOLID',
            color: { r: 0, g: 0, b: 0, a: 1 },
            opacity: 1,
            visible: true,
            blendMode: 'NORMAL',
          },
        ],
        fontName: FONT,
        fontSize: FONT_SIZE,
        textAutoResize: 'WIDTH_AND_HEIGHT',
        textData: { characters: text },
      },
    ],
  }
}
