import type { ExportSettings, ImageType } from '../schema/index.ts'

/** All formats that documents know, but those that move. */
export type StillFormat = Exclude<ImageType, 'MP4' | 'WEBM' | 'GIF' | 'LOTTIE' | 'DOTLOTTIE'>

interface Still {
  /** With its dot; without it outside programs ask for the format by this. */
  extension: string
  label: string
  mime: string
  /** Shapes stay shapes: it has no size in pixels, and the pictures in it are handed to the engine as files. */
  isVector: boolean
  /** Of its pictures at first; null where nobody chooses one. */
  quality: number | null
  /** Its pictures are drawn anew, in one way or a better one. */
  isResampled: boolean
  /** It can show what lies over and under its layers, too. */
  takesOthers: boolean
  /** What it alone can be set to, at first. */
  own: Partial<ExportSettings>
}

/** Whoever adds a still format says all of it here; `makeFile` in the engine draws it, `pipeline.ts` encodes pixels. */
export const STILLS: Readonly<Record<StillFormat, Still>> = {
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

export const STILL_FORMATS = Object.keys(STILLS) as StillFormat[]
export const isStill = (format: string | undefined): format is StillFormat =>
  format !== undefined && Object.hasOwn(STILLS, format)
/** By its own name or its label: both "JPEG" and "JPG". */
export const stillNamed = (name: string): StillFormat | undefined =>
  STILL_FORMATS.find((format) => format === name || STILLS[format].label === name)
