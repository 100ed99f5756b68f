/*
 * Checks the bars over a prototype's screen from the preset identifier to the drawn parts, along
 * with the stored settings, the menu and the device images. Identifiers pass through kind
 * detection and layout first, and the resulting layouts then feed the part list and toolbar rows.
 * The settings test carries one value through defaults, menu choices and a JSON round trip. The
 * image tests use small invented manifests and sizes, so their results follow from simple
 * arithmetic.
 */
import { expect, test } from 'vitest'
import { barColors, listBarParts, toolbarRows } from './bars.ts'
import { type DeviceFrameManifest, findDeviceImage, fitDeviceImageToScreen } from './device-images.ts'
import { type DeviceBarsLayout, type DeviceBrowser, deviceBarsKind, layOutDeviceBars } from './layout.ts'
import { applyDeviceUiMenuChoice, deviceUiMenuEntries, readDeviceUiSettings } from './options.ts'

const layoutOf = (preset: string, browser: DeviceBrowser = 'none', statusBar = true, landscape = false) =>
  layOutDeviceBars(deviceBarsKind(preset), preset, { statusBar, browser }, landscape)

// Heights in the rows are sums of parts: Chrome on an island phone has a 50 px bar plus the 34 px
// home area, so `bottomBar` is 84, and a Pixel's top is 36 + 56 = 92.
test.each<[string, DeviceBarsLayout, Partial<DeviceBarsLayout>]>([
  [
    'an island phone',
    layoutOf('APPLE_IPHONE_16_PRO_MAX'),
    { kind: 'iphone', status: 62, homeIndicator: true, top: 62, bottom: 34, under: true },
  ],
  [
    'the same in landscape',
    layoutOf('IPHONE_16_PRO_MAX', 'none', true, true),
    { status: 0, top: 0, bottom: 21, under: true },
  ],
  [
    'a phone with a home button',
    layoutOf('IPHONE_SE_MIDNIGHT'),
    { kind: 'iphone-home', status: 20, homeIndicator: false, bottom: 0, under: true },
  ],
  [
    'the same with Chrome',
    layoutOf('IPHONE_SE_MIDNIGHT', 'chrome'),
    { toolbar: 52, bottomBar: 44, top: 72, bottom: 44, under: false },
  ],
  [
    'Chrome on an island phone without a status bar',
    layoutOf('IPHONE_16', 'chrome', false),
    { status: 0, top: 52, bottomBar: 84, bottom: 84, homeIndicator: true },
  ],
  [
    'Safari on a phone',
    layoutOf('IPHONE_16', 'safari', false),
    { status: 0, floatingBar: true, bottom: 82, under: true },
  ],
  ['Safari in landscape', layoutOf('IPHONE_16', 'safari', false, true), { bottom: 66 }],
  [
    'a tablet with Safari',
    layoutOf('IPAD_MINI', 'safari'),
    { top: 74, bottom: 0, homeIndicator: true, under: false },
  ],
  ['no Safari on Android', layoutOf('GOOGLE_PIXEL_8', 'safari'), { browser: 'chrome', toolbar: 56, top: 92 }],
  ['a laptop with Chrome', layoutOf('MACBOOK_AIR_MIDNIGHT', 'chrome'), { status: 37, toolbar: 80, top: 117 }],
  ['another computer', layoutOf('IMAC_24'), { status: 24, top: 24 }],
  ['a desktop', layoutOf('DESKTOP', 'safari'), { status: 0, top: 52 }],
  ['a watch', layoutOf('APPLE_WATCH', 'chrome'), { kind: 'none', browser: 'none', top: 0, bottom: 0 }],
])('bars of %s', (_, layout, expected) => {
  // Compares only the fields that a row names, so a row says nothing about the fields it omits.
  expect(layout).toMatchObject(expected)
})

test('bars are drawn back to front', () => {
  const names = (layout: DeviceBarsLayout) => listBarParts(layout).map(({ part }) => part)
  // The two edges differ in side: the top one lies behind the status bar, the bottom one behind
  // the floating bar. With Chrome, the toolbar replaces the top edge.
  expect(names(layoutOf('IPHONE_16', 'safari'))).toEqual(['edge', 'status', 'edge', 'floating', 'home'])
  expect(names(layoutOf('IPHONE_16', 'chrome'))).toEqual(['status', 'toolbar', 'bottom', 'home'])
  expect(names(layoutOf('DESKTOP'))).toEqual([])
  expect(toolbarRows(layoutOf('DESKTOP', 'chrome'))).toHaveLength(2)
  expect(barColors(undefined)).toEqual({ dark: false, tint: '#ffffff' })
  expect(barColors('#1e1e1e').dark).toBe(true)
})

