import { type Matrix, multiply } from '../../../shared/geometry/matrix.ts'
import type { Skipped } from '../../../shared/svg/importer.ts'
import { Interpreter } from './interpreter.ts'
import { isStream, type PdfEntries } from './lexer.ts'
import { type Inflate, PdfFile } from './pdf-file.ts'
import { initialState } from './state.ts'
import { createSvgDocument } from './svg-markup.ts'

export interface PdfDrawing {
  svg: string
  /** Number of painted paths. 0 means that the page has no vector artwork. */
  paths: number
  skipped: Skipped
}

const LETTER_PAGE = [0, 0, 612, 792]

/**
 * Converts the first page of a PDF to SVG. Returns null if the data isn't a PDF or has no page. Throws if the file
 * exceeds the limits for its size or complexity.
 */
export function firstPageToSvg(bytes: Uint8Array, inflate: Inflate): PdfDrawing | null {
  if (!Buffer.from(bytes.subarray(0, 1024)).includes('%PDF')) return null
  const file = new PdfFile(bytes, inflate)
  const page = file.firstPage()
  if (!page) return null
  const { size, flip } = pageGeometry(file, page)
  const interpreter = new Interpreter(file, size)
  interpreter.run(readPageContent(file, page), file.readDictionary(page.get('Resources')), initialState(flip))
  const { defs, painted, paths, skipped } = interpreter
  return { svg: createSvgDocument(size, defs, painted), paths, skipped }
}

/**
 * Returns the page's size, and the matrix that converts its coordinates to those of the SVG. In the PDF, y points up;
 * in the SVG it points down from the top left corner.
 */
function pageGeometry(file: PdfFile, page: PdfEntries): { size: { w: number; h: number }; flip: Matrix } {
  const given = file
    .readArray(page.get(page.has('CropBox') ? 'CropBox' : 'MediaBox'))
    .map((one) => file.get(one))
  const box = given.length === 4 ? given.filter((part) => typeof part === 'number') : []
  const [x0, y0, x1, y1] = box.length === 4 ? box : LETTER_PAGE
  const [w, h] = [Math.abs(x1 - x0), Math.abs(y1 - y0)]
  const flip = { m00: 1, m01: 0, m02: -Math.min(x0, x1), m10: 0, m11: -1, m12: Math.max(y0, y1) }
  const quarters = ((Math.round(file.readNumber(page.get('Rotate')) / 90) % 4) + 4) % 4
  const turn = [
    { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
    { m00: 0, m01: -1, m02: h, m10: 1, m11: 0, m12: 0 },
    { m00: -1, m01: 0, m02: w, m10: 0, m11: -1, m12: h },
    { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: w },
  ][quarters]
  return { size: quarters % 2 === 1 ? { w: h, h: w } : { w, h }, flip: multiply(turn, flip) }
}

function readPageContent(file: PdfFile, page: PdfEntries): Uint8Array {
  const contents = file.get(page.get('Contents'))
  const parts = (Array.isArray(contents) ? contents : [contents]).map((part) => file.get(part))
  const decoded = parts.flatMap((part) => (isStream(part) ? (file.decode(part) ?? []) : []))
  return Buffer.concat(decoded.flatMap((part) => [part, Buffer.from('\n')]))
}
