/** A sample product page. Tests copy each of its layers as CSS. */
import { type Drawn, solidPaint } from '../engine/look/fixture.ts'
import {
  createAutoLayoutFrame,
  createFrame,
  createRectangle,
  createTextLayer,
  HUG,
  ink,
} from './code-layers.ts'

const hugging: Drawn = { stackPrimarySizing: HUG, stackCounterSizing: HUG }
const white = [solidPaint(1, 1, 1)]
const label = (name: string, characters: string, more: Drawn = {}) =>
  createTextLayer(characters, { name, textAutoResize: 'WIDTH_AND_HEIGHT', ...more })

const avatars = (of: string): Drawn =>
  createAutoLayoutFrame(
    'HORIZONTAL',
    [1, 2, 3, 4].map((n) =>
      createRectangle(28, 28, {
        name: `${of} face ${n}`,
        type: 'ELLIPSE',
        fillPaints: [solidPaint(n / 4, 0.4, 0.6)],
      }),
    ),
    {
      ...hugging,
      name: `${of} faces`,
      fillPaints: [],
      stackSpacing: -8,
      stackHorizontalPadding: 0,
      stackVerticalPadding: 0,
      stackPaddingRight: 0,
      stackPaddingBottom: 0,
    },
  )

/** A product card with a freely positioned badge, and a title that ends in the middle of a line. */
const card = (n: number): Drawn =>
  createAutoLayoutFrame(
    'VERTICAL',
    [
      createRectangle(224, 120, { name: `Card ${n} photo` }),
      createTextLayer('A tent for three that stands in any wind, with room for boots and a dog', {
        name: `Card ${n} title`,
        w: 224,
        h: 46,
        textAutoResize: 'NONE',
        textTruncation: 'ENDING',
        lineHeight: { value: 18, units: 'PIXELS' },
      }),
      avatars(`Card ${n}`),
      label(`Card ${n} price`, '240 a night', { fontSize: 18 }),
      createFrame([label(`Card ${n} new`, 'New', { x: 8, y: 4, fontSize: 11 })], {
        name: `Card ${n} badge`,
        stackPositioning: 'ABSOLUTE',
        x: 180,
        y: 16,
        w: 44,
        h: 22,
        fillPaints: white,
        cornerRadius: 11,
      }),
    ],
    {
      name: `Card ${n}`,
      w: 240,
      stackPrimarySizing: HUG,
      fillPaints: [solidPaint(0.94, 0.95, 0.97)],
      cornerRadius: 12,
    },
  )

export const PRODUCTS: Drawn = createAutoLayoutFrame(
  'VERTICAL',
  [
    createAutoLayoutFrame(
      'HORIZONTAL',
      [label('Name', 'Northern Tents', { fontSize: 20 }), label('Tents', 'Tents'), label('Boats', 'Boats')],
      {
        name: 'Header',
        stackChildAlignSelf: 'STRETCH',
        stackCounterSizing: HUG,
        stackCounterAlignItems: 'CENTER',
        stackSpacing: 24,
        fillPaints: [],
        strokePaints: ink,
        strokeAlign: 'INSIDE',
        borderStrokeWeightsIndependent: true,
        borderTopWeight: 0,
        borderRightWeight: 0,
        borderBottomWeight: 1,
        borderLeftWeight: 0,
      },
    ),
    createAutoLayoutFrame('HORIZONTAL', [1, 2, 3, 4, 5, 6].map(card), {
      name: 'Cards',
      stackWrap: 'WRAP',
      stackChildAlignSelf: 'STRETCH',
      stackCounterSizing: HUG,
      stackSpacing: 16,
      stackCounterSpacing: 16,
      fillPaints: [],
    }),
  ],
  {
    guid: { sessionID: 1, localID: 5 },
    name: 'Products',
    w: 800,
    stackPrimarySizing: HUG,
    stackSpacing: 12,
    fillPaints: white,
  },
)