test('restores stored settings and replaces invalid ones by defaults', () => {
  const at = (kept: unknown) => readDeviceUiSettings(kept)
  expect(at(null)).toEqual({ statusBar: true, browser: 'none' })
  expect(at({ statusBar: 'no', browser: 'lynx' })).toEqual(at(null))
  let settings = at(null)
  // An id that isn't about the bars gives null, hence the fallback. Here the first id selects
  // Safari and the second toggles the status bar from true to false.
  for (const id of ['deviceui:browser:safari', 'deviceui:status'])
    settings = applyDeviceUiMenuChoice(settings, id) ?? settings
  expect(at(JSON.parse(JSON.stringify(settings)))).toEqual({ statusBar: false, browser: 'safari' })
  expect(applyDeviceUiMenuChoice(settings, 'frame')).toBeNull()
  // Upper-casing stands in for translation and shows which labels pass through it: "None" changes,
  // while browser names stay as they are.
  const [status, browser] = deviceUiMenuEntries('iphone', settings, (text) => text.toUpperCase())
  expect([status!.label, status!.checked]).toEqual(['SHOW STATUS BAR', false])
  expect(browser!.items!.map(({ label, checked }) => [label, checked])).toEqual([
    ['NONE', false],
    ['Safari', true],
    ['Chrome', false],
  ])
  expect(deviceUiMenuEntries('none', settings, (text) => text)).toEqual([])
})

test('finds the image of a device in its colour', () => {
  const art = (file: string) => ({ file, w: 1, h: 1, hole: { x: 0, y: 0, w: 1, h: 1 }, radius: 0 })
  const manifest: DeviceFrameManifest = {
    frames: {
      IPHONE_16: { BLACK: art('plain black.svg') },
      IPHONE_16_PRO: { BLACK_TITANIUM: art('pro-black.svg'), WHITE_TITANIUM: art('pro-white.svg') },
      APPLE_WATCH: { JET: art('watch.svg') },
    },
  }
  const urlOf = (id: string) =>
    findDeviceImage(manifest, id, 'http://editor.localhost/file/a')?.url.split('/').at(-1)
  // "IPHONE_16" also matches as a prefix, but the longest device key has to win, or
  // "PRO_WHITE_TITANIUM" would be taken for a colour.
  expect(urlOf('IPHONE_16_PRO_WHITE_TITANIUM')).toBe('pro-white.svg')
  // Nothing matches until the prefix is removed. The unknown colour "GOLD" then falls back to the
  // device's first one.
  expect(urlOf('APPLE_IPHONE_16_PRO_GOLD')).toBe('pro-black.svg')
  expect(urlOf('IPHONE_16')).toBe('plain%20black.svg')
  // Found on the first try, with its prefix. "WATCH" alone would match no key.
  expect(urlOf('APPLE_WATCH')).toBe('watch.svg')
  expect(urlOf('IPHONE_15')).toBeUndefined()
  expect(findDeviceImage(undefined, 'IPHONE_16', 'http://editor.localhost/')).toBeNull()
})

test('places the image so that its opening covers the screen, upright and rotated', () => {
  // The opening is upright, so the wide second screen forces a rotation. Both scales come out
  // exact, 0.5 and 2, which allows comparing without a tolerance.
  const art = { w: 130, h: 250, hole: { x: 10, y: 20, w: 100, h: 200 } }
  for (const screen of [
    { x: 30, y: 40, w: 50, h: 100 },
    { x: 30, y: 40, w: 400, h: 200 },
  ]) {
    const { width, height, transform } = fitDeviceImageToScreen(art, screen)
    // Takes the two translation lengths. The angle of a rotation would be the third match and is
    // ignored.
    const [x, y] = transform.match(/-?[\d.]+/g)!.map(Number) as [number, number]
    const turned = transform.includes('rotate(-90deg)')
    // Maps a point of the image to the canvas as the CSS transform does. Turned by -90°, a step
    // right in the image goes up and a step down goes right.
    const shown = (px: number, py: number) => {
      const [dx, dy] = [(px * width) / art.w, (py * height) / art.h]
      return turned ? [x + dy, y - dx] : [x + dx, y + dy]
    }
    const { hole } = art
    const corners = [shown(hole.x, hole.y), shown(hole.x + hole.w, hole.y + hole.h)]
    // Sorting is needed because rotation swaps corners: on the second screen, the opening's top
    // left corner lands at (30, 240) and its bottom right corner at (430, 40).
    const [left, right] = corners.map(([at]) => at!).sort((a, b) => a - b)
    const [top, bottom] = corners.map(([, at]) => at!).sort((a, b) => a - b)
    expect([left, top, right! - left!, bottom! - top!]).toEqual([screen.x, screen.y, screen.w, screen.h])
    expect(turned).toBe(screen.w > screen.h)
  }
})
