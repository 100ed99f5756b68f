import type { Page } from 'playwright-core'
import { createLayerRecord } from './panel.ts'

/** A test animation of five seconds. It contains every kind of animation that export formats have to support. */

type Fields = Record<string, unknown>

export const SCENE = '9:1'
const solid = (r: number, g: number, b: number) => [
  { type: 'SOLID', color: { r, g, b, a: 1 }, opacity: 1, visible: true },
]
const GRADIENT = {
  type: 'GRADIENT_LINEAR',
  stops: [
    { position: 0, color: { r: 1, g: 0.4, b: 0.2, a: 1 } },
    { position: 1, color: { r: 0.4, g: 0.1, b: 0.9, a: 1 } },
  ],
  transform: { m00: 0.7, m01: 0.7, m02: -0.2, m10: -0.7, m11: 0.7, m12: 0.5 },
}
const SHADOW = {
  type: 'DROP_SHADOW',
  visible: true,
  color: { r: 0, g: 0, b: 0, a: 0.5 },
  offset: { x: 0, y: 4 },
  radius: 8,
  blendMode: 'NORMAL',
}

const BLUR = { type: 'FOREGROUND_BLUR', visible: true, radius: 3 }

let last = 0
const createLayer = (guid: string, parentId: string, [x, y, w, h]: number[], overrides: Fields = {}) =>
  createLayerRecord(guid, String.fromCharCode(97 + last++), x!, y!, {
    parentIndex: { guid: parentId, position: String.fromCharCode(97 + last) },
    size: { x: w, y: h },
    ...overrides,
  })

const LAYERS = [
  createLayer(SCENE, '0:1', [0, 0, 480, 270], {
    type: 'FRAME',
    name: 'Scene',
    fillPaints: solid(0.97, 0.96, 0.9),
  }),
  createLayer('9:2', SCENE, [20, 20, 60, 40]),
  createLayer('9:3', SCENE, [120, 30, 40, 40], { cornerRadius: 6, fillPaints: solid(0.9, 0.3, 0.3) }),
  createLayer('9:4', SCENE, [200, 20, 80, 50], { fillPaints: [GRADIENT] }),
  createLayer('9:5', SCENE, [20, 100, 200, 40], {
    type: 'TEXT',
    fontSize: 28,
    fillPaints: solid(0.1, 0.1, 0.2),
    textData: { characters: 'Staggered' },
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
    textElementDelayBehaviour: { enabled: true, delayMs: 100, grouping: 'CHARACTER' },
  }),
  createLayer('9:6', SCENE, [240, 90, 100, 80], { type: 'FRAME', fillPaints: [] }),
  createLayer('9:61', '9:6', [10, 10, 60, 60], { type: 'ELLIPSE', mask: true, maskType: 'ALPHA' }),
  createLayer('9:62', '9:6', [0, 20, 60, 20], { fillPaints: solid(0.1, 0.7, 0.4) }),
  createLayer('9:7', SCENE, [360, 20, 100, 60], {
    type: 'FRAME',
    cornerRadius: 20,
    fillPaints: solid(1, 1, 1),
  }),
  createLayer('9:71', '9:7', [10, 10, 40, 40], { type: 'ELLIPSE', fillPaints: solid(0.95, 0.6, 0.1) }),
  createLayer('9:8', SCENE, [20, 160, 60, 60], { type: 'FRAME', fillPaints: solid(0.2, 0.2, 0.2) }),
  createLayer('9:81', '9:8', [20, 20, 60, 60], { fillPaints: solid(0.9, 0.9, 0.2) }),
  createLayer('9:9', SCENE, [110, 170, 40, 30], { cornerRadius: 4, fillPaints: solid(0.5, 0.2, 0.7) }),
  createLayer('9:10', SCENE, [360, 110, 80, 80], {
    type: 'ELLIPSE',
    fillPaints: [],
    strokePaints: solid(0.1, 0.4, 0.8),
    strokeWeight: 6,
    strokeAlign: 'CENTER',
  }),
  createLayer('9:11', SCENE, [240, 200, 50, 40], { fillPaints: solid(1, 1, 1), effects: [SHADOW] }),
  // frames with shadows or blur. Their children must still be animated in exported files
  createLayer('9:12', SCENE, [310, 205, 70, 45], {
    type: 'FRAME',
    fillPaints: solid(1, 1, 1),
    effects: [SHADOW],
  }),
  createLayer('9:121', '9:12', [5, 5, 30, 20], { fillPaints: solid(0.95, 0.6, 0.1) }),
  createLayer('9:122', '9:12', [15, 15, 30, 20], { fillPaints: solid(0.2, 0.8, 0.9), blendMode: 'MULTIPLY' }),
  createLayer('9:13', SCENE, [400, 205, 70, 50], { type: 'FRAME', fillPaints: [], effects: [SHADOW, BLUR] }),
  createLayer('9:131', '9:13', [10, 10, 20, 20], { fillPaints: solid(0.3, 0.6, 0.3) }),
]

