/*
 * Reads PDFs inside this process with PDFium as WebAssembly, and returns pages in the same form as
 * the `pdftotext` reader. `loadPdfium` must finish before `readWithPdfium` is called, because both
 * share `reader`. Bytes and rectangles pass through WebAssembly memory, which is allocated and
 * freed by hand.
 */
import { createRequire } from 'node:module'
import { type Box, extendBox } from '../../src/shared/geometry/matrix.ts'
import type { ReadPage, Word } from './pdf-reader.ts'

/** The functions of PDFium that are used here. PDFium is the PDF reader of most browsers. */
interface Reader {
  PDFiumExt_Init(): void
  FPDF_LoadMemDocument(at: number, length: number, password: string): number
  FPDF_CloseDocument(file: number): void
  FPDF_GetPageCount(file: number): number
  FPDF_LoadPage(file: number, nth: number): number
  FPDF_ClosePage(page: number): void
  FPDF_GetPageHeightF(page: number): number
  FPDFText_LoadPage(page: number): number
  FPDFText_ClosePage(text: number): void
  FPDFText_CountChars(text: number): number
  FPDFText_GetUnicode(text: number, letter: number): number
  FPDFText_CountRects(text: number, from: number, count: number): number
  /**
   * The last four arguments are addresses to which the sides are written as doubles.
   */
  FPDFText_GetRect(
    text: number,
    nth: number,
    left: number,
    top: number,
    right: number,
    bottom: number,
  ): boolean
  pdfium: { HEAPU8: Uint8Array; wasmExports: { malloc(length: number): number; free(at: number): void } }
}

let reader: Reader | null = null

export async function loadPdfium(): Promise<void> {
  const { init } = createRequire(import.meta.url)('@embedpdf/pdfium')
  reader = (await init({})) as Reader
  reader.PDFiumExt_Init()
}

/** Reads a PDF with PDFium. Returns the text and words of each page, as a browser finds, highlights and copies them. */
export function readWithPdfium(pdfBytes: Uint8Array): ReadPage[] {
  const it = reader!
  const { malloc, free } = it.pdfium.wasmExports
  const at = malloc(pdfBytes.length)
  it.pdfium.HEAPU8.set(pdfBytes, at)
  const file = it.FPDF_LoadMemDocument(at, pdfBytes.length, '')
  // Room for four doubles of 8 bytes each, reused for every rectangle.
  const sides = malloc(32)
  const pages = Array.from({ length: it.FPDF_GetPageCount(file) }, (_, nth) => {
    const page = it.FPDF_LoadPage(file, nth)
    const text = it.FPDFText_LoadPage(page)
    const height = it.FPDF_GetPageHeightF(page)
    const letters = Array.from({ length: it.FPDFText_CountChars(text) }, (_, i) =>
      String.fromCodePoint(it.FPDFText_GetUnicode(text, i)),
    )
    const marked = (from: number, count: number) => {
      let box: Box | null = null
      // Counting also prepares the rectangles that `FPDFText_GetRect` reads by index, so it must
      // come first for each range.
      for (let i = it.FPDFText_CountRects(text, from, count) - 1; i >= 0; i--) {
        it.FPDFText_GetRect(text, i, sides, sides + 8, sides + 16, sides + 24)
        // The view is made anew each time, because its buffer is replaced when WebAssembly memory
        // grows.
        const [left, top, right, bottom] = new Float64Array(it.pdfium.HEAPU8.buffer, sides, 4)
        // PDF measures y upwards from the bottom. On a page 800 high, a top of 700 and a bottom of
        // 690 give y 100 and height 10.
        box = extendBox(box, { x: left!, y: height - top!, width: right! - left!, height: top! - bottom! })
      }
      return box
    }
    const words: Word[] = []
    // `to` stops at a blank or the end. A second blank in a row gives `to === from`, which adds no
    // word.
    for (let from = 0, to = 0; from < letters.length; from = to + 1) {
      for (to = from; letters[to]?.trim(); ) to++
      const box = to > from && marked(from, to - from)
      if (box) words.push({ says: letters.slice(from, to).join(''), box })
    }
    it.FPDFText_ClosePage(text)
    it.FPDF_ClosePage(page)
    return { words, text: letters.join('') }
  })
  it.FPDF_CloseDocument(file)
  free(sides)
  // PDFium reads from these bytes while the document is open, so they are freed only after it is
  // closed.
  free(at)
  return pages
}
