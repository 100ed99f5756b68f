/*
 * Runs sample settings through the label, file name and MIME functions, then parses the size text
 * back to the original constraint, so writer and parser must stay in step.
 */
import { expect, test } from 'vitest'
import { isAnimatedSetting } from './animated/settings.ts'
import {
  describeSetting,
  exportFileName,
  exportSizeText,
  mimeOfExport,
  QUALITY_LEVELS,
  qualityLevel,
  qualityOfLevel,
} from './setting-labels.ts'
import { nextExportSetting, parseExportSize, type Setting, withExportFormat } from './settings.ts'

test.each<[Setting, string, string, string]>([
  [nextExportSetting([]), 'PNG 1x', 'icons/a.png', 'image/png'],
  [nextExportSetting([nextExportSetting([])]), 'PNG 2x', 'icons/a@2x.png', 'image/png'],
  [
    { imageType: 'JPEG', suffix: '.wide', constraint: { type: 'CONTENT_WIDTH', value: 512 } },
    'JPG 512w',
    'icons/a.wide.jpg',
    'image/jpeg',
  ],
  [withExportFormat(nextExportSetting([]), 'SVG'), 'SVG', 'icons/a.svg', 'image/svg+xml'],
  [
    { imageType: 'PDF', constraint: { type: 'CONTENT_SCALE', value: 3 } },
    'PDF',
    'icons/a.pdf',
    'application/pdf',
  ],
])('%j is "%s"', (setting, words, name, mime) => {
  expect(describeSetting(setting)).toBe(words)
  expect(exportFileName('icons/a', setting)).toBe(name)
  expect(mimeOfExport(name)).toBe(mime)
  // `parseExportSize` reads the size text that is shown
  expect(parseExportSize(exportSizeText(setting))).toEqual(setting.constraint)
})

test('recognises animated exports, and each quality level keeps its name', () => {
  const animated = (setting: Setting) => isAnimatedSetting(setting)
  expect(
    [{ imageType: 'GIF' }, { imageType: 'SVG', svgAnimated: true }].every((one) => animated(one as Setting)),
  ).toBe(true)
  expect([{}, { imageType: 'SVG' }, { imageType: 'PDF' }].some((one) => animated(one as Setting))).toBe(false)
  // A stored 0.7 misses the HIGH threshold of 0.895 but reaches 0.695, so it stays MEDIUM.
  for (const { value } of QUALITY_LEVELS) expect(qualityLevel({ quality: qualityOfLevel(value) })).toBe(value)
  // A missing quality counts as 1; 0 is below every threshold and takes the LOW fallback.
  expect([qualityLevel({}), qualityLevel({ quality: 0 })]).toEqual(['HIGH', 'LOW'])
})
