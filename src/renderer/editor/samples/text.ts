/*
 * Builds a page with a single frame of text layers, each showing one or two typographic features.
 * `createSpecimenText` supplies shared defaults and lets each specimen override them, while
 * `characterStyleIds` and `listLine` prepare the per-character and per-line data. A styled range
 * works through two parts that must agree: the id written at each character and the entry with the
 * same `styleID` in `styleOverrideTable`.
 */
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import {
  createDocumentMessage,
  createInternalPage,
  createNode,
  createPage,
  createRoot,
  solidFill,
  sortKeyAt,
  translateTo,
} from './node-builders.ts'

/**
 * The default text colour of the specimens; BLUE and RED appear only in style overrides.
 */
const INK = 0x1e1e1e
const BLUE = 0x0d99ff
const RED = 0xf24822

type LineType = 'PLAIN' | 'UNORDERED_LIST' | 'ORDERED_LIST'

/**
 * List lines start at level 1 and plain lines at 0; pass 2 to nest an item. The specimens give one
 * entry for each line of their text, so a text with two line breaks has three.
 */
const listLine = (lineType: LineType, level = lineType === 'PLAIN' ? 0 : 1) => ({
  lineType,
  indentationLevel: level,
})

/** Returns a style id for each of `length` characters: the ids of the given ranges, and 0 for all other characters. */
function characterStyleIds(
  length: number,
  spans: readonly (readonly [from: number, to: number, id: number])[],
): number[] {
  const ids = new Array<number>(length).fill(0)
  // `to` is exclusive, and a later span overwrites an earlier one where they overlap. For 'Dotted
  // and wavy underlines', [11, 15, 1] marks indexes 11 to 14, which is the word 'wavy'.
  for (const [from, to, id] of spans) ids.fill(id, from, to)
  return ids
}

const interFont = (style: string) => ({ family: 'Inter', style, postscript: '' })

/**
 * Creates a text layer in Inter Regular 16 that is 360 wide and grows in height. `textData` is
 * taken out of the overrides so that it merges with `characters`; left in `more`, it would replace
 * the whole object and drop the text. The remaining overrides come last and win over the defaults.
 */
function createSpecimenText(
  guid: string,
  parentId: string,
  childIndex: number,
  x: number,
  y: number,
  characters: string,
  { textData, ...more }: { textData?: object; [field: string]: unknown } = {},
): EngineNodeChange {
  // The layer name is the first line of the text, cut to 40 characters, so the bulleted specimen
  // is called 'Bulleted lists'.
  return createNode({
    guid,
    type: 'TEXT',
    name: characters.split('\n')[0].slice(0, 40),
    parentIndex: { guid: parentId, position: sortKeyAt(childIndex) },
    size: { x: 360, y: 20 },
    transform: translateTo(x, y),
    fillPaints: solidFill(INK),
    fontName: interFont('Regular'),
    fontSize: 16,
    textAutoResize: 'HEIGHT',
    autoRename: true,
    textData: { characters, ...textData },
    ...more,
  })
}

/**
 * The style ranges of specimen 4:3 count characters in this string: 9 to 19 is 'help pages', 55 to
 * 61 is 'weight', and the total is 62. Changing the wording means changing those numbers too.
 */
const HELP = 'Read our help pages for all that type can do, in every weight.'
/**
 * The parent of all specimens and of the trim box. The box and specimen 4:11 share the origin 40,
 * 520 and the height 24, so the box shows where the trimmed text should fit.
 */
const FRAME = '4:1'

