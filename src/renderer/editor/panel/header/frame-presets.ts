/**
 * Supplies the size presets that frame-kind.ts turns into menu entries, keeping the order of
 * groups and items given here. Each item becomes an id such as "402x874:iPhone 17", and choosing
 * it reads the width and height back out of that id. The pattern that reads them accepts digits
 * only, so sizes must be whole numbers: an id starting with "402.5x874" would match nothing and
 * the choice would have no effect. Two items may share a size, as iPhone 17 and iPhone 16 & 17 Pro
 * do, because the name keeps their ids apart. Headers and names also serve as the keys passed to
 * the translation function.
 */
export type FramePreset = readonly [name: string, width: number, height: number]

/** Common frame sizes by kind of device, in px. Paper sizes are in points. The names are translated when shown. */
export const FRAME_PRESETS: readonly { header: string; items: readonly FramePreset[] }[] = [
  {
    header: 'Phone Presets',
    items: [
      ['iPhone 17', 402, 874],
      ['iPhone 16 & 17 Pro', 402, 874],
      ['iPhone 16', 393, 852],
      ['iPhone 16 & 17 Pro Max', 440, 956],
      ['iPhone 16 Plus', 430, 932],
      ['iPhone Air', 420, 912],
      ['iPhone 14 & 15 Pro Max', 430, 932],
      ['iPhone 14 & 15 Pro', 393, 852],
      ['iPhone 13 & 14', 390, 844],
      ['iPhone 14 Plus', 428, 926],
      ['Android Compact', 412, 917],
      ['Android Medium', 700, 840],
    ],
  },
  {
    header: 'Tablet Presets',
    items: [
      ['iPad mini 8.3', 744, 1133],
      ['Surface Pro 8', 1440, 960],
      ['iPad Pro 11"', 834, 1194],
      ['iPad Pro 12.9"', 1024, 1366],
      ['Android Expanded', 1280, 800],
    ],
  },
  {
    header: 'Desktop Presets',
    items: [
      ['MacBook Air', 1280, 832],
      ['MacBook Pro 14"', 1512, 982],
      ['MacBook Pro 16"', 1728, 1117],
      ['Desktop', 1440, 1024],
      ['Wireframes', 1440, 1024],
      ['TV', 1280, 720],
    ],
  },
  {
    header: 'Presentation Presets',
    items: [
      ['Slide 16:9', 1920, 1080],
      ['Slide 4:3', 1024, 768],
    ],
  },
  {
    header: 'Watch Presets',
    items: [
      ['Apple Watch Series 10 42mm', 187, 223],
      ['Apple Watch Series 10 46mm', 208, 248],
      ['Apple Watch 41mm', 176, 215],
      ['Apple Watch 45mm', 198, 242],
      ['Apple Watch 44mm', 184, 224],
      ['Apple Watch 40mm', 162, 197],
    ],
  },
  {
    header: 'Paper Presets',
    items: [
      ['A4', 595, 842],
      ['A5', 420, 595],
      ['A6', 297, 420],
      ['Letter', 612, 792],
      ['Tabloid', 792, 1224],
    ],
  },
  {
    header: 'Social Media Presets',
    items: [
      ['Twitter post', 1200, 675],
      ['Twitter header', 1500, 500],
      ['Facebook post', 1200, 630],
      ['Facebook cover', 820, 312],
      ['Instagram post', 1080, 1350],
      ['Instagram story', 1080, 1920],
      ['Dribbble shot', 400, 300],
      ['Dribbble shot HD', 800, 600],
      ['LinkedIn cover', 1584, 396],
    ],
  },
  {
    header: 'Vuzir Presets',
    items: [
      ['Plugin icon', 128, 128],
      ['Profile banner', 1680, 240],
      ['Plugin / file cover', 1920, 1080],
    ],
  },
  {
    header: 'Archived Presets',
    items: [
      ['iPhone 13 mini', 375, 812],
      ['iPhone SE', 320, 568],
      ['iPhone 13 Pro Max', 428, 926],
      ['iPhone 13 / 13 Pro', 390, 844],
      ['iPhone 11 Pro Max', 414, 896],
      ['iPhone 11 Pro / X', 375, 812],
      ['iPhone 8 Plus', 414, 736],
      ['iPhone 8', 375, 667],
      ['Android Small', 360, 640],
      ['Android Large', 360, 800],
      ['Google Pixel 2', 411, 731],
      ['Google Pixel 2 XL', 411, 823],
      ['iPad mini 5', 768, 1024],
      ['Surface Pro 4', 1368, 912],
      ['MacBook', 1152, 700],
      ['MacBook Pro', 1440, 900],
      ['Surface Book', 1500, 1000],
      ['Apple Watch 42mm', 156, 195],
      ['Apple Watch 38mm', 136, 170],
      ['iMac', 1280, 720],
      ['Macintosh 128k', 512, 342],
    ],
  },
]
