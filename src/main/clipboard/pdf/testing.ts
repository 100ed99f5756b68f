import { inflateSync } from 'node:zlib'
import { firstPageToSvg, type PdfDrawing } from './page.ts'

/** Creates a PDF file of the given objects, which are numbered from 1. It has no table of their positions. */
export function pdfOf(...objects: string[]): Buffer {
  const bodies = objects.map((body, i) => `${i + 1} 0 obj\n${body}\nendobj\n`)
  return Buffer.from(`%PDF-1.7\n${bodies.join('')}trailer\n<< /Root 1 0 R >>\n`, 'latin1')
}

export const streamOf = (content: string, entries = ''): string =>
  `<< /Length ${content.length} ${entries} >>\nstream\n${content}\nendstream`

/** Creates a PDF file with one page that has the given content. Additional objects are numbered from 5. */
export function createTestPagePdf(
  content: string,
  { page = '/MediaBox [0 0 200 100]', resources = '' } = {},
  ...otherObjects: string[]
) {
  return pdfOf(
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    `<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << ${resources} >> ${page} >>`,
    streamOf(content),
    ...otherObjects,
  )
}

export function convertPdfOrThrow(bytes: Uint8Array): PdfDrawing {
  const drawing = firstPageToSvg(bytes, (data) => inflateSync(data))
  if (!drawing) throw new Error('no page')
  return drawing
}
