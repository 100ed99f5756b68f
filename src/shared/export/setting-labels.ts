import {
  animatedLabel,
  animatedMimeOf,
  isAnimatedSetting,
  parseAnimatedSetting,
} from './animated/settings.ts'
import { splitExt } from './file-names.ts'
import { type ExportImageFormat, IMAGE_FORMATS, isImageFormat } from './image-formats.ts'
import type { Constraint, Setting } from './settings.ts'

/** Labels for export settings, and the names and types of exported files. */

export const exportFormatLabel = (format: ExportImageFormat): string => IMAGE_FORMATS[format].label

export const exportFormatOf = ({ imageType }: Setting): ExportImageFormat =>
  isImageFormat(imageType) ? imageType : 'PNG'

const UNITS: Record<Constraint['type'], string> = {
  CONTENT_SCALE: 'x',
  CONTENT_WIDTH: 'w',
  CONTENT_HEIGHT: 'h',
}

/** Returns the size of an export as text that `parseExportSize` can read: "2x", "512w" or "300h". */
export function exportSizeText({ constraint }: Setting): string {
  const { type = 'CONTENT_SCALE', value = 1 } = constraint ?? {}
  return `${Math.round(value * 100) / 100}${UNITS[type]}`
}

/** Whether the size of an export can be chosen. Vector formats have no size in pixels. */
export const hasSelectableSize = (setting: Setting): boolean =>
  !IMAGE_FORMATS[exportFormatOf(setting)].isVector

/** Returns an export setting as text, such as "PNG 2x". */
export const describeSetting = (setting: Setting): string => {
  if (isAnimatedSetting(setting))
    return `${animatedLabel(parseAnimatedSetting(setting).format)} ${exportSizeText(setting)}`
  const label = exportFormatLabel(exportFormatOf(setting))
  return hasSelectableSize(setting) ? `${label} ${exportSizeText(setting)}` : label
}

/** Returns the name of an exported file. A "/" in `name` creates a folder. */
export const exportFileName = (name: string, setting: Setting): string =>
  `${name}${setting.suffix ?? ''}${IMAGE_FORMATS[exportFormatOf(setting)].extension}`

export function mimeOfExport(fileName: string): string {
  const extension = splitExt(fileName)[1].toLowerCase()
  const format = Object.values(IMAGE_FORMATS).find((one) => one.extension === extension)
  return format?.mime ?? animatedMimeOf(extension) ?? 'application/octet-stream'
}

export type QualityLevel = 'LOW' | 'MEDIUM' | 'HIGH'
/**
 * The quality levels that users can choose, with the number that is stored for each. Any other number counts as the
 * next lower level.
 */
const QUALITIES: readonly [level: QualityLevel, label: string, quality: number][] = [
  ['HIGH', 'High', 0.9],
  ['MEDIUM', 'Medium', 0.7],
  ['LOW', 'Low', 0.4],
]
export const QUALITY_LEVELS = QUALITIES.map(([value, label]) => ({ value, label }))
export const qualityLevel = ({ quality = 1 }: Setting): QualityLevel =>
  QUALITIES.find(([, , least]) => quality >= least - 0.005)?.[0] ?? 'LOW'
export const qualityOfLevel = (level: QualityLevel): number => QUALITIES.find(([one]) => one === level)![2]
