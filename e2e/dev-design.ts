/**
 * A small design for tests of Dev Mode: a card in a row, a colour bound to a variable, a gradient stroke, an icon and a
 * button.
 */
import type { EngineMessage, EngineNodeChange } from '../src/shared/schema/index.ts'

type Fields = Partial<EngineNodeChange>

const solid = (r: number, g: number, b: number) => ({ type: 'SOLID' as const, color: { r, g, b, a: 1 } })
const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })

const node = (guid: string, parent: string, position: string, fields: Fields): EngineNodeChange => ({
  guid,
  phase: 'CREATED',
  parentIndex: { guid: parent, position },
  ...fields,
})
const text = (characters: string, fields: Fields = {}): Fields => ({
  type: 'TEXT',
  name: characters,
  textData: { characters },
  fontName: { family: 'Inter', style: 'Regular', postscript: '' },
  fontSize: 14,
  fillPaints: [solid(0.1, 0.1, 0.15)],
  textAutoResize: 'WIDTH_AND_HEIGHT',
  size: { x: 120, y: 17 },
  transform: at(0, 0),
  ...fields,
})
const flow: Fields = {
  stackMode: 'VERTICAL',
  stackSpacing: 12,
  stackHorizontalPadding: 20,
  stackVerticalPadding: 16,
  stackPaddingRight: 20,
  stackPaddingBottom: 16,
  stackPrimarySizing: 'FIXED',
  stackCounterSizing: 'FIXED',
}

/** The ids of the design's layers. */
export const DESIGN = {
  screen: '7:1',
  card: '7:2',
  title: '7:3',
  price: '7:4',
  icon: '7:5',
  button: '7:20',
  label: '7:21',
}

export const createDevModeDesign = (pageId: string): EngineMessage => ({
  type: 'NODE_CHANGES',
  sessionID: 7,
  nodeChanges: [
    node(DESIGN.screen, pageId, '!', {
      type: 'FRAME',
      name: 'Checkout',
      size: { x: 375, y: 480 },
      transform: at(0, 0),
      fillPaints: [solid(0.96, 0.97, 0.99)],
    }),
    node(DESIGN.card, DESIGN.screen, '!', {
      type: 'FRAME',
      name: 'Card',
      size: { x: 327, y: 200 },
      transform: at(24, 40),
      cornerRadius: 16,
      fillPaints: [solid(1, 1, 1)],
      strokePaints: [
        {
          type: 'GRADIENT_LINEAR',
          stops: [
            { color: { r: 0.4, g: 0.2, b: 1, a: 1 }, position: 0 },
            { color: { r: 0, g: 0.8, b: 0.6, a: 1 }, position: 1 },
          ],
          transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
        },
      ],
      strokeWeight: 2,
      strokeAlign: 'INSIDE',
      effects: [
        {
          type: 'DROP_SHADOW',
          offset: { x: 0, y: 8 },
          radius: 24,
          color: { r: 0.1, g: 0.1, b: 0.3, a: 0.16 },
          visible: true,
        },
      ],
      ...flow,
    }),
    node(DESIGN.title, DESIGN.card, '!', text('Plan a trip to the north', { fontSize: 20 })),
    node(DESIGN.price, DESIGN.card, '"', text('From 240 a night')),
    node(DESIGN.icon, DESIGN.card, '#', {
      type: 'FRAME',
      name: 'Star icon',
      size: { x: 24, y: 24 },
      transform: at(0, 0),
      fillPaints: [],
    }),
    node('7:6', DESIGN.icon, '!', {
      type: 'STAR',
      name: 'Star',
      count: 5,
      starInnerScale: 0.4,
      size: { x: 20, y: 20 },
      transform: at(2, 2),
      fillPaints: [solid(1, 0.7, 0.1)],
    }),
    node(DESIGN.button, pageId, '"', {
      type: 'SYMBOL',
      name: 'Button',
      size: { x: 140, y: 44 },
      transform: at(460, 0),
      cornerRadius: 8,
      fillPaints: [solid(0.2, 0.3, 0.95)],
      ...flow,
      stackPrimaryAlignItems: 'CENTER',
      stackCounterAlignItems: 'CENTER',
    }),
    node(DESIGN.label, DESIGN.button, '!', text('Book now', { fillPaints: [solid(1, 1, 1)] })),
  ],
})
