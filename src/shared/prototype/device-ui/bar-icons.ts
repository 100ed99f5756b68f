/** The icons in a device's system bars and browser bars, as SVG paths. */

const dotPath = (x: number, y: number) => `M${x - 0.5} ${y}a.5 .5 0 1 0 1 0a.5 .5 0 1 0-1 0z`

/**
 * Icons of browser bars in a 24 × 24 box. They are drawn as lines with round ends, 1.8 wide, or 2 wide in small icons.
 */
export const BROWSER_ICONS = {
  SIDEBAR: 'M5.5 5h13a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2h-13a2 2 0 0 1-2-2v-10a2 2 0 0 1 2-2zM9.5 5v14',
  BACK: 'M14.5 5.5 8 12l6.5 6.5',
  FORWARD: 'M9.5 5.5 16 12l-6.5 6.5',
  RELOAD: 'M18.5 12a6.5 6.5 0 1 1-2-4.7l2 1.9M18.5 4.8v4.4h-4.4',
  SHARE: 'M12 14.5v-11M8.5 6.5 12 3l3.5 3.5M8 10H6v10.5h12V10h-2',
  PLUS: 'M12 5v14M5 12h14',
  TABS: 'M8.5 8.5h11v11h-11zM15.5 8.5v-4h-11v11h4',
  TUNE: 'M4 8h8M17 8h3M4 16h3M12 16h8M14.5 5.5a2.5 2.5 0 1 1 0 5 2.5 2.5 0 1 1 0-5zM9.5 13.5a2.5 2.5 0 1 1 0 5 2.5 2.5 0 1 1 0-5z',
  MORE_V: dotPath(12, 5.5) + dotPath(12, 12) + dotPath(12, 18.5),
  MORE_H: dotPath(5.5, 12) + dotPath(12, 12) + dotPath(18.5, 12),
  HOME: 'M4.5 11 12 4.5l7.5 6.5M6.5 9.5v10h11v-10',
  SHIELD: 'M12 3.5 5.5 6v5.5c0 4 2.6 7 6.5 9 3.9-2 6.5-5 6.5-9V6z',
  CLOSE: 'M6.5 6.5l11 11M17.5 6.5l-11 11',
  TEXT_SIZE: 'M3 18 8.5 5 14 18M5 13.5h7M15 18l3-7 3 7M16 15.8h4',
} as const
export type BrowserIconName = keyof typeof BROWSER_ICONS

/** An icon of the status bar. Its shapes are filled with the even-odd rule, and each shape has a separate opacity. */
export interface StatusIcon {
  box: readonly [width: number, height: number]
  shapes: readonly (readonly [path: string, opacity: number])[]
}

const roundedBarPath = (x: number, y: number, w: number, h: number, r: number) =>
  `M${x + r} ${y}h${w - 2 * r}a${r} ${r} 0 0 1 ${r} ${r}v${h - 2 * r}a${r} ${r} 0 0 1 ${-r} ${r}h${2 * r - w}a${r} ${r} 0 0 1 ${-r} ${-r}v${2 * r - h}a${r} ${r} 0 0 1 ${r} ${-r}z`

/**
 * Returns the path of a quarter ring that opens upwards, as in a Wi-Fi symbol. With an inner radius of 0, it is a
 * sector.
 */
function quarterRingPath(x: number, y: number, innerRadius: number, outerRadius: number): string {
  const at = (radius: number, side: number) => {
    const away = radius * Math.SQRT1_2
    return `${(x + side * away).toFixed(2)} ${(y - away).toFixed(2)}`
  }
  const back = innerRadius
    ? `L${at(innerRadius, 1)}A${innerRadius} ${innerRadius} 0 0 0 ${at(innerRadius, -1)}`
    : `L${x} ${y}`
  return `M${at(outerRadius, -1)}A${outerRadius} ${outerRadius} 0 0 1 ${at(outerRadius, 1)}${back}z`
}

export const STATUS_ICONS = {
  SIGNAL: {
    box: [18, 12],
    shapes: [
      [[0, 1, 2, 3].map((i) => roundedBarPath(i * 4.9, 8 - i * 2.66, 3.2, 4 + i * 2.66, 1)).join(''), 1],
    ],
  },
  SIGNAL_TRIANGLE: { box: [14, 14], shapes: [['M13 1v12H1z', 1]] },
  WIFI: {
    box: [17, 12],
    shapes: [
      [
        quarterRingPath(8.5, 12, 0, 3.8) +
          quarterRingPath(8.5, 12, 5.3, 7.7) +
          quarterRingPath(8.5, 12, 9.2, 11.6),
        1,
      ],
    ],
  },
  BATTERY: {
    box: [28, 13],
    shapes: [
      [roundedBarPath(0, 0, 25, 13, 4) + roundedBarPath(1, 1, 23, 11, 3), 0.35],
      [roundedBarPath(2, 2, 21, 9, 2.2), 1],
      ['M26 4.4a2.3 2.3 0 0 1 0 4.2z', 0.4],
    ],
  },
  BATTERY_UPRIGHT: {
    box: [9, 15],
    shapes: [[roundedBarPath(0, 1.6, 9, 13.4, 1.4) + roundedBarPath(2.6, 0, 3.8, 1.6, 0.5), 1]],
  },
} as const satisfies Record<string, StatusIcon>
