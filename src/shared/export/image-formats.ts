import type { ExportSettings, ImageType } from '../schema/index.ts'

/** The export formats for images, without those for animations. */
export type ExportImageFormat = Exclude<ImageType, 'MP4' | 'WEBM' | 'GIF' | 'LOTTIE' | 'DOTLOTTIE'>

interface ImageFormatInfo {
  /**
   * The extension of exported files, including the dot. Without the dot, it is also the name of the format in the REST
   * API.
   */
  extension: string
  label: string
  mime: string
  /**
   * Whether the format stores shapes instead of pixels. It then has no size in pixels, and the engine embeds the
   * original files of images.
   */
  isVector: boolean
  /** The initial quality of images in the file, from 0 to 1. Null if users can't choose it. */
  quality: number | null
  /** Whether users can choose how images are scaled for the export. */
  isResampled: boolean
  /** Whether the export can also show layers that overlap the exported ones. */
  takesOthers: boolean
  /** The initial values of options that only this format has. */
  own: Partial<ExportSettings>
}

/**
 * All export formats for images. To add one, also draw it in the engine's `createFile`. For pixel formats,
 * `render-export.ts` encodes the file.
 */
export const IMAGE_FORMATS: Readonly<Record<ExportImageFormat, ImageFormatInfo>> = {
  PNG: {
    extension: '.png',
    label: 'PNG',
    mime: 'image/png',
    isVector: false,
    quality: null,
    isResampled: true,
    takesOthers: true,
    own: {},
  },
  JPEG: {
    extension: '.jpg',
    label: 'JPG',
    mime: 'image/jpeg',
    isVector: false,
    quality: 0.9,
    isResampled: true,
    takesOthers: true,
    own: {},
  },
  SVG: {
    extension: '.svg',
    label: 'SVG',
    mime: 'image/svg+xml',
    isVector: true,
    quality: null,
    isResampled: false,
    takesOthers: true,
    own: { svgIDMode: 'IF_NEEDED', svgOutlineText: true, svgForceStrokeMasks: false, svgAnimated: false },
  },
  PDF: {
    extension: '.pdf',
    label: 'PDF',
    mime: 'application/pdf',
    isVector: true,
    quality: 0.9,
    isResampled: true,
    takesOthers: false,
    own: {},
  },
}

export const IMAGE_FORMAT_NAMES = Object.keys(IMAGE_FORMATS) as ExportImageFormat[]
export const isImageFormat = (format: string | undefined): format is ExportImageFormat =>
  format !== undefined && Object.hasOwn(IMAGE_FORMATS, format)
/** Finds a format by its name or its label, for example "JPEG" or "JPG". */
export const findImageFormat = (name: string): ExportImageFormat | undefined =>
  IMAGE_FORMAT_NAMES.find((format) => format === name || IMAGE_FORMATS[format].label === name)