/** A document with an example of each text feature that the engine supports. */
export const TEXT_DOCUMENT: EngineMessage = createDocumentMessage([
  createRoot(),
  createPage('0:1', 'Text', 0),
  createInternalPage(),
  createNode({
    guid: FRAME,
    type: 'FRAME',
    name: 'Type specimen',
    parentIndex: { guid: '0:1', position: sortKeyAt(0) },
    size: { x: 440, y: 680 },
    transform: translateTo(0, 0),
    fillPaints: solidFill(0xffffff),
  }),
  createSpecimenText('4:2', FRAME, 0, 40, 32, 'Typography', {
    fontName: interFont('Bold'),
    fontSize: 32,
    textAutoResize: 'WIDTH_AND_HEIGHT',
    size: { x: 190, y: 39 },
  }),
  createSpecimenText('4:3', FRAME, 1, 40, 88, HELP, {
    size: { x: 360, y: 38 },
    textData: {
      characterStyleIDs: characterStyleIds(62, [
        [9, 19, 1],
        [55, 61, 2],
      ]),
      styleOverrideTable: [
        {
          styleID: 1,
          textDecoration: 'UNDERLINE',
          hyperlink: { url: 'https://example.com/help' },
          fillPaints: solidFill(BLUE),
        },
        { styleID: 2, fontName: interFont('Bold') },
      ],
    },
  }),
  createSpecimenText('4:4', FRAME, 2, 40, 150, 'Bulleted lists\nkeep their items apart\nand nest them', {
    size: { x: 360, y: 60 },
    textData: {
      lines: [listLine('UNORDERED_LIST'), listLine('UNORDERED_LIST'), listLine('UNORDERED_LIST', 2)],
    },
  }),
  createSpecimenText(
    '4:5',
    FRAME,
    3,
    40,
    230,
    'Numbered lists\ncount on\nwith letters inside\nand come back',
    {
      size: { x: 360, y: 80 },
      listSpacing: 4,
      textData: {
        lines: [
          listLine('ORDERED_LIST'),
          listLine('ORDERED_LIST'),
          listLine('ORDERED_LIST', 2),
          listLine('ORDERED_LIST'),
        ],
      },
    },
  ),
  createSpecimenText('4:6', FRAME, 4, 40, 340, 'Dotted and wavy underlines', {
    textDecoration: 'UNDERLINE',
    textDecorationStyle: 'DOTTED',
    textData: {
      characterStyleIDs: characterStyleIds(26, [[11, 15, 1]]),
      styleOverrideTable: [
        {
          styleID: 1,
          textDecoration: 'UNDERLINE',
          textDecorationStyle: 'WAVY',
          textDecorationFillPaints: solidFill(RED),
        },
      ],
    },
  }),
  createSpecimenText('4:7', FRAME, 5, 40, 384, 'Variable weight 850', {
    fontSize: 20,
    fontVariations: [{ axisTag: 0x77676874, axisName: 'Weight', value: 850 }],
  }),
  createSpecimenText('4:8', FRAME, 6, 40, 424, '0123 1/2 tabular, slashed zero', {
    fontVariantNumericSpacing: 'TABULAR',
    fontVariantSlashedZero: true,
    toggledOnOTFeatures: ['SS01'],
  }),
  createSpecimenText('4:9', FRAME, 7, 40, 464, 'A sentence that is far too long for the box it was given', {
    size: { x: 240, y: 20 },
    textTruncation: 'ENDING',
    maxLines: 1,
  }),
  createNode({
    guid: '4:10',
    type: 'ROUNDED_RECTANGLE',
    name: 'Trim box',
    parentIndex: { guid: FRAME, position: sortKeyAt(8) },
    size: { x: 360, y: 24 },
    transform: translateTo(40, 520),
    fillPaints: solidFill(0xe5f4ff),
  }),
  createSpecimenText('4:11', FRAME, 9, 40, 520, 'Cap height to baseline', {
    fontSize: 32,
    leadingTrim: 'CAP_HEIGHT',
    textAutoResize: 'WIDTH_AND_HEIGHT',
    size: { x: 350, y: 24 },
  }),
  createSpecimenText(
    '4:12',
    FRAME,
    10,
    40,
    580,
    'Balanced wrapping gives the lines of a short paragraph one length.',
    {
      size: { x: 360, y: 40 },
      textWrapStyle: 'BALANCE',
    },
  ),
  createSpecimenText('4:13', FRAME, 11, 40, 636, 'Hebrew שלום עולם (2024) means hello'),
])