const EASED = 'EASE_IN_AND_OUT'
const KEYS: [node: string, field: unknown, ...keys: [seconds: number, value: unknown, easing?: string][]][] =
  [
    ['9:2', 'TRANSLATION_XY', [0, { x: 0, y: 0 }], [2, { x: 30, y: 20 }, EASED], [4, { x: 0, y: 0 }, EASED]],
    ['9:3', 'ROTATION', [0, 0], [1, 90, 'BOUNCY'], [3, 360, EASED]],
    ['9:3', 'SCALE_XY', [1, { x: 1, y: 1 }], [2, { x: 1.4, y: 0.6 }, EASED], [3, { x: 1, y: 1 }, EASED]],
    ['9:4', 'TRANSLATION_X', [0.5, 0], [4.5, 40]],
    ['9:5', 'TRANSLATION_Y', [0, 20], [1, 0, 'EASE_OUT']],
    ['9:5', 'OPACITY', [0, 0], [1, 1, 'EASE_OUT']],
    ['9:62', 'TRANSLATION_X', [0, 0], [5, 60]],
    ['9:71', 'TRANSLATION_X', [0, 0], [2.5, 70, EASED], [5, 0, EASED]],
    ['9:8', 'OPACITY', [0, 1], [2.5, 0.3], [5, 1]],
    ['9:9', 'WIDTH', [0, 40], [4, 110, EASED]],
    ['9:9', 'CORNER_RADIUS', [0, 4], [4, 15]],
    [
      '9:9',
      { type: 'INDEXED_ITEM', collection: 'fills', index: 0 },
      [0, { r: 0.5, g: 0.2, b: 0.7, a: 1 }],
      [3, { r: 0.9, g: 0.2, b: 0.2, a: 1 }],
    ],
    ['9:10', 'PATH_TRIM_END', [0, 0], [4, 1, EASED]],
    ['9:11', 'TRANSLATION_Y', [0, 0], [2, -30, EASED]],
    ['9:121', 'TRANSLATION_X', [0, 0], [5, 40]],
    ['9:122', 'TRANSLATION_X', [0, 0], [2.5, 25, EASED]],
    ['9:131', 'TRANSLATION_X', [0, 0], [4, 30, EASED]],
  ]

export async function createAnimatedScene(
  panel: { make(layers: Fields[], selected: string[]): Promise<void> },
  page: Pick<Page, 'evaluate'>,
) {
  await panel.make(LAYERS, [SCENE])
  await page.evaluate(
    ([all, root]) => {
      const { engine } = window.__quorixEditor!
      for (const [node, field, ...keys] of all)
        for (const [seconds, value, easing = 'LINEAR'] of keys)
          engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
            nodes: [node],
            field,
            timeUs: seconds * 1_000_000,
            value,
            easing,
          })
      engine.runMotionCommand('MOTION_SET_TIMELINE', { root, durationUs: 5_000_000 })
    },
    [KEYS, SCENE] as const,
  )
}

/** Returns a WAV file with a tone of this duration. */
export function createToneWav(seconds: number): Buffer {
  const rate = 44_100
  const bytes = Buffer.alloc(44 + seconds * rate * 2)
  bytes.write('RIFF', 0)
  bytes.writeUInt32LE(bytes.length - 8, 4)
  bytes.write('WAVEfmt ', 8)
  for (const [at, value] of [
    [16, 16],
    [24, rate],
    [28, rate * 2],
  ] as const)
    bytes.writeUInt32LE(value, at)
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 2],
    [34, 16],
  ] as const)
    bytes.writeUInt16LE(value, at)
  bytes.write('data', 36)
  bytes.writeUInt32LE(bytes.length - 44, 40)
  for (let i = 0; i < seconds * rate; i++)
    bytes.writeInt16LE(Math.round(12_000 * Math.sin((i * 2 * Math.PI * 440) / rate)), 44 + i * 2)
  return bytes
}
