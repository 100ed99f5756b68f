/**
 * Normalises text pasted from other applications: line breaks, page breaks and vertical tabs become "\n", and
 * control characters are removed.
 */
export const normalizePastedText = (text: string): string =>
  text
    .replace(/\r\n?/g, '\n')
    .replace(/\n?\f|\v/g, '\n')
    .replace(/[\0-\x08\x0e-\x1f\x7f\ufeff]/g, '')
